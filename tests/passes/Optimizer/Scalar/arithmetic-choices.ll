; RUN: zgpu-run -run-pass=arithmetic-choices %s | FileCheck %s

declare float @llvm.zgpu.mad.f32(float, float, float)

; x * (1 - s) + y * s, as mix() has it
; CHECK-LABEL: @mix(
; CHECK-NEXT: fcmp
; CHECK-NEXT: %[[R:.*]] = select nsz i1 %c, float %x, float %y
; CHECK-NEXT: ret float %[[R]]
define float @mix(float %x, float %y, float %t) {
  %c = fcmp olt float %t, 0.5
  %s = select i1 %c, float 0.0, float 1.0
  %o = fsub nsz float 1.0, %s
  %a = fmul nsz float %x, %o
  %b = fmul nsz float %y, %s
  %r = fadd nsz float %a, %b
  ret float %r
}

; x + (y - x) * s, where s is the product of two steps
; CHECK-LABEL: @between(
; CHECK: %[[C:.*]] = select i1 %c, i1 %d, i1 false
; CHECK: select nsz i1 %[[C]], float %y, float %x
define float @between(float %x, float %y, i1 %c, i1 %d) {
  %s = select i1 %c, float 1.0, float 0.0
  %t = uitofp i1 %d to float
  %p = fmul nsz float %s, %t
  %a = fsub nsz float %y, %x
  %r = call nsz float @llvm.zgpu.mad.f32(float %a, float %p, float %x)
  ret float %r
}

; What would have to be computed stays, and so does what is precise.
; CHECK-LABEL: @others(
; CHECK: fmul nsz float %x, %s
; CHECK: fadd nsz
; CHECK: fmul float %x, %s
; CHECK: fadd float
define float @others(float %x, float %y, i1 %c) {
  %s = select i1 %c, float 1.0, float 0.0
  %a = fmul nsz float %x, %s
  %b = fadd nsz float %a, %y
  %d = fmul float %x, %s
  %e = fadd float %d, %s
  %r = fmul float %b, %e
  ret float %r
}
