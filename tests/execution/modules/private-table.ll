; LLVM makes a table of a switch and puts it into private memory, where a kernel has no constants.
;
; kernel  k
; pointer 0 i32  4 * 0
; result  0 i32  3 -1 4 1

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
@switch.table = private unnamed_addr constant [4 x i32] [i32 3, i32 -1, i32 4, i32 1]

define void @k(i32 addrspace(1)* %out) #0 {
  call void @llvm.opencl.reqd.work.group.size(i32 4, i32 1, i32 1)
  %i = call i32 @llvm.opencl.get.local.id(i32 0)
  %place = getelementptr inbounds [4 x i32], [4 x i32]* @switch.table, i32 0, i32 %i
  %value = load i32, i32* %place, align 4
  %to = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %i
  store i32 %value, i32 addrspace(1)* %to, align 4
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32) #1
declare i32 @llvm.opencl.get.local.id(i32) #2

attributes #0 = { nounwind "kernel" }
attributes #1 = { nounwind }
attributes #2 = { nounwind readnone }

!opencl.kernels = !{!0}
!0 = !{void (i32 addrspace(1)*)* @k, !1}
!1 = !{!"arg_name_type", !"int*"}
