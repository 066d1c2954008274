; RUN: zgpu-run -run-pass=EarlySimplifyInstructions %s | FileCheck %s

; CHECK-LABEL: define i32 @sum
; CHECK: [[I:%.*]] = call i32 @llvm.zgpu.imin.i32(i32 %i, i32 536870911)
; CHECK-NEXT: mul nsw i32 [[I]], 4
define i32 @sum(i32 %x) {
  %i = add i32 %x, 2147483647
  %o = mul nsw i32 %i, 4
  ret i32 %o
}

; Each factor is small, not all of them together.
; CHECK-LABEL: define i32 @product
; CHECK: call i32 @llvm.zgpu.imin.i32(i32 %j, i32 134217727)
define i32 @product(i32 %x) {
  %i = mul i32 65536, %x
  %j = mul i32 %i, 4096
  %o = mul nsw i32 %j, 16
  ret i32 %o
}

; CHECK-LABEL: define i32 @mask
; CHECK: call i32 @llvm.zgpu.imin.i32(i32 %i, i32 536870911)
define i32 @mask(i32 %x) {
  %i = and i32 %x, 1073741823
  %o = mul nsw i32 %i, 4
  ret i32 %o
}

; Usual indices need nothing, and what isn't an index may wrap.
; CHECK-LABEL: define i32 @usual
; CHECK-NOT: call
define i32 @usual(i32 %x) {
  %i = mul i32 %x, 12
  %h = and i32 %i, 255
  %j = add i32 %h, -100
  %o = mul nsw i32 %j, 4
  %k = add i32 %o, 2147483647
  %p = mul i32 %k, 4
  ret i32 %p
}
