; Choices by the sign of a byte: is it at least 0, and is it more? Then a sum of three.
; kernel k
; pointer 0 i32 261 752 895 1153 1280 1791 1792 2099
; result 0 i32 984839 15010057 198407 461065 329991 198921 329991 7014151
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
define void @k(i32 addrspace(1)* %p) #0 {
  call void @llvm.opencl.reqd.work.group.size(i32 8, i32 1, i32 1)
  %i = call i32 @llvm.opencl.get.global.id(i32 0)
  %at = getelementptr i32, i32 addrspace(1)* %p, i32 %i
  %x = load i32, i32 addrspace(1)* %at
  %b = trunc i32 %x to i8
  %least = call i8 @llvm.zgpu.iselge.i8(i8 %b, i8 7, i8 9)
  %more = call i8 @llvm.zgpu.iselgt.i8(i8 %b, i8 7, i8 9)
  %r0 = zext i8 %least to i32
  %r1 = zext i8 %more to i32
  %high = shl i32 %r1, 8
  %r01 = or i32 %r0, %high
  %sum = call i8 @llvm.zgpu.sad.i8(i8 %b, i8 5, i8 %b, i32 0)
  %r2 = zext i8 %sum to i32
  %top = shl i32 %r2, 16
  %r = or i32 %r01, %top
  store i32 %r, i32 addrspace(1)* %at
  ret void
}
declare i8 @llvm.zgpu.iselge.i8(i8, i8, i8) #2
declare i8 @llvm.zgpu.iselgt.i8(i8, i8, i8) #2
declare i8 @llvm.zgpu.sad.i8(i8, i8, i8, i32) #2
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32) #1
declare i32 @llvm.opencl.get.global.id(i32) #2
attributes #0 = { nounwind "kernel" }
attributes #1 = { nounwind }
attributes #2 = { nounwind readnone }
!opencl.kernels = !{!0}
!0 = !{void (i32 addrspace(1)*)* @k}
