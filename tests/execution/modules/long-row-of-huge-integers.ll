; A row of steps that read a value of 128 bits twice each. Whoever followed each of them to the start would never come to an
; end.
;
; run --all --seconds 30
; kernel    run
; groups    1 1 1
; pointer 0 i32  19088743 124076833 3 1073741824
; result  0 i32  209887310 1862557752 -4014642 -8951620

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

define void @run(i128 addrspace(1)* %p) nounwind "kernel" {
  call void @llvm.opencl.reqd.work.group.size(i32 1, i32 1, i32 1)
  %x0 = load i128, i128 addrspace(1)* %p
  %s0 = lshr i128 %x0, 13
  %x1 = sub i128 %x0, %s0
  %s1 = shl i128 %x1, 7
  %x2 = add i128 %x1, %s1
  %s2 = lshr i128 %x2, 17
  %x3 = or i128 %x2, %s2
  %s3 = shl i128 %x3, 64
  %x4 = xor i128 %x3, %s3
  %s4 = lshr i128 %x4, 100
  %x5 = add i128 %x4, %s4
  %s5 = shl i128 %x5, 13
  %x6 = or i128 %x5, %s5
  %s6 = lshr i128 %x6, 7
  %x7 = xor i128 %x6, %s6
  %s7 = shl i128 %x7, 17
  %x8 = sub i128 %x7, %s7
  %s8 = lshr i128 %x8, 64
  %x9 = or i128 %x8, %s8
  %s9 = shl i128 %x9, 100
  %x10 = xor i128 %x9, %s9
  %s10 = lshr i128 %x10, 13
  %x11 = add i128 %x10, %s10
  %s11 = shl i128 %x11, 7
  %x12 = or i128 %x11, %s11
  %s12 = lshr i128 %x12, 17
  %x13 = xor i128 %x12, %s12
  %s13 = shl i128 %x13, 64
  %x14 = add i128 %x13, %s13
  %s14 = lshr i128 %x14, 100
  %x15 = sub i128 %x14, %s14
  %s15 = shl i128 %x15, 13
  %x16 = xor i128 %x15, %s15
  %s16 = lshr i128 %x16, 7
  %x17 = add i128 %x16, %s16
  %s17 = shl i128 %x17, 17
  %x18 = or i128 %x17, %s17
  %s18 = lshr i128 %x18, 64
  %x19 = xor i128 %x18, %s18
  %s19 = shl i128 %x19, 100
  %x20 = add i128 %x19, %s19
  %s20 = lshr i128 %x20, 13
  %x21 = or i128 %x20, %s20
  %s21 = shl i128 %x21, 7
  %x22 = sub i128 %x21, %s21
  %s22 = lshr i128 %x22, 17
  %x23 = add i128 %x22, %s22
  %s23 = shl i128 %x23, 64
  %x24 = or i128 %x23, %s23
  store i128 %x24, i128 addrspace(1)* %p
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)

!opencl.kernels = !{!0}
!0 = !{void (i128 addrspace(1)*)* @run, !1}
!1 = !{!"arg_name_type", !"long*"}
