; A vector that begins in the middle of a number isn't read from constant registers.
; kernel k
; pointer 0 i32 1 0
; result 0 i32 196608 262144

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
@t = internal addrspace(2) constant [6 x i32] [i32 1, i32 2, i32 3, i32 4, i32 5, i32 6]
define void @k(<2 x i32> addrspace(1)* %out) "kernel" {
  call void @llvm.opencl.reqd.work.group.size(i32 1, i32 1, i32 1)
  %o = bitcast <2 x i32> addrspace(1)* %out to i32 addrspace(1)*
  %i = load i32, i32 addrspace(1)* %o
  %b = bitcast [6 x i32] addrspace(2)* @t to i8 addrspace(2)*
  %a = getelementptr i8, i8 addrspace(2)* %b, i32 2
  %c = bitcast i8 addrspace(2)* %a to i32 addrspace(2)*
  %e = getelementptr i32, i32 addrspace(2)* %c, i32 %i
  %p = bitcast i32 addrspace(2)* %e to <2 x i32> addrspace(2)*
  %v = load <2 x i32>, <2 x i32> addrspace(2)* %p, align 2
  store <2 x i32> %v, <2 x i32> addrspace(1)* %out, align 4
  ret void
}
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
