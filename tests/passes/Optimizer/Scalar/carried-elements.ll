; RUN: zgpu-run -run-pass=carried-elements %s | FileCheck %s

; The loop adds to two elements, and only what is behind it reads others.
; CHECK-LABEL: @known
; CHECK:       entry:
; CHECK-COUNT-2: load float
; CHECK:       loop:
; CHECK-NOT:   {{load|store}}
; CHECK:       done:
; CHECK-COUNT-2: store float
; CHECK:       ret float
define float @known(i32 %n, i32 %k, float %x) {
entry:
  %a = alloca [8 x float]
  %p = getelementptr [8 x float], [8 x float]* %a, i32 0, i32 %k
  store float %x, float* %p
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  %p1 = getelementptr [8 x float], [8 x float]* %a, i32 0, i32 1
  %v1 = load float, float* %p1
  %w1 = fadd float %v1, %x
  store float %w1, float* %p1
  %p2 = getelementptr [8 x float], [8 x float]* %a, i32 0, i32 2
  %v2 = load float, float* %p2
  %w2 = fmul float %v2, %w1
  store float %w2, float* %p2
  %next = add i32 %i, 1
  %more = icmp ult i32 %next, %n
  br i1 %more, label %loop, label %done
done:
  %r = load float, float* %p
  ret float %r
}

; An index that only run time knows may be any element.
; CHECK-LABEL: @unknown
; CHECK:       loop:
; CHECK:       load float
; CHECK:       store float
define float @unknown(i32 %n, i32 %k, float %x) {
entry:
  %a = alloca [8 x float]
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  %p1 = getelementptr [8 x float], [8 x float]* %a, i32 0, i32 1
  %v1 = load float, float* %p1
  %w1 = fadd float %v1, %x
  %p = getelementptr [8 x float], [8 x float]* %a, i32 0, i32 %i
  store float %w1, float* %p
  %next = add i32 %i, 1
  %more = icmp ult i32 %next, %n
  br i1 %more, label %loop, label %done
done:
  %p2 = getelementptr [8 x float], [8 x float]* %a, i32 0, i32 %k
  %r = load float, float* %p2
  ret float %r
}

; Overlapping elements, and an address that others have.
declare void @use(float*)
; CHECK-LABEL: @others
; CHECK:       loop:
; CHECK:       load <2 x float>
; CHECK:       store float
; CHECK:       store float
define void @others(i32 %n, float %x) {
entry:
  %a = alloca [8 x float]
  %b = alloca float
  call void @use(float* %b)
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  %p = bitcast [8 x float]* %a to <2 x float>*
  %v = load <2 x float>, <2 x float>* %p
  %v1 = extractelement <2 x float> %v, i32 1
  %p1 = getelementptr [8 x float], [8 x float]* %a, i32 0, i32 1
  store float %v1, float* %p1
  store float %v1, float* %b
  %next = add i32 %i, 1
  %more = icmp ult i32 %next, %n
  br i1 %more, label %loop, label %done
done:
  ret void
}
