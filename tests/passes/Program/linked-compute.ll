; RUN: grep '^; [grub]' %s > %t.ll
; RUN: zgpu-run -run-pass=LowerNamedPointers %s | grep -v '^;' >> %t.ll
; RUN: zgpu-exec %t.ll
;
; A linked shader runs after the lowering. Each group copies eight numbers into shared memory and adds up
; weighted neighbours.
;
; groups    2 1 1
; uniform 0 f32  1 0 0 0 | 2 0 0 0 | 3 0 0 0 | 0 0 0 0
; uniform 0 i32  3
; uniform 0 f32  4
; buffer  0 f32  1 2 3 4 5 6 7 8 | 10 0 0 0 0.5 0 0 -1
; buffer  1 f32  16 * 0
; result  1 f32  44 56 68 80 44 56 36 48 | 23 0 2 -6 61 -4 40 -2

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v64:64:64-v96:128:128"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>, align 16
@__tessaly_DXMetaInfo = constant [48 x i32] [
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0,
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0,
  i32 0, i32 3, i32 0, i32 0, i32 0, i32 0, i32 0, i32 3,
  i32 0, i32 3, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0,
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0,
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0], align 16

@"params_$id_5" = addrspace(8388608) global { [4 x <4 x float>], i32, float } zeroinitializer, align 4
@"src_$id_7" = addrspace(8388609) global { [0 x float] } zeroinitializer, align 4
@"dst_$id_9" = addrspace(8388610) global { [0 x float] } zeroinitializer, align 4
@part = addrspace(8388611) global [8 x float] zeroinitializer, align 4

@"$specConst_11" = external global i32, align 4
@gl_LocalInvocationID = external global <3 x i32>, align 16
@gl_GlobalInvocationID = external global <3 x i32>, align 16
@gl_WorkGroupID = external global <3 x i32>, align 16

define void @main() {
entry:
  call void @llvm.opencl.reqd.work.group.size(i32 8, i32 1, i32 1)
  %k = call i32 @llvm.opencl.get.local.id(i32 0), !range !0
  %group = call i32 @llvm.opencl.get.group.id(i32 0), !range !1
  %first = shl nuw nsw i32 %group, 5
  %own.offset = shl nuw nsw i32 %k, 2
  %offset = or i32 %first, %own.offset, !zgpu.named.ptr.addr !2
  %src.at = inttoptr i32 %offset to float addrspace(8388609)*, !alignment !3
  %x = load float, float addrspace(8388609)* %src.at, align 4
  %own = getelementptr [8 x float], [8 x float] addrspace(8388611)* null, i32 0, i32 %k
  store float %x, float addrspace(8388611)* %own, align 4
  fence syncscope("zgpu.3.4") acq_rel
  call void @llvm.tessaly.barrier(i32 3)
  %taps = load i32, i32 addrspace(8388608)* inttoptr (i32 64 to i32 addrspace(8388608)*), align 64
  %none = icmp eq i32 %taps, 0
  br i1 %none, label %after, label %body

body:
  %sum = phi float [ 0.000000e+00, %entry ], [ %sum.next, %body ]
  %t = phi i32 [ 0, %entry ], [ %t.next, %body ]
  %row.offset = shl i32 %t, 4
  %row.at = inttoptr i32 %row.offset to <4 x float> addrspace(8388608)*, !alignment !4, !range_info !5
  %row = load <4 x float>, <4 x float> addrspace(8388608)* %row.at, align 16
  %w = extractelement <4 x float> %row, i64 0
  %away = shl i32 %t, 1
  %from = add i32 %away, %k
  %wrapped = and i32 %from, 7
  %there = getelementptr [8 x float], [8 x float] addrspace(8388611)* null, i32 0, i32 %wrapped
  %neighbour = load float, float addrspace(8388611)* %there, align 4
  %term = fmul reassoc nnan ninf nsz arcp contract float %w, %neighbour
  %sum.next = fadd reassoc nnan ninf nsz arcp contract float %sum, %term
  %t.next = add nuw i32 %t, 1
  %last = icmp eq i32 %t.next, %taps
  br i1 %last, label %after, label %body

after:
  %sum.end = phi float [ 0.000000e+00, %entry ], [ %sum.next, %body ]
  %gain = load float, float addrspace(8388608)* inttoptr (i32 68 to float addrspace(8388608)*), align 4, !relaxed !2
  %gain.half = fptrunc float %gain to half
  %scale = fmul reassoc nnan ninf nsz arcp contract half %gain.half, 0xH3800
  %scale.wide = fpext half %scale to float
  %result = fmul reassoc nnan ninf nsz arcp contract float %sum.end, %scale.wide
  %dst.at = inttoptr i32 %offset to float addrspace(8388610)*, !alignment !3
  store float %result, float addrspace(8388610)* %dst.at, align 4
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32) #0
declare i32 @llvm.opencl.get.local.id(i32) #1
declare i32 @llvm.opencl.get.group.id(i32) #2
declare void @llvm.tessaly.barrier(i32) #0

