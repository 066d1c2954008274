; RUN: split-file %s %t
; RUN: not zgpu-run -run-pass=SelectableTypes %t/wide.ll 2>&1 | FileCheck %s -check-prefix=WIDE
; RUN: not zgpu-run -run-pass=SelectableTypes %t/double.ll 2>&1 | FileCheck %s -check-prefix=DOUBLE

;--- wide.ll
; WIDE: Integers of more than 64 bits aren't supported{{.*}}%y = udiv i128 %a, %b
define i32 @f(i64 %x, i64 %z) {
  %a = zext i64 %x to i128
  %b = zext i64 %z to i128
  %y = udiv i128 %a, %b
  %r = trunc i128 %y to i32
  ret i32 %r
}

;--- double.ll
; DOUBLE: Invalid type{{.*}}%y = fpext float %x to double
define double @f(float %x) {
  %y = fpext float %x to double
  ret double %y
}
