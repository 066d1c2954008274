; The product of two 8x8 matrices, which lie in shared memory meanwhile.
;
; groups 1 1 1
; buffer 0 f32  2 -2 -2 -3 -2 4 1 -8 3 5 -3 -4 0 -6 2 1
; buffer 0 f32  -8 2 -6 1 3 1 7 2 -3 7 7 -3 -7 0 -8 3
; buffer 0 f32  4 -8 5 3 4 -8 6 -7 -3 -2 -5 -1 6 3 8 3
; buffer 0 f32  8 0 6 -5 3 1 -7 5 -6 -2 2 8 3 -4 2 0
; buffer 0 f32  -6 1 2 1 -3 -6 -4 1 7 -3 -7 -6 4 -7 -1 3
; buffer 0 f32  0 6 5 -4 -7 -7 7 2 -2 -4 -4 5 -5 -3 5 3
; buffer 0 f32  -4 -7 5 1 -4 6 -3 8 6 7 2 7 0 1 7 4
; buffer 0 f32  -4 -5 4 -3 7 2 -3 -6 7 0 8 8 3 -6 3 -7
; buffer 1 f32  64 * 0
; result 1 f32  -48 45 -42 -34 6 67 -28 33 -12 -66 -24 -75 69 -28 -103 -43
; result 1 f32  40 -103 -3 14 112 94 -24 -39 154 119 -51 -47 -16 -147 93 -6
; result 1 f32  -223 -68 49 -79 -89 58 -65 12 -11 -84 79 51 82 107 -38 -31
; result 1 f32  19 85 95 30 -87 -100 19 40 -38 -79 -5 7 -42 30 37 12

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
  call void @llvm.opencl.reqd.work.group.size(i32 64, i32 1, i32 1)
  %i = call i32 @llvm.opencl.get.local.id(i32 0), !range !5
  %a.load = call <1 x float> @llvm.zgpu.load.uav.v1f32.i32(i32 2, i32 -1, i32 0, i32 %i), !resource_usage !10
  %a = extractelement <1 x float> %a.load, i32 0
  %second = add nuw nsw i32 %i, 64
  %b.load = call <1 x float> @llvm.zgpu.load.uav.v1f32.i32(i32 2, i32 -1, i32 0, i32 %second), !resource_usage !10
  %b = extractelement <1 x float> %b.load, i32 0
  %a.offset = shl nuw nsw i32 %i, 2
  %b.offset = shl nuw nsw i32 %second, 2
  %a.own = inttoptr i32 %a.offset to float addrspace(3)*
  %b.own = inttoptr i32 %b.offset to float addrspace(3)*
  store float %a, float addrspace(3)* %a.own, align 4
  store float %b, float addrspace(3)* %b.own, align 4
  call void @llvm.tessaly.barrier(i32 3)
  %row = and i32 %i, -8
  %column = and i32 %i, 7
  br label %step

step:
  %k = phi i32 [ 0, %entry ], [ %k.next, %step ]
  %sum = phi float [ 0.0, %entry ], [ %sum.next, %step ]
  %left = add i32 %row, %k
  %left.offset = shl i32 %left, 2
  %left.place = inttoptr i32 %left.offset to float addrspace(3)*
  %x = load float, float addrspace(3)* %left.place, align 4
  %k.row = shl i32 %k, 3
  %right = add i32 %k.row, %column
  %right.offset = shl i32 %right, 2
  %right.far = add i32 %right.offset, 256
  %right.place = inttoptr i32 %right.far to float addrspace(3)*
  %y = load float, float addrspace(3)* %right.place, align 4
  %product = fmul reassoc nnan ninf nsz arcp contract float %x, %y
  %sum.next = fadd reassoc nnan ninf nsz arcp contract float %sum, %product
  %k.next = add nuw nsw i32 %k, 1
  %again = icmp ult i32 %k.next, 8
  br i1 %again, label %step, label %finish

finish:
  %bits = bitcast float %sum.next to i32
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
!5 = !{i32 0, i32 64}
!6 = !{i32 0, i32 65535}
!7 = !{i32 512}

!10 = !{!11}
!11 = !{i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0}
!12 = !{!13}
!13 = !{i32 0, i32 1, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0}
