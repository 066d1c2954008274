; A table and a buffer that could lie in constant registers are read by bytes, a second buffer by words.
; kernel k
; pointer 0 i32 5 0 0
; pointer 1 i32 67305985 134678021
; pointer 2 i32 5 6 7 8 9 10
; result 0 i32 6 6 10

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
@t = internal addrspace(2) constant [2 x i32] [i32 67305985, i32 134678021], align 4
define void @k(i32 addrspace(1)* %out, i32 addrspace(2)* %bytes, i32 addrspace(2)* %words) "kernel" {
  call void @llvm.opencl.reqd.work.group.size(i32 1, i32 1, i32 1)
  %i = load i32, i32 addrspace(1)* %out
  %p = getelementptr i8, i8 addrspace(2)* bitcast ([2 x i32] addrspace(2)* @t to i8 addrspace(2)*), i32 %i
  %b = load i8, i8 addrspace(2)* %p
  %x = zext i8 %b to i32
  store i32 %x, i32 addrspace(1)* %out
  %start = bitcast i32 addrspace(2)* %bytes to i8 addrspace(2)*
  %q = getelementptr i8, i8 addrspace(2)* %start, i32 %i
  %c = load i8, i8 addrspace(2)* %q
  %y = zext i8 %c to i32
  %o1 = getelementptr i32, i32 addrspace(1)* %out, i32 1
  store i32 %y, i32 addrspace(1)* %o1
  %r = getelementptr i32, i32 addrspace(2)* %words, i32 %i
  %z = load i32, i32 addrspace(2)* %r
  %o2 = getelementptr i32, i32 addrspace(1)* %out, i32 2
  store i32 %z, i32 addrspace(1)* %o2
  ret void
}
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
!max_constant_size = !{!0}
!0 = !{void (i32 addrspace(1)*, i32 addrspace(2)*, i32 addrspace(2)*)* @k, !1}
!1 = !{i32 1, i32 8, i32 2, i32 24}
