; RUN: zgpu-run -run-pass=split-phis %s | FileCheck %s

; CHECK-LABEL: define <2 x float> @carried
; CHECK: [[X:%.*]] = phi float [ 0.000000e+00, %0 ], [ [[NEXT:%.*]], %loop ]
; CHECK-NEXT: [[Y:%.*]] = phi float [ 1.000000e+00, %0 ], [ [[X]], %loop ]
; CHECK: [[A:%.*]] = insertelement <2 x float> undef, float [[X]]
; CHECK: [[WHOLE:%.*]] = insertelement <2 x float> [[A]], float [[Y]]
; CHECK: [[NEXT]] = fadd float [[Y]], %v
; CHECK: ret <2 x float> [[WHOLE]]
define <2 x float> @carried(float %v, i1 %c) {
  br label %loop
loop:
  %sum = phi <2 x float> [ <float 0.0, float 1.0>, %0 ], [ %both, %loop ]
  %x = extractelement <2 x float> %sum, i32 0
  %y = extractelement <2 x float> %sum, i32 1
  %next = fadd float %y, %v
  %one = insertelement <2 x float> undef, float %next, i32 0
  %both = insertelement <2 x float> %one, float %x, i32 1
  br i1 %c, label %loop, label %end
end:
  ret <2 x float> %sum
}

; Values of PHIs that read one another, and a switch that comes by two cases.
; CHECK-LABEL: define i32 @exchanged
; CHECK-NOT: phi <
define i32 @exchanged(<2 x i32> %v, <2 x i32> %w, i32 %n, i32 %at) {
  br label %loop
loop:
  %a = phi <2 x i32> [ %v, %0 ], [ %b, %loop ], [ %b, %loop ]
  %b = phi <2 x i32> [ %w, %0 ], [ %a, %loop ], [ %a, %loop ]
  switch i32 %n, label %end [ i32 1, label %loop
                              i32 2, label %loop ]
end:
  %x = extractelement <2 x i32> %a, i32 %at
  ret i32 %x
}
