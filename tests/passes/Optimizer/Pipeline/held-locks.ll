; RUN: zgpu-run -run-pass=held-locks %s | FileCheck %s

; The loop goes on up to the release: from there nobody goes back, but LLVM doesn't know. Until the machine code it doesn't copy
; the loop's first block either.
; CHECK-LABEL: @release_behind_loop
; CHECK: {{^}}try:
; CHECK-NEXT: call void @llvm.sideeffect() #[[KEPT:[0-9]+]]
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

; A swap that expects what the round has read only fails when somebody else was faster.
; CHECK-LABEL: @sum_by_swaps
; CHECK-NOT: call i1
; CHECK-LABEL: @semaphore
; CHECK: call i1 @llvm.zgpu.subgroup.bany(i1 true)
define void @sum_by_swaps(i32* %sum) {
entry:
  br label %try
try:
  %old = load i32, i32* %sum
  %new = mul i32 %old, 3
  %was = call i32 @llvm.zgpu.atomic.cmp.xchg.oob.p0i32.i32(i32* %sum, i32 %new, i32 %old, i32 0, i32 0, i32 1, i32 0)
  %done = icmp eq i32 %was, %old
  br i1 %done, label %behind, label %try
behind:
  %more = atomicrmw add i32* %sum, i32 1 monotonic
  ret void
}
define void @semaphore(i32* %free) {
entry:
  br label %try
try:
  %old = atomicrmw or i32* %free, i32 0 monotonic
  %new = sub i32 %old, 1
  %any = icmp ne i32 %old, 0
  br i1 %any, label %take, label %try
take:
  %was = call i32 @llvm.zgpu.atomic.cmp.xchg.oob.p0i32.i32(i32* %free, i32 %new, i32 %old, i32 0, i32 0, i32 1, i32 0)
  %done = icmp eq i32 %was, %old
  br i1 %done, label %behind, label %try
behind:
  %more = atomicrmw add i32* %free, i32 1 monotonic
  ret void
}
declare i32 @llvm.zgpu.atomic.cmp.xchg.oob.p0i32.i32(i32*, i32, i32, i32, i32, i32, i32)

; Who notes each try still waits. Who takes one piece of work after the other doesn't.
; CHECK-LABEL: @noted_tries
; CHECK: call i1 @llvm.zgpu.subgroup.bany(i1 true)
; CHECK-LABEL: @pieces_of_work
; CHECK-NOT: call i1
; CHECK: ret void
define void @noted_tries(i32* %lock, i32* %note) {
entry:
  br label %try
try:
  %was = atomicrmw xchg i32* %lock, i32 1 monotonic
  %taken = icmp ne i32 %was, 0
  store i32 %was, i32* %note
  br i1 %taken, label %try, label %work
work:
  store atomic i32 0, i32* %lock monotonic, align 4
  ret void
}
define void @pieces_of_work(i32* %next, i32* %results) {
entry:
  br label %take
take:
  %piece = atomicrmw add i32* %next, i32 1 monotonic
  %result = getelementptr i32, i32* %results, i32 %piece
  store i32 %piece, i32* %result
  %more = icmp slt i32 %piece, 100
  br i1 %more, label %take, label %behind
behind:
  %end = atomicrmw add i32* %next, i32 1 monotonic
  ret void
}

; Each access computes the lock's address again, from a number that it reads.
; CHECK-LABEL: @lock_at_address
; CHECK: store atomic i32 0, i32 addrspace(1)* %lock.again
; CHECK-NEXT: call i1 @llvm.zgpu.subgroup.bany(i1 true)
define void @lock_at_address(i64* %from) {
entry:
  br label %try
try:
  %address = load i64, i64* %from
  %block = inttoptr i64 %address to i32 addrspace(1)*
  %number = ptrtoint i32 addrspace(1)* %block to i64
  %place = add i64 %number, 4
  %lock = inttoptr i64 %place to i32 addrspace(1)*
  %was = atomicrmw xchg i32 addrspace(1)* %lock, i32 1 monotonic
  %taken = icmp ne i32 %was, 0
  br i1 %taken, label %try, label %work
work:
  %address.again = load i64, i64* %from
  %block.again = inttoptr i64 %address.again to i32 addrspace(1)*
  %number.again = ptrtoint i32 addrspace(1)* %block.again to i64
  %place.again = add i64 %number.again, 4
  %lock.again = inttoptr i64 %place.again to i32 addrspace(1)*
  store atomic i32 0, i32 addrspace(1)* %lock.again monotonic, align 4
  ret void
}

