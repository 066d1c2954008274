; RUN: zgpu-run -chip=p1250v1 -run-pass=wide-arithmetic %s | FileCheck %s

; This chip computes two halves at a time.

!zgpu.allow.fp.conv.folding = !{}

; One conversion for all components, and they save a cycle for each two.
; CHECK-LABEL: define void @vector
; CHECK: fmul reassoc half %x
; CHECK: fmul reassoc half %y
; CHECK-NOT: fpext
define void @vector(half %x, half %y, float %w, half* %to) {
  %h = fptrunc float %w to half, !reassoc !0
  %a = fmul reassoc half %x, %h
  %b = fmul reassoc half %y, %h
  store half %a, half* %to
  %next = getelementptr half, half* %to, i32 1
  store half %b, half* %next
  ret void
}

; CHECK-LABEL: define void @scalar
; CHECK: fmul reassoc afn float
define void @scalar(half %x, float %w, half* %to) {
  %h = fptrunc float %w to half, !reassoc !0
  %a = fmul reassoc half %x, %h
  store half %a, half* %to
  ret void
}

; CHECK-LABEL: define i1 @decision
; CHECK: fcmp ogt float
define i1 @decision(half %x, half %y, float %w, half* %to) {
  %h = fptrunc float %w to half, !reassoc !0
  %a = fmul reassoc half %x, %h
  %b = fmul reassoc half %y, %h
  store half %b, half* %to
  %c = fcmp ogt half %a, 1.0
  ret i1 %c
}

; CHECK-LABEL: define void @loop
; CHECK: fmul reassoc afn float
; CHECK: fmul reassoc afn float
define void @loop(half %x, half %y, float %w, half* %to, i1 %c) {
  br label %again
again:
  %h = fptrunc float %w to half, !reassoc !0
  %a = fmul reassoc half %x, %h
  %b = fmul reassoc half %y, %h
  store half %a, half* %to
  store half %b, half* %to
  br i1 %c, label %again, label %end
end:
  ret void
}

!0 = !{}
