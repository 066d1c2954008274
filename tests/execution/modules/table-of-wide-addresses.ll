; A table that nobody writes lies in constant registers, also where addresses have 64 bits.
; kernel k
; run --all
; pointer 0 i32 3
; result 0 i32 40

target datalayout = "e-p0:32:32-p1:64:64-p2:32:32-p3:32:32-p4:64:64-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v64:64:64-v96:32:32"
target triple = "q100v1_64-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
@t = internal addrspace(1) global [4 x i32] [i32 10, i32 20, i32 30, i32 40]
define void @k(i32 addrspace(1)* %out) "kernel" {
  call void @llvm.opencl.reqd.work.group.size(i32 1, i32 1, i32 1)
  %i = load i32, i32 addrspace(1)* %out
  %tp = getelementptr [4 x i32], [4 x i32] addrspace(1)* @t, i32 0, i32 %i
  %tv = load i32, i32 addrspace(1)* %tp
  store i32 %tv, i32 addrspace(1)* %out
  ret void
}
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
