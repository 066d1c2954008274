; A call with more arguments than registers. The caller keeps values in its frame meanwhile, and
; the callee has a frame of its own.
;
; kernel    run
; groups    2 1 1
; pointer 0 i32  5 6 7 8 9 10 11 12
; pointer 1 i32  8 * 0
; result  1 i32  1129 1220 1313 1408 1505 1604 1705 1808

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

; Nobody calls this one.
define internal i32 @unused(i32 %x) #3 {
  ret i32 %x
}

define internal i32 @twice(i32 %x) #3 {
  %y = shl i32 %x, 1
  ret i32 %y
}

define internal i32 @sum(i32 %a0, i32 %a1, i32 %a2, i32 %a3, i32 %a4, i32 %a5, i32 %a6, i32 %a7, i32 %a8, i32 %a9,
                         i32 %a10, i32 %a11, i32 %a12, i32 %a13, i32 %a14, i32 %a15,
                         i32 %a16, i32 %a17, i32 %a18, i32 %a19, i32 %a20, i32 %a21,
                         i32 %a22, i32 %a23, i32 %a24, i32 %a25, i32 %a26, i32 %a27) #3 {
  %slot = alloca [4 x i32], align 4
  %place = and i32 %a0, 3
  %p = getelementptr [4 x i32], [4 x i32]* %slot, i32 0, i32 %place
  store volatile i32 %a27, i32* %p, align 4
  %s0 = call i32 @twice(i32 %a0)
  %s1 = add i32 %s0, %a1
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
  %last = load volatile i32, i32* %p, align 4
  %scaled = mul i32 %last, %a0
  %result = add i32 %s26, %scaled
  ret i32 %result
}

define void @run(i32 addrspace(1)* %in, i32 addrspace(1)* %out) #0 {
  call void @llvm.opencl.reqd.work.group.size(i32 4, i32 1, i32 1)
  %i = call i32 @llvm.opencl.get.global.id(i32 0)
  %in.address = getelementptr inbounds i32, i32 addrspace(1)* %in, i32 %i
  %x = load i32, i32 addrspace(1)* %in.address, align 4
  %v1 = add i32 %x, 1
  %v2 = add i32 %x, 2
  %v3 = add i32 %x, 3
  %v4 = add i32 %x, 4
  %v5 = add i32 %x, 5
  %v6 = add i32 %x, 6
  %v7 = add i32 %x, 7
  %v8 = add i32 %x, 8
  %v9 = add i32 %x, 9
  %v10 = add i32 %x, 10
  %v11 = add i32 %x, 11
  %v12 = add i32 %x, 12
  %v13 = add i32 %x, 13
  %v14 = add i32 %x, 14
  %v15 = add i32 %x, 15
  %v16 = add i32 %x, 16
  %v17 = add i32 %x, 17
  %v18 = add i32 %x, 18
  %v19 = add i32 %x, 19
  %v20 = add i32 %x, 20
  %v21 = add i32 %x, 21
  %v22 = add i32 %x, 22
  %v23 = add i32 %x, 23
  %v24 = add i32 %x, 24
  %v25 = add i32 %x, 25
  %v26 = add i32 %x, 26
  %v27 = add i32 %x, 27
  %sum = call i32 @sum(i32 %x, i32 %v1, i32 %v2, i32 %v3, i32 %v4, i32 %v5, i32 %v6, i32 %v7, i32 %v8, i32 %v9,
                       i32 %v10, i32 %v11, i32 %v12, i32 %v13, i32 %v14, i32 %v15, i32 %v16,
                       i32 %v17, i32 %v18, i32 %v19, i32 %v20, i32 %v21, i32 %v22, i32 %v23,
                       i32 %v24, i32 %v25, i32 %v26, i32 %v27)
  %again = call i32 @sum(i32 1, i32 %v1, i32 %v2, i32 %v3, i32 %v4, i32 %v5, i32 %v6, i32 %v7, i32 %v8, i32 %v9,
                         i32 %v10, i32 %v11, i32 %v12, i32 %v13, i32 %v14, i32 %v15,
                         i32 %v16, i32 %v17, i32 %v18, i32 %v19, i32 %v20, i32 %v21,
                         i32 %v22, i32 %v23, i32 %v24, i32 %v25, i32 %v26, i32 %sum)
  %result = sub i32 %again, %x
  %out.address = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %i
  store i32 %result, i32 addrspace(1)* %out.address, align 4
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
