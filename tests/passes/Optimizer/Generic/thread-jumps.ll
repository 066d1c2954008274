; RUN: zgpu-run -run-pass=thread-jumps %s | FileCheck %s
; What is loaded in a loop's first block is known to who tries again. The others get it in front of the loop, and the way out
; still leads back to the loop itself.

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@lock = global i32 0
@stop = global i32 0

; CHECK: thread-pre-split: ; preds = %0
; CHECK: call i1 @llvm.zgpu.subgroup.bany(i1 true)
; CHECK-NEXT: br i1 %{{.*}}, label %behind, label %try
define void @main(i32* %sum) {
  br label %try
try:
  %state = load i32, i32* @stop
  %stopped = icmp eq i32 %state, 1
  br i1 %stopped, label %behind, label %take
take:
  %was = atomicrmw xchg i32* @lock, i32 1 monotonic
  %taken = icmp ne i32 %was, 0
  br i1 %taken, label %try, label %work
work:
  store i32 %was, i32* %sum
  store atomic i32 0, i32* @lock monotonic, align 4
  %here = call i1 @llvm.zgpu.subgroup.bany(i1 true)
  br i1 %here, label %behind, label %try
behind:
  ret void
}
declare i1 @llvm.zgpu.subgroup.bany(i1)

; Fibers have different states. They read the next number together.
; CHECK-LABEL: define void @machine
; CHECK: %state = phi
; CHECK-NEXT: load i32, i32* %next
; CHECK: br i1 %first
define void @machine(i32* %next, i32* %sum) {
  %id = call i32 @llvm.opencl.get.local.id(i32 0)
  %odd = trunc i32 %id to i1
  br i1 %odd, label %one, label %two
one:
  store i32 1, i32* %sum
  br label %round
two:
  store i32 2, i32* %sum
  br label %round
round:
  %state = phi i32 [ 0, %one ], [ 1, %two ]
  %number = load i32, i32* %next
  %first = icmp eq i32 %state, 0
  br i1 %first, label %add, label %set
add:
  %more = add i32 %number, 1
  store i32 %more, i32* %sum
  ret void
set:
  store i32 %number, i32* %sum
  ret void
}

; Nobody has brought the answer, so nobody asks again.
; CHECK-LABEL: define void @asked_again
; CHECK: br i1 %odd
; CHECK-NOT: br i1
; CHECK: ret void
; CHECK: }
define void @asked_again(i32* %next, i32* %sum) {
  %id = call i32 @llvm.opencl.get.local.id(i32 0)
  %odd = trunc i32 %id to i1
  br i1 %odd, label %one, label %round
one:
  store i32 1, i32* %sum
  br label %round
round:
  %number = load i32, i32* %next
  store i32 %number, i32* %sum
  br i1 %odd, label %add, label %end
add:
  store i32 2, i32* %next
  br label %end
end:
  ret void
}
declare i32 @llvm.opencl.get.local.id(i32)
