; RUN: zgpu-run -run-pass=KernelMath %s | FileCheck %s

; What C has functions for and the GPU no instruction.
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>

; CHECK-LABEL: define half @exponential
; CHECK: fpext half %x to float
; CHECK: call float @llvm.exp2.f32
; CHECK: fptrunc float
define half @exponential(half %x) {
  %r = call half @llvm.exp.f16(half %x)
  ret half %r
}

; Clang has found both in one expression.
; CHECK-LABEL: define <2 x float> @sum
; CHECK-COUNT-2: fadd contract float
define <2 x float> @sum(<2 x float> %x, <2 x float> %y) {
  %r = call <2 x float> @llvm.fmuladd.v2f32(<2 x float> %x, <2 x float> %y, <2 x float> %x)
  ret <2 x float> %r
}

; CHECK-LABEL: define i32 @nearest
; CHECK: call float @llvm.rint.f32(float %x)
; CHECK-NEXT: fptosi
define i32 @nearest(float %x) {
  %r = call i32 @llvm.lrint.i32.f32(float %x)
  ret i32 %r
}

; A divisor that was an integer has a reciprocal, and so has one that may be taken.
; CHECK-LABEL: define float @quotients
; CHECK: fdiv float %x, %n
; CHECK-NEXT: fdiv arcp float %a, %x
; CHECK-NOT: fdiv float %b, %x
define float @quotients(float %x, i32 %i) {
  %n = sitofp i32 %i to float
  %a = fdiv float %x, %n
  %b = fdiv arcp float %a, %x
  %c = fdiv float %b, %x
  ret float %c
}

declare half @llvm.exp.f16(half)
declare <2 x float> @llvm.fmuladd.v2f32(<2 x float>, <2 x float>, <2 x float>)
declare i32 @llvm.lrint.i32.f32(float)
