; RUN: zgpu-run -chip=p1250v1 -run-pass=paired-halves %s | FileCheck %s
; RUN: zgpu-run -chip=q100v1 -run-pass=paired-halves %s | FileCheck %s --check-prefix=SINGLE

; The samples come as halves, and a row of four saves two cycles at each step. The last sums give floats themselves.
; CHECK-LABEL: define void @vector
; CHECK: call {{.*}}<4 x half> @llvm.zgpu.fsample.v4f16
; CHECK-COUNT-4: fmul {{.*}}half
; CHECK-COUNT-4: call {{.*}}half @llvm.zgpu.max
; CHECK: fpext half
; CHECK: store float
; SINGLE-NOT: half
define void @vector(<2 x float> %at, float* %to) {
  %s = call arcp afn <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> %at, i32 undef), !medium !0
  %x = extractelement <4 x float> %s, i32 0
  %y = extractelement <4 x float> %s, i32 1
  %z = extractelement <4 x float> %s, i32 2
  %w = extractelement <4 x float> %s, i32 3
  %x1 = fmul arcp afn float %x, %x, !medium !0
  %y1 = fmul arcp afn float %y, %y, !medium !0
  %z1 = fmul arcp afn float %z, %z, !medium !0
  %w1 = fmul arcp afn float %w, %w, !medium !0
  %x2 = call arcp afn float @llvm.zgpu.max.f32(float %x1, float 0.5), !medium !0
  %y2 = call arcp afn float @llvm.zgpu.max.f32(float %y1, float 0.5), !medium !0
  %z2 = call arcp afn float @llvm.zgpu.max.f32(float %z1, float 0.5), !medium !0
  %w2 = call arcp afn float @llvm.zgpu.max.f32(float %w1, float 0.5), !medium !0
  %x3 = fadd arcp afn float %x2, %x1, !medium !0
  %y3 = fadd arcp afn float %y2, %y1, !medium !0
  %z3 = fadd arcp afn float %z2, %z1, !medium !0
  %w3 = fadd arcp afn float %w2, %w1, !medium !0
  store float %x3, float* %to
  store float %y3, float* %to
  store float %z3, float* %to
  store float %w3, float* %to
  ret void
}

; Nothing is saved where each value stands alone.
; CHECK-LABEL: define void @scalar
; CHECK-NOT: half
define void @scalar(<2 x float> %at, float* %to) {
  %s = call arcp afn <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> %at, i32 undef), !medium !0
  %x = extractelement <4 x float> %s, i32 0
  %x1 = fmul arcp afn float %x, %x, !medium !0
  %x2 = call arcp afn float @llvm.zgpu.max.f32(float %x1, float 0.5), !medium !0
  %x3 = fadd arcp afn float %x2, %x1, !medium !0
  store float %x3, float* %to
  ret void
}

; The first row is rounded when it is there, but needs all bits until then: it hasn't got `arcp`. What reads it can be
; halves.
; CHECK-LABEL: define void @rounded
; CHECK: fadd afn float %x, -1.000000e+03
; CHECK: fadd afn float %y, -1.000000e+03
; CHECK-COUNT-2: fmul {{.*}}half
define void @rounded(<2 x float> %at, <2 x float> %bary, float* %to) {
  %x = call float @llvm.zgpu.interpolate.f32(i32 1, float undef, i32 0, i32 2, <2 x float> %bary)
  %y = call float @llvm.zgpu.interpolate.f32(i32 1, float undef, i32 1, i32 2, <2 x float> %bary)
  %x1 = fadd afn float %x, -1.000000e+03, !medium !0
  %y1 = fadd afn float %y, -1.000000e+03, !medium !0
  %x2 = fmul arcp afn float %x1, %x1, !medium !0
  %y2 = fmul arcp afn float %y1, %y1, !medium !0
  %x3 = call arcp afn float @llvm.zgpu.max.f32(float %x2, float 0.5), !medium !0
  %y3 = call arcp afn float @llvm.zgpu.max.f32(float %y2, float 0.5), !medium !0
  %x4 = fmul arcp afn float %x3, %x2, !medium !0
  %y4 = fmul arcp afn float %y3, %y2, !medium !0
  %x5 = fmul arcp afn float %x4, %x4, !medium !0
  %y5 = fmul arcp afn float %y4, %y4, !medium !0
  %x6 = fmul arcp afn float %x5, %x4, !medium !0
  %y6 = fmul arcp afn float %y5, %y4, !medium !0
  %x7 = fadd arcp afn float %x6, %x3, !medium !0
  %y7 = fadd arcp afn float %y6, %y3, !medium !0
  store float %x7, float* %to
  store float %y7, float* %to
  ret void
}

