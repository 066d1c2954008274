; Which loops are unrolled: not those in which fibers exchange values.
; RUN: zgpu-run -run-pass=loop-unroll %s | FileCheck %s

@__tessaly_gShaderLang = constant <4 x i32> <i32 1, i32 15, i32 0, i32 0>

declare void @f(i32)
declare i1 @llvm.zgpu.subgroup.bany(i1)

; CHECK-LABEL: @plain
; CHECK-COUNT-4: call void @f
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
; CHECK-COUNT-4: call void @f
; CHECK-NOT:     br {{.*}}%loop
define void @left_early(i32 %mask) {
  br label %loop
loop:
  %i = phi i32 [ 0, %0 ], [ %next, %loop ]
  call void @f(i32 %i)
  %next = add i32 %i, 1
  %counts = icmp ult i32 %next, 4
  %bit = lshr i32 %mask, %i
  %goes_on = trunc i32 %bit to i1
  %more = select i1 %counts, i1 %goes_on, i1 false
  br i1 %more, label %loop, label %end
end:
  ret void
}
