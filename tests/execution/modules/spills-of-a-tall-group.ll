; A tall group, whose values wait in local memory for a barrier.
;
; groups 1 1 1
; option 20 1
; buffer 0 i32  0 1 4 9 16 25 36 49 64 81 3 24 47 72 2 31 62 95 33 70 12 53 96 44 91 43 94 50 8 65 27 88 54 22 89 61 35 11 86 66 48 32 18 6 93 85 79 75 73 73 75 79 85 93 6 18 32 48 66 86 11 35 61 89
; buffer 1 i32  8 * 0
; result 1 i32  -725306290 2091533425 1327993078 -1144848067 1923412519 -2035881445 1001219595 285678024

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>, align 16

define void @main() {
  call void @llvm.opencl.reqd.work.group.size(i32 1, i32 1024, i32 1)
  %x = call i32 @llvm.opencl.get.local.id(i32 0)
  %y = call i32 @llvm.opencl.get.local.id(i32 1)
  %n = or i32 %x, %y
  %i = and i32 %n, 7
  %i0 = add i32 %i, 0
  %v0 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i0)
  %i1 = add i32 %i, 1
  %v1 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i1)
  %i2 = add i32 %i, 2
  %v2 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i2)
  %i3 = add i32 %i, 3
  %v3 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i3)
  %i4 = add i32 %i, 4
  %v4 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i4)
  %i5 = add i32 %i, 5
  %v5 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i5)
  %i6 = add i32 %i, 6
  %v6 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i6)
  %i7 = add i32 %i, 7
  %v7 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i7)
  %i8 = add i32 %i, 8
  %v8 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i8)
  %i9 = add i32 %i, 9
  %v9 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i9)
  %i10 = add i32 %i, 10
  %v10 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i10)
  %i11 = add i32 %i, 11
  %v11 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i11)
  %i12 = add i32 %i, 12
  %v12 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i12)
  %i13 = add i32 %i, 13
  %v13 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i13)
  %i14 = add i32 %i, 14
  %v14 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i14)
  %i15 = add i32 %i, 15
  %v15 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i15)
  %i16 = add i32 %i, 16
  %v16 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i16)
  %i17 = add i32 %i, 17
  %v17 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i17)
  %i18 = add i32 %i, 18
  %v18 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i18)
  %i19 = add i32 %i, 19
  %v19 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i19)
  %i20 = add i32 %i, 20
  %v20 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i20)
  %i21 = add i32 %i, 21
  %v21 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i21)
  %i22 = add i32 %i, 22
  %v22 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i22)
  %i23 = add i32 %i, 23
  %v23 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i23)
  %i24 = add i32 %i, 24
  %v24 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i24)
  %i25 = add i32 %i, 25
  %v25 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i25)
  %i26 = add i32 %i, 26
  %v26 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i26)
  %i27 = add i32 %i, 27
  %v27 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i27)
  %i28 = add i32 %i, 28
  %v28 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i28)
  %i29 = add i32 %i, 29
  %v29 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i29)
  %i30 = add i32 %i, 30
  %v30 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i30)
  %i31 = add i32 %i, 31
  %v31 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i31)
  %i32 = add i32 %i, 32
  %v32 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i32)
  %i33 = add i32 %i, 33
  %v33 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i33)
  %i34 = add i32 %i, 34
  %v34 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i34)
  %i35 = add i32 %i, 35
  %v35 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i35)
  %i36 = add i32 %i, 36
  %v36 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i36)
  %i37 = add i32 %i, 37
  %v37 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i37)
  %i38 = add i32 %i, 38
  %v38 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i38)
  %i39 = add i32 %i, 39
  %v39 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i39)
  %i40 = add i32 %i, 40
  %v40 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i40)
  %i41 = add i32 %i, 41
  %v41 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i41)
  %i42 = add i32 %i, 42
  %v42 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i42)
  %i43 = add i32 %i, 43
  %v43 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i43)
  %i44 = add i32 %i, 44
  %v44 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i44)
  %i45 = add i32 %i, 45
  %v45 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i45)
  %i46 = add i32 %i, 46
  %v46 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i46)
  %i47 = add i32 %i, 47
  %v47 = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i47)
  call void @llvm.tessaly.barrier(i32 3)
  %m1 = mul <4 x i32> %v0, <i32 3, i32 5, i32 7, i32 9>
  %s1 = add <4 x i32> %m1, %v47
  %m2 = mul <4 x i32> %s1, <i32 3, i32 5, i32 7, i32 9>
  %s2 = add <4 x i32> %m2, %v46
  %m3 = mul <4 x i32> %s2, <i32 3, i32 5, i32 7, i32 9>
  %s3 = add <4 x i32> %m3, %v45
  %m4 = mul <4 x i32> %s3, <i32 3, i32 5, i32 7, i32 9>
  %s4 = add <4 x i32> %m4, %v44
  %m5 = mul <4 x i32> %s4, <i32 3, i32 5, i32 7, i32 9>
  %s5 = add <4 x i32> %m5, %v43
  %m6 = mul <4 x i32> %s5, <i32 3, i32 5, i32 7, i32 9>
  %s6 = add <4 x i32> %m6, %v42
  %m7 = mul <4 x i32> %s6, <i32 3, i32 5, i32 7, i32 9>
  %s7 = add <4 x i32> %m7, %v41
  %m8 = mul <4 x i32> %s7, <i32 3, i32 5, i32 7, i32 9>
  %s8 = add <4 x i32> %m8, %v40
  %m9 = mul <4 x i32> %s8, <i32 3, i32 5, i32 7, i32 9>
  %s9 = add <4 x i32> %m9, %v39
  %m10 = mul <4 x i32> %s9, <i32 3, i32 5, i32 7, i32 9>
  %s10 = add <4 x i32> %m10, %v38
  %m11 = mul <4 x i32> %s10, <i32 3, i32 5, i32 7, i32 9>
  %s11 = add <4 x i32> %m11, %v37
  %m12 = mul <4 x i32> %s11, <i32 3, i32 5, i32 7, i32 9>
  %s12 = add <4 x i32> %m12, %v36
  %m13 = mul <4 x i32> %s12, <i32 3, i32 5, i32 7, i32 9>
  %s13 = add <4 x i32> %m13, %v35
  %m14 = mul <4 x i32> %s13, <i32 3, i32 5, i32 7, i32 9>
  %s14 = add <4 x i32> %m14, %v34
  %m15 = mul <4 x i32> %s14, <i32 3, i32 5, i32 7, i32 9>
  %s15 = add <4 x i32> %m15, %v33
  %m16 = mul <4 x i32> %s15, <i32 3, i32 5, i32 7, i32 9>
  %s16 = add <4 x i32> %m16, %v32
  %m17 = mul <4 x i32> %s16, <i32 3, i32 5, i32 7, i32 9>
  %s17 = add <4 x i32> %m17, %v31
  %m18 = mul <4 x i32> %s17, <i32 3, i32 5, i32 7, i32 9>
  %s18 = add <4 x i32> %m18, %v30
  %m19 = mul <4 x i32> %s18, <i32 3, i32 5, i32 7, i32 9>
  %s19 = add <4 x i32> %m19, %v29
  %m20 = mul <4 x i32> %s19, <i32 3, i32 5, i32 7, i32 9>
  %s20 = add <4 x i32> %m20, %v28
  %m21 = mul <4 x i32> %s20, <i32 3, i32 5, i32 7, i32 9>
  %s21 = add <4 x i32> %m21, %v27
  %m22 = mul <4 x i32> %s21, <i32 3, i32 5, i32 7, i32 9>
  %s22 = add <4 x i32> %m22, %v26
  %m23 = mul <4 x i32> %s22, <i32 3, i32 5, i32 7, i32 9>
  %s23 = add <4 x i32> %m23, %v25
  %m24 = mul <4 x i32> %s23, <i32 3, i32 5, i32 7, i32 9>
  %s24 = add <4 x i32> %m24, %v24
  %m25 = mul <4 x i32> %s24, <i32 3, i32 5, i32 7, i32 9>
  %s25 = add <4 x i32> %m25, %v23
  %m26 = mul <4 x i32> %s25, <i32 3, i32 5, i32 7, i32 9>
  %s26 = add <4 x i32> %m26, %v22
  %m27 = mul <4 x i32> %s26, <i32 3, i32 5, i32 7, i32 9>
  %s27 = add <4 x i32> %m27, %v21
  %m28 = mul <4 x i32> %s27, <i32 3, i32 5, i32 7, i32 9>
  %s28 = add <4 x i32> %m28, %v20
  %m29 = mul <4 x i32> %s28, <i32 3, i32 5, i32 7, i32 9>
  %s29 = add <4 x i32> %m29, %v19
  %m30 = mul <4 x i32> %s29, <i32 3, i32 5, i32 7, i32 9>
  %s30 = add <4 x i32> %m30, %v18
  %m31 = mul <4 x i32> %s30, <i32 3, i32 5, i32 7, i32 9>
  %s31 = add <4 x i32> %m31, %v17
  %m32 = mul <4 x i32> %s31, <i32 3, i32 5, i32 7, i32 9>
  %s32 = add <4 x i32> %m32, %v16
  %m33 = mul <4 x i32> %s32, <i32 3, i32 5, i32 7, i32 9>
  %s33 = add <4 x i32> %m33, %v15
  %m34 = mul <4 x i32> %s33, <i32 3, i32 5, i32 7, i32 9>
  %s34 = add <4 x i32> %m34, %v14
  %m35 = mul <4 x i32> %s34, <i32 3, i32 5, i32 7, i32 9>
  %s35 = add <4 x i32> %m35, %v13
  %m36 = mul <4 x i32> %s35, <i32 3, i32 5, i32 7, i32 9>
  %s36 = add <4 x i32> %m36, %v12
  %m37 = mul <4 x i32> %s36, <i32 3, i32 5, i32 7, i32 9>
  %s37 = add <4 x i32> %m37, %v11
  %m38 = mul <4 x i32> %s37, <i32 3, i32 5, i32 7, i32 9>
  %s38 = add <4 x i32> %m38, %v10
  %m39 = mul <4 x i32> %s38, <i32 3, i32 5, i32 7, i32 9>
  %s39 = add <4 x i32> %m39, %v9
  %m40 = mul <4 x i32> %s39, <i32 3, i32 5, i32 7, i32 9>
  %s40 = add <4 x i32> %m40, %v8
  %m41 = mul <4 x i32> %s40, <i32 3, i32 5, i32 7, i32 9>
  %s41 = add <4 x i32> %m41, %v7
  %m42 = mul <4 x i32> %s41, <i32 3, i32 5, i32 7, i32 9>
  %s42 = add <4 x i32> %m42, %v6
  %m43 = mul <4 x i32> %s42, <i32 3, i32 5, i32 7, i32 9>
  %s43 = add <4 x i32> %m43, %v5
  %m44 = mul <4 x i32> %s43, <i32 3, i32 5, i32 7, i32 9>
  %s44 = add <4 x i32> %m44, %v4
  %m45 = mul <4 x i32> %s44, <i32 3, i32 5, i32 7, i32 9>
  %s45 = add <4 x i32> %m45, %v3
  %m46 = mul <4 x i32> %s45, <i32 3, i32 5, i32 7, i32 9>
  %s46 = add <4 x i32> %m46, %v2
  %m47 = mul <4 x i32> %s46, <i32 3, i32 5, i32 7, i32 9>
  %s47 = add <4 x i32> %m47, %v1
  %a = extractelement <4 x i32> %s47, i32 0
  %b = extractelement <4 x i32> %s47, i32 3
  %sum = xor i32 %a, %b
  %data = insertelement <1 x i32> undef, i32 %sum, i32 0
  %first = icmp ult i32 %n, 8
  br i1 %first, label %write, label %end
write:
  call void @llvm.zgpu.store.uav.i32.v1i32(i32 2, i32 -1, i32 1, i32 %i, <1 x i32> %data)
  br label %end
end:
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.local.id(i32)
declare void @llvm.tessaly.barrier(i32)
declare <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32, i32, i32, i32)
declare void @llvm.zgpu.store.uav.i32.v1i32(i32, i32, i32, i32, <1 x i32>)
!zgpu.module.shader.stage = !{!0}
!zgpu.constant_store.limits = !{!1}
!zgpu.constant_store.reg.index.limits = !{!2}
!0 = !{i32 5}
!1 = !{i32 192}
!2 = !{i32 512}
