; Variables of the whole program: a table that the kernel changes, a number, and a pointer to one of them.
;
; groups    1 1 1
; pointer 0 i32  5 6 7 8
; pointer 1 i32  8 * 0
; result  1 i32  105 206 307 408 | 42 300 42 300
; kernel run

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
@table = internal addrspace(1) global [4 x i32] [i32 100, i32 200, i32 300, i32 400], align 4
@number = internal addrspace(1) global i32 42, align 4

define void @run(i32 addrspace(1)* %in, i32 addrspace(1)* %out) #0 {
  call void @llvm.opencl.reqd.work.group.size(i32 4, i32 1, i32 1)
  %i = call i32 @llvm.opencl.get.local.id(i32 0)
  %odd = and i32 %i, 1
  %is.odd = icmp ne i32 %odd, 0
  %third = getelementptr inbounds [4 x i32], [4 x i32] addrspace(1)* @table, i32 0, i32 2
  %either = select i1 %is.odd, i32 addrspace(1)* %third, i32 addrspace(1)* @number
  %y = load i32, i32 addrspace(1)* %either, align 4
  call void @llvm.tessaly.barrier(i32 3)

  %from = getelementptr inbounds i32, i32 addrspace(1)* %in, i32 %i
  %x = load i32, i32 addrspace(1)* %from, align 4
  %place = getelementptr inbounds [4 x i32], [4 x i32] addrspace(1)* @table, i32 0, i32 %i
  %old = load i32, i32 addrspace(1)* %place, align 4
  %sum = add i32 %old, %x
  store volatile i32 %sum, i32 addrspace(1)* %place, align 4
  %new = load volatile i32, i32 addrspace(1)* %place, align 4

  %to = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %i
  store i32 %new, i32 addrspace(1)* %to, align 4
  %to.y = getelementptr inbounds i32, i32 addrspace(1)* %to, i32 4
  store i32 %y, i32 addrspace(1)* %to.y, align 4
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.local.id(i32)
declare void @llvm.tessaly.barrier(i32)

attributes #0 = { nounwind "kernel" }

!opencl.kernels = !{!0}
!0 = !{void (i32 addrspace(1)*, i32 addrspace(1)*)* @run, !1}
!1 = !{!"arg_name_type", !"int*", !"int*"}
