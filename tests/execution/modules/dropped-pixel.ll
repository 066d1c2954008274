; A pixel that was dropped counts in private memory, as spilled values and arrays do.
;
; input   v      f32  1 1 | 3 1 | 1 4 | 3 4
; result  colour f32  3 3 1 1 | 3 3 3 1 | 3 3 1 4 | dropped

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
@__tessaly_BARY_Coordinate_center = global <2 x float> undef, align 16

define void @main() {
  %count = alloca i32, align 4
  %bary = call <2 x float> @llvm.zgpu.global.fget.reg.v2f32.p0f32(float* bitcast (<2 x float>* @__tessaly_BARY_Coordinate_center to float*), i32 0, i32 2)
  %reg_v_0 = call float @llvm.zgpu.global.fget.reg.f32.p0v2f32(<2 x float>* @v, i32 0, i32 1)
  %v.x = call float @llvm.zgpu.interpolate.f32(i32 1, float %reg_v_0, i32 0, i32 2, <2 x float> %bary)
  %reg_v_1 = call float @llvm.zgpu.global.fget.reg.f32.p0v2f32(<2 x float>* @v, i32 1, i32 1)
  %v.y = call float @llvm.zgpu.interpolate.f32(i32 1, float %reg_v_1, i32 1, i32 2, <2 x float> %bary)

  ; Differences between neighbours: all four pixels must still be running here.
  %dx = call reassoc nnan ninf nsz arcp contract float @llvm.zgpu.dsx.f32(float %v.x)
  %dy = call reassoc nnan ninf nsz arcp contract float @llvm.zgpu.dsy.f32(float %v.y)

  %product = fmul reassoc nnan ninf nsz arcp contract float %v.x, %v.y
  %far = fcmp reassoc ogt float %product, 5.000000e+00
  call void @llvm.zgpu.kill(i1 %far)

  store volatile i32 0, i32* %count, align 4
  br label %loop

loop:
  %n = load volatile i32, i32* %count, align 4
  %next = add i32 %n, 1
  store volatile i32 %next, i32* %count, align 4
  %again = icmp ult i32 %next, 3
  br i1 %again, label %loop, label %done

done:
  %three = uitofp i32 %next to float
  %colour.r = insertelement <4 x float> undef, float %three, i32 0
  %colour.g = insertelement <4 x float> %colour.r, float %dy, i32 1
  %colour.b = insertelement <4 x float> %colour.g, float %v.x, i32 2
  %colour.a = insertelement <4 x float> %colour.b, float %v.y, i32 3
  call void @llvm.zgpu.global.fset.reg.p0f32.v4f32(float* bitcast (<4 x float>* @colour to float*), <4 x float> %colour.a, i32 0, i32 4)
  ret void
}

declare <2 x float> @llvm.zgpu.global.fget.reg.v2f32.p0f32(float* nocapture, i32, i32) #0
declare float @llvm.zgpu.global.fget.reg.f32.p0v2f32(<2 x float>* nocapture, i32, i32) #0
declare float @llvm.zgpu.interpolate.f32(i32, float, i32, i32, <2 x float>) #0
declare float @llvm.zgpu.dsx.f32(float) #0
declare float @llvm.zgpu.dsy.f32(float) #0
declare void @llvm.zgpu.kill(i1) #0
declare void @llvm.zgpu.global.fset.reg.p0f32.v4f32(float* nocapture, <4 x float>, i32, i32) #0

attributes #0 = { nounwind }

!zgpu.module.shader.stage = !{!0}
!zgpu.constant_store.limits = !{!1}
!zgpu.constant_store.reg.index.limits = !{!2}
!zgpu_no_base_pointers = !{}
!zgpu_uav_sizes_in_elements = !{}
!zgpu.symbols.input = !{!3, !4}
!zgpu.symbols.output = !{!5}

!0 = !{i32 4}
!1 = !{i32 192}
!2 = !{i32 768}
!3 = !{<2 x float>* @v, i32 9, i32 2, i64 u0x40000040000000, i32 u0xC0023, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 -1, i32 0}
!4 = !{<2 x float>* @__tessaly_BARY_Coordinate_center, i32 13, i32 2, i64 0, i32 u0xC0923, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
!5 = !{<4 x float>* @colour, i32 5, i32 4, i64 u0x80000000, i32 u0x3C0024, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 -1, i32 0}
