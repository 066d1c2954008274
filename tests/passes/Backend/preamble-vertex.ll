; RUN: zgpu-run -run-pass=preamble-preload --chip=q100v1 %s | FileCheck %s
;
; A vertex shader is worth a preamble only when it multiplies matrices that all vertices share.
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 0, i32 15, i32 0, i32 0>
@in = external global float
@out = external global float
declare <4 x float> @llvm.zgpu.ldc.v4f32(i32, i32, i32, i32, i32, i32)
declare float @llvm.zgpu.global.fget.reg.f32.p0f32(float*, i32, i32)
declare void @llvm.zgpu.global.fset.reg.p0f32.f32(float*, float, i32, i32)

; CHECK: call void @llvm.zgpu.preamble.end
; CHECK-NOT: fmul float %m
; CHECK: fmul float %v
define void @main() {
  %v = call float @llvm.zgpu.global.fget.reg.f32.p0f32(float* @in, i32 0, i32 1)
  %row = call <4 x float> @llvm.zgpu.ldc.v4f32(i32 512, i32 -1, i32 2, i32 1, i32 0, i32 256)
  %x = extractelement <4 x float> %row, i32 0
  %m0 = fmul float %x, %x
  %m1 = fmul float %m0, %x
  %m2 = fmul float %m1, %x
  %m3 = fmul float %m2, %x
  %m4 = fmul float %m3, %x
  %m5 = fmul float %m4, %x
  %m6 = fmul float %m5, %x
  %m7 = fmul float %m6, %x
  %m8 = fmul float %m7, %x
  %m9 = fmul float %m8, %x
  %m10 = fmul float %m9, %x
  %m11 = fmul float %m10, %x
  %m12 = fmul float %m11, %x
  %m13 = fmul float %m12, %x
  %m14 = fmul float %m13, %x
  %m15 = fmul float %m14, %x
  %m16 = fmul float %m15, %x
  %m17 = fmul float %m16, %x
  %m18 = fmul float %m17, %x
  %m19 = fmul float %m18, %x
  %m20 = fmul float %m19, %x
  %m21 = fmul float %m20, %x
  %m22 = fmul float %m21, %x
  %m23 = fmul float %m22, %x
  %m24 = fmul float %m23, %x
  %m25 = fmul float %m24, %x
  %m26 = fmul float %m25, %x
  %m27 = fmul float %m26, %x
  %m28 = fmul float %m27, %x
  %m29 = fmul float %m28, %x
  %m30 = fmul float %m29, %x
  %m31 = fmul float %m30, %x
  %r = fmul float %v, %m31
  call void @llvm.zgpu.global.fset.reg.p0f32.f32(float* @out, float %r, i32 0, i32 1)
  ret void
}
!zgpu.constant_store.limits = !{!0}
!zgpu_no_base_pointers = !{}
!0 = !{i32 256}
