; Two kernels share a function. One needs more local memory than this chip has, so that of both lies in
; global memory.
; run --all --chip p120v1
; kernel k
; pointer 0 i32 0
; result 0 i32 24

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
@small = internal addrspace(3) global [16 x i32] undef
@big = internal addrspace(3) global [7000 x i32] undef
define void @k(i32 addrspace(1)* %out) "kernel" {
  call void @llvm.opencl.reqd.work.group.size(i32 1, i32 1, i32 1)
  %p = getelementptr [16 x i32], [16 x i32] addrspace(3)* @small, i32 0, i32 5
  store i32 11, i32 addrspace(3)* %p
  %v = call i32 @f(i32 addrspace(3)* %p)
  store i32 %v, i32 addrspace(1)* %out
  ret void
}
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
define i32 @f(i32 addrspace(3)* %p) noinline {
  %a = load volatile i32, i32 addrspace(3)* %p
  %b = add i32 %a, 1
  %q = getelementptr i32, i32 addrspace(3)* %p, i32 1
  store volatile i32 %b, i32 addrspace(3)* %q
  %c = load volatile i32, i32 addrspace(3)* %q
  %d = mul i32 %c, 2
  ret i32 %d
}
define void @other(i32 addrspace(1)* %out) "kernel" {
  call void @llvm.opencl.reqd.work.group.size(i32 1, i32 1, i32 1)
  %p = getelementptr [7000 x i32], [7000 x i32] addrspace(3)* @big, i32 0, i32 5
  store i32 11, i32 addrspace(3)* %p
  %v = call i32 @f(i32 addrspace(3)* %p)
  store i32 %v, i32 addrspace(1)* %out
  ret void
}
