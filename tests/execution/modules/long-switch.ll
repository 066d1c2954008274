; A switch with more cases than the GPU can keep fibers waiting.
;
; kernel    choose
; groups    2 1 1
; pointer 0 i32  98 -49 -37 -4 -6 -24 9 65 45 14 71 53 86 36 83 -25 41 12 21 35 51 73 53 98 20 -10 86 0 16 16 -6 54 -14 6 24 -25 -23 6 7 -28 81 115 77 -18 1 -14 -22 -25 10 -20 92 -18 -27 -20 -24 -39 47 -6 68 58 -11 83 94 21
; result  0 i32  469 -1 -2 -73 239 4 0 541 220 301 204 354 205 295 17 507 132 460 68 61 331 104 354 469 20 -72 205 560 61 61 239 68 588 335 430 507 299 335 -1 -44 82 -1 106 563 498 588 601 507 32 176 73 563 -83 176 4 -63 558 239 642 611 101 17 332 68

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

define void @choose(i32 addrspace(1)* %data) #0 {
entry:
  call void @llvm.opencl.reqd.work.group.size(i32 32, i32 1, i32 1)
  %i = call i32 @llvm.opencl.get.global.id(i32 0)
  %place = getelementptr i32, i32 addrspace(1)* %data, i32 %i
  %x = load i32, i32 addrspace(1)* %place, align 4
  switch i32 %x, label %end [
    i32 20, label %c0
    i32 -7, label %c1
    i32 54, label %c2
    i32 81, label %c3
    i32 -24, label %c4
    i32 -37, label %c5
    i32 80, label %c6
    i32 26, label %c7
    i32 19, label %c8
    i32 9, label %c9
    i32 93, label %c10
    i32 96, label %c11
    i32 61, label %c12
    i32 41, label %c13
    i32 70, label %c14
    i32 -21, label %c15
    i32 -11, label %c16
    i32 86, label %c17
    i32 84, label %c18
    i32 71, label %c19
    i32 78, label %c20
    i32 92, label %c21
    i32 90, label %c22
    i32 97, label %c23
    i32 -39, label %c24
    i32 45, label %c25
    i32 59, label %c26
    i32 -32, label %c27
    i32 -20, label %c28
    i32 57, label %c29
    i32 35, label %c30
    i32 -35, label %c31
    i32 -2, label %c32
    i32 73, label %c33
    i32 94, label %c34
    i32 -6, label %c35
    i32 99, label %c36
    i32 36, label %c37
    i32 52, label %c38
    i32 77, label %c39
    i32 51, label %c40
    i32 14, label %c41
    i32 10, label %c42
    i32 53, label %c43
    i32 33, label %c44
    i32 16, label %c45
    i32 -23, label %c46
    i32 6, label %c47
    i32 -28, label %c48
    i32 -36, label %c49
    i32 56, label %c50
    i32 23, label %c51
    i32 -13, label %c52
    i32 98, label %c53
    i32 15, label %c54
    i32 40, label %c55
    i32 67, label %c56
    i32 13, label %c57
    i32 24, label %c58
    i32 60, label %c59
    i32 55, label %c60
    i32 4, label %c61
    i32 28, label %c62
    i32 34, label %c63
    i32 12, label %c64
    i32 62, label %c65
    i32 83, label %c66
    i32 3, label %c67
    i32 65, label %c68
    i32 -5, label %c69
    i32 89, label %c70
    i32 1, label %c71
    i32 -27, label %c72
    i32 47, label %c73
    i32 64, label %c74
    i32 -4, label %c75
    i32 -25, label %c76
    i32 50, label %c77
    i32 -10, label %c78
    i32 58, label %c79
    i32 0, label %c80
    i32 21, label %c81
    i32 68, label %c82
    i32 -18, label %c83
    i32 11, label %c84
    i32 22, label %c85
    i32 -14, label %c86
    i32 -31, label %c87
    i32 75, label %c88
    i32 -22, label %c89
  ]
c0:
  %v0 = xor i32 %x, 0
  br label %end
c1:
  %v1 = add i32 %x, 7
  br label %end
c2:
  %v2 = add i32 %x, 14
  br label %end
c3:
  %v3 = xor i32 %x, 3
  br label %end
c4:
  %v4 = add i32 %x, 28
  br label %end
c5:
  %v5 = add i32 %x, 35
  br label %end
