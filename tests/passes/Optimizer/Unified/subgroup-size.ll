; RUN: zgpu-run -run-pass=UnifiedExpansion %s | FileCheck %s
; Only run time knows how large a subgroup is.

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>
declare <4 x i32> @llvm.zgpu.subgroup.builtin.Gemask.i32.i32(i32, i32)
declare i32 @llvm.zgpu.sub.group.ballot.lsb(<4 x i32>, i32)

; CHECK-LABEL: define <4 x i32> @mask
; CHECK-NOT: call
; CHECK: sub i32 %size, 96
; CHECK-NOT: call
; CHECK: ret
define <4 x i32> @mask(i32 %lane, i32 %size) {
  %m = call <4 x i32> @llvm.zgpu.subgroup.builtin.Gemask.i32.i32(i32 %lane, i32 %size)
  ret <4 x i32> %m
}

; CHECK-LABEL: define i32 @lowest
; CHECK-COUNT-4: call i32 @llvm.zgpu.ctz
; CHECK-NOT: call
; CHECK: ret
define i32 @lowest(<4 x i32> %ballot, i32 %size) {
  %l = call i32 @llvm.zgpu.sub.group.ballot.lsb(<4 x i32> %ballot, i32 %size)
  ret i32 %l
}
