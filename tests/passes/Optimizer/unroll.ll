; Which loops are unrolled: not those in which fibers exchange values.
; RUN: zgpu-run -run-pass=loop-unroll %s | FileCheck %s
; RUN: sed '$a !llvm.module.flags = !{!9}\n!9 = !{i32 1, !"loopunroll.unroll.factor", i32 2}' %s \
; RUN:   | zgpu-run -run-pass=loop-unroll - | FileCheck %s --check-prefix=TWO

@__tessaly_gShaderLang = constant <4 x i32> <i32 1, i32 15, i32 0, i32 0>

declare void @f(i32)
declare i1 @llvm.zgpu.subgroup.bany(i1)

; CHECK-LABEL: @plain
; CHECK-COUNT-4: call void @f
; A driver that asks for two copies gets two, also of a short loop.
; TWO-LABEL:     @plain
; TWO-COUNT-2:   call void @f
; TWO-NOT:       call
; TWO:           br {{.*}}%loop
define void @plain() {
  br label %loop
loop:
  %i = phi i32 [ 0, %0 ], [ %next, %loop ]
  call void @f(i32 %i)
  %next = add i32 %i, 1
  %more = icmp ult i32 %next, 4
  br i1 %more, label %loop, label %end
end:
  ret void
}

; CHECK-LABEL: @vote
; CHECK:         call i1 @llvm.zgpu.subgroup.bany
; CHECK-NOT:     call
define void @vote(i1 %v) {
  br label %loop
loop:
  %i = phi i32 [ 0, %0 ], [ %next, %loop ]
  %x = call i1 @llvm.zgpu.subgroup.bany(i1 %v)
  %next = add i32 %i, 1
  %more = icmp ult i32 %next, 4
  br i1 %more, label %loop, label %end
end:
  ret void
}

; One branch asks for the end of the count and for a value that ends it earlier.
; CHECK-LABEL: @left_early
; CHECK-COUNT-16: call void @f
; CHECK-NOT:     br {{.*}}%loop
define void @left_early(i32 %mask) {
  br label %loop
loop:
  %i = phi i32 [ 0, %0 ], [ %next, %loop ]
  call void @f(i32 %i)
  %next = add i32 %i, 1
  %counts = icmp ult i32 %next, 16
  %bit = lshr i32 %mask, %i
  %goes_on = trunc i32 %bit to i1
  %more = select i1 %counts, i1 %goes_on, i1 false
  br i1 %more, label %loop, label %end
end:
  ret void
}

; What leads to elements of arrays costs nothing without the loop, nor does a branch to the next block.
; CHECK-LABEL: @elements
; CHECK-NOT:     br i1 {{.*}}%loop
define void @elements(float %x) {
  %sums = alloca [4 x <2 x float>]
  br label %loop
loop:
  %i = phi i32 [ 0, %0 ], [ %next, %behind ]
  %number = and i32 %i, 3
  %place = getelementptr [4 x <2 x float>], [4 x <2 x float>]* %sums, i32 0, i32 %number
  %old = load <2 x float>, <2 x float>* %place
  %part = extractelement <2 x float> %old, i32 1
  %sum = fadd float %part, %x
  %new = insertelement <2 x float> %old, float %sum, i32 1
  store <2 x float> %new, <2 x float>* %place
  br label %behind
behind:
  %next = add i32 %i, 1
  %more = icmp ult i32 %next, 600
  br i1 %more, label %loop, label %end
end:
  ret void
}

; Nearly all fibers find a place at once.
; CHECK-LABEL: @claim
; CHECK:     cmpxchg
; CHECK-NOT: cmpxchg
define i32 @claim(i32 addrspace(3)* %table, i32 %key) {
  br label %loop
loop:
  %i = phi i32 [ 0, %0 ], [ %next, %goes_on ]
  %place = getelementptr i32, i32 addrspace(3)* %table, i32 %i
  %pair = cmpxchg i32 addrspace(3)* %place, i32 0, i32 %key monotonic monotonic
  %is_mine = extractvalue { i32, i1 } %pair, 1
  br i1 %is_mine, label %end, label %goes_on
goes_on:
  %next = add i32 %i, 1
  %more = icmp ult i32 %next, 16
  br i1 %more, label %loop, label %end
end:
  ret i32 %i
}

; Memory ends the loop inside, which goes on to do the same in each copy.
; CHECK-LABEL: @around_search
; CHECK:         load volatile
; CHECK-NOT:     load volatile
; CHECK:         ret void
define void @around_search(i32* %p) {
  br label %outer
outer:
  %i = phi i32 [ 0, %0 ], [ %next, %found ]
  br label %search
search:
  %x = load volatile i32, i32* %p
  %more = icmp eq i32 %x, %i
  br i1 %more, label %search, label %found
found:
  %next = add i32 %i, 1
  %again = icmp ult i32 %next, 12
  br i1 %again, label %outer, label %end
end:
  ret void
}
