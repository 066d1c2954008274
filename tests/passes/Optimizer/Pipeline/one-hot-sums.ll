; RUN: zgpu-run -run-pass=InstPatternMatch %s | FileCheck %s

; Three of four places; the fourth one gives 0. The index is the same for all fibers.
; CHECK-LABEL: define float @uniform
; CHECK-NOT: fmul
; CHECK: [[V:%.*]] = insertelement <4 x float> %{{.*}}, float 0.000000e+00, i64 3
; CHECK-NEXT: [[R:%.*]] = extractelement <4 x float> [[V]], i32 2
; CHECK-NEXT: ret float [[R]]
define float @uniform(float %x, float %y, float %z) {
  %e0 = extractelement <4 x float> <float 1.0, float 0.0, float 0.0, float 0.0>, i32 2
  %e1 = extractelement <4 x float> <float 0.0, float 1.0, float 0.0, float 0.0>, i32 2
  %e2 = extractelement <4 x float> <float 0.0, float 0.0, float 1.0, float 0.0>, i32 2
  %a = fmul nnan nsz float %x, %e0
  %b = fmul nnan nsz float %y, %e1
  %c = fmul nnan nsz float %z, %e2
  %ab = fadd nnan nsz float %a, %b
  %abc = fadd nnan nsz float %c, %ab
  ret float %abc
}

; Infinity times 0 counts here.
; CHECK-LABEL: define float @exact
; CHECK: fadd float
define float @exact(float %x, float %y, float %z) {
  %e0 = extractelement <4 x float> <float 1.0, float 0.0, float 0.0, float 0.0>, i32 2
  %e1 = extractelement <4 x float> <float 0.0, float 1.0, float 0.0, float 0.0>, i32 2
  %e2 = extractelement <4 x float> <float 0.0, float 0.0, float 1.0, float 0.0>, i32 2
  %a = fmul float %x, %e0
  %b = fmul float %y, %e1
  %c = fmul float %z, %e2
  %ab = fadd float %a, %b
  %abc = fadd float %c, %ab
  ret float %abc
}

; CHECK-LABEL: define float @divergent
; CHECK-NOT: fmul
; CHECK: [[I1:%.*]] = icmp eq i32 %i, 1
; CHECK-NEXT: [[S1:%.*]] = select i1 [[I1]], float %y, float %x
; CHECK-NEXT: [[I2:%.*]] = icmp eq i32 %i, 2
; CHECK-NEXT: [[S2:%.*]] = select i1 [[I2]], float %z, float [[S1]]
; CHECK-NEXT: [[I3:%.*]] = icmp eq i32 %i, 3
; CHECK-NEXT: [[S3:%.*]] = select i1 [[I3]], float %w, float [[S2]]
; CHECK-NEXT: ret float [[S3]]
define float @divergent(float %x, float %y, float %z, float %w) {
  %i = call i32 @llvm.opencl.get.local.id(i32 0)
  %e0 = extractelement <4 x float> <float 1.0, float 0.0, float 0.0, float 0.0>, i32 %i
  %e1 = extractelement <4 x float> <float 0.0, float 1.0, float 0.0, float 0.0>, i32 %i
  %e2 = extractelement <4 x float> <float 0.0, float 0.0, float 1.0, float 0.0>, i32 %i
  %e3 = extractelement <4 x float> <float 0.0, float 0.0, float 0.0, float 1.0>, i32 %i
  %d = fmul nnan nsz float %w, %e3
  %a = fmul nnan nsz float %x, %e0
  %b = fmul nnan nsz float %y, %e1
  %c = fmul nnan nsz float %z, %e2
  %da = fadd nnan nsz float %d, %a
  %dab = fadd nnan nsz float %da, %b
  %dabc = fadd nnan nsz float %dab, %c
  ret float %dabc
}

declare i32 @llvm.opencl.get.local.id(i32)
