; A blur of 32 numbers with five halves as weights; beyond the ends the last number counts.
;
; groups 1 1 1
; buffer 0 f32  39 46 35 62 33 37 43 22 1 60 32 41 35 59 36 45
; buffer 0 f32  44 35 44 52 44 22 57 46 42 18 21 25 46 61 36 10
; buffer 1 f32  32 * 0
; result 1 f32  40.5 42.0625 44.625 45.4375 42.0 38.125 33.0 25.3125 25.5625 34.6875 39.5 39.5625 42.375 45.25 44.4375 42.75
; result 1 f32  41.5 41.1875 43.75 45.0625 41.3125 39.625 43.75 44.5 36.625 26.9375 24.125 31.0625 42.3125 45.5625 34.75 19.6875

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
  call void @llvm.opencl.reqd.work.group.size(i32 32, i32 1, i32 1)
  %i = call i32 @llvm.opencl.get.local.id(i32 0), !range !5
  %x.load = call <1 x float> @llvm.zgpu.load.uav.v1f32.i32(i32 2, i32 -1, i32 0, i32 %i), !resource_usage !10
  %x = extractelement <1 x float> %x.load, i32 0
  %h = fptrunc float %x to half
  %offset = shl nuw nsw i32 %i, 1
  %own = inttoptr i32 %offset to half addrspace(3)*
  store half %h, half addrspace(3)* %own, align 2
  call void @llvm.tessaly.barrier(i32 3)
  %at0 = add nsw i32 %i, -2
  %low0 = icmp sgt i32 %at0, 0
  %from0 = select i1 %low0, i32 %at0, i32 0
  %high0 = icmp slt i32 %from0, 31
  %tap0 = select i1 %high0, i32 %from0, i32 31
  %offset0 = shl i32 %tap0, 1
  %place0 = inttoptr i32 %offset0 to half addrspace(3)*
  %value0 = load half, half addrspace(3)* %place0, align 2
  %part0 = fmul reassoc nnan ninf nsz arcp contract half %value0, 0xH2C00
  %sum0 = fadd reassoc nnan ninf nsz arcp contract half 0xH0000, %part0
  %at1 = add nsw i32 %i, -1
  %low1 = icmp sgt i32 %at1, 0
  %from1 = select i1 %low1, i32 %at1, i32 0
  %high1 = icmp slt i32 %from1, 31
  %tap1 = select i1 %high1, i32 %from1, i32 31
  %offset1 = shl i32 %tap1, 1
  %place1 = inttoptr i32 %offset1 to half addrspace(3)*
  %value1 = load half, half addrspace(3)* %place1, align 2
  %part1 = fmul reassoc nnan ninf nsz arcp contract half %value1, 0xH3400
  %sum1 = fadd reassoc nnan ninf nsz arcp contract half %sum0, %part1
  %at2 = add nsw i32 %i, 0
  %low2 = icmp sgt i32 %at2, 0
  %from2 = select i1 %low2, i32 %at2, i32 0
  %high2 = icmp slt i32 %from2, 31
  %tap2 = select i1 %high2, i32 %from2, i32 31
  %offset2 = shl i32 %tap2, 1
  %place2 = inttoptr i32 %offset2 to half addrspace(3)*
  %value2 = load half, half addrspace(3)* %place2, align 2
  %part2 = fmul reassoc nnan ninf nsz arcp contract half %value2, 0xH3600
  %sum2 = fadd reassoc nnan ninf nsz arcp contract half %sum1, %part2
  %at3 = add nsw i32 %i, 1
  %low3 = icmp sgt i32 %at3, 0
  %from3 = select i1 %low3, i32 %at3, i32 0
  %high3 = icmp slt i32 %from3, 31
  %tap3 = select i1 %high3, i32 %from3, i32 31
  %offset3 = shl i32 %tap3, 1
  %place3 = inttoptr i32 %offset3 to half addrspace(3)*
  %value3 = load half, half addrspace(3)* %place3, align 2
  %part3 = fmul reassoc nnan ninf nsz arcp contract half %value3, 0xH3400
  %sum3 = fadd reassoc nnan ninf nsz arcp contract half %sum2, %part3
  %at4 = add nsw i32 %i, 2
  %low4 = icmp sgt i32 %at4, 0
  %from4 = select i1 %low4, i32 %at4, i32 0
  %high4 = icmp slt i32 %from4, 31
  %tap4 = select i1 %high4, i32 %from4, i32 31
  %offset4 = shl i32 %tap4, 1
  %place4 = inttoptr i32 %offset4 to half addrspace(3)*
  %value4 = load half, half addrspace(3)* %place4, align 2
  %part4 = fmul reassoc nnan ninf nsz arcp contract half %value4, 0xH2C00
  %sum4 = fadd reassoc nnan ninf nsz arcp contract half %sum3, %part4
  %wide = fpext half %sum4 to float
  %bits = bitcast float %wide to i32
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
!5 = !{i32 0, i32 32}
!6 = !{i32 0, i32 65535}
!7 = !{i32 64}

!10 = !{!11}
!11 = !{i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0}
!12 = !{!13}
!13 = !{i32 0, i32 1, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0}
