; RUN: zgpu-run -run-pass=UnifiedExpansion %s | FileCheck %s

; Only some pixels of a quad take the branch, but all of them must compute what a derivative compares.

@__tessaly_gShaderLang = constant <4 x i32> <i32 1, i32 15, i32 0, i32 0>
declare float @llvm.zgpu.dsx.f32(float)
declare <2 x float> @llvm.zgpu.fcreate.map2.v2f32.f32(float, float)
declare <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)
declare float @llvm.zgpu.interpolate.f32(i32, float, i32, i32, <2 x float>)

; CHECK-LABEL: define float @main
; CHECK: %square = fmul float %x, %x
; CHECK-NEXT: %slope = call float @llvm.zgpu.dsx.f32(float %square)
; The texture may not be there, so only the derivatives of its coordinate move.
; CHECK: call float @llvm.zgpu.dsx.f32
; CHECK-NEXT: call float @llvm.zgpu.dsx.f32
; CHECK-NEXT: call float @llvm.zgpu.dsy.f32
; CHECK-NEXT: call float @llvm.zgpu.dsy.f32
; CHECK: br i1 %lit, label %then, label %end
; CHECK: then:
; A bias of one level doubles the gradients.
; CHECK: call float @llvm.exp2.f32
; CHECK: fsample.v4f32.v8f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 3, <8 x float> %{{[0-9]+}}, i32 undef)
; What a loop has made can't be computed in front of it.
; CHECK: call float @llvm.zgpu.dsx.f32(float %step)
; CHECK-NEXT: %more
define float @main(<2 x float> %ij) {
  %x = call float @llvm.zgpu.interpolate.f32(i32 0, float 0.0, i32 0, i32 0, <2 x float> %ij)
  %lit = fcmp ogt float %x, 5.0e-01
  br i1 %lit, label %then, label %end
then:
  %square = fmul float %x, %x
  %slope = call float @llvm.zgpu.dsx.f32(float %square), !zngc.might.hoist !1
  %twice = fadd float %x, %x
  %where = call <2 x float> @llvm.zgpu.fcreate.map2.v2f32.f32(float %twice, float %x)
  %texel = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 1, <2 x float> %where, i32 1065353216), !zngc.might.hoist !1
  %red = extractelement <4 x float> %texel, i32 0
  %sum = fadd float %slope, %red
  br label %loop
loop:
  %step = phi float [ %sum, %then ], [ %next, %loop ]
  %next = fmul float %step, %x
  %change = call float @llvm.zgpu.dsx.f32(float %step), !zngc.might.hoist !1
  %more = fcmp ogt float %change, %x
  br i1 %more, label %loop, label %end
end:
  %result = phi float [ 0.0, %0 ], [ %change, %loop ]
  ret float %result
}

!llvm.module.flags = !{!2, !3}
!1 = !{}
!2 = !{i32 1, !"zngc.has.potential.gradients.in.flow", i32 1}
!3 = !{i32 1, !"zgpu.not.all.resources.bound", i32 1}
