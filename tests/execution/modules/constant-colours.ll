; Two colours that are the same for all pixels: the preamble sends them away, each to its own target.
;
; option  35 1
; option  36 1
; option  121 1
; uniform 0 f32 3 2 1 0
; input   v      f32  1 1 | 3 1
; result  colour f32  1 0.5 0 2 | 1 0.5 0 2
; result  glow   f32  6 3 0.5 1 | 18 3 0.5 1

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 1, i32 15, i32 0, i32 0>, align 16
@__tessaly_DXMetaInfo = constant [48 x i32] [
  i32 0, i32 16, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0,
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0,
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0,
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0,
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0,
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0], align 16
@__tessaly_PSMetaInfo = constant [12 x i32] zeroinitializer, align 16

@v = external global <2 x float>, align 16
@colour = external global <4 x float>, align 16
@glow = external global <4 x float>, align 16
@__tessaly_BARY_Coordinate_center = global <2 x float> undef, align 16

define void @main() {
  %at = call <2 x float> @llvm.zgpu.global.fget.reg.v2f32.p0f32(float* bitcast (<2 x float>* @__tessaly_BARY_Coordinate_center to float*), i32 0, i32 2)
  %slot = call float @llvm.zgpu.global.fget.reg.f32.p0v2f32(<2 x float>* @v, i32 0, i32 1)
  %x = call float @llvm.zgpu.interpolate.f32(i32 1, float %slot, i32 0, i32 2, <2 x float> %at)
  %u = call <4 x i32> @llvm.zgpu.ldc.v4i32(i32 128, i32 -1, i32 0, i32 0, i32 0, i32 64)
  %f = bitcast <4 x i32> %u to <4 x float>
  %a = extractelement <4 x float> %f, i32 0
  %b = extractelement <4 x float> %f, i32 1
  %m = fmul float %a, %b
  %y = fmul float %x, %m
  %c = insertelement <4 x float> <float undef, float 3.0, float 0.5, float 1.0>, float %y, i32 0
  call void @llvm.zgpu.global.fset.reg.p0f32.v4f32(float* bitcast (<4 x float>* @colour to float*), <4 x float> <float 1.0, float 0.5, float 0.0, float 2.0>, i32 0, i32 4)
  call void @llvm.zgpu.global.fset.reg.p0f32.v4f32(float* bitcast (<4 x float>* @glow to float*), <4 x float> %c, i32 0, i32 4)
  ret void
}

declare <4 x i32> @llvm.zgpu.ldc.v4i32(i32, i32, i32, i32, i32, i32)
declare <2 x float> @llvm.zgpu.global.fget.reg.v2f32.p0f32(float*, i32, i32)
declare float @llvm.zgpu.global.fget.reg.f32.p0v2f32(<2 x float>*, i32, i32)
declare float @llvm.zgpu.interpolate.f32(i32, float, i32, i32, <2 x float>)
declare void @llvm.zgpu.global.fset.reg.p0f32.v4f32(float* nocapture, <4 x float>, i32, i32) #0

attributes #0 = { nounwind }

!zgpu.module.shader.stage = !{!0}
!zgpu.constant_store.limits = !{!1}
!zgpu.constant_store.reg.index.limits = !{!2}
!zgpu_no_base_pointers = !{}
!zgpu_uav_sizes_in_elements = !{}
!zgpu.symbols.input = !{!3, !4}
!zgpu.symbols.output = !{!5, !6}

!0 = !{i32 4}
!1 = !{i32 192}
!2 = !{i32 768}
!3 = !{<2 x float>* @v, i32 9, i32 2, i64 u0x40000040000000, i32 u0xC0023, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 -1, i32 0}
!4 = !{<2 x float>* @__tessaly_BARY_Coordinate_center, i32 13, i32 2, i64 0, i32 u0xC0923, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
!5 = !{<4 x float>* @colour, i32 5, i32 4, i64 u0x80000000, i32 u0x3C0024, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 -1, i32 0}
!6 = !{<4 x float>* @glow, i32 5, i32 4, i64 u0x80000004, i32 u0x3C0024, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 -1, i32 0}
