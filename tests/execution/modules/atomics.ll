; Atomics that the GPU has no instruction for, on places that all work items share: they become loops.
;
;   kernel void sum(global float *f, global long *l, global int *n) {
;     atomic_fetch_add(f, id + 0.5f); atomic_fetch_add(l, 0x7fffffffL * id); n[id] = nand;
;   }
;
; kernel    sum
; groups    2 1 1
; pointer 0 f32  1 0
; pointer 1 i32  -1 5 7 7
; pointer 2 i32  0 1 2 3 4 5 6 7
; result  0 f32  33 0
; result  1 i32  -29 19 7 7
; result  2 i32  -1 -2 -1 -2 -5 -6 -5 -6

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

define void @sum(float addrspace(1)* %f, i64 addrspace(1)* %l, i32 addrspace(1)* %n) #0 {
  call void @llvm.opencl.reqd.work.group.size(i32 4, i32 1, i32 1)
  %id = call i32 @llvm.opencl.get.global.id(i32 0)
  %id.float = uitofp i32 %id to float
  %x = fadd float %id.float, 5.000000e-01
  %old.float = atomicrmw fadd float addrspace(1)* %f, float %x monotonic
  %id.long = zext i32 %id to i64
  %y = mul i64 %id.long, 2147483647
  %old.long = atomicrmw add i64 addrspace(1)* %l, i64 %y monotonic
  %place = getelementptr inbounds i32, i32 addrspace(1)* %n, i32 %id
  %old = atomicrmw nand i32 addrspace(1)* %place, i32 5 monotonic
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32) #1
declare i32 @llvm.opencl.get.global.id(i32) #2

attributes #0 = { nounwind "kernel" }
attributes #1 = { nounwind }
attributes #2 = { nounwind readonly }

!opencl.kernels = !{!0}
!0 = !{void (float addrspace(1)*, i64 addrspace(1)*, i32 addrspace(1)*)* @sum, !1}
!1 = !{!"arg_name_type", !"float*", !"long*", !"int*"}
