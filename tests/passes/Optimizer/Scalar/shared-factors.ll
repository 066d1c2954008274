; RUN: zgpu-run -run-pass=shared-factors %s | FileCheck %s

declare float @llvm.zgpu.mad.f32(float, float, float)
declare void @use(float, float, float)

; A vector that is scaled twice, and divided.
; CHECK-LABEL: @components(
; CHECK: fdiv
; CHECK-COUNT-5: fmul
; CHECK-NOT: fmul
; CHECK: call void @use
define void @components(float %x, float %y, float %z, float %s, float %t, float %d) {
  %x1 = fmul reassoc nsz arcp float %x, %s
  %x2 = fmul reassoc nsz arcp float %x1, %t
  %dx = fdiv reassoc nsz arcp float 1.0, %d
  %x3 = fmul reassoc nsz arcp float %x2, %dx
  %y1 = fmul reassoc nsz arcp float %y, %s
  %y2 = fmul reassoc nsz arcp float %y1, %t
  %dy = fdiv reassoc nsz arcp float 1.0, %d
  %y3 = fmul reassoc nsz arcp float %dy, %y2
  %z1 = fmul reassoc nsz arcp float %s, %z
  %z2 = fmul reassoc nsz arcp float %z1, %t
  %dz = fdiv reassoc nsz arcp float 1.0, %d
  %z3 = fmul reassoc nsz arcp float %z2, %dz
  call void @use(float %x3, float %y3, float %z3)
  ret void
}

; The turn is scaled, not each point.
; CHECK-LABEL: @points(
; CHECK: %[[C:[0-9]+]] = fmul reassoc nsz float %c, %r
; CHECK: %[[S:[0-9]+]] = fmul reassoc nsz float %s, %r
; CHECK-NOT: , %r
; CHECK: call void @use
define void @points(float %c, float %s, float %r) {
  %a = fmul reassoc nsz float %c, 0.25
  %b = call reassoc nsz float @llvm.zgpu.mad.f32(float %s, float 0.5, float %a)
  %p = fmul reassoc nsz float %b, %r
  %d = fmul reassoc nsz float %c, 0.75
  %e = fmul reassoc nsz float %s, 0.125
  %f = fsub reassoc nsz float %d, %e
  %q = fmul reassoc nsz float %r, %f
  %g = fmul reassoc nsz float %s, 2.0
  %h = fadd reassoc nsz float %g, %c
  %o = fmul reassoc nsz float %h, %r
  call void @use(float %p, float %q, float %o)
  ret void
}

; Vectors are scaled twice and added up, as in a patch of control points. The second scale is computed last, which costs
; nothing: the sum in front isn't there earlier.
; CHECK-LABEL: @weighted(
; CHECK: %[[W:[0-9]+]] = fmul reassoc nsz float %s, %tt
; CHECK-NOT: fmul
; CHECK: mad.f32(float %x, float %[[W]], float %a)
; CHECK: mad.f32(float %y, float %[[W]], float %b)
; CHECK: mad.f32(float %z, float %[[W]], float %c)
define void @weighted(float %x, float %y, float %z, float %s, float %t, float %a, float %b, float %c) {
  %tt = fmul reassoc nsz float %t, %t
  %x1 = fmul reassoc nsz float %x, %s
  %y1 = fmul reassoc nsz float %y, %s
  %z1 = fmul reassoc nsz float %z, %s
  %x2 = call reassoc nsz float @llvm.zgpu.mad.f32(float %x1, float %tt, float %a)
  %y2 = call reassoc nsz float @llvm.zgpu.mad.f32(float %tt, float %y1, float %b)
  %z2 = call reassoc nsz float @llvm.zgpu.mad.f32(float %z1, float %tt, float %c)
  call void @use(float %x2, float %y2, float %z2)
  ret void
}

; Two products of the same factors are one.
; CHECK-LABEL: @equal(
; CHECK-COUNT-2: fmul
; CHECK-NOT: fmul
; CHECK-COUNT-2: fadd reassoc nsz float %{{.*}}, %{{[xy]}}
define void @equal(float %a, float %b, float %c, float %x, float %y) {
  %ab = fmul reassoc nsz float %a, %b
  %p = call reassoc nsz float @llvm.zgpu.mad.f32(float %ab, float %c, float %x)
  %cb = fmul reassoc nsz float %c, %b
  %q = call reassoc nsz float @llvm.zgpu.mad.f32(float %cb, float %a, float %y)
  call void @use(float %p, float %q, float 0.0)
  ret void
}