c6:
  %v6 = xor i32 %x, 6
  br label %end
c7:
  %v7 = add i32 %x, 49
  br label %end
c8:
  %v8 = add i32 %x, 56
  br label %end
c9:
  %v9 = xor i32 %x, 9
  br label %end
c10:
  %v10 = add i32 %x, 70
  br label %end
c11:
  %v11 = add i32 %x, 77
  br label %end
c12:
  %v12 = xor i32 %x, 12
  br label %end
c13:
  %v13 = add i32 %x, 91
  br label %end
c14:
  %v14 = add i32 %x, 98
  br label %end
c15:
  %v15 = xor i32 %x, 15
  br label %end
c16:
  %v16 = add i32 %x, 112
  br label %end
c17:
  %v17 = add i32 %x, 119
  br label %end
c18:
  %v18 = xor i32 %x, 18
  br label %end
c19:
  %v19 = add i32 %x, 133
  br label %end
c20:
  %v20 = add i32 %x, 140
  br label %end
c21:
  %v21 = xor i32 %x, 21
  br label %end
c22:
  %v22 = add i32 %x, 154
  br label %end
c23:
  %v23 = add i32 %x, 161
  br label %end
c24:
  %v24 = xor i32 %x, 24
  br label %end
c25:
  %v25 = add i32 %x, 175
  br label %end
c26:
  %v26 = add i32 %x, 182
  br label %end
c27:
  %v27 = xor i32 %x, 27
  br label %end
c28:
  %v28 = add i32 %x, 196
  br label %end
c29:
  %v29 = add i32 %x, 203
  br label %end
c30:
  %v30 = xor i32 %x, 30
  br label %end
c31:
  %v31 = add i32 %x, 217
  br label %end
c32:
  %v32 = add i32 %x, 224
  br label %end
c33:
  %v33 = xor i32 %x, 33
  br label %end
c34:
  %v34 = add i32 %x, 238
  br label %end
c35:
  %v35 = add i32 %x, 245
  br label %end
c36:
  %v36 = xor i32 %x, 36
  br label %end
c37:
  %v37 = add i32 %x, 259
  br label %end
c38:
  %v38 = add i32 %x, 266
  br label %end
c39:
  %v39 = xor i32 %x, 39
  br label %end
c40:
  %v40 = add i32 %x, 280
  br label %end
c41:
  %v41 = add i32 %x, 287
  br label %end
c42:
  %v42 = xor i32 %x, 42
  br label %end
c43:
  %v43 = add i32 %x, 301
  br label %end
c44:
  %v44 = add i32 %x, 308
  br label %end
c45:
  %v45 = xor i32 %x, 45
  br label %end
c46:
  %v46 = add i32 %x, 322
  br label %end
c47:
  %v47 = add i32 %x, 329
  br label %end
c48:
  %v48 = xor i32 %x, 48
  br label %end
c49:
  %v49 = add i32 %x, 343
  br label %end
c50:
  %v50 = add i32 %x, 350
  br label %end
c51:
  %v51 = xor i32 %x, 51
  br label %end
c52:
  %v52 = add i32 %x, 364
  br label %end
c53:
  %v53 = add i32 %x, 371
  br label %end
c54:
  %v54 = xor i32 %x, 54
  br label %end
c55:
  %v55 = add i32 %x, 385
  br label %end
c56:
  %v56 = add i32 %x, 392
  br label %end
c57:
  %v57 = xor i32 %x, 57
  br label %end
c58:
  %v58 = add i32 %x, 406
  br label %end
c59:
  %v59 = add i32 %x, 413
  br label %end
c60:
  %v60 = xor i32 %x, 60
  br label %end
c61:
  %v61 = add i32 %x, 427
  br label %end
c62:
  %v62 = add i32 %x, 434
  br label %end
c63:
  %v63 = xor i32 %x, 63
  br label %end
c64:
  %v64 = add i32 %x, 448
  br label %end
c65:
  %v65 = add i32 %x, 455
  br label %end
c66:
  %v66 = xor i32 %x, 66
  br label %end
c67:
  %v67 = add i32 %x, 469
  br label %end
c68:
  %v68 = add i32 %x, 476
  br label %end
c69:
  %v69 = xor i32 %x, 69
  br label %end
c70:
  %v70 = add i32 %x, 490
  br label %end
c71:
  %v71 = add i32 %x, 497
  br label %end
