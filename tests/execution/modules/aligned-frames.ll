; A callee's array is aligned to 64 bytes, so an address in it may be computed with `or`. That holds
; in any frame, also behind arguments on the stack.
;
; kernel    run
; groups    1 1 1
; pointer 0 i32  0 1 2 3
; pointer 1 i32  4 * 0
; result  1 i32  1416 1427 1438 1449

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

define internal i32 @element(i32 %x) #3 {
  %array = alloca [4 x i32], align 64
  %p0 = getelementptr [4 x i32], [4 x i32]* %array, i32 0, i32 0
  %p1 = getelementptr [4 x i32], [4 x i32]* %array, i32 0, i32 1
  %p2 = getelementptr [4 x i32], [4 x i32]* %array, i32 0, i32 2
  %p3 = getelementptr [4 x i32], [4 x i32]* %array, i32 0, i32 3
  store volatile i32 10, i32* %p0
  store volatile i32 20, i32* %p1
  store volatile i32 30, i32* %p2
  store volatile i32 40, i32* %p3
  %number = ptrtoint [4 x i32]* %array to i32
  %index = and i32 %x, 3
  %offset = shl i32 %index, 2
  %sum = add i32 %number, %offset
  %p = inttoptr i32 %sum to i32*
  %value = load volatile i32, i32* %p
  ret i32 %value
}

define internal i32 @sum(i32 %a0, i32 %a1, i32 %a2, i32 %a3, i32 %a4, i32 %a5, i32 %a6, i32 %a7, i32 %a8, i32 %a9,
    i32 %a10, i32 %a11, i32 %a12, i32 %a13, i32 %a14, i32 %a15, i32 %a16, i32 %a17, i32 %a18, i32 %a19, i32 %a20,
    i32 %a21, i32 %a22, i32 %a23, i32 %a24, i32 %a25, i32 %a26, i32 %a27, i32 %a28) #3 {
  %slot = alloca [3 x i32], align 4
  %place = and i32 %a0, 1
  %p = getelementptr [3 x i32], [3 x i32]* %slot, i32 0, i32 %place
  store volatile i32 1000, i32* %p
  %s1 = add i32 %a0, %a1
  %s2 = add i32 %s1, %a2
  %s3 = add i32 %s2, %a3
  %s4 = add i32 %s3, %a4
  %s5 = add i32 %s4, %a5
  %s6 = add i32 %s5, %a6
  %s7 = add i32 %s6, %a7
  %s8 = add i32 %s7, %a8
  %s9 = add i32 %s8, %a9
  %s10 = add i32 %s9, %a10
  %s11 = add i32 %s10, %a11
  %s12 = add i32 %s11, %a12
  %s13 = add i32 %s12, %a13
  %s14 = add i32 %s13, %a14
  %s15 = add i32 %s14, %a15
  %s16 = add i32 %s15, %a16
  %s17 = add i32 %s16, %a17
  %s18 = add i32 %s17, %a18
  %s19 = add i32 %s18, %a19
  %s20 = add i32 %s19, %a20
  %s21 = add i32 %s20, %a21
  %s22 = add i32 %s21, %a22
  %s23 = add i32 %s22, %a23
  %s24 = add i32 %s23, %a24
  %s25 = add i32 %s24, %a25
  %s26 = add i32 %s25, %a26
  %s27 = add i32 %s26, %a27
  %s28 = add i32 %s27, %a28
  %element = call i32 @element(i32 %a0)
  %kept = load volatile i32, i32* %p
  %more = add i32 %kept, %element
  %all = add i32 %more, %s28
  ret i32 %all
}

define void @run(i32 addrspace(1)* %in, i32 addrspace(1)* %out) #0 {
  call void @llvm.opencl.reqd.work.group.size(i32 4, i32 1, i32 1)
  %i = call i32 @llvm.opencl.get.global.id(i32 0)
  %in.address = getelementptr inbounds i32, i32 addrspace(1)* %in, i32 %i
  %x = load i32, i32 addrspace(1)* %in.address, align 4
  %sum = call i32 @sum(i32 %x, i32 1, i32 2, i32 3, i32 4, i32 5, i32 6, i32 7, i32 8, i32 9, i32 10, i32 11, i32
    12, i32 13, i32 14, i32 15, i32 16, i32 17, i32 18, i32 19, i32 20, i32 21, i32 22, i32 23, i32 24, i32 25, i32
    26, i32 27, i32 28)
  %out.address = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %i
  store i32 %sum, i32 addrspace(1)* %out.address, align 4
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32) #1
declare i32 @llvm.opencl.get.global.id(i32) #2

attributes #0 = { nounwind "kernel" }
attributes #1 = { nounwind }
attributes #2 = { nounwind readonly }
attributes #3 = { noinline nounwind }

!opencl.kernels = !{!0}
!0 = !{void (i32 addrspace(1)*, i32 addrspace(1)*)* @run, !1}
!1 = !{!"arg_name_type", !"int*", !"int*"}
