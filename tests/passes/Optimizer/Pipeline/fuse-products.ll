; RUN: zgpu-run -run-pass=fuse-products %s | FileCheck %s

; The last product of a sum is fused, however often it is used. One that comes out of a variable isn't,
; nor one that is `precise`.
; CHECK-LABEL: @sums(
; CHECK: %s1 = {{.*}}mad{{.*}}(float %b, float %c, float %p)
; CHECK: %s2 = {{.*}}mad{{.*}}(float %b, float %c, float %v)
; CHECK: fneg contract float %b
; CHECK-NEXT: mad{{.*}}(float %{{.*}}, float %c, float %a)
; CHECK: fadd float %q, %a
; CHECK: fadd contract float %v, %a
; CHECK: fadd contract float %p, %a
define void @sums(float %a, float %b, float %c, float* %out) {
  %variable = alloca float
  %p = fmul contract float %a, %b
  store float %p, float* %variable
  %r = fmul contract float %b, %c
  %s1 = fadd contract float %p, %r
  store volatile float %s1, float* %out
  %v = load float, float* %variable
  %s2 = fadd contract float %r, %v
  store volatile float %s2, float* %out
  %s3 = fsub contract float %a, %r
  store volatile float %s3, float* %out
  %q = fmul float %b, %c
  %s4 = fadd float %q, %a
  store volatile float %s4, float* %out
  %s5 = fadd contract float %v, %a
  store volatile float %s5, float* %out
  %s6 = fadd contract float %p, %a
  store volatile float %s6, float* %out
  ret void
}
