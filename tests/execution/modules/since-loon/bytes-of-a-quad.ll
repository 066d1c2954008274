; Each lane gets a byte of its quad.
; kernel k
; pointer 0 i32 261 752 895 1153 1298 1791 1792 2099
; result 0 i32 127 127 127 127 0 0 0 0
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
define void @k(i32 addrspace(1)* %p) #0 {
  call void @llvm.opencl.reqd.work.group.size(i32 8, i32 1, i32 1)
  %i = call i32 @llvm.opencl.get.global.id(i32 0)
  %at = getelementptr i32, i32 addrspace(1)* %p, i32 %i
  %x = load i32, i32 addrspace(1)* %at
  %b = trunc i32 %x to i8
  %r = call i8 @llvm.zgpu.subgroup.iquadbroadcast.i8(i8 %b, i32 2) #1
  %out = zext i8 %r to i32
  store i32 %out, i32 addrspace(1)* %at
  ret void
}
declare i8 @llvm.zgpu.subgroup.iquadbroadcast.i8(i8, i32) #1
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32) #1
declare i32 @llvm.opencl.get.global.id(i32) #2
attributes #0 = { nounwind "kernel" }
attributes #1 = { convergent nounwind }
attributes #2 = { nounwind readonly }
!opencl.kernels = !{!0}
!0 = !{void (i32 addrspace(1)*)* @k}
