; RUN: zgpu-run -run-pass=PartialDelinearization -min-branch-instructions=3 %s | FileCheck %s

; Bit 11 of the first operand: the sample is a comparison with the depth.
declare <4 x float> @llvm.zgpu.fsample.v4f32.v4f32.i32(i32, i32, i32, <2 x i32>, i32, <4 x float>, i32)
declare float @llvm.zgpu.mad.f32(float, float, float)
@__tessaly_gShaderLang = constant <4 x i32> <i32 1, i32 15, i32 0, i32 0>

; What is added to the product is needed in any case.
; CHECK-LABEL: define float @light
; CHECK: [[SHADE:%.*]] = extractelement <4 x float> {{%.*}}, i32 0
; CHECK-NEXT: %ambient = fmul float %x, 5.000000e-01
; CHECK-NEXT: [[ZERO:%.*]] = fcmp oeq float [[SHADE]], 0.000000e+00
; CHECK-NEXT: br i1 [[ZERO]], label %zero_skip_dst, label %zero_skip
; CHECK: zero_skip:
; CHECK-NEXT: %a = fadd
; CHECK: [[P:%.*]] = fmul {{.*}}float [[SHADE]], %c
; CHECK: zero_skip_dst:
; CHECK-NEXT: [[R:%.*]] = phi float [ 0.000000e+00, %0 ], [ [[P]], %zero_skip ]
; CHECK-NEXT: fadd {{.*}}float [[R]], %ambient
define float @light(float %x, <4 x float> %at) {
  %t = call <4 x float> @llvm.zgpu.fsample.v4f32.v4f32.i32(i32 2080, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <4 x float> %at, i32 undef)
  %shade = extractelement <4 x float> %t, i32 0
  %a = fadd float %x, 1.0
  %b = fmul float %a, %x
  %c = fmul float %b, %a
  %ambient = fmul float %x, 0.5
  %r = call nnan ninf float @llvm.zgpu.mad.f32(float %shade, float %c, float %ambient)
  ret float %r
}

; A product that keeps infinities stays.
; CHECK-LABEL: define float @exact
; CHECK-NOT: br
define float @exact(float %x, <4 x float> %at) {
  %t = call <4 x float> @llvm.zgpu.fsample.v4f32.v4f32.i32(i32 2080, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <4 x float> %at, i32 undef)
  %shade = extractelement <4 x float> %t, i32 0
  %a = fadd float %x, 1.0
  %b = fmul float %a, %x
  %c = fmul float %b, %a
  %r = fmul float %shade, %c
  ret float %r
}
