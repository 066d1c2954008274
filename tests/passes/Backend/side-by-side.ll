; RUN: zgpu-run -run-pass=side-by-side %s | FileCheck %s

; Nine parts: three in the first row, two in each of the others.
; CHECK-LABEL: @sum
; CHECK-NEXT: %[[A:.*]] = add i32 %a, %e
; CHECK-NEXT: %[[B:.*]] = add i32 %b, %f
; CHECK-NEXT: %[[C:.*]] = add i32 %c, %g
; CHECK-NEXT: %[[D:.*]] = add i32 %d, %h
; CHECK-NEXT: %[[E:.*]] = add i32 %[[A]], %i
; CHECK-NEXT: %[[F:.*]] = add i32 %[[E]], %[[B]]
; CHECK-NEXT: %[[G:.*]] = add i32 %[[C]], %[[D]]
; CHECK-NEXT: %[[H:.*]] = add i32 %[[F]], %[[G]]
; CHECK-NEXT: ret i32 %[[H]]
define i32 @sum(i32 %a, i32 %b, i32 %c, i32 %d, i32 %e, i32 %f, i32 %g, i32 %h, i32 %i) {
  %1 = add nsw i32 %a, %b
  %2 = add nsw i32 %c, %1
  %3 = add nsw i32 %2, %d
  %4 = add nsw i32 %3, %e
  %5 = add nsw i32 %4, %f
  %6 = add nsw i32 %5, %g
  %7 = add nsw i32 %6, %h
  %8 = add nsw i32 %7, %i
  ret i32 %8
}

; Somebody reads the middle of the row.
; CHECK-LABEL: @read
; CHECK-NEXT: %1 = xor i32 %a, %b
; CHECK-NEXT: %2 = xor i32 %1, %c
define i32 @read(i32 %a, i32 %b, i32 %c, i32 %d, i32 %e, i32 %f, i32 %g, i32 %h, i32 %i) {
  %1 = xor i32 %a, %b
  %2 = xor i32 %1, %c
  %3 = xor i32 %2, %d
  %4 = xor i32 %3, %e
  %5 = xor i32 %4, %f
  %6 = xor i32 %5, %g
  %7 = xor i32 %6, %h
  %8 = xor i32 %7, %i
  %9 = mul i32 %8, %4
  ret i32 %9
}

; Precise numbers keep their order, others needn't.
; CHECK-LABEL: @smallest
; CHECK:      call reassoc float @llvm.minnum.f32(float %a, float %e)
; CHECK:      call float @llvm.minnum.f32(float %a, float %b)
define float @smallest(float %a, float %b, float %c, float %d, float %e, float %f, float %g, float %h, float %i) {
  %1 = call reassoc float @llvm.minnum.f32(float %a, float %b)
  %2 = call reassoc float @llvm.minnum.f32(float %1, float %c)
  %3 = call reassoc float @llvm.minnum.f32(float %2, float %d)
  %4 = call reassoc float @llvm.minnum.f32(float %3, float %e)
  %5 = call reassoc float @llvm.minnum.f32(float %4, float %f)
  %6 = call reassoc float @llvm.minnum.f32(float %5, float %g)
  %7 = call reassoc float @llvm.minnum.f32(float %6, float %h)
  %8 = call reassoc float @llvm.minnum.f32(float %7, float %i)
  %p1 = call float @llvm.minnum.f32(float %a, float %b)
  %p2 = call float @llvm.minnum.f32(float %p1, float %c)
  %p3 = call float @llvm.minnum.f32(float %p2, float %d)
  %p4 = call float @llvm.minnum.f32(float %p3, float %e)
  %p5 = call float @llvm.minnum.f32(float %p4, float %f)
  %p6 = call float @llvm.minnum.f32(float %p5, float %g)
  %p7 = call float @llvm.minnum.f32(float %p6, float %h)
  %p8 = call float @llvm.minnum.f32(float %p7, float %i)
  %9 = fsub float %8, %p8
  ret float %9
}

declare float @llvm.minnum.f32(float, float)
