; RUN: zgpu-run -run-pass=elements-of-chains %s | FileCheck %s

; Behind 66 writes each read knows its element, also one that comes behind the next write.
; CHECK-LABEL: define float @read
; CHECK: %kept = extractelement <4 x float> %v, i32 1
; CHECK: fadd float %kept, %b
; CHECK: fadd float %{{.*}}, %a
; CHECK: fadd float %{{.*}}, %a
define float @read(<4 x float> %v, float %a, float %b) {
  %w1 = insertelement <4 x float> %v, float %a, i32 2
  %w2 = insertelement <4 x float> %w1, float %a, i32 0
  %w3 = insertelement <4 x float> %w2, float %a, i32 0
  %w4 = insertelement <4 x float> %w3, float %a, i32 0
  %w5 = insertelement <4 x float> %w4, float %a, i32 0
  %w6 = insertelement <4 x float> %w5, float %a, i32 0
  %w7 = insertelement <4 x float> %w6, float %a, i32 0
  %w8 = insertelement <4 x float> %w7, float %a, i32 0
  %w9 = insertelement <4 x float> %w8, float %a, i32 0
  %w10 = insertelement <4 x float> %w9, float %a, i32 0
  %w11 = insertelement <4 x float> %w10, float %a, i32 0
  %w12 = insertelement <4 x float> %w11, float %a, i32 0
  %w13 = insertelement <4 x float> %w12, float %a, i32 0
  %w14 = insertelement <4 x float> %w13, float %a, i32 0
  %w15 = insertelement <4 x float> %w14, float %a, i32 0
  %w16 = insertelement <4 x float> %w15, float %a, i32 0
  %w17 = insertelement <4 x float> %w16, float %a, i32 0
  %w18 = insertelement <4 x float> %w17, float %a, i32 0
  %w19 = insertelement <4 x float> %w18, float %a, i32 0
  %w20 = insertelement <4 x float> %w19, float %a, i32 0
  %w21 = insertelement <4 x float> %w20, float %a, i32 0
  %w22 = insertelement <4 x float> %w21, float %a, i32 0
  %w23 = insertelement <4 x float> %w22, float %a, i32 0
  %w24 = insertelement <4 x float> %w23, float %a, i32 0
  %w25 = insertelement <4 x float> %w24, float %a, i32 0
  %w26 = insertelement <4 x float> %w25, float %a, i32 0
  %w27 = insertelement <4 x float> %w26, float %a, i32 0
  %w28 = insertelement <4 x float> %w27, float %a, i32 0
  %w29 = insertelement <4 x float> %w28, float %a, i32 0
  %w30 = insertelement <4 x float> %w29, float %a, i32 0
  %w31 = insertelement <4 x float> %w30, float %a, i32 0
  %w32 = insertelement <4 x float> %w31, float %a, i32 0
  %w33 = insertelement <4 x float> %w32, float %a, i32 0
  %w34 = insertelement <4 x float> %w33, float %a, i32 0
  %w35 = insertelement <4 x float> %w34, float %a, i32 0
  %w36 = insertelement <4 x float> %w35, float %a, i32 0
  %w37 = insertelement <4 x float> %w36, float %a, i32 0
  %w38 = insertelement <4 x float> %w37, float %a, i32 0
  %w39 = insertelement <4 x float> %w38, float %a, i32 0
  %w40 = insertelement <4 x float> %w39, float %a, i32 0
  %w41 = insertelement <4 x float> %w40, float %a, i32 0
  %w42 = insertelement <4 x float> %w41, float %a, i32 0
  %w43 = insertelement <4 x float> %w42, float %a, i32 0
  %w44 = insertelement <4 x float> %w43, float %a, i32 0
  %w45 = insertelement <4 x float> %w44, float %a, i32 0
  %w46 = insertelement <4 x float> %w45, float %a, i32 0
  %w47 = insertelement <4 x float> %w46, float %a, i32 0
  %w48 = insertelement <4 x float> %w47, float %a, i32 0
  %w49 = insertelement <4 x float> %w48, float %a, i32 0
  %w50 = insertelement <4 x float> %w49, float %a, i32 0
  %w51 = insertelement <4 x float> %w50, float %a, i32 0
  %w52 = insertelement <4 x float> %w51, float %a, i32 0
  %w53 = insertelement <4 x float> %w52, float %a, i32 0
  %w54 = insertelement <4 x float> %w53, float %a, i32 0
  %w55 = insertelement <4 x float> %w54, float %a, i32 0
  %w56 = insertelement <4 x float> %w55, float %a, i32 0
  %w57 = insertelement <4 x float> %w56, float %a, i32 0
  %w58 = insertelement <4 x float> %w57, float %a, i32 0
  %w59 = insertelement <4 x float> %w58, float %a, i32 0
  %w60 = insertelement <4 x float> %w59, float %a, i32 0
  %w61 = insertelement <4 x float> %w60, float %a, i32 0
  %w62 = insertelement <4 x float> %w61, float %a, i32 0
  %w63 = insertelement <4 x float> %w62, float %a, i32 0
  %w64 = insertelement <4 x float> %w63, float %a, i32 0
  %w65 = insertelement <4 x float> %w64, float %a, i32 0
  %w66 = insertelement <4 x float> %w65, float %b, i32 0
  %next = insertelement <4 x float> %w66, float %a, i32 1
  %kept = extractelement <4 x float> %w66, i32 1
  %last = extractelement <4 x float> %w66, i32 0
  %first = extractelement <4 x float> %w66, i32 2
  %before = extractelement <4 x float> %w65, i32 0
  %s = fadd float %kept, %last
  %t = fadd float %s, %first
  %u = fadd float %t, %before
  %c = extractelement <4 x float> %next, i32 3
  %d = fadd float %u, %c
  ret float %d
}

