; A loop walks through a table of constants, which lies in constant registers.
;
; kernel    run
; groups    2 1 1
; pointer 0 i32  5 6 -7 8
; pointer 1 i32  4 * 0
; result  1 i32  -1330 -1412 -346 -1576

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
@table = addrspace(2) constant [6 x i16] [i16 5, i16 -6, i16 700, i16 -800, i16 9, i16 10], align 2

define void @run(i32 addrspace(1)* %in, i32 addrspace(1)* %out) #0 {
entry:
  call void @llvm.opencl.reqd.work.group.size(i32 2, i32 1, i32 1)
  %id = call i32 @llvm.opencl.get.global.id(i32 0)
  %in.address = getelementptr i32, i32 addrspace(1)* %in, i32 %id
  %x = load i32, i32 addrspace(1)* %in.address, align 4
  br label %loop

loop:
  %k = phi i32 [ 0, %entry ], [ %next, %loop ]
  %sum = phi i32 [ 0, %entry ], [ %new.sum, %loop ]
  %place = getelementptr [6 x i16], [6 x i16] addrspace(2)* @table, i32 0, i32 %k
  %element = load i16, i16 addrspace(2)* %place, align 2
  %wide = sext i16 %element to i32
  %factor = add i32 %x, %k
  %product = mul i32 %wide, %factor
  %new.sum = add i32 %sum, %product
  %next = add i32 %k, 1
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
