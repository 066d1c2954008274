; RUN: zgpu-run -run-pass=scalarvector-reassociate %s | FileCheck %s

declare float @llvm.zgpu.mad.f32(float, float, float)

; A load is added last, also by multiply-adds.
; CHECK-LABEL: @late(
; CHECK: %[[A:.*]] = call reassoc nsz float @llvm.zgpu.mad.f32(float %b, float %b, float %a)
; CHECK-NEXT: %[[B:.*]] = call reassoc nsz float @llvm.zgpu.mad.f32(float %t, float %b, float %[[A]])
; CHECK-NEXT: ret float %[[B]]
define float @late(float %a, float %b, float* %p) {
  %t = load float, float* %p
  %x = call reassoc nsz float @llvm.zgpu.mad.f32(float %t, float %b, float %a)
  %y = call reassoc nsz float @llvm.zgpu.mad.f32(float %b, float %b, float %x)
  ret float %y
}

; What the loop doesn't change is joined; without permission nothing is.
; CHECK-LABEL: @loop(
; CHECK: %[[F:.*]] = fmul reassoc nsz float %a, 5.000000e-01
; CHECK-NEXT: %[[P:.*]] = fmul reassoc nsz float %[[F]], %t
; CHECK-NEXT: %x = fmul nsz float %a, %t
; CHECK-NEXT: %y = fmul nsz float %x, 5.000000e-01
define void @loop(float %a, float* %p) {
  br label %loop
loop:
  %t = phi float [ 0.0, %0 ], [ %next, %loop ]
  %x0 = fmul reassoc nsz float %a, %t
  %y0 = fmul reassoc nsz float %x0, 0.5
  %x = fmul nsz float %a, %t
  %y = fmul nsz float %x, 0.5
  store float %y, float* %p
  %next = fadd float %y0, 1.0
  %c = fcmp olt float %next, %a
  br i1 %c, label %loop, label %end
end:
  ret void
}

; The reciprocal can leave the loop. That of a quotient needs none, unless the author wants to be exact.
; CHECK-LABEL: @divisions(
; CHECK: fmul reassoc nsz arcp float 2.000000e+00, %a
; CHECK: loop:
; CHECK: %[[R:.*]] = call reassoc nsz arcp float @llvm.zgpu.rcp.f32(float %b)
; CHECK-NEXT: fmul reassoc nsz arcp float %t, %[[R]]
; CHECK-NEXT: %exact = fdiv float %t, %b
define void @divisions(float %a, float %b, float* %p) {
  %half = fdiv reassoc nsz arcp float 0.5, %a
  %inverse = fdiv reassoc nsz arcp float 1.0, %half
  br label %loop
loop:
  %t = phi float [ 0.0, %0 ], [ %next, %loop ]
  %q = fdiv reassoc nsz arcp float %t, %b
  %exact = fdiv float %t, %b
  store float %exact, float* %p
  %next = fadd float %q, %inverse
  %c = fcmp olt float %next, %a
  br i1 %c, label %loop, label %end
end:
  ret void
}

; dot(a * s, b) = dot(a, b) * s
; CHECK-LABEL: @factor(
; CHECK-COUNT-3: fmul
; CHECK-NOT: fmul
; CHECK: ret
define float @factor(float %a, float %b, float %c, float %s) {
  %as = fmul reassoc nsz float %a, %s
  %bs = fmul reassoc nsz float %b, %s
  %cs = fmul reassoc nsz float %c, %s
  %x = fmul reassoc nsz float %as, %b
  %y = fmul reassoc nsz float %bs, %c
  %z = fmul reassoc nsz float %cs, %a
  %xy = fadd reassoc nsz float %x, %y
  %r = fsub reassoc nsz float %xy, %z
  ret float %r
}

; Sums take the products that they need into themselves: the scaled dot product still costs three less.
; CHECK-LABEL: @sharedFactor(
; CHECK: [[S:%[0-9]+]] = fmul reassoc nsz float %{{[0-9]+}}, %s
; CHECK-NEXT: store volatile float [[S]], float* %out
define void @sharedFactor(float %a, float %b, float %c, float %s, float* %out) {
  %as = fmul reassoc nsz float %a, %s
  %bs = fmul reassoc nsz float %b, %s
  %cs = fmul reassoc nsz float %c, %s
  %x = fmul reassoc nsz float %as, %b
  %y = fmul reassoc nsz float %bs, %c
  %z = fmul reassoc nsz float %cs, %a
  %xy = fadd reassoc nsz float %x, %y
  %r = fadd reassoc nsz float %xy, %z
  store volatile float %r, float* %out
  %h = fadd reassoc nsz float %as, %c
  store volatile float %h, float* %out
  ret void
}

; A long sum that is alone becomes four, which don't wait for each other. That comes last, so that no pass
; joins them again.
; RUN: zgpu-run -optimise %s | FileCheck %s --check-prefix=SIDES
; SIDES-LABEL: @alone(
; SIDES-COUNT-3: fadd nsz arcp contract afn float
; SIDES-NEXT: ret
define float @alone(<4 x float> %a, <4 x float> %b) {
  %a0 = extractelement <4 x float> %a, i32 0
  %a1 = extractelement <4 x float> %a, i32 1
  %a2 = extractelement <4 x float> %a, i32 2
  %a3 = extractelement <4 x float> %a, i32 3
  %b0 = extractelement <4 x float> %b, i32 0
  %b1 = extractelement <4 x float> %b, i32 1
  %b2 = extractelement <4 x float> %b, i32 2
  %b3 = extractelement <4 x float> %b, i32 3
  %s1 = fadd fast float %a0, %a1
  %s2 = fadd fast float %s1, %a2
  %s3 = fadd fast float %s2, %a3
  %s4 = fadd fast float %s3, %b0
  %s5 = fadd fast float %s4, %b1
  %s6 = fadd fast float %s5, %b2
  %s7 = fadd fast float %s6, %b3
  ret float %s7
}

; A product that is added to something costs nothing, so a sum of products isn't computed by itself.
; SIDES-LABEL: @row(
; SIDES: fadd {{.*}} %s
; SIDES-NEXT: fadd
; SIDES: ret
define float @row(float %s, float %a, float %b, float %c, float %d) {
  %x = fmul reassoc nsz float %a, %b
  %y = fmul reassoc nsz float %c, %d
  %xy = fadd reassoc nsz float %x, %y
  %r = fadd reassoc nsz float %s, %xy
  ret float %r
}
