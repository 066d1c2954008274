; Intrinsics of the GPU that no interpreter of IR knows: integer and float arithmetic, bits, selects,
; conversions. Each has eight results, behind one another.
;
; kernel k
; pointer 0 i32 0 1 -1 305419896 -2147483648 2147483647 16744512 -123456789
; pointer 1 i32 7 -1 -1 2139160321 2147483647 -2147483648 16909060 987654321
; pointer 2 i32 3 0 100 -5 1 2 2147483647 -7
; pointer 3 f32 0.0 1.5 -2.25 100.0 -0.5 3.75 0.125 -7.0
; pointer 4 f32 2.0 0.5 4.0 -8.0 -0.25 1.0 0.375 16.0
; pointer 5 i32 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0
; result 5 i32 0 0 -2 152118066 1073741823 1073741823 65922 959264668 0 -1 0 152118066 -1073741824 -1073741824 65922 -28389653 0 -1 1 -430580104 0 0 -16858880 -1308578693 0 16777215 -33554431 1582685816 0 0 50249984 1308667003 7 0 -2 2147483647 -1 -1 33653572 864197532 -7 2 0 -1833740425 -2147483648 2147483647 -164548 -1111111110 7 -1 -1 -1850387079 -1 -1 33653572 -1 0 0 0 0 1 0 0 -1111111110 3 0 -1 1222290108 -1 -1 16826786 432098766 -4 1 0 -916870213 -2147483648 2147483647 -82274 -555555555 3 -2147483648 -1 1222290108 2147483647 2147483647 16826786 -1715384882 3 -1 101 -430580109 1 2 2130624767 -1308578700 3 16777215 -33554331 1582685811 1 2 -2097233665 1308666996 3 -1 101 -5644685 1 2 2122236159 349351028 3 65535 -130971 1445060211 1 2 -2122137345 349351028 3 -65536 65636 -1006632965 1 -2147483646 -1065353217 1707737081 3 -65536 65636 -1006632965 1 -2147483646 -1065353217 1707737081 10 0 98 -1850387084 0 1 -2113830077 864197525 -4 2 100 -1833740430 2 1 2147319099 -1111111117 3 255 -920 30987 -16255 16258 2147483517 -19412 3 255 260200 -1 16257 16258 -2147482499 -1 -1 31 0 3 0 1 8 0 -1 0 0 3 31 0 6 0 0 -2147483648 -1 510274632 1 -2 33685248 -682875617 3 0 0 16777216 1 0 16909060 -213547008 3 0 0 123 1 0 16909060 482249 7 -2 -2147483548 -5 2147483647 2 2147483647 -7 7 2147483647 101 -1 2147483647 3 2147483647 -3 3 1 -1 -5 1 2 2147483647 -7 7 -16321 -1 2139148033 2147467295 -2147467296 16910340 987651441 7 -15 -1 1199636225 2147483617 -2147483588 16909060 920545457 7 -1 100 2139160321 1 -2147483648 16909060 -7 3 -1 100 2139160321 1 -2147483648 16909060 -7 0 -1 -1 -305419896 -2147483648 -2147483647 -16744512 -123456789 0 1 -1 305419896 -700 2147483647 16744512 -700 1082130432 1082130432 1080033280 1127743488 -1077936128 1092091904 1065353216 1099956224 1065353216 1065353216 1063256064 1110966272 -1094713344 1075314688 1048576000 1083179008 -1073741824 1065353216 -1060110336 1128660992 -1069547520 1085276160 -1075838976 -1048576000 0 1056964608 1061158912 0 1056964608 1061158912 1040187392 0 0 1073741824 -1073741824 1120403456 -2147483648 1082130432 0 -1059061760 0 1073741824 -1073741824 1120403456 -1082130432 1082130432 0 -1059061760 0 1073741824 -1073741824 1120403456 -2147483648 1082130432 1065353216 -1059061760 1073741824 1056964608 1077936128 -1056964608 1077936128 1065353216 1052770304 1077936128 0 1065353216 -1082130432 1065353216 -1082130432 1065353216 1065353216 -1082130432 0 2 -2 100 0 4 0 -7 0 2 0 100 0 4 1 0

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

