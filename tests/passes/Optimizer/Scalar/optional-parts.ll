; RUN: zgpu-run -run-pass=optional-parts %s | FileCheck %s

; CHECK-LABEL: define float @row
; CHECK-NEXT: [[A:%.*]] = select i1 %a, float 1.000000e+00, float 0.000000e+00
; CHECK-NEXT: [[S:%.*]] = fadd reassoc nsz float %x, [[A]]
; CHECK-NEXT: [[B:%.*]] = select i1 %b, float 1.000000e+00, float 5.000000e-01
; CHECK-NEXT: [[P:%.*]] = fmul float [[S]], [[B]]
; CHECK-NEXT: ret float [[P]]
define float @row(float %x, i1 %a, i1 %b) {
  %sum = fadd reassoc nnan nsz float %x, 1.0
  %lit = select i1 %a, float %sum, float %x
  %product = fmul float %lit, 0.5
  %far = select i1 %b, float %lit, float %product
  ret float %far
}

; Zeros keep their signs. A sum that somebody else reads is there anyway.
; CHECK-LABEL: define float @exact
; CHECK: select i1 %a, float 1.000000e+00, float -0.000000e+00
; CHECK: %both = select i1 %b, float %other, float %y
define float @exact(float %x, float %y, i1 %a, i1 %b) {
  %sum = fadd float %x, 1.0
  %one = select i1 %a, float %sum, float %x
  %other = fadd float %y, 1.0
  %both = select i1 %b, float %other, float %y
  %all = fadd float %one, %other
  %result = fadd float %all, %both
  ret float %result
}
