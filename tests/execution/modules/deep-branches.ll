; More branches inside of one another than the GPU can keep waiting groups of fibers for; but a wave has fewer.
;
; kernel    run
; groups    1 1 1
; pointer 0 i32  0 1 2 35 68 69 70 99
; pointer 1 i32  8 * 0
; result  1 i32  0 3 8 1295 4760 4899 4901 6931

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
define void @run(i32 addrspace(1)* %in, i32 addrspace(1)* %out) nounwind "kernel" {
entry:
  call void @llvm.opencl.reqd.work.group.size(i32 8, i32 1, i32 1)
  %i = call i32 @llvm.opencl.get.global.id(i32 0)
  %from = getelementptr i32, i32 addrspace(1)* %in, i32 %i
  %x = load i32, i32 addrspace(1)* %from, align 4
  %to = getelementptr i32, i32 addrspace(1)* %out, i32 %i
  br label %b0
b0:
  %c0 = icmp sgt i32 %x, 0
  br i1 %c0, label %b1, label %j0
b1:
  %c1 = icmp sgt i32 %x, 1
  br i1 %c1, label %b2, label %j1
b2:
  %c2 = icmp sgt i32 %x, 2
  br i1 %c2, label %b3, label %j2
b3:
  %c3 = icmp sgt i32 %x, 3
  br i1 %c3, label %b4, label %j3
b4:
  %c4 = icmp sgt i32 %x, 4
  br i1 %c4, label %b5, label %j4
b5:
  %c5 = icmp sgt i32 %x, 5
  br i1 %c5, label %b6, label %j5
b6:
  %c6 = icmp sgt i32 %x, 6
  br i1 %c6, label %b7, label %j6
b7:
  %c7 = icmp sgt i32 %x, 7
  br i1 %c7, label %b8, label %j7
b8:
  %c8 = icmp sgt i32 %x, 8
  br i1 %c8, label %b9, label %j8
b9:
  %c9 = icmp sgt i32 %x, 9
  br i1 %c9, label %b10, label %j9
b10:
  %c10 = icmp sgt i32 %x, 10
  br i1 %c10, label %b11, label %j10
b11:
  %c11 = icmp sgt i32 %x, 11
  br i1 %c11, label %b12, label %j11
b12:
  %c12 = icmp sgt i32 %x, 12
  br i1 %c12, label %b13, label %j12
b13:
  %c13 = icmp sgt i32 %x, 13
  br i1 %c13, label %b14, label %j13
b14:
  %c14 = icmp sgt i32 %x, 14
  br i1 %c14, label %b15, label %j14
b15:
  %c15 = icmp sgt i32 %x, 15
  br i1 %c15, label %b16, label %j15
b16:
  %c16 = icmp sgt i32 %x, 16
  br i1 %c16, label %b17, label %j16
b17:
  %c17 = icmp sgt i32 %x, 17
  br i1 %c17, label %b18, label %j17
b18:
  %c18 = icmp sgt i32 %x, 18
  br i1 %c18, label %b19, label %j18
b19:
  %c19 = icmp sgt i32 %x, 19
  br i1 %c19, label %b20, label %j19
b20:
  %c20 = icmp sgt i32 %x, 20
  br i1 %c20, label %b21, label %j20
b21:
  %c21 = icmp sgt i32 %x, 21
  br i1 %c21, label %b22, label %j21
b22:
  %c22 = icmp sgt i32 %x, 22
  br i1 %c22, label %b23, label %j22
b23:
  %c23 = icmp sgt i32 %x, 23
  br i1 %c23, label %b24, label %j23
b24:
  %c24 = icmp sgt i32 %x, 24
  br i1 %c24, label %b25, label %j24
b25:
  %c25 = icmp sgt i32 %x, 25
  br i1 %c25, label %b26, label %j25
b26:
  %c26 = icmp sgt i32 %x, 26
  br i1 %c26, label %b27, label %j26
b27:
  %c27 = icmp sgt i32 %x, 27
  br i1 %c27, label %b28, label %j27
b28:
  %c28 = icmp sgt i32 %x, 28
  br i1 %c28, label %b29, label %j28
b29:
  %c29 = icmp sgt i32 %x, 29
  br i1 %c29, label %b30, label %j29
b30:
  %c30 = icmp sgt i32 %x, 30
  br i1 %c30, label %b31, label %j30
b31:
  %c31 = icmp sgt i32 %x, 31
  br i1 %c31, label %b32, label %j31
b32:
  %c32 = icmp sgt i32 %x, 32
  br i1 %c32, label %b33, label %j32
b33:
  %c33 = icmp sgt i32 %x, 33
  br i1 %c33, label %b34, label %j33
b34:
  %c34 = icmp sgt i32 %x, 34
  br i1 %c34, label %b35, label %j34
b35:
  %c35 = icmp sgt i32 %x, 35
  br i1 %c35, label %b36, label %j35
b36:
  %c36 = icmp sgt i32 %x, 36
  br i1 %c36, label %b37, label %j36
b37:
  %c37 = icmp sgt i32 %x, 37
  br i1 %c37, label %b38, label %j37
b38:
  %c38 = icmp sgt i32 %x, 38
  br i1 %c38, label %b39, label %j38
b39:
  %c39 = icmp sgt i32 %x, 39
  br i1 %c39, label %b40, label %j39
b40:
  %c40 = icmp sgt i32 %x, 40
  br i1 %c40, label %b41, label %j40
b41:
  %c41 = icmp sgt i32 %x, 41
  br i1 %c41, label %b42, label %j41
b42:
  %c42 = icmp sgt i32 %x, 42
  br i1 %c42, label %b43, label %j42
b43:
  %c43 = icmp sgt i32 %x, 43
  br i1 %c43, label %b44, label %j43
b44:
  %c44 = icmp sgt i32 %x, 44
  br i1 %c44, label %b45, label %j44
b45:
  %c45 = icmp sgt i32 %x, 45
  br i1 %c45, label %b46, label %j45
b46:
  %c46 = icmp sgt i32 %x, 46
  br i1 %c46, label %b47, label %j46
b47:
  %c47 = icmp sgt i32 %x, 47
  br i1 %c47, label %b48, label %j47
b48:
  %c48 = icmp sgt i32 %x, 48
  br i1 %c48, label %b49, label %j48
b49:
  %c49 = icmp sgt i32 %x, 49
  br i1 %c49, label %b50, label %j49
b50:
  %c50 = icmp sgt i32 %x, 50
  br i1 %c50, label %b51, label %j50
b51:
  %c51 = icmp sgt i32 %x, 51
  br i1 %c51, label %b52, label %j51
b52:
  %c52 = icmp sgt i32 %x, 52
  br i1 %c52, label %b53, label %j52
b53:
  %c53 = icmp sgt i32 %x, 53
  br i1 %c53, label %b54, label %j53
b54:
  %c54 = icmp sgt i32 %x, 54
  br i1 %c54, label %b55, label %j54
b55:
  %c55 = icmp sgt i32 %x, 55
  br i1 %c55, label %b56, label %j55
b56:
  %c56 = icmp sgt i32 %x, 56
  br i1 %c56, label %b57, label %j56
b57:
  %c57 = icmp sgt i32 %x, 57
  br i1 %c57, label %b58, label %j57
b58:
  %c58 = icmp sgt i32 %x, 58
  br i1 %c58, label %b59, label %j58
b59:
  %c59 = icmp sgt i32 %x, 59
  br i1 %c59, label %b60, label %j59
b60:
  %c60 = icmp sgt i32 %x, 60
  br i1 %c60, label %b61, label %j60
b61:
  %c61 = icmp sgt i32 %x, 61
  br i1 %c61, label %b62, label %j61
b62:
  %c62 = icmp sgt i32 %x, 62
  br i1 %c62, label %b63, label %j62
b63:
  %c63 = icmp sgt i32 %x, 63
  br i1 %c63, label %b64, label %j63
b64:
  %c64 = icmp sgt i32 %x, 64
  br i1 %c64, label %b65, label %j64
b65:
  %c65 = icmp sgt i32 %x, 65
  br i1 %c65, label %b66, label %j65
b66:
  %c66 = icmp sgt i32 %x, 66
  br i1 %c66, label %b67, label %j66
b67:
  %c67 = icmp sgt i32 %x, 67
  br i1 %c67, label %b68, label %j67
b68:
  %c68 = icmp sgt i32 %x, 68
  br i1 %c68, label %b69, label %j68
b69:
  %c69 = icmp sgt i32 %x, 69
  br i1 %c69, label %b70, label %j69
b70:
  br label %j69
j69:
  %p69 = phi i32 [ 69, %b69 ], [ 1, %b70 ]
  %s69 = add i32 %p69, %x
  br label %j68
j68:
  %p68 = phi i32 [ 68, %b68 ], [ %s69, %j69 ]
  %s68 = add i32 %p68, %x
  br label %j67
j67:
  %p67 = phi i32 [ 67, %b67 ], [ %s68, %j68 ]
  %s67 = add i32 %p67, %x
  br label %j66
j66:
  %p66 = phi i32 [ 66, %b66 ], [ %s67, %j67 ]
  %s66 = add i32 %p66, %x
  br label %j65
j65:
  %p65 = phi i32 [ 65, %b65 ], [ %s66, %j66 ]
  %s65 = add i32 %p65, %x
  br label %j64
j64:
  %p64 = phi i32 [ 64, %b64 ], [ %s65, %j65 ]
  %s64 = add i32 %p64, %x
  br label %j63
j63:
  %p63 = phi i32 [ 63, %b63 ], [ %s64, %j64 ]
  %s63 = add i32 %p63, %x
  br label %j62
j62:
  %p62 = phi i32 [ 62, %b62 ], [ %s63, %j63 ]
  %s62 = add i32 %p62, %x
  br label %j61
j61:
  %p61 = phi i32 [ 61, %b61 ], [ %s62, %j62 ]
  %s61 = add i32 %p61, %x
  br label %j60
j60:
  %p60 = phi i32 [ 60, %b60 ], [ %s61, %j61 ]
  %s60 = add i32 %p60, %x
  br label %j59
j59:
  %p59 = phi i32 [ 59, %b59 ], [ %s60, %j60 ]
  %s59 = add i32 %p59, %x
  br label %j58
j58:
  %p58 = phi i32 [ 58, %b58 ], [ %s59, %j59 ]
  %s58 = add i32 %p58, %x
  br label %j57
j57:
  %p57 = phi i32 [ 57, %b57 ], [ %s58, %j58 ]
  %s57 = add i32 %p57, %x
  br label %j56
j56:
  %p56 = phi i32 [ 56, %b56 ], [ %s57, %j57 ]
  %s56 = add i32 %p56, %x
  br label %j55
j55:
  %p55 = phi i32 [ 55, %b55 ], [ %s56, %j56 ]
  %s55 = add i32 %p55, %x
  br label %j54
j54:
  %p54 = phi i32 [ 54, %b54 ], [ %s55, %j55 ]
  %s54 = add i32 %p54, %x
  br label %j53
j53:
  %p53 = phi i32 [ 53, %b53 ], [ %s54, %j54 ]
  %s53 = add i32 %p53, %x
  br label %j52
j52:
  %p52 = phi i32 [ 52, %b52 ], [ %s53, %j53 ]
  %s52 = add i32 %p52, %x
  br label %j51
j51:
  %p51 = phi i32 [ 51, %b51 ], [ %s52, %j52 ]
  %s51 = add i32 %p51, %x
  br label %j50
j50:
  %p50 = phi i32 [ 50, %b50 ], [ %s51, %j51 ]
  %s50 = add i32 %p50, %x
  br label %j49
j49:
  %p49 = phi i32 [ 49, %b49 ], [ %s50, %j50 ]
  %s49 = add i32 %p49, %x
  br label %j48
j48:
  %p48 = phi i32 [ 48, %b48 ], [ %s49, %j49 ]
  %s48 = add i32 %p48, %x
  br label %j47
j47:
  %p47 = phi i32 [ 47, %b47 ], [ %s48, %j48 ]
  %s47 = add i32 %p47, %x
  br label %j46
j46:
  %p46 = phi i32 [ 46, %b46 ], [ %s47, %j47 ]
  %s46 = add i32 %p46, %x
  br label %j45
j45:
  %p45 = phi i32 [ 45, %b45 ], [ %s46, %j46 ]
  %s45 = add i32 %p45, %x
  br label %j44
j44:
  %p44 = phi i32 [ 44, %b44 ], [ %s45, %j45 ]
  %s44 = add i32 %p44, %x
  br label %j43
j43:
  %p43 = phi i32 [ 43, %b43 ], [ %s44, %j44 ]
  %s43 = add i32 %p43, %x
  br label %j42
j42:
  %p42 = phi i32 [ 42, %b42 ], [ %s43, %j43 ]
  %s42 = add i32 %p42, %x
  br label %j41
j41:
  %p41 = phi i32 [ 41, %b41 ], [ %s42, %j42 ]
  %s41 = add i32 %p41, %x
  br label %j40
j40:
  %p40 = phi i32 [ 40, %b40 ], [ %s41, %j41 ]
  %s40 = add i32 %p40, %x
  br label %j39
j39:
  %p39 = phi i32 [ 39, %b39 ], [ %s40, %j40 ]
  %s39 = add i32 %p39, %x
  br label %j38
j38:
  %p38 = phi i32 [ 38, %b38 ], [ %s39, %j39 ]
  %s38 = add i32 %p38, %x
  br label %j37
j37:
  %p37 = phi i32 [ 37, %b37 ], [ %s38, %j38 ]
  %s37 = add i32 %p37, %x
  br label %j36
j36:
  %p36 = phi i32 [ 36, %b36 ], [ %s37, %j37 ]
  %s36 = add i32 %p36, %x
  br label %j35
j35:
  %p35 = phi i32 [ 35, %b35 ], [ %s36, %j36 ]
  %s35 = add i32 %p35, %x
  br label %j34
j34:
  %p34 = phi i32 [ 34, %b34 ], [ %s35, %j35 ]
  %s34 = add i32 %p34, %x
  br label %j33
j33:
  %p33 = phi i32 [ 33, %b33 ], [ %s34, %j34 ]
  %s33 = add i32 %p33, %x
  br label %j32
j32:
  %p32 = phi i32 [ 32, %b32 ], [ %s33, %j33 ]
  %s32 = add i32 %p32, %x
  br label %j31
j31:
  %p31 = phi i32 [ 31, %b31 ], [ %s32, %j32 ]
  %s31 = add i32 %p31, %x
  br label %j30
j30:
  %p30 = phi i32 [ 30, %b30 ], [ %s31, %j31 ]
  %s30 = add i32 %p30, %x
  br label %j29
j29:
  %p29 = phi i32 [ 29, %b29 ], [ %s30, %j30 ]
  %s29 = add i32 %p29, %x
  br label %j28
j28:
  %p28 = phi i32 [ 28, %b28 ], [ %s29, %j29 ]
  %s28 = add i32 %p28, %x
  br label %j27
j27:
  %p27 = phi i32 [ 27, %b27 ], [ %s28, %j28 ]
  %s27 = add i32 %p27, %x
  br label %j26
j26:
  %p26 = phi i32 [ 26, %b26 ], [ %s27, %j27 ]
  %s26 = add i32 %p26, %x
  br label %j25
j25:
  %p25 = phi i32 [ 25, %b25 ], [ %s26, %j26 ]
  %s25 = add i32 %p25, %x
  br label %j24
j24:
  %p24 = phi i32 [ 24, %b24 ], [ %s25, %j25 ]
  %s24 = add i32 %p24, %x
  br label %j23
j23:
  %p23 = phi i32 [ 23, %b23 ], [ %s24, %j24 ]
  %s23 = add i32 %p23, %x
  br label %j22
j22:
  %p22 = phi i32 [ 22, %b22 ], [ %s23, %j23 ]
  %s22 = add i32 %p22, %x
  br label %j21
j21:
  %p21 = phi i32 [ 21, %b21 ], [ %s22, %j22 ]
  %s21 = add i32 %p21, %x
  br label %j20
j20:
  %p20 = phi i32 [ 20, %b20 ], [ %s21, %j21 ]
  %s20 = add i32 %p20, %x
  br label %j19
j19:
  %p19 = phi i32 [ 19, %b19 ], [ %s20, %j20 ]
  %s19 = add i32 %p19, %x
  br label %j18
j18:
  %p18 = phi i32 [ 18, %b18 ], [ %s19, %j19 ]
  %s18 = add i32 %p18, %x
  br label %j17
j17:
  %p17 = phi i32 [ 17, %b17 ], [ %s18, %j18 ]
  %s17 = add i32 %p17, %x
  br label %j16
j16:
  %p16 = phi i32 [ 16, %b16 ], [ %s17, %j17 ]
  %s16 = add i32 %p16, %x
  br label %j15
j15:
  %p15 = phi i32 [ 15, %b15 ], [ %s16, %j16 ]
  %s15 = add i32 %p15, %x
  br label %j14
j14:
  %p14 = phi i32 [ 14, %b14 ], [ %s15, %j15 ]
  %s14 = add i32 %p14, %x
  br label %j13
j13:
  %p13 = phi i32 [ 13, %b13 ], [ %s14, %j14 ]
  %s13 = add i32 %p13, %x
  br label %j12
j12:
  %p12 = phi i32 [ 12, %b12 ], [ %s13, %j13 ]
  %s12 = add i32 %p12, %x
  br label %j11
j11:
  %p11 = phi i32 [ 11, %b11 ], [ %s12, %j12 ]
  %s11 = add i32 %p11, %x
  br label %j10
j10:
  %p10 = phi i32 [ 10, %b10 ], [ %s11, %j11 ]
  %s10 = add i32 %p10, %x
  br label %j9
j9:
  %p9 = phi i32 [ 9, %b9 ], [ %s10, %j10 ]
  %s9 = add i32 %p9, %x
  br label %j8
j8:
  %p8 = phi i32 [ 8, %b8 ], [ %s9, %j9 ]
  %s8 = add i32 %p8, %x
  br label %j7
j7:
  %p7 = phi i32 [ 7, %b7 ], [ %s8, %j8 ]
  %s7 = add i32 %p7, %x
  br label %j6
j6:
  %p6 = phi i32 [ 6, %b6 ], [ %s7, %j7 ]
  %s6 = add i32 %p6, %x
  br label %j5
j5:
  %p5 = phi i32 [ 5, %b5 ], [ %s6, %j6 ]
  %s5 = add i32 %p5, %x
  br label %j4
j4:
  %p4 = phi i32 [ 4, %b4 ], [ %s5, %j5 ]
  %s4 = add i32 %p4, %x
  br label %j3
j3:
  %p3 = phi i32 [ 3, %b3 ], [ %s4, %j4 ]
  %s3 = add i32 %p3, %x
  br label %j2
j2:
  %p2 = phi i32 [ 2, %b2 ], [ %s3, %j3 ]
  %s2 = add i32 %p2, %x
  br label %j1
j1:
  %p1 = phi i32 [ 1, %b1 ], [ %s2, %j2 ]
  %s1 = add i32 %p1, %x
  br label %j0
j0:
  %p0 = phi i32 [ 0, %b0 ], [ %s1, %j1 ]
  %s0 = add i32 %p0, %x
  br label %end
end:
  store i32 %s0, i32 addrspace(1)* %to, align 4
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.global.id(i32)
!opencl.kernels = !{!0}
!0 = !{void (i32 addrspace(1)*, i32 addrspace(1)*)* @run, !1}
!1 = !{!"arg_name_type", !"int*", !"int*"}
