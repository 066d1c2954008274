; The level of detail that a texture would be read from, and a sample of a texel.
;
; texture 0      4x4  0 0 0 1 | 1 2 0 1 | 2 4 0 1 | 3 6 0 1
; texture 0      4x4  10 3 0 1 | 11 5 0 1 | 12 7 0 1 | 13 9 0 1
; texture 0      4x4  20 12 0 1 | 21 14 0 1 | 22 16 0 1 | 23 18 0 1
; texture 0      4x4  30 27 0 1 | 31 29 0 1 | 32 31 0 1 | 33 33 0 1
; input   v_uv   f32  0.125 0.125 | 0.375 0.125 | 0.125 0.375 | 0.375 0.375
; result  colour f32  0 0 1 10 | 0 0 1 11 | 0 0 1 10 | 0 0 1 11

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 1, i32 15, i32 0, i32 0>, align 16

; Word 1: 16 bytes for each colour output. Words 8 and 9: masks of sampler and texture slots.
@__tessaly_DXMetaInfo = constant [48 x i32] [
  i32 0, i32 16, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0,
  i32 1, i32 1, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0,
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0,
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0,
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0,
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0], align 16
@__tessaly_PSMetaInfo = constant [12 x i32] zeroinitializer, align 16

@v_uv = external global <2 x float>, align 16
@colour = external global <4 x float>, align 16
@image = external global i16, align 4
@__tessaly_BARY_Coordinate_center = global <2 x float> undef, align 16

define void @main() {
  ; Where the pixel lies in its triangle. It weighs the three values of a varying.
  %bary = call <2 x float> @llvm.zgpu.global.fget.reg.v2f32.p0f32(float* bitcast (<2 x float>* @__tessaly_BARY_Coordinate_center to float*), i32 0, i32 2)
  %reg_v_uv_0 = call float @llvm.zgpu.global.fget.reg.f32.p0v2f32(<2 x float>* @v_uv, i32 0, i32 1)
  %v_uv.x = call float @llvm.zgpu.interpolate.f32(i32 1, float %reg_v_uv_0, i32 0, i32 2, <2 x float> %bary)
  %reg_v_uv_1 = call float @llvm.zgpu.global.fget.reg.f32.p0v2f32(<2 x float>* @v_uv, i32 1, i32 1)
  %v_uv.y = call float @llvm.zgpu.interpolate.f32(i32 1, float %reg_v_uv_1, i32 1, i32 2, <2 x float> %bary)

  %where = call reassoc nnan ninf nsz arcp contract <2 x float> @llvm.zgpu.fcreate.map2.v2f32.f32(float %v_uv.x, float %v_uv.y)

  ; Pixels lie one texel apart, with these coordinates two.
  %far.x = fmul float %v_uv.x, 2.000000e+00
  %far.y = fmul float %v_uv.y, 2.000000e+00
  %far = call <2 x float> @llvm.zgpu.fcreate.map2.v2f32.f32(float %far.x, float %far.y)
  %near.level = call <2 x float> @llvm.zgpu.texture.getlod.v2f32.v2f32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, <2 x float> %where), !resource_usage !10
  %far.level = call <2 x float> @llvm.zgpu.texture.getlod.v2f32.v2f32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, <2 x float> %far), !resource_usage !10
  %near = extractelement <2 x float> %near.level, i32 1
  %read = extractelement <2 x float> %far.level, i32 0
  %asked = extractelement <2 x float> %far.level, i32 1

  ; The first sample of a texel.
  %x.scaled = fmul float %v_uv.x, 4.000000e+00
  %x = fptosi float %x.scaled to i32
  %place = insertelement <3 x i32> <i32 undef, i32 1, i32 0>, i32 %x, i32 0
  %fetched = call <4 x float> @llvm.zgpu.isample.v4f32.v2i32.v3i32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 2, <3 x i32> %place, i32 undef), !resource_usage !10
  %fetched.r = extractelement <4 x float> %fetched, i32 0

  %colour.r = insertelement <4 x float> undef, float %near, i32 0
  %colour.g = insertelement <4 x float> %colour.r, float %read, i32 1
  %colour.b = insertelement <4 x float> %colour.g, float %asked, i32 2
  %colour.a = insertelement <4 x float> %colour.b, float %fetched.r, i32 3
  call void @llvm.zgpu.global.fset.reg.p0f32.v4f32(float* bitcast (<4 x float>* @colour to float*), <4 x float> %colour.a, i32 0, i32 4)
  ret void
}

declare <2 x float> @llvm.zgpu.global.fget.reg.v2f32.p0f32(float* nocapture, i32, i32) #0
declare float @llvm.zgpu.global.fget.reg.f32.p0v2f32(<2 x float>* nocapture, i32, i32) #0
declare float @llvm.zgpu.interpolate.f32(i32, float, i32, i32, <2 x float>) #0
declare <2 x float> @llvm.zgpu.fcreate.map2.v2f32.f32(float, float) #1
declare <2 x float> @llvm.zgpu.texture.getlod.v2f32.v2f32(i32, i32, i32, <2 x i32>, <2 x float>) #2
declare <4 x float> @llvm.zgpu.isample.v4f32.v2i32.v3i32.i32(i32, i32, i32, <2 x i32>, i32, <3 x i32>, i32) #2
declare void @llvm.zgpu.global.fset.reg.p0f32.v4f32(float* nocapture, <4 x float>, i32, i32) #0

attributes #0 = { nounwind }
attributes #1 = { nounwind readnone }
attributes #2 = { nounwind readonly }

!zgpu.module.shader.stage = !{!0}
!zgpu.constant_store.limits = !{!1}
!zgpu.constant_store.reg.index.limits = !{!2}
!zgpu_no_base_pointers = !{}
!zgpu_uav_sizes_in_elements = !{}
!zgpu.symbols.const = !{!3}
!zgpu.symbols.input = !{!4, !5}
!zgpu.symbols.output = !{!6}

!0 = !{i32 4}
!1 = !{i32 192}
!2 = !{i32 768}

; Global, category, components, location, type, ... Categories: 14 sampler, 9 varying,
; 13 barycentric coordinate, 5 colour.
!3 = !{i16* @image, i32 14, i32 1, i64 u0x10080060000000, i32 u0x40003, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 -1, i32 0}
!4 = !{<2 x float>* @v_uv, i32 9, i32 2, i64 u0x40000040000000, i32 u0xC0023, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 -1, i32 0}
!5 = !{<2 x float>* @__tessaly_BARY_Coordinate_center, i32 13, i32 2, i64 0, i32 u0xC0923, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
!6 = !{<4 x float>* @colour, i32 5, i32 4, i64 u0x80000000, i32 u0x3C0024, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 -1, i32 0}

; Set, texture slot, sampler slot, number, access, kind (1: texture), ...
!10 = !{!11}
!11 = !{i32 0, i32 0, i32 0, i32 1, i32 0, i32 1, i32 0, i32 0, i32 0}
