; A ray meets the only child of a tree's root, and then hits the triangle that the child is.
;
; The triangle lies at z = 0.5. The ray begins 2.5 in front of it and goes to x = -0.5, y = -0.25: a quarter of the way
; to the third corner, three eighths of the way to the second.
;
; kernel k
; groups 1 1 1
; memory 0x7000000 i32  0x20000001 0 0 0 0xBC00BC00 0x3C000000 0x3C003C00
; memory 0x7000000 i32  9 * 0
; memory 0x7000000 i32  5
; memory 0x7000000 f32  -1 -1 0.5 -1 1 0.5 1 -1 0.5
; memory 0x7000000 i32  6 * 0
; pointer 0 i32  8 * 0
; result 0 i32  0x10 0x20000001 0x210 5 0x40200000 0x3EC00000 0x3E800000 0

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

define void @k(i32 addrspace(1)* %out) "kernel" {
  %tree = inttoptr i32 117440512 to i8 addrspace(1)*
  %root = call <8 x i32> @llvm.zgpu.rtu.p1i8(i8 addrspace(1)* %tree, i32 0, <8 x float> <float -5.000000e-01, float -2.500000e-01, float -2.000000e+00, float 0.000000e+00, float 0.000000e+00, float 0.000000e+00, float 1.000000e+00, float 1.000000e+01>, i32 15)
  %met = extractelement <8 x i32> %root, i32 0
  %child = extractelement <8 x i32> %root, i32 1
  %leaf = call <8 x i32> @llvm.zgpu.rtu.p1i8(i8 addrspace(1)* %tree, i32 %child, <8 x float> <float -5.000000e-01, float -2.500000e-01, float -2.000000e+00, float 0.000000e+00, float 0.000000e+00, float 0.000000e+00, float 1.000000e+00, float 1.000000e+01>, i32 15)
  %found = extractelement <8 x i32> %leaf, i32 0
  %number = extractelement <8 x i32> %leaf, i32 1
  %t = extractelement <8 x i32> %leaf, i32 2
  %u = extractelement <8 x i32> %leaf, i32 3
  %v = extractelement <8 x i32> %leaf, i32 4
  store i32 %met, i32 addrspace(1)* %out, align 4
  %p1 = getelementptr i32, i32 addrspace(1)* %out, i32 1
  store i32 %child, i32 addrspace(1)* %p1, align 4
  %p2 = getelementptr i32, i32 addrspace(1)* %out, i32 2
  store i32 %found, i32 addrspace(1)* %p2, align 4
  %p3 = getelementptr i32, i32 addrspace(1)* %out, i32 3
  store i32 %number, i32 addrspace(1)* %p3, align 4
  %p4 = getelementptr i32, i32 addrspace(1)* %out, i32 4
  store i32 %t, i32 addrspace(1)* %p4, align 4
  %p5 = getelementptr i32, i32 addrspace(1)* %out, i32 5
  store i32 %u, i32 addrspace(1)* %p5, align 4
  %p6 = getelementptr i32, i32 addrspace(1)* %out, i32 6
  store i32 %v, i32 addrspace(1)* %p6, align 4
  ret void
}

declare <8 x i32> @llvm.zgpu.rtu.p1i8(i8 addrspace(1)*, i32, <8 x float>, i32)
