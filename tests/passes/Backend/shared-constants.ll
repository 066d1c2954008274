; RUN: zgpu-run -run-pass=preamble-preload --chip=q100v1 %s | FileCheck %s
;
; Component 64 of the shared constants lies in the second part of a read of 65.
; CHECK: @[[Second:sharedConstants_c64]] = internal addrspace(2) global float
; CHECK: call void @llvm.zgpu.stsc.p2f32(float addrspace(2)* @[[Second]], i32 64, i32 1)
; CHECK: @llvm.zgpu.global.fget.reg.f32.p2f32(float addrspace(2)* @[[Second]], i32 0, i32 1)
source_filename = "0_fs"
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v64:64:64-v96:128:128"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 1, i32 15, i32 0, i32 0>, align 16
@v_loc0 = external global <4 x float>, align 16
@o_loc0 = external global <4 x float>, align 16
@"$UBO_5" = global { <4 x float>, <4 x float> } zeroinitializer
@__tessaly_DXMetaInfo = constant [48 x i32] [i32 0, i32 16, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0], align 16
@__tessaly_PSMetaInfo = constant [12 x i32] zeroinitializer, align 16
@"$BindlessBasesPtrs" = global [32 x <2 x i32>] zeroinitializer
@__tessaly_BARY_Coordinate_center = global <2 x float> undef, align 16

define void @main() {
  %r = call <65 x float> @llvm.zgpu.fget.sc.reg.v65f32.p0i32(i32* null, i32 0, i32 65)
  %a = extractelement <65 x float> %r, i32 64
  %v = insertelement <4 x float> zeroinitializer, float %a, i64 0
  call void @llvm.zgpu.global.fset.reg.p0f32.v4f32(float* getelementptr inbounds (<4 x float>, <4 x float>* @o_loc0, i32 0, i32 0), <4 x float> %v, i32 0, i32 4)
  ret void
}
declare <65 x float> @llvm.zgpu.fget.sc.reg.v65f32.p0i32(i32*, i32, i32) #0


declare float @llvm.zgpu.global.fget.reg.f32.p0v4f32(<4 x float>* nocapture, i32, i32) #0

declare <2 x float> @llvm.zgpu.global.fget.reg.v2f32.p0f32(float* nocapture, i32, i32) #0

declare float @llvm.zgpu.interpolate.f32(i32, float, i32, i32, <2 x float>) #0

declare void @llvm.zgpu.global.fset.reg.p0f32.v4f32(float* nocapture, <4 x float>, i32, i32) #0

declare <4 x i32> @llvm.zgpu.ldc.v4i32(i32, i32, i32, i32, i32, i32) #1

declare <4 x float> @llvm.zgpu.load.readonly.memory.v4f32.p1v4f32(<4 x float> addrspace(1)* nocapture, i32, i32, i32) #2

attributes #0 = { nounwind }
attributes #1 = { nounwind readnone }
attributes #2 = { nounwind readonly }

!zgpu.module.shader.stage = !{!0}
!zgpu_mediump = !{}
!zgpu.subgroupsize.is.compilerchoice = !{}
!zgpu.subgroupsize = !{!1}
!zgpu.subgroupsize_log2 = !{!2}
!zgpu.named_addrspace.bases = !{!3, !4, !5, !6}
!zgpu.symbols.input = !{!7, !8}
!zgpu.symbols.output = !{!9}
!zgpu.symbols.const = !{!10}
!zrodeza_cb_locations = !{!11, !12}
!zgpu.allow.fp.conv.folding = !{}
!zrodeza_shader_data = !{!13}
!zgpu_no_base_pointers = !{}
!zgpu_uav_sizes_in_elements = !{}
!zgpu.constant_store.limits = !{!14}
!zgpu.bindless.descriptor.size = !{!15}
!llvm.module.flags = !{!16, !17, !18, !19, !20, !21}
!zgpu.bindless.cb = !{}
!resource_bindless_info = !{!22}
!zrodeza_default_ubo_size = !{!23}
!cb_used_for_global_base = !{!24, !25}

!0 = !{i32 4}
!1 = !{i32 64}
!2 = !{i32 6}
!3 = !{{ <4 x float>, <4 x float> }* @"$UBO_5"}
!4 = !{<4 x float>* @v_loc0}
!5 = !{<4 x float>* @o_loc0}
!6 = !{[32 x <2 x i32>]* @"$BindlessBasesPtrs"}
!7 = !{<4 x float>* @v_loc0, i32 9, i32 4, i64 18014399583223808, i32 3932196, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 -1, i32 0}
!8 = !{<2 x float>* @__tessaly_BARY_Coordinate_center, i32 13, i32 2, i64 0, i32 788771, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
!9 = !{<4 x float>* @o_loc0, i32 5, i32 4, i64 2147483648, i32 3932196, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 -1, i32 0}
!10 = !{{ <4 x float>, <4 x float> }* @"$UBO_5", i32 1, i32 1, i64 2684354560, i32 262152, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
!11 = !{{ <4 x float>, <4 x float> }* @"$UBO_5", <13 x i32> <i32 0, i32 0, i32 0, i32 0, i32 32, i32 0, i32 0, i32 0, i32 11, i32 64, i32 0, i32 0, i32 0>}
!12 = !{[32 x <2 x i32>]* @"$BindlessBasesPtrs", <13 x i32> <i32 14, i32 -1, i32 0, i32 0, i32 256, i32 0, i32 0, i32 -1, i32 0, i32 64, i32 0, i32 -1, i32 -1>}
!13 = !{<3 x i32> zeroinitializer}
!14 = !{i32 192}
!15 = !{i32 64, i32 64, i32 64, i32 64}
!16 = !{i32 1, !"simplifycfg.ifconvert.threshold", i32 30}
!17 = !{i32 1, !"simplifycfg.ifconvert.threshold.uniform", i32 7}
!18 = !{i32 1, !"simplifycfg.support.extra.instr", i32 1}
!19 = !{i32 1, !"instcombine.max.iterations", i32 0}
!20 = !{i32 1, !"instcombine.disable.fortified.lib.calls", i32 1}
!21 = !{i32 1, !"loopunroll.unroll.factor", i32 0}
!22 = !{<8 x i32> <i32 0, i32 2, i32 0, i32 0, i32 11, i32 0, i32 0, i32 1>}
!23 = !{i32 0}
!24 = !{<4 x i32> <i32 0, i32 1, i32 14, i32 0>}
!25 = !{<4 x i32> <i32 0, i32 0, i32 14, i32 1>}
