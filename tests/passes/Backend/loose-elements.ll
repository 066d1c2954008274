; RUN: zgpu-run -run-pass=loose-elements %s | FileCheck %s

; Each round changes two elements. The third one isn't read, and the others stay what they were.
; CHECK-LABEL: @known
; CHECK:       loop:
; CHECK-DAG:     %[[A:.*]] = phi float [ 1.000000e+00, %entry ], [ %s, %loop ]
; CHECK-DAG:     %[[B:.*]] = phi float [ 2.000000e+00, %entry ], [ %[[A]], %loop ]
; CHECK-NOT:     x float>
; CHECK:         %s = fadd float %[[A]], %[[B]]
; CHECK:       done:
; CHECK-NOT:     x float>
; CHECK:         ret float
define float @known(i32 %n) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  %v = phi <5 x float> [ <float 1.0, float 2.0, float 3.0, float 4.0, float 5.0>, %entry ], [ %w1, %loop ]
  %a = extractelement <5 x float> %v, i32 0
  %b = extractelement <5 x float> %v, i32 1
  %s = fadd float %a, %b
  %w0 = insertelement <5 x float> %v, float %s, i32 0
  %w1 = insertelement <5 x float> %w0, float %a, i32 1
  %next = add i32 %i, 1
  %more = icmp ult i32 %next, %n
  br i1 %more, label %loop, label %done
done:
  %last = phi <5 x float> [ %w1, %loop ]
  %r = extractelement <5 x float> %last, i32 0
  ret float %r
}

; Only run time knows which element is written.
; CHECK-LABEL: @unknown
; CHECK:       phi <5 x float>
define float @unknown(i32 %n, <5 x float> %start) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  %v = phi <5 x float> [ %start, %entry ], [ %w, %loop ]
  %a = extractelement <5 x float> %v, i32 0
  %w = insertelement <5 x float> %v, float %a, i32 %i
  %next = add i32 %i, 1
  %more = icmp ult i32 %next, %n
  br i1 %more, label %loop, label %done
done:
  ret float %a
}

; What goes around in the second loop is only for itself, and goes with what the first one made.
; CHECK-LABEL: @idle
; CHECK-NOT:     phi {{.*}}float
; CHECK:         ret void
define void @idle(i32 %n) {
entry:
  br label %first
first:
  %v = phi <5 x float> [ zeroinitializer, %entry ], [ zeroinitializer, %first ]
  %more = icmp ult i32 %n, 3
  br i1 %more, label %first, label %second
second:
  %x = phi <5 x float> [ %v, %first ], [ %y, %join ]
  br i1 %more, label %other, label %join
other:
  br label %join
join:
  %y = phi <5 x float> [ %x, %second ], [ %x, %other ]
  br i1 %more, label %second, label %done
done:
  ret void
}
