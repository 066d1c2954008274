; RUN: zgpu-run -chip=q100v1 -run-pass=instcombine %s | FileCheck %s

target triple = "q100v1-mobile-win32"

declare float @llvm.zgpu.mad.f32(float, float, float)
declare float @llvm.zgpu.clamp.f32(float)
declare i32 @llvm.zgpu.umin.i32(i32, i32)

; A product with a row of a rotation: (0, 1, 0) * v + t
; CHECK-LABEL: define float @row
; CHECK-NEXT: %[[SUM:.*]] = fadd nnan nsz float %y, %t
; CHECK-NEXT: ret float %[[SUM]]
define float @row(float %x, float %y, float %z, float %t) {
  %a = call nnan nsz float @llvm.zgpu.mad.f32(float %z, float 0.0, float %t)
  %b = call nnan nsz float @llvm.zgpu.mad.f32(float 1.0, float %y, float %a)
  %c = call nnan nsz float @llvm.zgpu.mad.f32(float 0.0, float %x, float %b)
  ret float %c
}

; Without the flags an infinite x gives no number.
; CHECK-LABEL: define float @exact
; CHECK-NEXT: call float @llvm.zgpu.mad
define float @exact(float %x, float %y) {
  %a = call float @llvm.zgpu.mad.f32(float %x, float 0.0, float %y)
  ret float %a
}

; CHECK-LABEL: define float @clamps
; CHECK-NEXT: %[[ONE:.*]] = call float @llvm.zgpu.clamp
; CHECK-NEXT: ret float %[[ONE]]
define float @clamps(float %x) {
  %a = call float @llvm.zgpu.clamp.f32(float %x)
  %b = call float @llvm.zgpu.clamp.f32(float %a)
  ret float %b
}

; CHECK-LABEL: define i32 @same
; CHECK-NEXT: ret i32 %x
define i32 @same(i32 %x) {
  %a = call i32 @llvm.zgpu.umin.i32(i32 %x, i32 %x)
  ret i32 %a
}

; An element of a vector that one call puts together is the call's operand.
; CHECK-LABEL: define i32 @element
; CHECK-NEXT: ret i32 %b
define i32 @element(i32 %a, i32 %b) {
  %map = call <3 x i32> @llvm.zgpu.icreate.map3.v3i32.i32(i32 %a, i32 %b, i32 1)
  %x = extractelement <3 x i32> %map, i32 1
  ret i32 %x
}
declare <3 x i32> @llvm.zgpu.icreate.map3.v3i32.i32(i32, i32, i32)
