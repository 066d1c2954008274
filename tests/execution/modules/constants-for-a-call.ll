; A function gets constants that take more registers than they have elements.
; kernel k
; pointer 0 i32 3 0 0 0
; result 0 i32 8 5 -4 -1
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
define internal <2 x i64> @sum(<2 x i64> %a, <2 x i64> %b) #2 {
  %r = add <2 x i64> %a, %b
  ret <2 x i64> %r
}
define void @k(i32 addrspace(1)* %p) #0 {
  call void @llvm.opencl.reqd.work.group.size(i32 1, i32 1, i32 1)
  %x = load i32, i32 addrspace(1)* %p
  %wide = zext i32 %x to i64
  %a = insertelement <2 x i64> zeroinitializer, i64 %wide, i32 0
  %b = insertelement <2 x i64> %a, i64 %wide, i32 1
  %r = call <2 x i64> @sum(<2 x i64> %b, <2 x i64> <i64 21474836485, i64 -7>)
  %out = bitcast i32 addrspace(1)* %p to <2 x i64> addrspace(1)*
  store <2 x i64> %r, <2 x i64> addrspace(1)* %out
  ret void
}
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32) #1
attributes #0 = { nounwind "kernel" }
attributes #1 = { nounwind }
!opencl.kernels = !{!0}
!0 = !{void (i32 addrspace(1)*)* @k}
attributes #2 = { noinline nounwind }
