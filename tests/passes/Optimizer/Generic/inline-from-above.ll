; RUN: zgpu-run -run-pass=inline-from-above,globaldce %s | FileCheck %s

; What nobody calls takes in nothing: here that would never end.
; CHECK-NOT: define internal
define internal i32 @endless(i32 %n) alwaysinline {
  %result = call i32 @endless(i32 %n)
  ret i32 %result
}
define internal i32 @unused(i32 %n) {
  %result = call i32 @endless(i32 %n)
  ret i32 %result
}

; `main` takes in what it calls, and what stands in there, but not what isn't marked.
; CHECK-NOT: define internal
; CHECK-LABEL: define i32 @main
; CHECK:       [[N1:%.*]] = mul i32 %n, 3
; CHECK-NEXT:  [[S1:%.*]] = add i32 [[N1]], 1
; CHECK:       [[N2:%.*]] = mul i32 [[S1]], 3
; CHECK-NEXT:  [[S2:%.*]] = add i32 [[N2]], 1
; CHECK:       call i32 @other(i32 [[S2]])
; CHECK-NOT:   call
; CHECK-LABEL: define i32 @other
; CHECK:       mul i32 %n, 3
; CHECK-NOT:   call
define internal i32 @inner(i32 %n) alwaysinline {
  %product = mul i32 %n, 3
  ret i32 %product
}
define internal i32 @outer(i32 %n) alwaysinline {
  %product = call i32 @inner(i32 %n)
  %sum = add i32 %product, 1
  ret i32 %sum
}
define i32 @main(i32 %n) {
  %once = call i32 @outer(i32 %n)
  %twice = call i32 @outer(i32 %once)
  %result = call i32 @other(i32 %twice)
  ret i32 %result
}
define i32 @other(i32 %n) {
  %product = call i32 @inner(i32 %n)
  ret i32 %product
}
