; A loop that pixels go on with from two places: all of them must be back at its top before
; the next derivative is taken.
;
;   for (int i = 0; i < 4; i++) {
;     v += dFdx(v);
;     if (i == v_steps.x) continue;
;     v *= 2.0;
;   }
;
; input   v_uv     f32  1 0 | 2 0 | 3 0 | 5 0
; input   v_steps  i32  0 0 | 1 0 | 2 0 | 1 0
; result  o_colour f32  32 16 -4 20 | 24 12 -4 16 | 32 16 -2 18 | 28 14 -2 16

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 1, i32 15, i32 0, i32 0>, align 16
@__tessaly_DXMetaInfo = constant [48 x i32] [
  i32 0, i32 16, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0,
  i32 1, i32 1, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0,
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0,
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0,
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0,
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0], align 16
@__tessaly_PSMetaInfo = constant [12 x i32] zeroinitializer, align 16

@v_uv = external global <2 x float>, align 16
@v_steps = external global <2 x i32>, align 16
@o_colour = external global <4 x float>, align 16
@u_image = external global i16, align 4
@__tessaly_BARY_Coordinate_center = global <2 x float> undef, align 16

define void @main() {
  ; SetupZGPUIntrinsics. Where the pixel lies in its triangle; it weighs the three values of a varying.
  %bary = call <2 x float> @llvm.zgpu.global.fget.reg.v2f32.p0f32(float* bitcast (<2 x float>* @__tessaly_BARY_Coordinate_center to float*), i32 0, i32 2)
  %reg_v_uv_0 = call float @llvm.zgpu.global.fget.reg.f32.p0v2f32(<2 x float>* @v_uv, i32 0, i32 1)
  %reg_v_uv_1 = call float @llvm.zgpu.global.fget.reg.f32.p0v2f32(<2 x float>* @v_uv, i32 1, i32 1)
  %uv.x = call float @llvm.zgpu.interpolate.f32(i32 1, float %reg_v_uv_0, i32 4, i32 2, <2 x float> %bary)
  %uv.y = call float @llvm.zgpu.interpolate.f32(i32 1, float %reg_v_uv_1, i32 5, i32 2, <2 x float> %bary)

  ; A flat varying needs no weights. Integers are read as floats too; their bits stay as they are.
  %reg_v_steps_0 = call float @llvm.zgpu.global.fget.reg.f32.p0v2i32(<2 x i32>* @v_steps, i32 0, i32 1)
  %reg_v_steps_1 = call float @llvm.zgpu.global.fget.reg.f32.p0v2i32(<2 x i32>* @v_steps, i32 1, i32 1)
  %flat.x = call float @llvm.zgpu.interpolate.f32(i32 0, float %reg_v_steps_0, i32 0, i32 2, <2 x float> undef)
  %flat.y = call float @llvm.zgpu.interpolate.f32(i32 0, float %reg_v_steps_1, i32 1, i32 2, <2 x float> undef)

  %stay = bitcast float %flat.x to i32
  br label %top

top:
  %i = phi i32 [ 0, %0 ], [ %i.new, %top ], [ %i.new, %twice ]
  %v = phi float [ %uv.x, %0 ], [ %sum, %top ], [ %doubled, %twice ]
  %slope = call float @llvm.zgpu.dsx.f32(float %v)
  %sum = fadd float %v, %slope
  %i.new = add nsw i32 %i, 1
  %stays = icmp eq i32 %i, %stay
  br i1 %stays, label %top, label %twice

twice:
  %doubled = fmul float %sum, 2.0
  %more = icmp slt i32 %i.new, 4
  br i1 %more, label %top, label %done

done:
  %o.0 = insertelement <4 x float> undef, float %doubled, i64 0
  %o.1 = insertelement <4 x float> %o.0, float %sum, i64 1
  %o.2 = insertelement <4 x float> %o.1, float %slope, i64 2
  %o = insertelement <4 x float> %o.2, float %v, i64 3
  call void @llvm.zgpu.global.fset.reg.p0f32.v4f32(float* bitcast (<4 x float>* @o_colour to float*), <4 x float> %o, i32 0, i32 4)
  ret void
}