; Who gets a kernel's lock by a first try in front of the loop goes through it, too.
; CHECK-LABEL: @first_try
; CHECK: br i1 %got, label %[[WITH_LOCK:.*]], label %[[ENTRY:.*]]
; CHECK: [[WITH_LOCK]]:
; CHECK-NEXT: br label %[[ENTRY]]
; CHECK: [[ENTRY]]:
; CHECK-NEXT: phi i1 {{.*}}[ true, %[[WITH_LOCK]] ]
; CHECK-NEXT: call void @llvm.sideeffect()
; CHECK-NEXT: br i1 %{{.*}}, label %work, label %try
; CHECK: store atomic i32 0, i32* %lock
; CHECK: br i1 %{{.*}}, label %{{.*}}, label %[[ENTRY]]
define void @first_try(i32* %lock, i32* %sum) "kernel" {
entry:
  %first = atomicrmw xchg i32* %lock, i32 1 monotonic
  %got = icmp eq i32 %first, 0
  br i1 %got, label %work, label %try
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

; Two branches share the work. Who waits in one of them gets a copy of it.
; CHECK-LABEL: @shared_work
; CHECK: br i1 %second.taken, label %second, label %work.held
; CHECK: work:
; CHECK-NEXT: %old = load i32, i32* %sum
; CHECK: br i1 %{{.*}}, label %{{.*}}, label %first
; CHECK: work.held:
; CHECK-NEXT: %old.held = load i32, i32* %other
; CHECK: br i1 %{{.*}}, label %{{.*}}, label %second
define i32 @shared_work(i1 %choice, i32* %lock, i32* %sum, i32* %other) {
entry:
  br i1 %choice, label %first, label %second
first:
  %first.was = atomicrmw xchg i32* %lock, i32 1 monotonic
  %first.taken = icmp ne i32 %first.was, 0
  br i1 %first.taken, label %first, label %work
second:
  %second.was = atomicrmw xchg i32* %lock, i32 1 monotonic
  %second.taken = icmp ne i32 %second.was, 0
  br i1 %second.taken, label %second, label %work
work:
  %place = phi i32* [ %sum, %first ], [ %other, %second ]
  %old = load i32, i32* %place
  %new = add i32 %old, 1
  store i32 %new, i32* %place
  store atomic i32 0, i32* %lock monotonic, align 4
  ret i32 %new
}

; What the loop needs is computed in front of the first try, since who gets the lock there comes by, too.
; CHECK-LABEL: @first_try_with_other_mark
; CHECK: %mark = add i32 %id, 1
; CHECK-NEXT: br i1 %got
define void @first_try_with_other_mark(i32* %lock, i32 %id) "kernel" {
entry:
  %first = atomicrmw xchg i32* %lock, i32 1 monotonic
  %got = icmp eq i32 %first, 0
  br i1 %got, label %work, label %prepare
prepare:
  %mark = add i32 %id, 1
  br label %try
try:
  %was = atomicrmw xchg i32* %lock, i32 %mark monotonic
  %taken = icmp ne i32 %was, 0
  br i1 %taken, label %try, label %work
work:
  store atomic i32 0, i32* %lock monotonic, align 4
  ret void
}

; What counts on from a read stays behind it.
; CHECK-LABEL: @first_try_with_mark_from_memory
; CHECK: br i1 %got
; CHECK: %base = load i32, i32* %marks
; CHECK-NEXT: %mark = add i32 %base, 1
define void @first_try_with_mark_from_memory(i32* %lock, i32* %marks) "kernel" {
entry:
  %first = atomicrmw xchg i32* %lock, i32 1 monotonic
  %got = icmp eq i32 %first, 0
  br i1 %got, label %work, label %prepare
prepare:
  %base = load i32, i32* %marks
  %mark = add i32 %base, 1
  br label %try
try:
  %was = atomicrmw xchg i32* %lock, i32 %mark monotonic
  %taken = icmp ne i32 %was, 0
  br i1 %taken, label %try, label %work
work:
  store atomic i32 0, i32* %lock monotonic, align 4
  ret void
}

; Others come by on one of the ways to the release. One copy is enough.
; CHECK-LABEL: @shared_on_some_way
; CHECK: br i1 %more, label %add.held, label %release.held
; CHECK: release.held:
; CHECK-NEXT: store atomic i32 0, i32* %lock
; CHECK-NEXT: %[[HERE:.*]] = call i1 @llvm.zgpu.subgroup.bany(i1 true)
; CHECK-NEXT: br i1 %[[HERE]], label %{{.*}}, label %try
; CHECK-NOT: .held{{[0-9]}}
define void @shared_on_some_way(i1 %choice, i1 %more, i32* %lock, i32* %sum) {
entry:
  br i1 %choice, label %try, label %add
try:
  %was = atomicrmw xchg i32* %lock, i32 1 monotonic
  %taken = icmp ne i32 %was, 0
  br i1 %taken, label %try, label %got
got:
  br i1 %more, label %add, label %release
add:
  %old = load i32, i32* %sum
  %new = add i32 %old, 1
  store i32 %new, i32* %sum
  br label %release
release:
  store atomic i32 0, i32* %lock monotonic, align 4
  ret void
}

; Two ways lead out of the copy, each with a value of its own.
; CHECK-LABEL: @chosen_behind_shared_work
; CHECK: br i1 %taken, label %try, label %work.held
; CHECK: phi i32 {{.*}}%work.held
; CHECK-NEXT: %[[HERE:.*]] = call i1 @llvm.zgpu.subgroup.bany(i1 true)
; CHECK-NEXT: br i1 %[[HERE]], label %{{.*}}, label %try
define i32 @chosen_behind_shared_work(i1 %choice, i1 %more, i32* %lock, i32* %sum) {
entry:
  br i1 %choice, label %try, label %work
try:
  %was = atomicrmw xchg i32* %lock, i32 1 monotonic
  %taken = icmp ne i32 %was, 0
  br i1 %taken, label %try, label %work
work:
  %old = load i32, i32* %sum
  br i1 %more, label %release, label %behind
release:
  %new = add i32 %old, 1
  store i32 %new, i32* %sum
  store atomic i32 0, i32* %lock monotonic, align 4
  br label %behind
behind:
  %result = phi i32 [ %old, %work ], [ %new, %release ]
  ret i32 %result
}

; What memory says decides something in this loop, but not when it ends. Nobody waits there.
; CHECK-LABEL: @counts_three_rounds
; CHECK-NOT: call i1
; CHECK: ret void
define void @counts_three_rounds(i32* %sums) {
entry:
  br label %round
round:
  %n = phi i32 [ 0, %entry ], [ %next, %again ]
  %last = phi i32 [ 0, %entry ], [ %seen, %again ]
  %more = icmp slt i32 %n, 3
  br i1 %more, label %body, label %behind
body:
  %odd = trunc i32 %last to i1
  br i1 %odd, label %again, label %change
change:
  %was = atomicrmw xor i32* %sums, i32 6 monotonic
  br label %again
again:
  %seen = phi i32 [ %last, %body ], [ %was, %change ]
  %next = add i32 %n, 1
  br label %round
behind:
  atomicrmw add i32* %sums, i32 1 monotonic
  ret void
}

; Kernels have locks in images by the image's slot, and another lock at other coordinates.
; CHECK-LABEL: @locks_of_an_image
; CHECK: i32 5, i32 %a, i32 0,
; CHECK-NEXT: call i1 @llvm.zgpu.subgroup.bany(i1 true)
define void @locks_of_an_image(i32 %a, i32 %b) {
entry:
  br label %try
try:
  %was = call i32 @llvm.zgpu.atomic.op.uav.i32(i32 16, i32 -1, i32 2, i32 5, i32 %a, i32 1, i32 undef, i32 0)
  %taken = icmp ne i32 %was, 0
  br i1 %taken, label %try, label %work
work:
  call i32 @llvm.zgpu.atomic.op.uav.i32(i32 16, i32 -1, i32 2, i32 5, i32 %b, i32 0, i32 undef, i32 0)
  call i32 @llvm.zgpu.atomic.op.uav.i32(i32 16, i32 -1, i32 2, i32 5, i32 %a, i32 0, i32 undef, i32 0)
  ret void
}

declare i32 @llvm.zgpu.atomic.op.uav.i32(i32, i32, i32, i32, i32, i32, i32, i32)
declare void @llvm.tessaly.barrier(i32)
; CHECK: attributes #[[KEPT]] = { noduplicate }
