; RUN: zgpu-run -run-pass=SimplifyVectorAlloca %s | FileCheck %s

; Both elements of %sum start at zero and grow by %s. Those of %other don't stay equal.
; CHECK-LABEL: define <2 x float> @main
; CHECK: %sum_scalar = alloca float
; CHECK: %other = alloca <2 x float>
; CHECK: store float 0.000000e+00, float* %sum_scalar
; CHECK: loop:
; CHECK-NEXT: [[OLD:%.*]] = load float, float* %sum_scalar
; CHECK-NEXT: [[NEW:%.*]] = fadd float [[OLD]], %s
; CHECK-NEXT: store float [[NEW]], float* %sum_scalar
; CHECK: end:
; CHECK-NEXT: [[LAST:%.*]] = load float, float* %sum_scalar
; CHECK: fadd <2 x float> %{{.*}}, %o
define <2 x float> @main(float %s, float %t, i1 %c) {
  %sum = alloca <2 x float>
  %other = alloca <2 x float>
  store <2 x float> zeroinitializer, <2 x float>* %sum
  store <2 x float> <float 1.0, float 2.0>, <2 x float>* %other
  br label %loop
loop:
  %v = load <2 x float>, <2 x float>* %sum
  %x = extractelement <2 x float> %v, i32 0
  %y = extractelement <2 x float> %v, i32 1
  %x1 = fadd float %x, %s
  %y1 = fadd float %y, %s
  %v0 = insertelement <2 x float> undef, float %x1, i32 0
  %v1 = insertelement <2 x float> %v0, float %y1, i32 1
  store <2 x float> %v1, <2 x float>* %sum
  br i1 %c, label %loop, label %end
end:
  %all = load <2 x float>, <2 x float>* %sum
  %o = load <2 x float>, <2 x float>* %other
  %r = fadd <2 x float> %all, %o
  ret <2 x float> %r
}
