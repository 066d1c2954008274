; RUN: zgpu-run -run-pass=fold-conversions %s | FileCheck %s

!zgpu.allow.fp.conv.folding = !{}

; CHECK-LABEL: define float @detours
; CHECK-NEXT: [[I:%.*]] = sitofp i32 %i to float
; CHECK-NEXT: fadd float %x, [[I]]
define float @detours(float %x, i32 %i) {
  %a = fptrunc float %x to half, !reassoc !0
  %b = fpext half %a to float, !reassoc !0
  %c = sitofp i32 %i to half, !reassoc !0
  %d = fpext half %c to float, !reassoc !0
  %e = fadd float %b, %d
  ret float %e
}

; Without the mark somebody wants the rounding.
; CHECK-LABEL: define float @rounded
; CHECK: fptrunc
; CHECK: fpext
define float @rounded(float %x) {
  %a = fptrunc float %x to half
  %b = fpext half %a to float, !reassoc !0
  ret float %b
}
!0 = !{}
