; The traversal unit finds the two triangles that a ray meets, one after the other, and then nothing: each time the root
; has fewer children that are still to be visited. The ray is still there afterwards.
;
; kernel k
; groups 1 1 1
; memory 0x7000000 i32  0x20000001 0x20000002 0 0 0xBC00BC00 0x3C000000 0x3C003C00 0xBC00BC00 0x3C000000 0x3C003C00
; memory 0x7000000 i32  6 * 0
; memory 0x7000000 i32  5
; memory 0x7000000 f32  -1 -1 0.5 -1 1 0.5 1 -1 0.5
; memory 0x7000000 i32  6 * 0
; memory 0x7000000 i32  6
; memory 0x7000000 f32  -1 -1 0.75 -1 1 0.75 1 -1 0.75
; memory 0x7000000 i32  6 * 0
; memory 0x7000000 i32  4 * 0xFFFFFFFF
; memory 0x7000000 i32  0xFFFFFFFE 0xFFFFFFFF 0xFFFFFFFF 0xFFFFFFFF 0xFFFFFFFC 0xFFFFFFFF 0xFFFFFFFF 0xFFFFFFFF
; pointer 0 i32  8 * 0
; value   1 i32  12
; result 0 i32  0x210 0x20000001 0x210 0x20000002 0 0x41200000 0 0

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

define void @k(i32 addrspace(1)* %out, i32 %mask) "kernel" {
  %mark = call i32 @llvm.zgpu.ttu.begin()
  %a = call <16 x i32> @llvm.zgpu.ttu(<3 x i32> <i32 117440512, i32 0, i32 0>, <4 x i32> <i32 -1090519040, i32 -1098907648, i32 -1073741824, i32 0>, <4 x i32> <i32 0, i32 0, i32 1065353216, i32 1092616192>, i32 0, i32 117440704, i32 0, i32 0)
  %b = call <16 x i32> @llvm.zgpu.ttu(<3 x i32> <i32 117440512, i32 0, i32 0>, <4 x i32> <i32 -1090519040, i32 -1098907648, i32 -1073741824, i32 0>, <4 x i32> <i32 0, i32 0, i32 1065353216, i32 1092616192>, i32 0, i32 117440720, i32 0, i32 0)
  %c = call <16 x i32> @llvm.zgpu.ttu(<3 x i32> <i32 117440512, i32 0, i32 0>, <4 x i32> <i32 -1090519040, i32 -1098907648, i32 -1073741824, i32 0>, <4 x i32> <i32 0, i32 0, i32 1065353216, i32 1092616192>, i32 0, i32 117440736, i32 0, i32 0)
  call void @llvm.zgpu.ttu.end(i32 %mark)
  %a0 = extractelement <16 x i32> %a, i32 12
  %a1 = extractelement <16 x i32> %a, i32 2
  %b0 = extractelement <16 x i32> %b, i32 %mask
  %b1 = extractelement <16 x i32> %b, i32 2
  %c0 = extractelement <16 x i32> %c, i32 12
  %far = extractelement <16 x i32> %c, i32 10
  store i32 %a0, i32 addrspace(1)* %out, align 4
  %p1 = getelementptr i32, i32 addrspace(1)* %out, i32 1
  store i32 %a1, i32 addrspace(1)* %p1, align 4
  %p2 = getelementptr i32, i32 addrspace(1)* %out, i32 2
  store i32 %b0, i32 addrspace(1)* %p2, align 4
  %p3 = getelementptr i32, i32 addrspace(1)* %out, i32 3
  store i32 %b1, i32 addrspace(1)* %p3, align 4
  %p4 = getelementptr i32, i32 addrspace(1)* %out, i32 4
  store i32 %c0, i32 addrspace(1)* %p4, align 4
  %p5 = getelementptr i32, i32 addrspace(1)* %out, i32 5
  store i32 %far, i32 addrspace(1)* %p5, align 4
  ret void
}

declare i32 @llvm.zgpu.ttu.begin()
declare void @llvm.zgpu.ttu.end(i32)
declare <16 x i32> @llvm.zgpu.ttu(<3 x i32>, <4 x i32>, <4 x i32>, i32, i32, i32, i32)
