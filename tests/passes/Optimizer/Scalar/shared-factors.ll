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

; Numbers stay with the uniform that they scale, so that this is computed before the shader starts.
; CHECK-LABEL: @uniforms(
; CHECK: %[[T:[0-9]+]] = fmul reassoc nsz float %t, %t
; CHECK-NEXT: %[[X:[0-9]+]] = fmul reassoc nsz float %x, 3.000000e+00
; CHECK-NEXT: fmul reassoc nsz float %[[X]], %[[T]]
@light = addrspace(8388608) global <2 x float> zeroinitializer
define void @uniforms(float %t) {
  %l = load <2 x float>, <2 x float> addrspace(8388608)* null, align 16
  %x = extractelement <2 x float> %l, i32 0
  %y = extractelement <2 x float> %l, i32 1
  %x1 = fmul reassoc nsz float %x, 3.0
  %x2 = fmul reassoc nsz float %x1, %t
  %x3 = fmul reassoc nsz float %x2, %t
  %y1 = fmul reassoc nsz float %y, 3.0
  %y2 = fmul reassoc nsz float %y1, %t
  %y3 = fmul reassoc nsz float %y2, %t
  call void @use(float %x3, float %y3, float 0.0)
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

!zgpu.named_addrspace.bases = !{!0}
!zgpu.symbols.const = !{!1}
!0 = !{<2 x float> addrspace(8388608)* @light}
!1 = !{<2 x float> addrspace(8388608)* @light, i32 1, i32 1, i64 2684354560, i32 262152, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 0, i32 0}
