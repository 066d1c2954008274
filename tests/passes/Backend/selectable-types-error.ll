; RUN: split-file %s %t
; RUN: not zgpu-run -run-pass=SelectableTypes %t/wide.ll 2>&1 | FileCheck %s -check-prefix=WIDE
; RUN: not zgpu-run -run-pass=SelectableTypes %t/double.ll 2>&1 | FileCheck %s -check-prefix=DOUBLE

;--- wide.ll
; WIDE: Integers of more than 64 bits aren't supported{{.*}}%y = add i128 %x, 1
define void @f(i128 %x) {
  %y = add i128 %x, 1
  ret void
}

;--- double.ll
; DOUBLE: Invalid type{{.*}}%y = fpext float %x to double
define double @f(float %x) {
  %y = fpext float %x to double
  ret double %y
}
