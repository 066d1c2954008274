; RUN: zgpu-run -chip=q100v1 -run-pass=SamplePacking %s | FileCheck %s

declare <4 x half> @llvm.zgpu.fsample.v4f16.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)
declare <2 x float> @llvm.zgpu.fcreate.map2.v2f32.f32(float, float)

; LLVM may delete such a sample itself.
attributes #0 = { nounwind readnone willreturn }

; Three samples of a row and something else: the neighbours go together.
; CHECK-LABEL: define half @blur
; CHECK: %[[PLACE:.*]] = call <4 x float> @llvm.zgpu.fcreate.map4.v4f32.f32(float %left, float %y1, float %x1, float %y1)
; CHECK: %[[BOTH:.*]] = call <4 x half> @llvm.zgpu.fsample16.packed.v4f32.v2f32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 2, <4 x float> %[[PLACE]], <2 x float> <float 2.500000e-01, float 5.000000e-01>)
; CHECK-NOT: fsample16
; CHECK: %[[PRODUCT:.*]] = fmul contract half %{{.*}}, 0xH3400
; CHECK: fadd contract half %b, %[[PRODUCT]]
; CHECK: extractelement <4 x half> %[[BOTH]], i64 0
define half @blur(float %x, float %y, half %b) {
  %x1 = fadd float %x, 0.5
  %y1 = fadd float %y, 0.5
  %left = fadd float %x, -0.5
  %right = fadd float %x, 1.5
  %p0 = call <2 x float> @llvm.zgpu.fcreate.map2.v2f32.f32(float %right, float %y1)
  %p1 = call <2 x float> @llvm.zgpu.fcreate.map2.v2f32.f32(float %left, float %y1)
  %p2 = call <2 x float> @llvm.zgpu.fcreate.map2.v2f32.f32(float %x1, float %y1)
  %s0 = call <4 x half> @llvm.zgpu.fsample.v4f16.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> %p0, i32 undef)
  %s1 = call <4 x half> @llvm.zgpu.fsample.v4f16.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> %p1, i32 undef) #0
  %s2 = call <4 x half> @llvm.zgpu.fsample.v4f16.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> %p2, i32 undef)
  %c0 = extractelement <4 x half> %s0, i32 0
  %c1 = extractelement <4 x half> %s1, i32 0
  %c2 = extractelement <4 x half> %s2, i32 0
  %w0 = fmul contract half %c0, 0xH3400
  %w1 = fmul contract half %c1, 0xH3400
  %w2 = fmul contract half %c2, 0xH3800
  %a = fadd contract half %w0, %w1
  %ab = fadd contract half %a, %b
  %r = fadd contract half %ab, %w2
  ret half %r
}

; The order of these additions is the shader's own.
; CHECK-LABEL: define half @exact
; CHECK-NOT: fsample16
; CHECK: ret
define half @exact(float %x, float %y) {
  %x1 = fadd float %x, 0.5
  %p0 = call <2 x float> @llvm.zgpu.fcreate.map2.v2f32.f32(float %x, float %y)
  %p1 = call <2 x float> @llvm.zgpu.fcreate.map2.v2f32.f32(float %x1, float %y)
  %s0 = call <4 x half> @llvm.zgpu.fsample.v4f16.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> %p0, i32 undef)
  %s1 = call <4 x half> @llvm.zgpu.fsample.v4f16.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> %p1, i32 undef)
  %c0 = extractelement <4 x half> %s0, i32 0
  %c1 = extractelement <4 x half> %s1, i32 0
  %r = fadd half %c0, %c1
  ret half %r
}
