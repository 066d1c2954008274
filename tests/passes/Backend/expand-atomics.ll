; RUN: zgpu-run -run-pass=ExpandAtomics %s | FileCheck %s

; Floats are compared by their bits.
; CHECK-LABEL: @sum(
; CHECK: %[[#FIRST:]] = load float
; CHECK: %loaded = phi float
; CHECK-NEXT: %new = fadd float %loaded, %x
; CHECK: cmpxchg i32 addrspace(1)* %{{.*}} syncscope("zgpu.2.8rw") acq_rel acquire
; CHECK: br i1
define float @sum(float addrspace(1)* %p, float %x) {
  %old = atomicrmw fadd float addrspace(1)* %p, float %x syncscope("zgpu.2.8rw") acq_rel
  ret float %old
}

; CHECK-LABEL: @nand(
; CHECK: cmpxchg i32 addrspace(3)*
define i32 @nand(i32 addrspace(3)* %p, i32 %x) {
  %old = atomicrmw nand i32 addrspace(3)* %p, i32 %x monotonic
  ret i32 %old
}

; CHECK-LABEL: @native(
; CHECK: atomicrmw add i32
; CHECK: atomicrmw xchg i64
; CHECK-NOT: cmpxchg
; CHECK: ret
define void @native(i32 addrspace(1)* %p, i64 addrspace(1)* %q, i32 %x) {
  %a = atomicrmw add i32 addrspace(1)* %p, i32 %x monotonic
  %b = atomicrmw xchg i64 addrspace(1)* %q, i64 5 monotonic
  ret void
}

; CHECK-LABEL: @both_words(
; CHECK: cmpxchg i64 addrspace(1)* %p, i64 0, i64 0 seq_cst seq_cst
; CHECK-NOT: load
; CHECK: ret i64
define i64 @both_words(i64 addrspace(1)* %p) {
  %x = load atomic i64, i64 addrspace(1)* %p seq_cst, align 8
  ret i64 %x
}