; LLVM reads short rows itself.
; CHECK-LABEL: define float @short
; CHECK: extractelement <4 x float> %w, i32 1
define float @short(<4 x float> %v, float %a) {
  %w = insertelement <4 x float> %v, float %a, i32 1
  %e = extractelement <4 x float> %w, i32 1
  ret float %e
}

; Shuffles are rows, too, also of two vectors and of other lengths.
; CHECK-LABEL: define float @shuffled
; CHECK: %first = extractelement <2 x float> %w, i32 1
; CHECK: %second = extractelement <4 x float> %v, i32 3
; CHECK: fadd float %first, %second
; CHECK: fadd float %{{.*}}, %a
define float @shuffled(<4 x float> %v, <2 x float> %w, float %a) {
  %s1 = shufflevector <4 x float> %v, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s2 = shufflevector <4 x float> %s1, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s3 = shufflevector <4 x float> %s2, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s4 = shufflevector <4 x float> %s3, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s5 = shufflevector <4 x float> %s4, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s6 = shufflevector <4 x float> %s5, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s7 = shufflevector <4 x float> %s6, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s8 = shufflevector <4 x float> %s7, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s9 = shufflevector <4 x float> %s8, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s10 = shufflevector <4 x float> %s9, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s11 = shufflevector <4 x float> %s10, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s12 = shufflevector <4 x float> %s11, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s13 = shufflevector <4 x float> %s12, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s14 = shufflevector <4 x float> %s13, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s15 = shufflevector <4 x float> %s14, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s16 = shufflevector <4 x float> %s15, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s17 = shufflevector <4 x float> %s16, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s18 = shufflevector <4 x float> %s17, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s19 = shufflevector <4 x float> %s18, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s20 = shufflevector <4 x float> %s19, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s21 = shufflevector <4 x float> %s20, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s22 = shufflevector <4 x float> %s21, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s23 = shufflevector <4 x float> %s22, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s24 = shufflevector <4 x float> %s23, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s25 = shufflevector <4 x float> %s24, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s26 = shufflevector <4 x float> %s25, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s27 = shufflevector <4 x float> %s26, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s28 = shufflevector <4 x float> %s27, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s29 = shufflevector <4 x float> %s28, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s30 = shufflevector <4 x float> %s29, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s31 = shufflevector <4 x float> %s30, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s32 = shufflevector <4 x float> %s31, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s33 = shufflevector <4 x float> %s32, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s34 = shufflevector <4 x float> %s33, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s35 = shufflevector <4 x float> %s34, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s36 = shufflevector <4 x float> %s35, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s37 = shufflevector <4 x float> %s36, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s38 = shufflevector <4 x float> %s37, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s39 = shufflevector <4 x float> %s38, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s40 = shufflevector <4 x float> %s39, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s41 = shufflevector <4 x float> %s40, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s42 = shufflevector <4 x float> %s41, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s43 = shufflevector <4 x float> %s42, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s44 = shufflevector <4 x float> %s43, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s45 = shufflevector <4 x float> %s44, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s46 = shufflevector <4 x float> %s45, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s47 = shufflevector <4 x float> %s46, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s48 = shufflevector <4 x float> %s47, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s49 = shufflevector <4 x float> %s48, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s50 = shufflevector <4 x float> %s49, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s51 = shufflevector <4 x float> %s50, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s52 = shufflevector <4 x float> %s51, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s53 = shufflevector <4 x float> %s52, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s54 = shufflevector <4 x float> %s53, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s55 = shufflevector <4 x float> %s54, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s56 = shufflevector <4 x float> %s55, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s57 = shufflevector <4 x float> %s56, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s58 = shufflevector <4 x float> %s57, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s59 = shufflevector <4 x float> %s58, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s60 = shufflevector <4 x float> %s59, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s61 = shufflevector <4 x float> %s60, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s62 = shufflevector <4 x float> %s61, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s63 = shufflevector <4 x float> %s62, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s64 = shufflevector <4 x float> %s63, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s65 = shufflevector <4 x float> %s64, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %s66 = shufflevector <4 x float> %s65, <4 x float> undef, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %wide = shufflevector <2 x float> %w, <2 x float> undef, <4 x i32> <i32 1, i32 0, i32 undef, i32 undef>
  %both = shufflevector <4 x float> %s66, <4 x float> %wide, <3 x i32> <i32 4, i32 1, i32 2>
  %written = insertelement <3 x float> %both, float %a, i32 2
  %first = extractelement <3 x float> %written, i32 0
  %second = extractelement <3 x float> %written, i32 1
  %third = extractelement <3 x float> %written, i32 2
  %sum = fadd float %first, %second
  %all = fadd float %sum, %third
  ret float %all
}
