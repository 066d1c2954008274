; RUN: zgpu-run -run-pass=empty-stores %s | FileCheck %s

; CHECK-LABEL: @mark(
; CHECK-NEXT:    store float 1.0
; CHECK-NEXT:    ret void
define void @mark(float addrspace(3)* %p) {
  store float poison, float addrspace(3)* null
  store float 1.0, float addrspace(3)* %p
  ret void
}
