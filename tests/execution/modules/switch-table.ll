; LLVM makes tables of switches. They are in no memory that a kernel could read.
;
; kernel    k
; groups    2 1 1
; pointer 0 i32  0 1 2 3 3 2 1 0
; pointer 1 i32  8 * 0
; result  1 i32  110 -90 1700 5 5 1700 -90 110

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
@switch.table.k = private unnamed_addr constant [4 x i32] [i32 110, i32 -90, i32 1700, i32 5], align 4

define void @k(i32 addrspace(1)* %in, i32 addrspace(1)* %out) #0 {
  call void @llvm.opencl.reqd.work.group.size(i32 4, i32 1, i32 1)
  %i = call i32 @llvm.opencl.get.global.id(i32 0)
  %in.address = getelementptr i32, i32 addrspace(1)* %in, i32 %i
  %x = load i32, i32 addrspace(1)* %in.address, align 4
  %place = getelementptr inbounds [4 x i32], [4 x i32]* @switch.table.k, i32 0, i32 %x
  %y = load i32, i32* %place, align 4
  %out.address = getelementptr i32, i32 addrspace(1)* %out, i32 %i
  store i32 %y, i32 addrspace(1)* %out.address, align 4
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32) #1
declare i32 @llvm.opencl.get.global.id(i32) #2

attributes #0 = { nounwind "kernel" }
attributes #1 = { nounwind }
attributes #2 = { nounwind readonly }

!opencl.kernels = !{!0}
!0 = !{void (i32 addrspace(1)*, i32 addrspace(1)*)* @k, !1}
!1 = !{!"arg_name_type", !"int*", !"int*"}
