; RUN: zgpu-run -optimise -O=1 %s | FileCheck %s

; Nobody enters the loop, but it reads what LLVM's combiner changes, and would crash it.
; CHECK-LABEL: define void @main
; CHECK-NOT: switch
; CHECK: ret void
target datalayout = "n8:16:32"
define void @main(i1 %c) {
  %one = zext i1 %c to i32
  %x = add i32 %one, 199
  ret void
loop:
  switch i32 %x, label %loop [ i32 200, label %back ]
back:
  br label %loop
}