attributes #0 = { nounwind }
attributes #1 = { nounwind readnone }
attributes #2 = { nounwind readonly }

!zgpu.module.shader.stage = !{!6}
!zgpu_mediump = !{}
!zgpu.subgroupsize = !{!7}
!zgpu.subgroupsize_log2 = !{!8}
!zgpu.subgroupsize.is.compilerchoice = !{}

!zrodeza_has_spec_const = !{}
!zgpu.allow.fp.conv.folding = !{}
!zgpu.workgroup.size = !{!9}
!llvm.module.flags = !{!10, !11, !12, !50, !51, !52, !53, !54, !55}

!zrodeza_shader_data = !{!13}
!zgpu_no_base_pointers = !{}
!zgpu_uav_sizes_in_elements = !{}
!zgpu.constant_store.limits = !{!14}
!zgpu.bindless.descriptor.size = !{!15}

!zgpu.named_addrspace.bases = !{!20, !21, !22, !23, !24}
!zgpu.symbols.const = !{!30, !31}
!zgpu.symbols.buffer = !{!32, !33}
!zgpu.symbols.shared = !{!34}
!zrodeza_cb_locations = !{!40}
!zgpu.symbols.input = !{}
!zgpu.preamble.const = !{}
!zgpu.symbols.output = !{}
!zrodeza_default_ubo_size = !{!60}

!0 = !{i32 0, i32 8}
!1 = !{i32 0, i32 65535}
!2 = !{null}
!3 = !{i32 4}
!4 = !{i32 16}
!5 = !{i32 0, i32 64}
!6 = !{i32 5}
!7 = !{i32 64}
!8 = !{i32 6}
!9 = !{i32 8}
!10 = !{i32 1, !"llvm.workgroup_count_limit_x", i32 65535}
!11 = !{i32 1, !"llvm.workgroup_count_limit_y", i32 65535}
!12 = !{i32 1, !"llvm.workgroup_count_limit_z", i32 65535}
!13 = !{<3 x i32> zeroinitializer}
!14 = !{i32 192}
!15 = !{i32 64, i32 64, i32 64, i32 64}

!20 = !{{ [4 x <4 x float>], i32, float } addrspace(8388608)* @"params_$id_5"}
!21 = !{{ [0 x float] } addrspace(8388609)* @"src_$id_7"}
!22 = !{{ [0 x float] } addrspace(8388610)* @"dst_$id_9"}
!23 = !{[8 x float] addrspace(8388611)* @part}
!24 = !{i32* @"$specConst_11"}

!30 = !{i32* @"$specConst_11", i32 0, i32 1, i64 0, i32 u0x40004, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 -1, i32 0}
!31 = !{{ [4 x <4 x float>], i32, float } addrspace(8388608)* @"params_$id_5", i32 1, i32 1, i64 u0xA0000000, i32 u0x40008, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
!32 = !{{ [0 x float] } addrspace(8388609)* @"src_$id_7", i32 24, i32 1, i64 u0xE0000000, i32 u0x40008, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 1, i32 0}
!33 = !{{ [0 x float] } addrspace(8388610)* @"dst_$id_9", i32 24, i32 1, i64 u0xE0000001, i32 u0x40008, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 2, i32 0}
!34 = !{[8 x float] addrspace(8388611)* @part, i32 26, i32 1, i64 u0xF0000000, i32 u0x40008, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 -1, i32 0}
!40 = !{{ [4 x <4 x float>], i32, float } addrspace(8388608)* @"params_$id_5", <13 x i32> <i32 0, i32 0, i32 0, i32 0, i32 80, i32 0, i32 0, i32 0, i32 0, i32 64, i32 0, i32 -1, i32 -1>}

!50 = !{i32 1, !"simplifycfg.ifconvert.threshold", i32 30}
!51 = !{i32 1, !"simplifycfg.ifconvert.threshold.uniform", i32 7}
!52 = !{i32 1, !"simplifycfg.support.extra.instr", i32 1}
!53 = !{i32 1, !"instcombine.max.iterations", i32 0}
!54 = !{i32 1, !"instcombine.disable.fortified.lib.calls", i32 1}
!55 = !{i32 1, !"loopunroll.unroll.factor", i32 0}
!60 = !{i32 0}