c72:
  %v72 = xor i32 %x, 72
  br label %end
c73:
  %v73 = add i32 %x, 511
  br label %end
c74:
  %v74 = add i32 %x, 518
  br label %end
c75:
  %v75 = xor i32 %x, 75
  br label %end
c76:
  %v76 = add i32 %x, 532
  br label %end
c77:
  %v77 = add i32 %x, 539
  br label %end
c78:
  %v78 = xor i32 %x, 78
  br label %end
c79:
  %v79 = add i32 %x, 553
  br label %end
c80:
  %v80 = add i32 %x, 560
  br label %end
c81:
  %v81 = xor i32 %x, 81
  br label %end
c82:
  %v82 = add i32 %x, 574
  br label %end
c83:
  %v83 = add i32 %x, 581
  br label %end
c84:
  %v84 = xor i32 %x, 84
  br label %end
c85:
  %v85 = add i32 %x, 595
  br label %end
c86:
  %v86 = add i32 %x, 602
  br label %end
c87:
  %v87 = xor i32 %x, 87
  br label %end
c88:
  %v88 = add i32 %x, 616
  br label %end
c89:
  %v89 = add i32 %x, 623
  br label %end
end:
  %r = phi i32 [ -1, %entry ], [ %v0, %c0 ], [ %v1, %c1 ], [ %v2, %c2 ], [ %v3, %c3 ], [ %v4, %c4 ], [ %v5, %c5 ], [ %v6, %c6 ], [ %v7, %c7 ], [ %v8, %c8 ], [ %v9, %c9 ], [ %v10, %c10 ], [ %v11, %c11 ], [ %v12, %c12 ], [ %v13, %c13 ], [ %v14, %c14 ], [ %v15, %c15 ], [ %v16, %c16 ], [ %v17, %c17 ], [ %v18, %c18 ], [ %v19, %c19 ], [ %v20, %c20 ], [ %v21, %c21 ], [ %v22, %c22 ], [ %v23, %c23 ], [ %v24, %c24 ], [ %v25, %c25 ], [ %v26, %c26 ], [ %v27, %c27 ], [ %v28, %c28 ], [ %v29, %c29 ], [ %v30, %c30 ], [ %v31, %c31 ], [ %v32, %c32 ], [ %v33, %c33 ], [ %v34, %c34 ], [ %v35, %c35 ], [ %v36, %c36 ], [ %v37, %c37 ], [ %v38, %c38 ], [ %v39, %c39 ], [ %v40, %c40 ], [ %v41, %c41 ], [ %v42, %c42 ], [ %v43, %c43 ], [ %v44, %c44 ], [ %v45, %c45 ], [ %v46, %c46 ], [ %v47, %c47 ], [ %v48, %c48 ], [ %v49, %c49 ], [ %v50, %c50 ], [ %v51, %c51 ], [ %v52, %c52 ], [ %v53, %c53 ], [ %v54, %c54 ], [ %v55, %c55 ], [ %v56, %c56 ], [ %v57, %c57 ], [ %v58, %c58 ], [ %v59, %c59 ], [ %v60, %c60 ], [ %v61, %c61 ], [ %v62, %c62 ], [ %v63, %c63 ], [ %v64, %c64 ], [ %v65, %c65 ], [ %v66, %c66 ], [ %v67, %c67 ], [ %v68, %c68 ], [ %v69, %c69 ], [ %v70, %c70 ], [ %v71, %c71 ], [ %v72, %c72 ], [ %v73, %c73 ], [ %v74, %c74 ], [ %v75, %c75 ], [ %v76, %c76 ], [ %v77, %c77 ], [ %v78, %c78 ], [ %v79, %c79 ], [ %v80, %c80 ], [ %v81, %c81 ], [ %v82, %c82 ], [ %v83, %c83 ], [ %v84, %c84 ], [ %v85, %c85 ], [ %v86, %c86 ], [ %v87, %c87 ], [ %v88, %c88 ], [ %v89, %c89 ]
  store i32 %r, i32 addrspace(1)* %place, align 4
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.global.id(i32) #1

attributes #0 = { nounwind "kernel" }
attributes #1 = { nounwind readnone }

!opencl.kernels = !{!0}
!0 = !{void (i32 addrspace(1)*)* @choose, !1}
!1 = !{!"arg_name_type", !"int*"}
