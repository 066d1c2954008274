; RUN: zgpu-run -run-pass=held-locks %s | FileCheck %s

; The loop goes on up to the release: from there nobody goes back, but LLVM doesn't know.
; CHECK-LABEL: @release_behind_loop
; CHECK: work:
; CHECK: store atomic i32 0, i32* %lock
; CHECK-NEXT: %[[HERE:.*]] = call i1 @llvm.zgpu.subgroup.bany(i1 true)
; CHECK-NEXT: br i1 %[[HERE]], label %{{.*}}, label %try
define void @release_behind_loop(i32* %lock, i32* %sum) {
entry:
  br label %try
try:
  %was = atomicrmw xchg i32* %lock, i32 1 monotonic
  %taken = icmp ne i32 %was, 0
  br i1 %taken, label %try, label %work
work:
  %old = load i32, i32* %sum
  %new = add i32 %old, 1
  store i32 %new, i32* %sum
  store atomic i32 0, i32* %lock monotonic, align 4
  ret void
}

; At the barrier all must be there. This shader waits for ever on any GPU.
; CHECK-LABEL: @barrier_under_lock
; CHECK-NOT: call i1
define void @barrier_under_lock(i32* %lock) {
entry:
  br label %try
try:
  %was = atomicrmw xchg i32* %lock, i32 1 monotonic
  %taken = icmp ne i32 %was, 0
  br i1 %taken, label %try, label %work
work:
  call void @llvm.tessaly.barrier(i32 3)
  store atomic i32 0, i32* %lock monotonic, align 4
  ret void
}

; Each round tries something else. Who is done has nothing that others wait for.
; CHECK-LABEL: @no_lock
; CHECK-NOT: call i1
define void @no_lock(i32* %sum) {
entry:
  br label %try
try:
  %old = phi i32 [ 0, %entry ], [ %now, %try ]
  %new = mul i32 %old, 3
  %pair = cmpxchg i32* %sum, i32 %old, i32 %new monotonic monotonic
  %now = extractvalue { i32, i1 } %pair, 0
  %done = extractvalue { i32, i1 } %pair, 1
  br i1 %done, label %behind, label %try
behind:
  %more = atomicrmw add i32* %sum, i32 1 monotonic
  ret void
}

declare void @llvm.tessaly.barrier(i32)