define void @k(i32 addrspace(1)* %in_a, i32 addrspace(1)* %in_b, i32 addrspace(1)* %in_c, float addrspace(1)* %in_x, float addrspace(1)* %in_y, i32 addrspace(1)* %out) #0 {
  call void @llvm.opencl.reqd.work.group.size(i32 8, i32 1, i32 1)
  %i = call i32 @llvm.opencl.get.global.id(i32 0)
  %pa = getelementptr i32, i32 addrspace(1)* %in_a, i32 %i
  %a = load i32, i32 addrspace(1)* %pa, align 4
  %pb = getelementptr i32, i32 addrspace(1)* %in_b, i32 %i
  %b = load i32, i32 addrspace(1)* %pb, align 4
  %pc = getelementptr i32, i32 addrspace(1)* %in_c, i32 %i
  %c = load i32, i32 addrspace(1)* %pc, align 4
  %px = getelementptr float, float addrspace(1)* %in_x, i32 %i
  %x = load float, float addrspace(1)* %px, align 4
  %py = getelementptr float, float addrspace(1)* %in_y, i32 %i
  %y = load float, float addrspace(1)* %py, align 4
  %o = getelementptr i32, i32 addrspace(1)* %out, i32 %i
  %r0 = call i32 @llvm.zgpu.mulhi(i32 %a, i32 %b)
  %o0 = getelementptr i32, i32 addrspace(1)* %o, i32 0
  store i32 %r0, i32 addrspace(1)* %o0, align 4
  %r1 = call i32 @llvm.zgpu.mulshi(i32 %a, i32 %b)
  %o1 = getelementptr i32, i32 addrspace(1)* %o, i32 8
  store i32 %r1, i32 addrspace(1)* %o1, align 4
  %r2 = call i32 @llvm.zgpu.smul24.i32(i32 %a, i32 %b)
  %o2 = getelementptr i32, i32 addrspace(1)* %o, i32 16
  store i32 %r2, i32 addrspace(1)* %o2, align 4
  %r3 = call i32 @llvm.zgpu.umul24.i32(i32 %a, i32 %b)
  %o3 = getelementptr i32, i32 addrspace(1)* %o, i32 24
  store i32 %r3, i32 addrspace(1)* %o3, align 4
  %r4 = call i32 @llvm.zgpu.iadd.sat.i32(i32 %a, i32 %b)
  %o4 = getelementptr i32, i32 addrspace(1)* %o, i32 32
  store i32 %r4, i32 addrspace(1)* %o4, align 4
  %r5 = call i32 @llvm.zgpu.isub.sat.i32(i32 %a, i32 %b)
  %o5 = getelementptr i32, i32 addrspace(1)* %o, i32 40
  store i32 %r5, i32 addrspace(1)* %o5, align 4
  %r6 = call i32 @llvm.zgpu.uadd.sat.i32(i32 %a, i32 %b)
  %o6 = getelementptr i32, i32 addrspace(1)* %o, i32 48
  store i32 %r6, i32 addrspace(1)* %o6, align 4
  %r7 = call i32 @llvm.zgpu.usub.sat.i32(i32 %a, i32 %b)
  %o7 = getelementptr i32, i32 addrspace(1)* %o, i32 56
  store i32 %r7, i32 addrspace(1)* %o7, align 4
  %r8 = call i32 @llvm.zgpu.iadd.shr.i32(i32 %a, i32 %b)
  %o8 = getelementptr i32, i32 addrspace(1)* %o, i32 64
  store i32 %r8, i32 addrspace(1)* %o8, align 4
  %r9 = call i32 @llvm.zgpu.isub.shr.i32(i32 %a, i32 %b)
  %o9 = getelementptr i32, i32 addrspace(1)* %o, i32 72
  store i32 %r9, i32 addrspace(1)* %o9, align 4
  %r10 = call i32 @llvm.zgpu.uadd.shr.i32(i32 %a, i32 %b)
  %o10 = getelementptr i32, i32 addrspace(1)* %o, i32 80
  store i32 %r10, i32 addrspace(1)* %o10, align 4
  %r11 = call i32 @llvm.zgpu.smad24.i32(i32 %a, i32 %b, i32 %c)
  %o11 = getelementptr i32, i32 addrspace(1)* %o, i32 88
  store i32 %r11, i32 addrspace(1)* %o11, align 4
  %r12 = call i32 @llvm.zgpu.umad24.i32(i32 %a, i32 %b, i32 %c)
  %o12 = getelementptr i32, i32 addrspace(1)* %o, i32 96
  store i32 %r12, i32 addrspace(1)* %o12, align 4
  %r13 = call i32 @llvm.zgpu.imad.i32(i32 %a, i32 %b, i32 %c)
  %o13 = getelementptr i32, i32 addrspace(1)* %o, i32 104
  store i32 %r13, i32 addrspace(1)* %o13, align 4
  %r14 = call i32 @llvm.zgpu.umad.i32(i32 %a, i32 %b, i32 %c)
  %o14 = getelementptr i32, i32 addrspace(1)* %o, i32 112
  store i32 %r14, i32 addrspace(1)* %o14, align 4
  %r15 = call i32 @llvm.zgpu.mmadsh.i32(i32 %a, i32 %b, i32 %c)
  %o15 = getelementptr i32, i32 addrspace(1)* %o, i32 120
  store i32 %r15, i32 addrspace(1)* %o15, align 4
  %r16 = call i32 @llvm.zgpu.umadsh.i32(i32 %a, i32 %b, i32 %c)
  %o16 = getelementptr i32, i32 addrspace(1)* %o, i32 128
  store i32 %r16, i32 addrspace(1)* %o16, align 4
  %r17 = call i32 @llvm.zgpu.sad.i32(i32 %a, i32 %b, i32 %c, i32 0)
  %o17 = getelementptr i32, i32 addrspace(1)* %o, i32 136
  store i32 %r17, i32 addrspace(1)* %o17, align 4
  %r18 = call i32 @llvm.zgpu.sad.i32(i32 %a, i32 %b, i32 %c, i32 2)
  %o18 = getelementptr i32, i32 addrspace(1)* %o, i32 144
  store i32 %r18, i32 addrspace(1)* %o18, align 4
  %r19 = call i32 @llvm.zgpu.dp4acc(i32 %a, i32 %b, i32 %c, i32 1)
  %o19 = getelementptr i32, i32 addrspace(1)* %o, i32 152
  store i32 %r19, i32 addrspace(1)* %o19, align 4
  %r20 = call i32 @llvm.zgpu.dp4acc(i32 %a, i32 %b, i32 %c, i32 0)
  %o20 = getelementptr i32, i32 addrspace(1)* %o, i32 160
  store i32 %r20, i32 addrspace(1)* %o20, align 4
  %r21 = call i32 @llvm.zgpu.clz.i32(i32 %a)
  %o21 = getelementptr i32, i32 addrspace(1)* %o, i32 168
  store i32 %r21, i32 addrspace(1)* %o21, align 4
  %r22 = call i32 @llvm.zgpu.ctz.i32(i32 %a)
  %o22 = getelementptr i32, i32 addrspace(1)* %o, i32 176
  store i32 %r22, i32 addrspace(1)* %o22, align 4
  %r23 = call i32 @llvm.zgpu.bfrev.i32(i32 %a)
  %o23 = getelementptr i32, i32 addrspace(1)* %o, i32 184
  store i32 %r23, i32 addrspace(1)* %o23, align 4
  %r24 = call i32 @llvm.zgpu.shlm.i32.i32(i32 %a, i32 %b, i32 %c)
  %o24 = getelementptr i32, i32 addrspace(1)* %o, i32 192
  store i32 %r24, i32 addrspace(1)* %o24, align 4
  %r25 = call i32 @llvm.zgpu.shrm.i32.i32(i32 %a, i32 %b, i32 %c)
  %o25 = getelementptr i32, i32 addrspace(1)* %o, i32 200
  store i32 %r25, i32 addrspace(1)* %o25, align 4
  %r26 = call i32 @llvm.zgpu.shlg.i32.i32(i32 %a, i32 %b, i32 %c)
  %o26 = getelementptr i32, i32 addrspace(1)* %o, i32 208
  store i32 %r26, i32 addrspace(1)* %o26, align 4
  %r27 = call i32 @llvm.zgpu.shrg.i32.i32(i32 %a, i32 %b, i32 %c)
  %o27 = getelementptr i32, i32 addrspace(1)* %o, i32 216
  store i32 %r27, i32 addrspace(1)* %o27, align 4
  %r28 = call i32 @llvm.zgpu.andg.i32.i32(i32 %a, i32 %b, i32 %c)
  %o28 = getelementptr i32, i32 addrspace(1)* %o, i32 224
  store i32 %r28, i32 addrspace(1)* %o28, align 4
  %r29 = call i32 @llvm.zgpu.bfi.i32(i32 9, i32 5, i32 %a, i32 %b)
  %o29 = getelementptr i32, i32 addrspace(1)* %o, i32 232
  store i32 %r29, i32 addrspace(1)* %o29, align 4
  %r30 = call i32 @llvm.zgpu.bfi.i32(i32 4, i32 %c, i32 %a, i32 %b)
  %o30 = getelementptr i32, i32 addrspace(1)* %o, i32 240
  store i32 %r30, i32 addrspace(1)* %o30, align 4
  %r31 = call i32 @llvm.zgpu.iselge.i32(i32 %a, i32 %b, i32 %c)
  %o31 = getelementptr i32, i32 addrspace(1)* %o, i32 248
  store i32 %r31, i32 addrspace(1)* %o31, align 4
  %r32 = call i32 @llvm.zgpu.iselgt.i32(i32 %a, i32 %b, i32 %c)
  %o32 = getelementptr i32, i32 addrspace(1)* %o, i32 256
  store i32 %r32, i32 addrspace(1)* %o32, align 4
  %r33 = call i32 @llvm.zgpu.iabsneg.i32(i32 %a, i32 2)
  %o33 = getelementptr i32, i32 addrspace(1)* %o, i32 264
  store i32 %r33, i32 addrspace(1)* %o33, align 4
  %r34 = call i32 @llvm.zgpu.imax.i32(i32 %a, i32 -700)
  %o34 = getelementptr i32, i32 addrspace(1)* %o, i32 272
  store i32 %r34, i32 addrspace(1)* %o34, align 4
  %f35 = call float @llvm.zgpu.add.mul2(float %x, float %y)
  %r35 = bitcast float %f35 to i32
  %o35 = getelementptr i32, i32 addrspace(1)* %o, i32 280
  store i32 %r35, i32 addrspace(1)* %o35, align 4
  %f36 = call float @llvm.zgpu.add.div2(float %x, float %y)
  %r36 = bitcast float %f36 to i32
  %o36 = getelementptr i32, i32 addrspace(1)* %o, i32 288
  store i32 %r36, i32 addrspace(1)* %o36, align 4
  %f37 = call float @llvm.zgpu.add.mul2(float %x, float -1.0)
  %r37 = bitcast float %f37 to i32
  %o37 = getelementptr i32, i32 addrspace(1)* %o, i32 296
  store i32 %r37, i32 addrspace(1)* %o37, align 4
  %f38 = call float @llvm.zgpu.fract.f32(float %x)
  %r38 = bitcast float %f38 to i32
  %o38 = getelementptr i32, i32 addrspace(1)* %o, i32 304
  store i32 %r38, i32 addrspace(1)* %o38, align 4
  %f39 = call float @llvm.zgpu.roundne.f32(float %x)
  %r39 = bitcast float %f39 to i32
  %o39 = getelementptr i32, i32 addrspace(1)* %o, i32 312
  store i32 %r39, i32 addrspace(1)* %o39, align 4
  %f40 = call float @llvm.zgpu.roundaz.f32(float %x)
  %r40 = bitcast float %f40 to i32
  %o40 = getelementptr i32, i32 addrspace(1)* %o, i32 320
  store i32 %r40, i32 addrspace(1)* %o40, align 4
  %f41 = call float @llvm.tessaly.f322f32.f32.f32(float %x, i1 false, i8 2)
  %r41 = bitcast float %f41 to i32
  %o41 = getelementptr i32, i32 addrspace(1)* %o, i32 328
  store i32 %r41, i32 addrspace(1)* %o41, align 4
  %f42 = call float @llvm.zgpu.selge.f32(float %x, float %y, float 3.0)
  %r42 = bitcast float %f42 to i32
  %o42 = getelementptr i32, i32 addrspace(1)* %o, i32 336
  store i32 %r42, i32 addrspace(1)* %o42, align 4
  %f43 = call float @llvm.zgpu.sign.f32(float %x)
  %r43 = bitcast float %f43 to i32
  %o43 = getelementptr i32, i32 addrspace(1)* %o, i32 344
  store i32 %r43, i32 addrspace(1)* %o43, align 4
  %r44 = call i32 @llvm.tessaly.f322s32.i32.f32(float %x, i1 true, i8 1)
  %o44 = getelementptr i32, i32 addrspace(1)* %o, i32 352
  store i32 %r44, i32 addrspace(1)* %o44, align 4
  %r45 = call i32 @llvm.tessaly.f322u32.i32.f32(float %x, i1 true, i8 2)
  %o45 = getelementptr i32, i32 addrspace(1)* %o, i32 360
  store i32 %r45, i32 addrspace(1)* %o45, align 4
  ret void
}
declare i32 @llvm.zgpu.mulhi(i32, i32)
declare i32 @llvm.zgpu.mulshi(i32, i32)
declare i32 @llvm.zgpu.smul24.i32(i32, i32)
declare i32 @llvm.zgpu.umul24.i32(i32, i32)
declare i32 @llvm.zgpu.iadd.sat.i32(i32, i32)
declare i32 @llvm.zgpu.isub.sat.i32(i32, i32)
declare i32 @llvm.zgpu.uadd.sat.i32(i32, i32)
declare i32 @llvm.zgpu.usub.sat.i32(i32, i32)
declare i32 @llvm.zgpu.iadd.shr.i32(i32, i32)
declare i32 @llvm.zgpu.isub.shr.i32(i32, i32)
declare i32 @llvm.zgpu.uadd.shr.i32(i32, i32)
declare i32 @llvm.zgpu.smad24.i32(i32, i32, i32)
declare i32 @llvm.zgpu.umad24.i32(i32, i32, i32)
declare i32 @llvm.zgpu.imad.i32(i32, i32, i32)
declare i32 @llvm.zgpu.umad.i32(i32, i32, i32)
declare i32 @llvm.zgpu.mmadsh.i32(i32, i32, i32)
declare i32 @llvm.zgpu.umadsh.i32(i32, i32, i32)
declare i32 @llvm.zgpu.sad.i32(i32, i32, i32, i32)
declare i32 @llvm.zgpu.dp4acc(i32, i32, i32, i32)
declare i32 @llvm.zgpu.clz.i32(i32)
declare i32 @llvm.zgpu.ctz.i32(i32)
declare i32 @llvm.zgpu.bfrev.i32(i32)
declare i32 @llvm.zgpu.shlm.i32.i32(i32, i32, i32)
declare i32 @llvm.zgpu.shrm.i32.i32(i32, i32, i32)
declare i32 @llvm.zgpu.shlg.i32.i32(i32, i32, i32)
declare i32 @llvm.zgpu.shrg.i32.i32(i32, i32, i32)
declare i32 @llvm.zgpu.andg.i32.i32(i32, i32, i32)
declare i32 @llvm.zgpu.bfi.i32(i32, i32, i32, i32)
declare i32 @llvm.zgpu.iselge.i32(i32, i32, i32)
declare i32 @llvm.zgpu.iselgt.i32(i32, i32, i32)
declare i32 @llvm.zgpu.iabsneg.i32(i32, i32)
declare i32 @llvm.zgpu.imax.i32(i32, i32)
declare float @llvm.zgpu.add.mul2(float, float)
declare float @llvm.zgpu.add.div2(float, float)
declare float @llvm.zgpu.fract.f32(float)
declare float @llvm.zgpu.roundne.f32(float)
declare float @llvm.zgpu.roundaz.f32(float)
declare float @llvm.tessaly.f322f32.f32.f32(float, i1, i8)
declare float @llvm.zgpu.selge.f32(float, float, float)
declare float @llvm.zgpu.sign.f32(float)
declare i32 @llvm.tessaly.f322s32.i32.f32(float, i1, i8)
declare i32 @llvm.tessaly.f322u32.i32.f32(float, i1, i8)

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.global.id(i32)
attributes #0 = { "kernel" }
!opencl.kernels = !{!0}
!0 = !{void (i32 addrspace(1)*, i32 addrspace(1)*, i32 addrspace(1)*, float addrspace(1)*, float addrspace(1)*, i32 addrspace(1)*)* @k}
