; Divisions by known numbers, at the ends of what they take. The last four have dividends of 16 bits.
; kernel divide
; groups 1 1 1
; pointer 0 i32  0  1  6  7  -7  -8  99999  2147483647  -2147483648  -1  1234567891  -1000000000  65535  65536  -65536  2147483645
; pointer 1 i32  320 * 0
; result 1 i32  0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0
; result 1 i32  0 0 0 0 0 1 1 0 0 0 0 0 0 1 1 1 0 0 0 0
; result 1 i32  0 0 0 0 0 6 6 0 0 0 -1 0 0 6 6 6 0 0 0 0
; result 1 i32  0 1 0 0 0 7 7 1 -1 0 -1 0 0 7 7 7 0 0 0 0
; result 1 i32  429496728 613566755 6700416 0 1 9 9 -1 1 0 1 0 0 -7 -7 -7 9362 6553 0 0
; result 1 i32  429496728 613566755 6700416 0 1 8 8 -1 1 0 2 -1 0 -8 -8 -8 9362 6553 0 0
; result 1 i32  9999 14285 156 0 0 9 15 14285 -14285 9999 -24999 12499 0 9 15 24 0 0 0 0
; result 1 i32  214748364 306783378 3350208 0 0 7 31 306783378 -306783378 214748364 -536870911 268435455 0 7 15 22 4681 3276 4681 -327
; result 1 i32  214748364 306783378 3350208 0 0 8 32 -306783378 306783378 -214748364 536870912 -268435456 1 -8 0 -23 4681 3276 -4681 327
; result 1 i32  429496729 613566756 6700416 1 1 5 15 0 0 0 0 0 0 -1 -1 -1 9362 6553 0 0
; result 1 i32  123456789 176366841 1926002 0 0 1 19 176366841 -176366841 123456789 -308641972 154320986 0 1 3 16 2691 1883 2691 -188
; result 1 i32  329496729 470709613 5140354 0 1 6 0 -142857142 142857142 -100000000 250000000 -125000000 0 0 0 0 7182 5027 -2179 152
; result 1 i32  6553 9362 102 0 0 5 15 9362 -9362 6553 -16383 8191 0 5 15 10 0 0 0 0
; result 1 i32  6553 9362 102 0 0 6 16 9362 -9362 6553 -16384 8192 0 6 0 11 0 0 0 0
; result 1 i32  429490176 613557394 6700314 0 1 0 0 -9362 9362 -6553 16384 -8192 0 -6 0 -11 9362 6553 0 0
; result 1 i32  214748364 306783377 3350208 0 0 5 29 306783377 -306783377 214748364 -536870911 268435455 0 5 13 20 4681 3276 4681 -327
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.local.id(i32)
attributes #0 = { nounwind "kernel" }
!opencl.kernels = !{!0}
!0 = !{void (i32 addrspace(1)*, i32 addrspace(1)*)* @divide, !1}
!1 = !{!"arg_name_type", !"int*", !"int*"}
define void @divide(i32 addrspace(1)* %in, i32 addrspace(1)* %out) #0 {
  call void @llvm.opencl.reqd.work.group.size(i32 16, i32 1, i32 1)
  %id = call i32 @llvm.opencl.get.local.id(i32 0)
  %from = getelementptr i32, i32 addrspace(1)* %in, i32 %id
  %x = load i32, i32 addrspace(1)* %from
  %row = mul i32 %id, 20
  %to = getelementptr i32, i32 addrspace(1)* %out, i32 %row
  %high = lshr i32 %x, 16
  %short = ashr i32 %x, 16
  %q0 = udiv i32 %x, 10
  %p0 = getelementptr i32, i32 addrspace(1)* %to, i32 0
  store i32 %q0, i32 addrspace(1)* %p0
  %q1 = udiv i32 %x, 7
  %p1 = getelementptr i32, i32 addrspace(1)* %to, i32 1
  store i32 %q1, i32 addrspace(1)* %p1
  %q2 = udiv i32 %x, 641
  %p2 = getelementptr i32, i32 addrspace(1)* %to, i32 2
  store i32 %q2, i32 addrspace(1)* %p2
  %q3 = udiv i32 %x, -1
  %p3 = getelementptr i32, i32 addrspace(1)* %to, i32 3
  store i32 %q3, i32 addrspace(1)* %p3
  %q4 = udiv i32 %x, -2147483647
  %p4 = getelementptr i32, i32 addrspace(1)* %to, i32 4
  store i32 %q4, i32 addrspace(1)* %p4
  %q5 = urem i32 %x, 10
  %p5 = getelementptr i32, i32 addrspace(1)* %to, i32 5
  store i32 %q5, i32 addrspace(1)* %p5
  %q6 = urem i32 %x, 48
  %p6 = getelementptr i32, i32 addrspace(1)* %to, i32 6
  store i32 %q6, i32 addrspace(1)* %p6
  %q7 = sdiv i32 %x, 7
  %p7 = getelementptr i32, i32 addrspace(1)* %to, i32 7
  store i32 %q7, i32 addrspace(1)* %p7
  %q8 = sdiv i32 %x, -7
  %p8 = getelementptr i32, i32 addrspace(1)* %to, i32 8
  store i32 %q8, i32 addrspace(1)* %p8
  %q9 = sdiv i32 %x, 10
  %p9 = getelementptr i32, i32 addrspace(1)* %to, i32 9
  store i32 %q9, i32 addrspace(1)* %p9
  %q10 = sdiv i32 %x, -4
  %p10 = getelementptr i32, i32 addrspace(1)* %to, i32 10
  store i32 %q10, i32 addrspace(1)* %p10
  %q11 = sdiv i32 %x, 8
  %p11 = getelementptr i32, i32 addrspace(1)* %to, i32 11
  store i32 %q11, i32 addrspace(1)* %p11
  %q12 = sdiv i32 %x, -2147483648
  %p12 = getelementptr i32, i32 addrspace(1)* %to, i32 12
  store i32 %q12, i32 addrspace(1)* %p12
  %q13 = srem i32 %x, -10
  %p13 = getelementptr i32, i32 addrspace(1)* %to, i32 13
  store i32 %q13, i32 addrspace(1)* %p13
  %q14 = srem i32 %x, 16
  %p14 = getelementptr i32, i32 addrspace(1)* %to, i32 14
  store i32 %q14, i32 addrspace(1)* %p14
  %q15 = srem i32 %x, 25
  %p15 = getelementptr i32, i32 addrspace(1)* %to, i32 15
  store i32 %q15, i32 addrspace(1)* %p15
  %q16 = udiv i32 %high, 7
  %p16 = getelementptr i32, i32 addrspace(1)* %to, i32 16
  store i32 %q16, i32 addrspace(1)* %p16
  %q17 = udiv i32 %high, 10
  %p17 = getelementptr i32, i32 addrspace(1)* %to, i32 17
  store i32 %q17, i32 addrspace(1)* %p17
  %q18 = sdiv i32 %short, 7
  %p18 = getelementptr i32, i32 addrspace(1)* %to, i32 18
  store i32 %q18, i32 addrspace(1)* %p18
  %q19 = sdiv i32 %short, -100
  %p19 = getelementptr i32, i32 addrspace(1)* %to, i32 19
  store i32 %q19, i32 addrspace(1)* %p19
  ret void
}
