; Numbers below 65536 are divided in 16 bits.
; kernel k
; groups 1 1 1
; pointer 0 i32  100 50000 65535 7
; pointer 1 i32  7 3 65535 9
; pointer 2 i32  0 0 0 0
; result  2 i32  14 16666 1 0
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
define void @k(i32 addrspace(1)* %a, i32 addrspace(1)* %b, i32 addrspace(1)* %c) #0 {
  call void @llvm.opencl.reqd.work.group.size(i32 4, i32 1, i32 1)
  %i = call i32 @llvm.opencl.get.global.id(i32 0)
  %pa = getelementptr inbounds i32, i32 addrspace(1)* %a, i32 %i
  %pb = getelementptr inbounds i32, i32 addrspace(1)* %b, i32 %i
  %pc = getelementptr inbounds i32, i32 addrspace(1)* %c, i32 %i
  %va = load i32, i32 addrspace(1)* %pa, align 4
  %vb = load i32, i32 addrspace(1)* %pb, align 4
  %xa = and i32 %va, 65535
  %xb = and i32 %vb, 65535
  %r = udiv i32 %xa, %xb
  store i32 %r, i32 addrspace(1)* %pc, align 4
  ret void
}
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32) #1
declare i32 @llvm.opencl.get.global.id(i32) #2
attributes #0 = { nounwind "kernel" }
attributes #1 = { nounwind }
attributes #2 = { nounwind readonly }
!opencl.kernels = !{!0}
!0 = !{void (i32 addrspace(1)*, i32 addrspace(1)*, i32 addrspace(1)*)* @k, !1}
!1 = !{!"arg_name_type", !"int*", !"int*", !"int*"}
