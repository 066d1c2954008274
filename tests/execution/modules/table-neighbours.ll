; A loop that looks at both neighbours of an element. It steps an offset into the table, which lies in
; constant registers, and there a number has its place behind the table.
;
; kernel    run
; groups    2 1 1
; pointer 0 i32  5 6 -7 8
; pointer 1 i32  4 * 0
; result  1 i32  18571 18814 15655 19300

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
@table = addrspace(2) constant [7 x i32] [i32 -70, i32 26, i32 94, i32 15, i32 20, i32 66, i32 -3], align 4

define void @run(i32 addrspace(1)* %in, i32 addrspace(1)* %out) #0 {
entry:
  call void @llvm.opencl.reqd.work.group.size(i32 2, i32 1, i32 1)
  %id = call i32 @llvm.opencl.get.global.id(i32 0)
  %in.address = getelementptr i32, i32 addrspace(1)* %in, i32 %id
  %x = load i32, i32 addrspace(1)* %in.address, align 4
  br label %loop

loop:
  %k = phi i32 [ 1, %entry ], [ %next, %loop ]
  %sum = phi i32 [ %x, %entry ], [ %new.sum, %loop ]
  %before = add i32 %k, -1
  %next = add i32 %k, 1
  %before.address = getelementptr [7 x i32], [7 x i32] addrspace(2)* @table, i32 0, i32 %before
  %address = getelementptr [7 x i32], [7 x i32] addrspace(2)* @table, i32 0, i32 %k
  %next.address = getelementptr [7 x i32], [7 x i32] addrspace(2)* @table, i32 0, i32 %next
  %left = load i32, i32 addrspace(2)* %before.address, align 4
  %middle = load i32, i32 addrspace(2)* %address, align 4
  %right = load i32, i32 addrspace(2)* %next.address, align 4
  %neighbours = sub i32 %right, %left
  %all = add i32 %neighbours, %middle
  %larger = mul i32 %sum, 3
  %new.sum = add i32 %larger, %all
  %more = icmp slt i32 %next, 6
  br i1 %more, label %loop, label %end

end:
  %out.address = getelementptr i32, i32 addrspace(1)* %out, i32 %id
  store i32 %new.sum, i32 addrspace(1)* %out.address, align 4
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32) #1
declare i32 @llvm.opencl.get.global.id(i32) #2

attributes #0 = { nounwind "kernel" }
attributes #1 = { nounwind }
attributes #2 = { nounwind readonly }

!opencl.kernels = !{!0}
!0 = !{void (i32 addrspace(1)*, i32 addrspace(1)*)* @run, !1}
!1 = !{!"arg_name_type", !"int*", !"int*"}
