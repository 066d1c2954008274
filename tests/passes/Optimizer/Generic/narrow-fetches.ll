; RUN: zgpu-run -run-pass=narrow-fetches %s | FileCheck %s
; Units for textures and images convert what they fetch.

target triple = "q100v1-mobile-win32"

declare <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)
declare <4 x half> @llvm.zgpu.isample.v4f16.v2i32.v2i32.i32(i32, i32, i32, <2 x i32>, i32, <2 x i32>, i32)
declare <4 x float> @llvm.zgpu.gather.4x.v4f32.v2f32.v2i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, <2 x i32>)
declare <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32, i32, i32, i32)
declare <2 x i32> @llvm.zgpu.icreate.map2.v2i32.i32(i32, i32)
declare <2 x float> @llvm.zgpu.fcreate.map2.v2f32.f32(float, float)

; CHECK-LABEL: define half @halves
; CHECK: %[[V:.*]] = call <4 x half> @llvm.zgpu.fsample.v4f16.v2f32.i32
; CHECK: %[[Y:.*]] = extractelement <4 x half> %[[V]], i32 1
; CHECK: fadd half {{.*}}%[[Y]]
define half @halves(<2 x float> %at) {
  %v = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> %at, i32 0)
  %x = extractelement <4 x float> %v, i32 0
  %y = extractelement <4 x float> %v, i32 1
  %hx = fptrunc float %x to half, !reassoc !0
  %hy = fptrunc float %y to half, !reassoc !0
  %sum = fadd half %hx, %hy
  ret half %sum
}

; Conversions that the shader asks for stay.
; CHECK-LABEL: define half @asked
; CHECK: call <4 x float> @llvm.zgpu.fsample
; CHECK-NOT: <4 x half>
define half @asked(<2 x float> %at) {
  %v = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> %at, i32 0)
  %x = extractelement <4 x float> %v, i32 0
  %hx = fptrunc float %x to half
  ret half %hx
}

; CHECK-LABEL: define float @widened
; CHECK: %[[AT:.*]] = call <2 x i16> @llvm.zgpu.icreate.map2.v2i16.i16(i16 %x, i16 %y)
; CHECK: %[[V:.*]] = call <4 x float> @llvm.zgpu.isample.v4f32.v2i32.v2i16.i16({{.*}}, i32 1, <2 x i16> %[[AT]], i16 2)
; CHECK: extractelement <4 x float> %[[V]], i32 2
define float @widened(i16 %x, i16 %y) {
  %wx = sext i16 %x to i32
  %wy = sext i16 %y to i32
  %at = call <2 x i32> @llvm.zgpu.icreate.map2.v2i32.i32(i32 %wx, i32 %wy)
  %v = call <4 x half> @llvm.zgpu.isample.v4f16.v2i32.v2i32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 1, <2 x i32> %at, i32 2)
  %z = extractelement <4 x half> %v, i32 2
  %wide = fpext half %z to float, !reassoc !0
  ret float %wide
}

; An offset of more than 16 bits keeps the coordinates as they are.
; CHECK-LABEL: define half @far
; CHECK: isample{{.*}}<2 x i32> %at, i32 40000)
define half @far(i16 %x, i16 %y) {
  %wx = sext i16 %x to i32
  %wy = sext i16 %y to i32
  %at = call <2 x i32> @llvm.zgpu.icreate.map2.v2i32.i32(i32 %wx, i32 %wy)
  %v = call <4 x half> @llvm.zgpu.isample.v4f16.v2i32.v2i32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 1, <2 x i32> %at, i32 40000)
  %z = extractelement <4 x half> %v, i32 2
  ret half %z
}

; CHECK-LABEL: define <4 x float> @gather
; CHECK: %[[AT:.*]] = call <2 x half> @llvm.zgpu.fcreate.map2.v2f16.f16(half %x, half %y)
; CHECK: %[[OFFSET:.*]] = call <2 x i16> @llvm.zgpu.icreate.map2.v2i16.i16(i16 %i, i16 -3)
; CHECK: call <4 x float> @llvm.zgpu.gather.4x.v4f32.v2f16.v2i16({{.*}}<2 x half> %[[AT]], <2 x i16> %[[OFFSET]])
define <4 x float> @gather(half %x, half %y, i16 %i) {
  %wx = fpext half %x to float
  %wy = fpext half %y to float
  %at = call <2 x float> @llvm.zgpu.fcreate.map2.v2f32.f32(float %wx, float %wy)
  %wi = sext i16 %i to i32
  %offset = call <2 x i32> @llvm.zgpu.icreate.map2.v2i32.i32(i32 %wi, i32 -3)
  %v = call <4 x float> @llvm.zgpu.gather.4x.v4f32.v2f32.v2i32(i32 544, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> %at, <2 x i32> %offset)
  ret <4 x float> %v
}

; Only loads with a format convert.
; CHECK-LABEL: define i16 @loads
; CHECK: call <4 x i16> @llvm.zgpu.load.uav.v4i16.i32(i32 0
; CHECK: call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2
define i16 @loads(i32 %i) {
  %a = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 0, i32 -1, i32 1, i32 %i)
  %b = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 1, i32 %i)
  %ax = extractelement <4 x i32> %a, i32 0
  %bx = extractelement <4 x i32> %b, i32 0
  %as = trunc i32 %ax to i16
  %bs = trunc i32 %bx to i16
  %sum = add i16 %as, %bs
  ret i16 %sum
}

!0 = !{}
