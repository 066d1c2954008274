; A running sum over 128 numbers, in shared memory: more invocations than one wave has.
;
; groups    1 1 1
; buffer  0 f32  1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1 1
; buffer  0 f32  2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2 2
; buffer  1 f32  128 * 0
; result  1 f32  1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 16
; result  1 f32  17 18 19 20 21 22 23 24 25 26 27 28 29 30 31 32
; result  1 f32  33 34 35 36 37 38 39 40 41 42 43 44 45 46 47 48
; result  1 f32  49 50 51 52 53 54 55 56 57 58 59 60 61 62 63 64
; result  1 f32  66 68 70 72 74 76 78 80 82 84 86 88 90 92 94 96
; result  1 f32  98 100 102 104 106 108 110 112 114 116 118 120 122 124 126 128
; result  1 f32  130 132 134 136 138 140 142 144 146 148 150 152 154 156 158 160
; result  1 f32  162 164 166 168 170 172 174 176 178 180 182 184 186 188 190 192

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>, align 16
@__tessaly_DXMetaInfo = constant [48 x i32] [
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0,
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0,
  i32 0, i32 3, i32 0, i32 0, i32 0, i32 0, i32 0, i32 1,
  i32 0, i32 2, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0,
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0,
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0], align 16

define void @main() {
entry:
  call void @llvm.opencl.reqd.work.group.size(i32 128, i32 1, i32 1)
  %i = call i32 @llvm.opencl.get.local.id(i32 0), !range !5
  %x.load = call <1 x float> @llvm.zgpu.load.uav.v1f32.i32(i32 2, i32 -1, i32 0, i32 %i), !resource_usage !10
  %x = extractelement <1 x float> %x.load, i32 0
  %offset = shl nuw nsw i32 %i, 2
  %own = inttoptr i32 %offset to float addrspace(3)*
  store float %x, float addrspace(3)* %own, align 4
  call void @llvm.tessaly.barrier(i32 3)
  br label %step

step:
  %distance = phi i32 [ 1, %entry ], [ %twice, %next ]
  %sum = phi float [ %x, %entry ], [ %new, %next ]
  %has = icmp uge i32 %i, %distance
  br i1 %has, label %add, label %next

add:
  %other = sub i32 %i, %distance
  %other.offset = shl i32 %other, 2
  %place = inttoptr i32 %other.offset to float addrspace(3)*
  %before = load float, float addrspace(3)* %place, align 4
  %more = fadd float %sum, %before
  br label %next

next:
  %new = phi float [ %sum, %step ], [ %more, %add ]
  call void @llvm.tessaly.barrier(i32 3)
  store float %new, float addrspace(3)* %own, align 4
  call void @llvm.tessaly.barrier(i32 3)
  %twice = shl i32 %distance, 1
  %again = icmp ult i32 %twice, 128
  br i1 %again, label %step, label %finish

finish:
  %bits = bitcast float %new to i32
  %data = insertelement <1 x i32> undef, i32 %bits, i32 0
  call void @llvm.zgpu.store.uav.i32.v1i32(i32 2, i32 -1, i32 1, i32 %i, <1 x i32> %data), !resource_usage !12
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32) #0
declare i32 @llvm.opencl.get.local.id(i32) #1
declare <1 x float> @llvm.zgpu.load.uav.v1f32.i32(i32, i32, i32, i32) #2
declare void @llvm.tessaly.barrier(i32) #0
declare void @llvm.zgpu.store.uav.i32.v1i32(i32, i32, i32, i32, <1 x i32>) #0

attributes #0 = { nounwind }
attributes #1 = { nounwind readnone }
attributes #2 = { nounwind readonly }

!zgpu.module.shader.stage = !{!0}
!zgpu.constant_store.limits = !{!1}
!zgpu.constant_store.reg.index.limits = !{!2}
!zgpu.use.constant_ram_mode = !{!3, !4}
!zgpu.disable.tiled.wi.rasterization = !{}
!zgpu_no_base_pointers = !{}
!zgpu_uav_sizes_in_elements = !{}
!zgpu.local.scratch.mem.used = !{!7}

!0 = !{i32 5}
!1 = !{i32 192}
!2 = !{i32 512}
!3 = !{i32 0}
!4 = !{i32 3}
!5 = !{i32 0, i32 128}
!6 = !{i32 0, i32 65535}
!7 = !{i32 512}

!10 = !{!11}
!11 = !{i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0}
!12 = !{!13}
!13 = !{i32 0, i32 1, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0}
