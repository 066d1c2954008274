; A bitonic sort of 64 numbers in shared memory: loops in loops, with a barrier after each exchange.
;
; groups 1 1 1
; buffer 0 i32  137 -239 259 -133 314 207 465 361 257 167 444 42 -471 360 -24 294
; buffer 0 i32  465 -245 164 -447 422 -340 -385 -120 -20 389 -248 -111 56 -396 87 -245
; buffer 0 i32  -487 248 -279 -83 -214 -314 438 388 284 -102 -337 280 316 -427 -358 132
; buffer 0 i32  132 -45 -371 -365 -499 495 392 -495 -286 292 -280 483 -331 393 -330 -204
; buffer 1 i32  64 * 0
; result 1 i32  -499 -495 -487 -471 -447 -427 -396 -385 -371 -365 -358 -340 -337 -331 -330 -314
; result 1 i32  -286 -280 -279 -248 -245 -245 -239 -214 -204 -133 -120 -111 -102 -83 -45 -24
; result 1 i32  -20 42 56 87 132 132 137 164 167 207 248 257 259 280 284 292
; result 1 i32  294 314 316 360 361 388 389 392 393 422 438 444 465 465 483 495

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
  %v.load = call <1 x i32> @llvm.zgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 0, i32 %i), !resource_usage !10
  %v = extractelement <1 x i32> %v.load, i32 0
  %offset = shl nuw nsw i32 %i, 2
  %own = inttoptr i32 %offset to i32 addrspace(3)*
  store i32 %v, i32 addrspace(3)* %own, align 4
  call void @llvm.tessaly.barrier(i32 3)
  br label %outer

outer:
  %size = phi i32 [ 2, %entry ], [ %size.next, %outer.next ]
  %half = lshr i32 %size, 1
  br label %inner

inner:
  %distance = phi i32 [ %half, %outer ], [ %distance.next, %inner.next ]
  %partner = xor i32 %i, %distance
  %leads = icmp ugt i32 %partner, %i
  br i1 %leads, label %compare, label %inner.next

compare:
  %partner.offset = shl i32 %partner, 2
  %other = inttoptr i32 %partner.offset to i32 addrspace(3)*
  %a = load i32, i32 addrspace(3)* %own, align 4
  %b = load i32, i32 addrspace(3)* %other, align 4
  %direction = and i32 %i, %size
  %is.up = icmp eq i32 %direction, 0
  %is.greater = icmp sgt i32 %a, %b
  %swaps = icmp eq i1 %is.up, %is.greater
  br i1 %swaps, label %swap, label %inner.next

swap:
  store i32 %b, i32 addrspace(3)* %own, align 4
  store i32 %a, i32 addrspace(3)* %other, align 4
  br label %inner.next

inner.next:
  call void @llvm.tessaly.barrier(i32 3)
  %distance.next = lshr i32 %distance, 1
  %inner.again = icmp ne i32 %distance.next, 0
  br i1 %inner.again, label %inner, label %outer.next

outer.next:
  %size.next = shl i32 %size, 1
  %outer.again = icmp ule i32 %size.next, 64
  br i1 %outer.again, label %outer, label %finish

finish:
  %sorted = load i32, i32 addrspace(3)* %own, align 4
  %data = insertelement <1 x i32> undef, i32 %sorted, i32 0
  call void @llvm.zgpu.store.uav.i32.v1i32(i32 2, i32 -1, i32 1, i32 %i, <1 x i32> %data), !resource_usage !12
  ret void
}

declare <1 x i32> @llvm.zgpu.load.uav.v1i32.i32(i32, i32, i32, i32) #2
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
!7 = !{i32 256}

!10 = !{!11}
!11 = !{i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0}
!12 = !{!13}
!13 = !{i32 0, i32 1, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0}
