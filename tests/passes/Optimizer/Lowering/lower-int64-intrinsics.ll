; RUN: zgpu-run -run-pass=LowerInt64Intrinsics %s | FileCheck %s
;
; Resources and other fibers move 64-bit integers by words, four of them at once.

; CHECK-LABEL: @buffer(
; CHECK: call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %n)
; CHECK: [[NEXT:%.*]] = add i32 %n, 4
; CHECK: call <2 x i32> @llvm.zgpu.load.uav.v2i32.i32(i32 2, i32 -1, i32 0, i32 [[NEXT]])
; CHECK: call void @llvm.zgpu.store.uav.i32.v4i32(i32 2, i32 -1, i32 1, i32 12,
; CHECK: call void @llvm.zgpu.store.uav.i32.v2i32(i32 2, i32 -1, i32 1, i32 16,
define void @buffer(i32 %n) {
  %v = call <3 x i64> @llvm.zgpu.load.uav.v3i64.i32(i32 2, i32 -1, i32 0, i32 %n)
  call void @llvm.zgpu.store.uav.i32.v3i64(i32 2, i32 -1, i32 1, i32 12, <3 x i64> %v)
  ret void
}
declare <3 x i64> @llvm.zgpu.load.uav.v3i64.i32(i32, i32, i32, i32)
declare void @llvm.zgpu.store.uav.i32.v3i64(i32, i32, i32, i32, <3 x i64>)

; A texel is (x, 0, 0, 1).
; CHECK-LABEL: @image(
; CHECK: [[T:%.*]] = call <4 x i32> @llvm.zgpu.load.uav.v4i32.v2i32(
; CHECK: extractelement <4 x i32> [[T]], i64 1
; CHECK: insertelement <8 x i32> {{.*}}, i32 1, i64 6
define <4 x i64> @image(<2 x i32> %at) {
  %v = call <4 x i64> @llvm.zgpu.load.uav.v4i64.v2i32(i32 67108864, i32 -1, i32 0, <2 x i32> %at)
  ret <4 x i64> %v
}
declare <4 x i64> @llvm.zgpu.load.uav.v4i64.v2i32(i32, i32, i32, <2 x i32>)

; CHECK-LABEL: @uniform(
; CHECK: call <4 x i32> @llvm.zgpu.ldc.v4i32(i32 0, i32 -1, i32 0, i32 5,
; CHECK: call <4 x i32> @llvm.zgpu.ldc.v4i32(i32 0, i32 -1, i32 0, i32 6,
define <4 x i64> @uniform() {
  %v = call <4 x i64> @llvm.zgpu.ldc.v4i64(i32 0, i32 -1, i32 0, i32 5, i32 0, i32 0)
  ret <4 x i64> %v
}
declare <4 x i64> @llvm.zgpu.ldc.v4i64(i32, i32, i32, i32, i32, i32)

; CHECK-LABEL: @other_fibers(
; CHECK-COUNT-2: call i32 @llvm.zgpu.subgroup.iquadswap.i32(i32 {{%.*}}, i32 1)
; CHECK-NOT: call i64
define i64 @other_fibers(i64 %x) {
  %y = call i64 @llvm.zgpu.subgroup.iquadswap.i64(i64 %x, i32 1)
  ret i64 %y
}
declare i64 @llvm.zgpu.subgroup.iquadswap.i64(i64, i32)

; CHECK-LABEL: @words(
; CHECK-NEXT: call <4 x i32>
; CHECK-NEXT: ret
define <4 x i32> @words() {
  %v = call <4 x i32> @llvm.zgpu.ldc.v4i32(i32 0, i32 -1, i32 0, i32 5, i32 0, i32 0)
  ret <4 x i32> %v
}
declare <4 x i32> @llvm.zgpu.ldc.v4i32(i32, i32, i32, i32, i32, i32)
