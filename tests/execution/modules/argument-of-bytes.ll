; An argument of four bytes takes two half registers.
; kernel k
; pointer 0 i32 0 0
; value 1 i32 67305985
; result 0 i32 1 4

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
define void @k(i32 addrspace(1)* %out, <4 x i8> %b) "kernel" {
  call void @llvm.opencl.reqd.work.group.size(i32 1, i32 1, i32 1)
  %a = extractelement <4 x i8> %b, i32 0
  %d = extractelement <4 x i8> %b, i32 3
  %x = zext i8 %a to i32
  %y = zext i8 %d to i32
  %next = getelementptr i32, i32 addrspace(1)* %out, i32 1
  store i32 %x, i32 addrspace(1)* %out
  store i32 %y, i32 addrspace(1)* %next
  ret void
}
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
