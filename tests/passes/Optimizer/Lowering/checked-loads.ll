; RUN: zgpu-run -chip=n600v1 -run-pass=LowerHighLevelIntrinsics %s | FileCheck %s
; This chip can't load from a heap and check the range at once: the texture unit does it.
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>
declare <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32, i32, i32, i32)

; CHECK: call <4 x i32> @llvm.zgpu.isample
; CHECK: call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 1, i32 2, i32 3, i32 %at)
define void @main(i32 %at, <4 x i32>* %to) {
  %checked = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2049, i32 2, i32 3, i32 %at)
  store <4 x i32> %checked, <4 x i32>* %to
  %plain = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 1, i32 2, i32 3, i32 %at)
  store <4 x i32> %plain, <4 x i32>* %to
  ret void
}
