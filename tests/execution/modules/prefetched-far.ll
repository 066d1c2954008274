; A prefetch takes both words of an address.
; kernel k
; pointer 0 i32 1 2 3 4
; pointer 1 i32 0
; result 1 i32 3

target datalayout = "e-p:64:64-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1_64-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
define void @k(i32 addrspace(1)* %in, i32 addrspace(1)* %out) "kernel" {
  call void @llvm.opencl.reqd.work.group.size(i32 1, i32 1, i32 1)
  %next = getelementptr i32, i32 addrspace(1)* %in, i32 2
  call void @llvm.opencl.prefetchi.p1i32(i32 addrspace(1)* %next, i32 2)
  %v = load i32, i32 addrspace(1)* %next
  store i32 %v, i32 addrspace(1)* %out
  ret void
}
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare void @llvm.opencl.prefetchi.p1i32(i32 addrspace(1)*, i32)
