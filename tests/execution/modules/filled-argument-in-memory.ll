; A kernel fills an argument that has no place in constant registers, a row of four numbers at a time.
; kernel k
; pointer 0 i32 1 0 0 0
; pointer 1 i32 16 * 0
; pointer 2 i32 16 * 9
; uniform 3 i32 1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 16
; result 0 i32 9 9 0 0

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
define void @k(i32 addrspace(1)* %out, i32 addrspace(2)* %table, i32 addrspace(2)* %from) "kernel" {
  call void @llvm.opencl.reqd.work.group.size(i32 1, i32 1, i32 1)
  call void @llvm.zgpu.ldck.p2i32.p2i32(i32 addrspace(2)* %table, i32 1, i32 3, i32 0, i32 2, i32 addrspace(2)* %from)
  %i = load i32, i32 addrspace(1)* %out
  %j = add i32 %i, 2
  %a = getelementptr i32, i32 addrspace(2)* %table, i32 %j
  %v = load i32, i32 addrspace(2)* %a
  store i32 %v, i32 addrspace(1)* %out
  %b = getelementptr i32, i32 addrspace(2)* %table, i32 7
  %w = load i32, i32 addrspace(2)* %b
  %o1 = getelementptr i32, i32 addrspace(1)* %out, i32 1
  store i32 %w, i32 addrspace(1)* %o1
  ret void
}
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare void @llvm.zgpu.ldck.p2i32.p2i32(i32 addrspace(2)* nocapture, i32, i32, i32, i32, i32 addrspace(2)*)

!0 = !{void (i32 addrspace(1)*, i32 addrspace(2)*, i32 addrspace(2)*)* @k, !1}
!1 = !{i32 1, i32 64}
