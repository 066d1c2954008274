; RUN: zgpu-run -run-pass=LowerHighLevelIntrinsics %s | FileCheck %s

@picture = external addrspace(1) global i32
@canvas = external addrspace(1) global i32
declare <4 x float> @llvm.zgpu.image.load.v4f32.p1i32.v2i32(i32 addrspace(1)*, <2 x i32>, i32, <2 x i32>, i32, i32)
declare void @llvm.zgpu.image.store.p1i32.v2i32.v4f32(i32 addrspace(1)*, <2 x i32>, i32, <4 x float>, <2 x i32>, i32, i32)
declare i32 @llvm.zgpu.image.atomics.p1i32.v2i32(i32 addrspace(1)*, <2 x i32>, i32, <2 x i32>, <2 x i32>, i32, i32, i32, i32)
declare <3 x i32> @llvm.zgpu.image.query.v3i32.p1i32(i32 addrspace(1)*, <2 x i32>, i32, i32, i32)
declare i16 @llvm.zgpu.clzs.i16(i16)

; What is only read is a texture, in slot 3; the other image is element %i of an array that begins in slot 5.
; CHECK-LABEL: define i16 @main
; CHECK: %[[TEXEL:.*]] = call <4 x float> @llvm.zgpu.isample{{.*}}(i32 4194337, i32 -1, i32 -1, i32 3, i32 0, <2 x i32> %at, i32 0)
; CHECK: %[[SLOT:.*]] = add i32 5, %i
; CHECK: call void @llvm.zgpu.store.uav{{.*}}(i32 67109392, i32 -1, i32 %[[SLOT]], <2 x i32> %at, <4 x float> %[[TEXEL]])
; CHECK: call i32 @llvm.zgpu.atomic.op.uav
; The number of layers comes last.
; CHECK: call <4 x i16> @llvm.zgpu.texture.getsize
; CHECK-COUNT-3: extractelement <4 x i16> %{{.*}}, {{i64 0|i64 1|i64 3}}
; CHECK: call i32 @llvm.zgpu.clzs.i32
; An image of a buffer is marked as such: too large a buffer is read in another way.
; CHECK: call <4 x float> @llvm.zgpu.isample{{.*}}(i32 4194332,
; CHECK: call i32 @llvm.zgpu.atomic.op.uav{{.*}}(i32 526,
define i16 @main(<2 x i32> %at, i32 %i, <2 x i32> %data, i16 %x) {
  %texel = call <4 x float> @llvm.zgpu.image.load.v4f32.p1i32.v2i32(i32 addrspace(1)* @picture, <2 x i32> %at, i32 0, <2 x i32> <i32 6, i32 0>, i32 -1, i32 0)
  call void @llvm.zgpu.image.store.p1i32.v2i32.v4f32(i32 addrspace(1)* @canvas, <2 x i32> %at, i32 0, <4 x float> %texel, <2 x i32> <i32 6, i32 0>, i32 -1, i32 %i)
  %old = call i32 @llvm.zgpu.image.atomics.p1i32.v2i32(i32 addrspace(1)* @canvas, <2 x i32> %at, i32 0, <2 x i32> %data, <2 x i32> <i32 6, i32 0>, i32 1, i32 -1, i32 %i, i32 0)
  %size = call <3 x i32> @llvm.zgpu.image.query.v3i32.p1i32(i32 addrspace(1)* @picture, <2 x i32> <i32 7, i32 64>, i32 8, i32 -1, i32 0)
  %layers = extractelement <3 x i32> %size, i32 2
  %n = call i16 @llvm.zgpu.clzs.i16(i16 %x)
  %element = call <4 x float> @llvm.zgpu.image.load.v4f32.p1i32.v2i32(i32 addrspace(1)* @picture, <2 x i32> %at, i32 0, <2 x i32> <i32 3, i32 64>, i32 -1, i32 0)
  %counted = call i32 @llvm.zgpu.image.atomics.p1i32.v2i32(i32 addrspace(1)* @canvas, <2 x i32> %at, i32 0, <2 x i32> %data, <2 x i32> <i32 3, i32 0>, i32 1, i32 -1, i32 0, i32 0)
  ret i16 %n
}

!zgpu.symbols.const = !{!0, !1}
!zgpu.read.only.image = !{!2}
!0 = !{i32 addrspace(1)* @picture, i32 16, i32 1, i64 3, i32 0, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
!1 = !{i32 addrspace(1)* @canvas, i32 16, i32 1, i64 5, i32 0, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
!2 = !{i32 addrspace(1)* @picture}
