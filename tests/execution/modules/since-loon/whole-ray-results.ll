; The results of a step are a vector like any other: one is read at an index, the other stored as a whole. Nobody sets its
; last three elements.
;
; kernel k
; groups 1 1 1
; memory 0x7000000 i32  0x20000001 0 0 0 0xBC00BC00 0x3C000000 0x3C003C00
; memory 0x7000000 i32  9 * 0
; memory 0x7000000 i32  5
; memory 0x7000000 f32  -1 -1 0.5 -1 1 0.5 1 -1 0.5
; memory 0x7000000 i32  6 * 0
; pointer 0 i32  8 * 0
; value   1 i32  1
; result  0 i32  0x210 5 0x40200000 0x3EC00000 0x3E800000 1 2 3

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

define void @k(<8 x i32> addrspace(1)* %out, i32 %one) "kernel" {
  %tree = inttoptr i32 117440512 to i8 addrspace(1)*
  %root = call <8 x i32> @llvm.zgpu.rtu.p1i8(i8 addrspace(1)* %tree, i32 0, <8 x float> <float -5.000000e-01, float -2.500000e-01, float -2.000000e+00, float 0.000000e+00, float 0.000000e+00, float 0.000000e+00, float 1.000000e+00, float 1.000000e+01>, i32 15)
  %child = extractelement <8 x i32> %root, i32 %one
  %leaf = call <8 x i32> @llvm.zgpu.rtu.p1i8(i8 addrspace(1)* %tree, i32 %child, <8 x float> <float -5.000000e-01, float -2.500000e-01, float -2.000000e+00, float 0.000000e+00, float 0.000000e+00, float 0.000000e+00, float 1.000000e+00, float 1.000000e+01>, i32 15)
  store <8 x i32> %leaf, <8 x i32> addrspace(1)* %out, align 4
  %rest = getelementptr <8 x i32>, <8 x i32> addrspace(1)* %out, i32 0, i32 5
  %last = bitcast i32 addrspace(1)* %rest to <3 x i32> addrspace(1)*
  store <3 x i32> <i32 1, i32 2, i32 3>, <3 x i32> addrspace(1)* %last, align 4
  ret void
}

declare <8 x i32> @llvm.zgpu.rtu.p1i8(i8 addrspace(1)*, i32, <8 x float>, i32)
