; RUN: not zgpu-run -run-pass=SelectableTypes %s 2>&1 | FileCheck %s
; CHECK: Integers of more than 64 bits aren't supported{{.*}}%y = add i128 %x, 1
define void @f(i128 %x) {
  %y = add i128 %x, 1
  ret void
}