declare float @llvm.zgpu.dsx.f32(float) #1
declare <2 x float> @llvm.zgpu.global.fget.reg.v2f32.p0f32(float* nocapture, i32, i32) #0
declare float @llvm.zgpu.global.fget.reg.f32.p0v2f32(<2 x float>* nocapture, i32, i32) #0
declare float @llvm.zgpu.global.fget.reg.f32.p0v2i32(<2 x i32>* nocapture, i32, i32) #0
declare float @llvm.zgpu.interpolate.f32(i32, float, i32, i32, <2 x float>) #0
declare <2 x float> @llvm.zgpu.fcreate.map2.v2f32.f32(float, float) #1
declare <4 x half> @llvm.zgpu.fsample.v4f16.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32) #2
declare void @llvm.zgpu.kill(i1) #0
declare void @llvm.zgpu.global.fset.reg.p0f32.v4f32(float* nocapture, <4 x float>, i32, i32) #0

attributes #0 = { nounwind }
attributes #1 = { nounwind readnone }
attributes #2 = { nounwind readonly }

; What the back end reads.
!zgpu.module.shader.stage = !{!2}
!zgpu.constant_store.limits = !{!4}
!zgpu.constant_store.reg.index.limits = !{!18}
!zgpu_no_base_pointers = !{}
!zgpu_uav_sizes_in_elements = !{}
!zgpu.symbols.const = !{!8}
!zgpu.symbols.input = !{!9, !10, !19}
!zgpu.symbols.output = !{!11}

; Set, texture slot, sampler slot, number, access, kind (1: texture) ...
!0 = !{!1}
!1 = !{i32 0, i32 0, i32 0, i32 1, i32 0, i32 1, i32 0, i32 0, i32 0}

!2 = !{i32 4}
!4 = !{i32 192}
!18 = !{i32 768}

; The varyings have the locations that the vertex shader writes.
!8 = !{i16* @u_image, i32 14, i32 1, i64 u0x10080060000000, i32 u0x40003, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 -1, i32 0}
!9 = !{<2 x float>* @v_uv, i32 9, i32 2, i64 u0x40000040000004, i32 u0xC0023, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 -1, i32 0}
!10 = !{<2 x i32>* @v_steps, i32 9, i32 2, i64 u0x20400040000000, i32 u0xC0016, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 -1, i32 0}
!19 = !{<2 x float>* @__tessaly_BARY_Coordinate_center, i32 13, i32 2, i64 0, i32 u0xC0923, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
!11 = !{<4 x float>* @o_colour, i32 5, i32 4, i64 u0x80000000, i32 u0x3C0024, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 -1, i32 0}

; Left over from the stages before. The back end passes over all of this.
!llvm.module.flags = !{!12, !13, !14, !15, !16, !17}
!zgpu_mediump = !{}
!zgpu.allow.fp.conv.folding = !{}
!zrodeza_shader_data = !{!3}
!zgpu.balance.mode = !{!20}
!zgpu.named_addrspace.bases = !{!5, !6, !7}
!zrodeza_default_ubo_size = !{!20}

!3 = !{<3 x i32> <i32 1, i32 0, i32 0>}
!5 = !{<2 x float>* @v_uv}
!6 = !{<2 x i32>* @v_steps}
!7 = !{<4 x float>* @o_colour}
!20 = !{i32 0}
!12 = !{i32 1, !"simplifycfg.ifconvert.threshold", i32 30}
!13 = !{i32 1, !"simplifycfg.ifconvert.threshold.uniform", i32 7}
!14 = !{i32 1, !"simplifycfg.support.extra.instr", i32 1}
!15 = !{i32 1, !"instcombine.max.iterations", i32 0}
!16 = !{i32 1, !"instcombine.disable.fortified.lib.calls", i32 1}
!17 = !{i32 1, !"loopunroll.unroll.factor", i32 0}
