; Reductions and scans of bytes, with sign and without, and of truth values.
; kernel k
; pointer 0 i32 261 752 895 1153 1298 1791 1792 2099
; result 0 i32 66945 127105 61569 127105 127105 65409 65409 130945
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
define void @k(i32 addrspace(1)* %p) #0 {
  call void @llvm.opencl.reqd.work.group.size(i32 8, i32 1, i32 1)
  %i = call i32 @llvm.opencl.get.global.id(i32 0)
  %at = getelementptr i32, i32 addrspace(1)* %p, i32 %i
  %x = load i32, i32 addrspace(1)* %at
  %b = trunc i32 %x to i8
  %odd = trunc i32 %x to i1
  %lowest = call i8 @llvm.zgpu.subgroup.reduce.int.i8(i32 2, i8 127, i8 %b) #1
  %highest = call i8 @llvm.zgpu.subgroup.inclusive.int.i8(i32 5, i8 0, i8 %b) #1
  %parity = call i1 @llvm.zgpu.subgroup.inclusive.int.i1(i32 8, i1 false, i1 %odd) #1
  %r0 = zext i8 %lowest to i32
  %r1 = zext i8 %highest to i32
  %r2 = zext i1 %parity to i32
  %r1.high = shl i32 %r1, 8
  %r2.high = shl i32 %r2, 16
  %r01 = or i32 %r0, %r1.high
  %r = or i32 %r01, %r2.high
  store i32 %r, i32 addrspace(1)* %at
  ret void
}
declare i8 @llvm.zgpu.subgroup.reduce.int.i8(i32, i8, i8) #1
declare i8 @llvm.zgpu.subgroup.inclusive.int.i8(i32, i8, i8) #1
declare i1 @llvm.zgpu.subgroup.inclusive.int.i1(i32, i1, i1) #1
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32) #1
declare i32 @llvm.opencl.get.global.id(i32) #2
attributes #0 = { nounwind "kernel" }
attributes #1 = { convergent nounwind }
attributes #2 = { nounwind readonly }
!opencl.kernels = !{!0}
!0 = !{void (i32 addrspace(1)*)* @k}
