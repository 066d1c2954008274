; groups    2 1 1
; uniform 0 f32  1 0 0 0 | 2 0 0 0 | 3 0 0 0 | 0 0 0 0
; uniform 0 i32  3
; uniform 0 f32  4
; buffer  0 f32  1 2 3 4 5 6 7 8 | 10 0 0 0 0.5 0 0 -1
; buffer  1 f32  16 * 0
; result  1 f32  44 56 68 80 44 56 36 48 | 23 0 2 -6 61 -4 40 -2
source_filename = "/work/desks/waits/tests/passes/Program/linked-compute.ll"
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v64:64:64-v96:128:128"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>, align 16
@__tessaly_DXMetaInfo = constant [48 x i32] [i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 3, i32 0, i32 0, i32 0, i32 0, i32 0, i32 3, i32 0, i32 3, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0], align 16
@"params_$id_5" = global { [4 x <4 x float>], i32, float } zeroinitializer
@"src_$id_7" = addrspace(1) global { [0 x float] } zeroinitializer
@"dst_$id_9" = addrspace(1) global { [0 x float] } zeroinitializer
@part = global [8 x float] zeroinitializer
@"$specConst_11" = external global i32, align 4
@gl_LocalInvocationID = external global <3 x i32>, align 16
@gl_GlobalInvocationID = external global <3 x i32>, align 16
@gl_WorkGroupID = external global <3 x i32>, align 16

define void @main() {
entry:
  call void @llvm.opencl.reqd.work.group.size(i32 8, i32 1, i32 1)
  %k = call i32 @llvm.opencl.get.local.id(i32 0), !range !29
  %group = call i32 @llvm.opencl.get.group.id(i32 0), !range !30
  %0 = shl i32 %group, 3
  %1 = add i32 %0, %k
  %2 = call <1 x float> @llvm.zgpu.load.uav.v1f32.i32(i32 2, i32 -1, i32 0, i32 %1), !resource_usage !31
  %3 = extractelement <1 x float> %2, i64 0
  %4 = shl i32 %k, 2
  %5 = inttoptr i32 %4 to float addrspace(3)*
  store float %3, float addrspace(3)* %5, align 4
  fence syncscope("zgpu.3.4") acq_rel
  call void @llvm.tessaly.barrier(i32 3)
  %6 = call <4 x i32> @llvm.zgpu.ldc.v4i32(i32 160, i32 -1, i32 0, i32 4, i32 0, i32 80), !resource_usage !31
  %7 = extractelement <4 x i32> %6, i32 0
  %none = icmp eq i32 %7, 0
  br i1 %none, label %after, label %body

body:                                             ; preds = %body, %entry
  %sum = phi float [ 0.000000e+00, %entry ], [ %sum.next, %body ]
  %t = phi i32 [ 0, %entry ], [ %t.next, %body ]
  %8 = call <4 x float> @llvm.zgpu.ldc.v4f32(i32 160, i32 -1, i32 0, i32 %t, i32 0, i32 80), !resource_usage !31
  %9 = extractelement <4 x float> %8, i32 0
  %away = shl i32 %t, 1
  %from = add i32 %away, %k
  %wrapped = and i32 %from, 7
  %10 = shl i32 %wrapped, 2
  %11 = inttoptr i32 %10 to float addrspace(3)*
  %12 = load float, float addrspace(3)* %11, align 4
  %term = fmul reassoc nnan ninf nsz arcp contract float %9, %12
  %sum.next = fadd reassoc nnan ninf nsz arcp contract float %sum, %term
  %t.next = add nuw i32 %t, 1
  %last = icmp eq i32 %t.next, %7
  br i1 %last, label %after, label %body

after:                                            ; preds = %body, %entry
  %sum.end = phi float [ 0.000000e+00, %entry ], [ %sum.next, %body ]
  %13 = call <4 x float> @llvm.zgpu.ldc.v4f32(i32 160, i32 -1, i32 0, i32 4, i32 0, i32 80), !resource_usage !31
  %14 = extractelement <4 x float> %13, i32 1
  %gain.half = fptrunc float %14 to half
  %scale = fmul reassoc nnan ninf nsz arcp contract half %gain.half, 0xH3800
  %scale.wide = fpext half %scale to float
  %result = fmul reassoc nnan ninf nsz arcp contract float %sum.end, %scale.wide
  %15 = shl i32 %group, 3
  %16 = add i32 %15, %k
  %17 = bitcast float %result to i32
  %18 = insertelement <1 x i32> undef, i32 %17, i64 0
  call void @llvm.zgpu.store.uav.i32.v1i32(i32 2, i32 -1, i32 1, i32 %16, <1 x i32> %18), !resource_usage !33
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32) #0

declare i32 @llvm.opencl.get.local.id(i32) #1

