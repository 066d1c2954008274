; A number of a packed structure lies in two constant registers, so the driver leaves the structure in memory.
; kernel k
; pointer 0 i32 0
; pointer 1 i32 1 2 3
; result 0 i32 196608

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
%S = type <{ i32, i16, i32 }>
define void @k(i32 addrspace(1)* %out, %S addrspace(2)* %in) "kernel" {
  call void @llvm.opencl.reqd.work.group.size(i32 1, i32 1, i32 1)
  %a = getelementptr %S, %S addrspace(2)* %in, i32 0, i32 2
  %v = load i32, i32 addrspace(2)* %a, align 2
  store i32 %v, i32 addrspace(1)* %out
  ret void
}
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
!max_constant_size = !{!0}
!0 = !{void (i32 addrspace(1)*, %S addrspace(2)*)* @k, !1}
!1 = !{i32 1, i32 12}
