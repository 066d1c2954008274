; Three numbers of 64 bits take the room of four, and what the driver copies into constant registers lies behind them.
; kernel k
; pointer 0 i32 0 0 0 0 0 0
; pointer 1 i32 1 2 3 4
; value 2 i32 9
; value 3 i32 9
; value 4 i32 9
; value 5 i32 9
; value 6 i32 9
; value 7 i32 9
; value 8 i32 9
; value 9 i32 11 0 12 0 13 0
; result 0 i32 1 0 11 0 13 0

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
define void @k(i64 addrspace(1)* %out, i32 addrspace(2)* %in, i32 %s0, i32 %s1, i32 %s2, i32 %s3, i32 %s4, i32 %s5, i32 %s6, <3 x i64> %v) "kernel" {
  call void @llvm.opencl.reqd.work.group.size(i32 1, i32 1, i32 1)
  %a = load i32, i32 addrspace(2)* %in
  %x = zext i32 %a to i64
  store i64 %x, i64 addrspace(1)* %out
  %e0 = extractelement <3 x i64> %v, i32 0
  %e2 = extractelement <3 x i64> %v, i32 2
  %o1 = getelementptr i64, i64 addrspace(1)* %out, i32 1
  %o2 = getelementptr i64, i64 addrspace(1)* %out, i32 2
  store i64 %e0, i64 addrspace(1)* %o1
  store i64 %e2, i64 addrspace(1)* %o2
  ret void
}
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
!max_constant_size = !{!0}
!0 = !{void (i64 addrspace(1)*, i32 addrspace(2)*, i32, i32, i32, i32, i32, i32, i32, <3 x i64>)* @k, !1}
!1 = !{i32 1, i32 16}
