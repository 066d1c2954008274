; RUN: zgpu-run -run-pass=UnifiedExpansion %s | FileCheck %s

@__tessaly_gShaderLang = constant <4 x i32> <i32 1, i32 15, i32 0, i32 0>

; Rows have 512 elements. A load of four that begins behind element 508 goes on in the next row.
; CHECK-LABEL: @row(
; CHECK: %[[C:.*]] = and i32 %{{.*}}, 511
; CHECK: icmp ugt i32 %[[C]], 508
; CHECK: br i1 %{{.*}}, label %splited_load_BB, label %single_load_BB
; CHECK: splited_load_BB:
; CHECK-COUNT-4: call <1 x i32> @llvm.zgpu.isample
; CHECK: single_load_BB:
; CHECK: call <4 x i32> @llvm.zgpu.isample
; CHECK: load_merge_BB:
; CHECK-NEXT: phi <4 x i32>
define <4 x i32> @row(i32 %i, <2 x i32> %sampler) {
  %p = insertelement <2 x i32> undef, i32 %i, i32 0
  %r = call <4 x i32> @llvm.zgpu.isam.ext.v4i32.v2i32.v2i32.i32(i32 0, i32 0, i32 0, <2 x i32> %sampler, i32 0, <2 x i32> %p, i32 0)
  ret <4 x i32> %r
}
declare <4 x i32> @llvm.zgpu.isam.ext.v4i32.v2i32.v2i32.i32(i32, i32, i32, <2 x i32>, i32, <2 x i32>, i32)
