; A private array is moved up by an element. The address that it comes from is below zero on the way, and must still be lower.
;
; kernel k
; pointer 0 i32 1 2
; pointer 1 i32 0 0 0 0
; result 1 i32 101 101 102 103

target datalayout = "e-p:64:64-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1_64-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
define void @k(i32 addrspace(1)* %in, i32 addrspace(1)* %out) #0 {
  call void @llvm.opencl.reqd.work.group.size(i32 1, i32 1, i32 1)
  %a = alloca [32 x i32], align 16
  %n = load i32, i32 addrspace(1)* %in, align 4
  %len = mul i32 %n, 12
  %p0 = getelementptr [32 x i32], [32 x i32]* %a, i32 0, i32 0
  %p1 = getelementptr i32, i32* %p0, i32 1
  %p2 = getelementptr i32, i32* %p0, i32 2
  %p3 = getelementptr i32, i32* %p0, i32 3
  store i32 101, i32* %p0
  store i32 102, i32* %p1
  store i32 103, i32* %p2
  store i32 104, i32* %p3
  %below = sub i32 0, %n
  %s0 = getelementptr i32, i32* %p0, i32 %below
  %s1 = getelementptr i32, i32* %s0, i32 1
  %b0 = bitcast i32* %s1 to i8*
  %d = getelementptr i32, i32* %p0, i32 %n
  %d1 = bitcast i32* %d to i8*
  call void @llvm.memmove.p0i8.p0i8.i32(i8* %d1, i8* %b0, i32 %len, i1 false)
  %v0 = load i32, i32* %p0
  %v1 = load i32, i32* %p1
  %v2 = load i32, i32* %p2
  %v3 = load i32, i32* %p3
  store i32 %v0, i32 addrspace(1)* %out
  %o1 = getelementptr i32, i32 addrspace(1)* %out, i32 1
  store i32 %v1, i32 addrspace(1)* %o1
  %o2 = getelementptr i32, i32 addrspace(1)* %out, i32 2
  store i32 %v2, i32 addrspace(1)* %o2
  %o3 = getelementptr i32, i32 addrspace(1)* %out, i32 3
  store i32 %v3, i32 addrspace(1)* %o3
  ret void
}
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare void @llvm.memmove.p0i8.p0i8.i32(i8*, i8*, i32, i1)
attributes #0 = { nounwind "kernel" }
!opencl.kernels = !{!0}
!0 = !{void (i32 addrspace(1)*, i32 addrspace(1)*)* @k, !1}
!1 = !{!"arg_name_type", !"int*", !"int*"}
