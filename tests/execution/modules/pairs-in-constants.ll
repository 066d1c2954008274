; The driver puts 64-bit numbers into constant registers, and the kernel picks one by an index.
; kernel k
; pointer 0 i32 2 0
; pointer 1 i32 1 2 3 4 5 6 7 8
; result 0 i32 7 8

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
%S = type { i64 }
define void @k(i64 addrspace(1)* %out, %S addrspace(2)* %in) "kernel" {
  call void @llvm.opencl.reqd.work.group.size(i32 1, i32 1, i32 1)
  %at = bitcast i64 addrspace(1)* %out to i32 addrspace(1)*
  %i = load i32, i32 addrspace(1)* %at
  %next = getelementptr %S, %S addrspace(2)* %in, i32 1
  %a = getelementptr %S, %S addrspace(2)* %next, i32 %i, i32 0
  %v = load i64, i64 addrspace(2)* %a
  store i64 %v, i64 addrspace(1)* %out
  ret void
}
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
!max_constant_size = !{!0}
!0 = !{void (i64 addrspace(1)*, %S addrspace(2)*)* @k, !1}
!1 = !{i32 1, i32 32}
