; A structure goes through memory as a whole.
; kernel k
; pointer 0 i32 5
; result 0 i32 5
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
define void @k(i32 addrspace(1)* %p) #0 {
  call void @llvm.opencl.reqd.work.group.size(i32 1, i32 1, i32 1)
  %x = load i32, i32 addrspace(1)* %p
  %a = insertvalue { i32, [2 x i32] } zeroinitializer, i32 %x, 1, 1
  %p1 = alloca { i32, [2 x i32] }
  store { i32, [2 x i32] } %a, { i32, [2 x i32] }* %p1
  %s = load { i32, [2 x i32] }, { i32, [2 x i32] }* %p1
  %f = freeze { i32, [2 x i32] } %s
  %r = extractvalue { i32, [2 x i32] } %f, 1, 1
  store i32 %r, i32 addrspace(1)* %p
  ret void
}
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32) #1
attributes #0 = { nounwind "kernel" }
attributes #1 = { nounwind }
!opencl.kernels = !{!0}
!0 = !{void (i32 addrspace(1)*)* @k}
