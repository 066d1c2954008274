; RUN: zgpu-run -run-pass=short-choices %s | FileCheck %s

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

; The best one begins with a number, so it never is a NaN. The other one may begin with one.
; CHECK-LABEL: define float @nearest
; CHECK: %best = phi float [ 1.000000e+09, %entry ], [ [[MIN:%.*]], %loop ]
; CHECK: %best2 = phi float [ %x, %entry ], [ %max, %loop ]
; CHECK: [[MIN]] = call float @llvm.zgpu.min.f32(float %d, float %best)
; CHECK-NEXT: %max = select i1 %farther, float %d, float %best2
define float @nearest(float %x, i32 %n) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  %best = phi float [ 1.0e9, %entry ], [ %min, %loop ]
  %best2 = phi float [ %x, %entry ], [ %max, %loop ]
  %at = sitofp i32 %i to float
  %d = fmul nsz float %x, %at
  %nearer = fcmp uge float %d, %best
  %farther = fcmp ogt float %d, %best2
  %min = select i1 %nearer, float %best, float %d
  %max = select i1 %farther, float %d, float %best2
  %next = add i32 %i, 1
  %goes = icmp slt i32 %next, %n
  br i1 %goes, label %loop, label %end
end:
  %result = fadd float %min, %max
  ret float %result
}