declare i32 @llvm.opencl.get.group.id(i32) #2

declare void @llvm.tessaly.barrier(i32) #0

declare <1 x float> @llvm.zgpu.load.uav.v1f32.i32(i32, i32, i32, i32) #2

declare <4 x i32> @llvm.zgpu.ldc.v4i32(i32, i32, i32, i32, i32, i32) #1

declare <4 x float> @llvm.zgpu.ldc.v4f32(i32, i32, i32, i32, i32, i32) #1

declare void @llvm.zgpu.store.uav.i32.v1i32(i32, i32, i32, i32, <1 x i32>) #0

attributes #0 = { nounwind }
attributes #1 = { nounwind readnone }
attributes #2 = { nounwind readonly }

!zgpu.module.shader.stage = !{!0}
!zgpu_mediump = !{}
!zgpu.subgroupsize = !{!1}
!zgpu.subgroupsize_log2 = !{!2}
!zgpu.subgroupsize.is.compilerchoice = !{}
!zrodeza_has_spec_const = !{}
!zgpu.allow.fp.conv.folding = !{}
!zgpu.workgroup.size = !{!3}
!llvm.module.flags = !{!4, !5, !6, !7, !8, !9, !10, !11, !12}
!zrodeza_shader_data = !{!13}
!zgpu_no_base_pointers = !{}
!zgpu_uav_sizes_in_elements = !{}
!zgpu.constant_store.limits = !{!14}
!zgpu.bindless.descriptor.size = !{!15}
!zgpu.named_addrspace.bases = !{!16, !17, !18, !19, !20}
!zgpu.symbols.const = !{!21, !22}
!zgpu.symbols.buffer = !{!23, !24}
!zgpu.symbols.shared = !{!25}
!zrodeza_cb_locations = !{!26}
!zgpu.symbols.input = !{}
!zgpu.preamble.const = !{}
!zgpu.symbols.output = !{}
!zrodeza_default_ubo_size = !{!27}
!zgpu.local.scratch.mem.used = !{!28}

!0 = !{i32 5}
!1 = !{i32 64}
!2 = !{i32 6}
!3 = !{i32 8}
!4 = !{i32 1, !"llvm.workgroup_count_limit_x", i32 65535}
!5 = !{i32 1, !"llvm.workgroup_count_limit_y", i32 65535}
!6 = !{i32 1, !"llvm.workgroup_count_limit_z", i32 65535}
!7 = !{i32 1, !"simplifycfg.ifconvert.threshold", i32 30}
!8 = !{i32 1, !"simplifycfg.ifconvert.threshold.uniform", i32 7}
!9 = !{i32 1, !"simplifycfg.support.extra.instr", i32 1}
!10 = !{i32 1, !"instcombine.max.iterations", i32 0}
!11 = !{i32 1, !"instcombine.disable.fortified.lib.calls", i32 1}
!12 = !{i32 1, !"loopunroll.unroll.factor", i32 0}
!13 = !{<3 x i32> zeroinitializer}
!14 = !{i32 192}
!15 = !{i32 64, i32 64, i32 64, i32 64}
!16 = !{{ [4 x <4 x float>], i32, float }* @"params_$id_5"}
!17 = !{{ [0 x float] } addrspace(1)* @"src_$id_7"}
!18 = !{{ [0 x float] } addrspace(1)* @"dst_$id_9"}
!19 = !{[8 x float]* @part}
!20 = !{i32* @"$specConst_11"}
!21 = !{i32* @"$specConst_11", i32 0, i32 1, i64 0, i32 262148, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 -1, i32 0}
!22 = !{{ [4 x <4 x float>], i32, float }* @"params_$id_5", i32 1, i32 1, i64 2684354560, i32 262152, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
!23 = !{{ [0 x float] } addrspace(1)* @"src_$id_7", i32 24, i32 1, i64 3758096384, i32 262152, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 1, i32 0}
!24 = !{{ [0 x float] } addrspace(1)* @"dst_$id_9", i32 24, i32 1, i64 3758096385, i32 262152, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 2, i32 0}
!25 = !{[8 x float]* @part, i32 26, i32 1, i64 4026531840, i32 262152, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 -1, i32 0}
!26 = !{{ [4 x <4 x float>], i32, float }* @"params_$id_5", <13 x i32> <i32 0, i32 0, i32 0, i32 0, i32 80, i32 0, i32 0, i32 0, i32 0, i32 64, i32 0, i32 -1, i32 -1>}
!27 = !{i32 0}
!28 = !{i32 32}
!29 = !{i32 0, i32 8}
!30 = !{i32 0, i32 65535}
!31 = !{!32}
!32 = !{i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0}
!33 = !{!34}
!34 = !{i32 0, i32 1, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0}
