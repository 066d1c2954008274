; RUN: zgpu-run -run-pass=plain-gvn %s | FileCheck %s
; RUN: zgpu-run -run-pass=gvn %s | FileCheck %s --check-prefix=PARTIAL

target triple = "zgpu"

; What is known on one path only is computed where it was. Across a store to other memory, a load is
; redundant.
; CHECK-LABEL: @f
; CHECK-NOT:   phi
; CHECK:       end:
; CHECK-NEXT:    mul i32 %a, %b
; CHECK:         load i32, i32 addrspace(1)*
; CHECK-NOT:     load
; PARTIAL:     phi i32
define i32 @f(i1 %c, i32 %a, i32 %b, i32 addrspace(1)* %g, i32 addrspace(3)* %l) {
  br i1 %c, label %rare, label %end
rare:
  %early = mul i32 %a, %b
  store i32 %early, i32 addrspace(3)* %l
  br label %end
end:
  %late = mul i32 %a, %b
  %x = load i32, i32 addrspace(1)* %g
  store i32 %late, i32 addrspace(3)* %l
  %y = load i32, i32 addrspace(1)* %g
  %r = add i32 %x, %y
  ret i32 %r
}

; A store tells what is there, and leaves the place beside it alone. Behind a barrier all may be new.
; CHECK-LABEL: @places
; CHECK:         %beside = load
; CHECK-NEXT:    store
; CHECK-NEXT:    %sum = add i32 %beside, %a
; CHECK-NEXT:    call void @llvm.tessaly.barrier
; CHECK-NEXT:    %new = load
define i32 @places(i32 %a, i32 addrspace(3)* %l) {
  %next = getelementptr i32, i32 addrspace(3)* %l, i32 1
  %beside = load i32, i32 addrspace(3)* %next
  store i32 %a, i32 addrspace(3)* %l
  %same = load i32, i32 addrspace(3)* %next
  %written = load i32, i32 addrspace(3)* %l
  %sum = add i32 %same, %written
  call void @llvm.tessaly.barrier(i32 3)
  %new = load i32, i32 addrspace(3)* %l
  %r = add i32 %sum, %new
  ret i32 %r
}
declare void @llvm.tessaly.barrier(i32)

; A loop that writes changes what its first block reads. Where one way of a branch writes, the end reads.
; CHECK-LABEL: @ways
; CHECK:       loop:
; CHECK:         %inside = load i32, i32 addrspace(1)* %g
; CHECK-NOT:     %other
; CHECK:       end:
; CHECK:         %behind = load i32, i32 addrspace(3)* %l
define i32 @ways(i32 %n, i32 addrspace(1)* %g, i32 addrspace(3)* %l) {
  %before = load i32, i32 addrspace(1)* %g
  %first = load i32, i32 addrspace(3)* %l
  br label %loop
loop:
  %i = phi i32 [ 0, %0 ], [ %next, %latch ]
  %inside = load i32, i32 addrspace(1)* %g
  %other = load i32, i32 addrspace(3)* %l
  %next = add i32 %i, %inside
  %c = icmp slt i32 %next, %other
  br i1 %c, label %latch, label %out
latch:
  store i32 %next, i32 addrspace(1)* %g
  br label %loop
out:
  %d = icmp slt i32 %before, %first
  br i1 %d, label %write, label %end
write:
  store i32 7, i32 addrspace(3)* %l
  br label %end
end:
  %behind = load i32, i32 addrspace(3)* %l
  ret i32 %behind
}

; Behind a branch its condition is known, whichever way it is written, and so is the number. What it keeps from
; running brings nothing to a PHI.
; CHECK-LABEL: @known
; CHECK:       equal:
; CHECK-NEXT:    br i1 true, label %yes, label %no
; CHECK:       end:
; CHECK-NEXT:    ret i32 5
define i32 @known(i32 %a, i32 %b) {
  %five = icmp eq i32 %a, 5
  br i1 %five, label %equal, label %different
equal:
  %again = icmp eq i32 5, %a
  br i1 %again, label %yes, label %no
yes:
  br label %end
no:
  br label %end
end:
  %r = phi i32 [ %a, %yes ], [ %b, %no ]
  ret i32 %r
different:
  ret i32 0
}

; So is its opposite, be it computed before the branch or behind it.
; CHECK-LABEL: @opposite
; CHECK:       yes:
; CHECK-NEXT:    ret i1 false
; CHECK:       no:
; CHECK-NEXT:    ret i1 true
define i1 @opposite(float %x, float %y) {
  %less = fcmp olt float %x, %y
  %not = fcmp uge float %x, %y
  br i1 %not, label %yes, label %no
yes:
  ret i1 %less
no:
  %again = fcmp ogt float %y, %x
  ret i1 %again
}

; Nobody has written to another element since.
; CHECK-LABEL: define float @written_element
; CHECK: ret float %x
define float @written_element(<4 x float> %v, float %x, i32 %i) {
  %a = and i32 %i, 3
  %w = insertelement <4 x float> %v, float %x, i32 %a
  %b = and i32 %i, 3
  %r = extractelement <4 x float> %w, i32 %b
  ret float %r
}

; A vector is known when one of its elements was written, and what lies beside it; so are the elements of a vector that
; was written.
; CHECK-LABEL: define <4 x float> @parts
; CHECK: %v = load <4 x float>
; CHECK: store float %x, float addrspace(1)* %y
; CHECK-NEXT: %[[W:.*]] = insertelement <4 x float> %v, float %x, i{{.*}} 1
; CHECK: store float %x, float addrspace(1)* %before
; CHECK-NEXT: ret <4 x float> %[[W]]
define <4 x float> @parts(i32 %n, float %x) {
  %i = shl i32 %n, 5
  %a = or i32 %i, 16
  %p = inttoptr i32 %a to <4 x float> addrspace(1)*
  %v = load <4 x float>, <4 x float> addrspace(1)* %p
  %y = getelementptr <4 x float>, <4 x float> addrspace(1)* %p, i32 0, i32 1
  store float %x, float addrspace(1)* %y
  %b = or i32 %i, 12
  %before = inttoptr i32 %b to float addrspace(1)*
  store float %x, float addrspace(1)* %before
  %w = load <4 x float>, <4 x float> addrspace(1)* %p
  ret <4 x float> %w
}
; CHECK-LABEL: define float @element
; CHECK: store <4 x float> %v
; CHECK: %[[E:.*]] = extractelement <4 x float> %v, i{{.*}} 2
; CHECK-NEXT: ret float %[[E]]
define float @element(<4 x float> addrspace(1)* %p, <4 x float> %v) {
  store <4 x float> %v, <4 x float> addrspace(1)* %p
  %z = getelementptr <4 x float>, <4 x float> addrspace(1)* %p, i32 0, i32 2
  %e = load float, float addrspace(1)* %z
  ret float %e
}
; Another index can lead anywhere.
; CHECK-LABEL: define <4 x float> @elsewhere
; CHECK: store float %x
; CHECK-NEXT: %w = load <4 x float>
define <4 x float> @elsewhere(i32 %n, i32 %m, float %x) {
  %n4 = shl i32 %n, 4
  %p = inttoptr i32 %n4 to <4 x float> addrspace(1)*
  %v = load <4 x float>, <4 x float> addrspace(1)* %p
  %beside = or i32 %n4, 4
  %i = add i32 %beside, %m
  %q = inttoptr i32 %i to float addrspace(1)*
  store float %x, float addrspace(1)* %q
  %w = load <4 x float>, <4 x float> addrspace(1)* %p
  %s = fadd <4 x float> %v, %w
  ret <4 x float> %s
}
