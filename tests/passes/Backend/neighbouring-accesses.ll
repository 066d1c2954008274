; RUN: zgpu-run -chip=q100v1 -run-pass=neighbouring-accesses %s | FileCheck %s

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v64:64:64-v96:128:128"

; Five words that follow one another take two loads; nobody uses the last element of the vector, and
; the word behind a gap keeps its own load.
; CHECK-LABEL: define float @record
; CHECK: load <4 x float>
; CHECK: load float,
; CHECK: load float,
; CHECK-NOT: load
; CHECK: ret
define float @record(i32 %base) {
  %p = inttoptr i32 %base to <4 x float> addrspace(1)*
  %v = load <4 x float>, <4 x float> addrspace(1)* %p, align 4
  %x = extractelement <4 x float> %v, i32 0
  %y = extractelement <4 x float> %v, i32 2
  %at12 = add i32 %base, 12
  %p12 = inttoptr i32 %at12 to float addrspace(1)*
  %a = load float, float addrspace(1)* %p12, align 4
  %at16 = add i32 %at12, 4
  %p16 = inttoptr i32 %at16 to float addrspace(1)*
  %b = load float, float addrspace(1)* %p16, align 4
  %at24 = add i32 %base, 24
  %p24 = inttoptr i32 %at24 to float addrspace(1)*
  %c = load float, float addrspace(1)* %p24, align 4
  %xy = fadd float %x, %y
  %ab = fadd float %a, %b
  %xyc = fadd float %xy, %c
  %r = fadd float %xyc, %ab
  ret float %r
}

; What stands behind a store can't be read before it. The lower address is read with the upper one,
; which comes first.
; CHECK-LABEL: define float @around_store
; CHECK: getelementptr i8, {{.*}} i32 -4
; CHECK: load <2 x float>
; CHECK: store
; CHECK: load float,
; CHECK: ret
define float @around_store(float addrspace(1)* %p) {
  %p1 = getelementptr float, float addrspace(1)* %p, i32 1
  %p2 = getelementptr float, float addrspace(1)* %p, i32 2
  %b = load float, float addrspace(1)* %p1, align 4
  %a = load float, float addrspace(1)* %p, align 4
  store float %a, float addrspace(1)* %p2, align 4
  %c = load float, float addrspace(1)* %p2, align 4
  %ab = fsub float %a, %b
  %r = fadd float %ab, %c
  ret float %r
}

; The last store writes what follows one another; the constant would need a copy, and what is read
; between stores keeps them apart.
; CHECK-LABEL: define void @stores
; CHECK-NOT: store float %
; CHECK: store <3 x float>
; CHECK-NEXT: store float 0.0
; CHECK-NEXT: load
; CHECK-NEXT: store float %x
; CHECK-NEXT: ret
define void @stores(float addrspace(1)* %p, float %x, float %y, float %z) {
  %p1 = getelementptr float, float addrspace(1)* %p, i32 1
  %p2 = getelementptr float, float addrspace(1)* %p, i32 2
  %p3 = getelementptr float, float addrspace(1)* %p, i32 3
  %p4 = getelementptr float, float addrspace(1)* %p, i32 4
  store float %y, float addrspace(1)* %p1, align 4
  store float %x, float addrspace(1)* %p, align 4
  store float %z, float addrspace(1)* %p2, align 4
  store float 0.0, float addrspace(1)* %p3, align 4
  %r = load volatile float, float addrspace(1)* %p, align 4
  store float %x, float addrspace(1)* %p4, align 4
  ret void
}

; The first store goes to the second one. What reads there again stands behind both.
; CHECK-LABEL: define float @written_before
; CHECK: load float,
; CHECK: store <2 x float>
; CHECK: load float,
; CHECK: ret
define float @written_before(float addrspace(1)* %p, float %x, float %y) {
  %p1 = getelementptr float, float addrspace(1)* %p, i32 1
  %p2 = getelementptr float, float addrspace(1)* %p, i32 2
  store float %x, float addrspace(1)* %p1, align 4
  %a = load float, float addrspace(1)* %p, align 4
  store float %y, float addrspace(1)* %p2, align 4
  %b = load float, float addrspace(1)* %p1, align 4
  %r = fsub float %a, %b
  ret float %r
}

; What a work group shares is read at once, too, but not together with global memory.
; CHECK-LABEL: define float @shared
; CHECK: load <2 x float>, <2 x float> addrspace(3)*
; CHECK: load float, float addrspace(1)*
; CHECK: load <2 x float>, <2 x float> addrspace(3)*
; CHECK-NOT: load
; CHECK: ret
define float @shared(i32 %base) {
  %p = inttoptr i32 %base to float addrspace(3)*
  %a = load float, float addrspace(3)* %p, align 4
  %next = add i32 %base, 4
  %q = inttoptr i32 %next to float addrspace(3)*
  %b = load float, float addrspace(3)* %q, align 4
  %g = inttoptr i32 %next to float addrspace(1)*
  %c = load float, float addrspace(1)* %g, align 4
  %d = load float, float addrspace(3)* inttoptr (i32 260 to float addrspace(3)*), align 4
  %e = load float, float addrspace(3)* inttoptr (i32 256 to float addrspace(3)*), align 4
  %ab = fadd float %a, %b
  %abc = fadd float %ab, %c
  %de = fadd float %d, %e
  %r = fadd float %abc, %de
  ret float %r
}