; PHIs are halves when what comes in is one and each round saves more than the conversion takes.
; CHECK-LABEL: define void @loop
; CHECK-COUNT-4: phi half
; CHECK-COUNT-12: fmul {{.*}}half
; CHECK: fadd {{.*}}half
; CHECK: fpext half
define void @loop(i1 %more, float* %to) {
  br label %again
again:
  %x = phi float [ 1.0, %0 ], [ %x4, %again ]
  %y = phi float [ 1.0, %0 ], [ %y4, %again ]
  %z = phi float [ 1.0, %0 ], [ %z4, %again ]
  %w = phi float [ 1.0, %0 ], [ %w4, %again ]
  %x1 = fmul arcp afn float %x, 0.5, !medium !0
  %y1 = fmul arcp afn float %y, 0.5, !medium !0
  %z1 = fmul arcp afn float %z, 0.5, !medium !0
  %w1 = fmul arcp afn float %w, 0.5, !medium !0
  %x2 = fmul arcp afn float %x1, %x, !medium !0
  %y2 = fmul arcp afn float %y1, %y, !medium !0
  %z2 = fmul arcp afn float %z1, %z, !medium !0
  %w2 = fmul arcp afn float %w1, %w, !medium !0
  %x3 = fmul arcp afn float %x2, %x2, !medium !0
  %y3 = fmul arcp afn float %y2, %y2, !medium !0
  %z3 = fmul arcp afn float %z2, %z2, !medium !0
  %w3 = fmul arcp afn float %w2, %w2, !medium !0
  %x4 = fadd arcp afn float %x3, %x1, !medium !0
  %y4 = fadd arcp afn float %y3, %y1, !medium !0
  %z4 = fadd arcp afn float %z3, %z1, !medium !0
  %w4 = fadd arcp afn float %w3, %w1, !medium !0
  br i1 %more, label %again, label %end
end:
  store float %x4, float* %to
  store float %y4, float* %to
  store float %z4, float* %to
  store float %w4, float* %to
  ret void
}

; Who doesn't compute with medium precision gets all digits of what was chosen.
; CHECK-LABEL: define void @choice
; CHECK-COUNT-12: select i1 %{{.*}}, float
; CHECK: fmul {{.*}}half
define void @choice(i1 %c, i1 %d, <2 x float> %at, float* %to) {
  %s = call arcp afn <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> %at, i32 undef), !medium !0
  %x = extractelement <4 x float> %s, i32 0
  %y = extractelement <4 x float> %s, i32 1
  %z = extractelement <4 x float> %s, i32 2
  %w = extractelement <4 x float> %s, i32 3
  %x1 = select i1 %c, float 0x40099999A0000000, float 0x3FF19999A0000000
  %y1 = select i1 %c, float 0x40099999A0000000, float 0x3FF19999A0000000
  %z1 = select i1 %c, float 0x40099999A0000000, float 0x3FF19999A0000000
  %w1 = select i1 %c, float 0x40099999A0000000, float 0x3FF19999A0000000
  %x2 = select i1 %d, float %x1, float 0x40099999A0000000
  %y2 = select i1 %d, float %y1, float 0x40099999A0000000
  %z2 = select i1 %d, float %z1, float 0x40099999A0000000
  %w2 = select i1 %d, float %w1, float 0x40099999A0000000
  %x3 = select i1 %c, float %x2, float 0x3FF19999A0000000
  %y3 = select i1 %c, float %y2, float 0x3FF19999A0000000
  %z3 = select i1 %c, float %z2, float 0x3FF19999A0000000
  %w3 = select i1 %c, float %w2, float 0x3FF19999A0000000
  %x4 = fmul arcp afn float %x, %x3, !medium !0
  %y4 = fmul arcp afn float %y, %y3, !medium !0
  %z4 = fmul arcp afn float %z, %z3, !medium !0
  %w4 = fmul arcp afn float %w, %w3, !medium !0
  %x5 = fmul arcp afn float %x4, %x4, !medium !0
  %y5 = fmul arcp afn float %y4, %y4, !medium !0
  %z5 = fmul arcp afn float %z4, %z4, !medium !0
  %w5 = fmul arcp afn float %w4, %w4, !medium !0
  %x6 = fmul arcp afn float %x5, %x4, !medium !0
  %y6 = fmul arcp afn float %y5, %y4, !medium !0
  %z6 = fmul arcp afn float %z5, %z4, !medium !0
  %w6 = fmul arcp afn float %w5, %w4, !medium !0
  %x7 = fmul arcp afn float %x6, %x5, !medium !0
  %y7 = fmul arcp afn float %y6, %y5, !medium !0
  %z7 = fmul arcp afn float %z6, %z5, !medium !0
  %w7 = fmul arcp afn float %w6, %w5, !medium !0
  %x8 = fmul arcp afn float %x7, %x6, !medium !0
  %y8 = fmul arcp afn float %y7, %y6, !medium !0
  %z8 = fmul arcp afn float %z7, %z6, !medium !0
  %w8 = fmul arcp afn float %w7, %w6, !medium !0
  %x9 = fadd arcp afn float %x8, %x3, !medium !0
  %y9 = fadd arcp afn float %y8, %y3, !medium !0
  %z9 = fadd arcp afn float %z8, %z3, !medium !0
  %w9 = fadd arcp afn float %w8, %w3, !medium !0
  store float %x9, float* %to
  store float %y9, float* %to
  store float %z9, float* %to
  store float %w9, float* %to
  store float %x3, float* %to
  store float %y3, float* %to
  store float %z3, float* %to
  store float %w3, float* %to
  ret void
}

declare <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)
declare float @llvm.zgpu.max.f32(float, float)
declare float @llvm.zgpu.interpolate.f32(i32, float, i32, i32, <2 x float>)

!0 = !{}
