; RUN: zgpu-run -chip=q100v1 -run-pass=zgpu-unroll-loops %s | FileCheck %s
; RUN: sed '$a !llvm.module.flags = !{!9}\n!9 = !{i32 1, !"loopunroll.unroll.factor", i32 2}' %s \
; RUN:   | zgpu-run -chip=q100v1 -run-pass=zgpu-unroll-loops - | FileCheck %s --check-prefix=GIVEN

; Three rounds become three loads in a row, also from n to n + 3. How often the next loop runs is
; unknown, and a copy of the last one would exchange values between fewer fibers.
; CHECK-LABEL: define {{.*}}@short
; CHECK-COUNT-3: load i32
; CHECK-NOT: br label %loop
; CHECK: ret i32
; Not when the driver has said how many copies it wants: the optimiser has made them.
; GIVEN-LABEL: define {{.*}}@short
; GIVEN-COUNT-1: load i32
; GIVEN-NOT: load
; GIVEN: br {{.*}}%loop
define i32 @short(i32* %p) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  %sum = phi i32 [ 0, %entry ], [ %more, %loop ]
  %at = getelementptr i32, i32* %p, i32 %i
  %x = load i32, i32* %at
  %more = add i32 %sum, %x
  %next = add nuw nsw i32 %i, 1
  %again = icmp ult i32 %next, 3
  br i1 %again, label %loop, label %end
end:
  ret i32 %more
}

; CHECK-LABEL: define {{.*}}@fromN
; CHECK-COUNT-3: load i32
; CHECK-NOT: br label %loop
; CHECK: ret i32
define i32 @fromN(i32* %p, i32 %n) {
entry:
  %last = add nuw nsw i32 %n, 3
  br label %loop
loop:
  %i = phi i32 [ %n, %entry ], [ %next, %loop ]
  %sum = phi i32 [ 0, %entry ], [ %more, %loop ]
  %at = getelementptr i32, i32* %p, i32 %i
  %x = load i32, i32* %at
  %more = add i32 %sum, %x
  %next = add nuw nsw i32 %i, 1
  %again = icmp ne i32 %next, %last
  br i1 %again, label %loop, label %end
end:
  ret i32 %more
}

; CHECK-LABEL: define {{.*}}@unknown
; CHECK-COUNT-1: load i32
; CHECK-NOT: load
; CHECK-LABEL: define {{.*}}@exchanging
; CHECK-COUNT-1: call i32 @llvm.zgpu.subgroup.reduce
; CHECK-NOT: call
define i32 @unknown(i32* %p, i32 %n) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  %at = getelementptr i32, i32* %p, i32 %i
  %x = load i32, i32* %at
  %next = add nuw nsw i32 %i, 1
  %again = icmp ult i32 %next, %n
  br i1 %again, label %loop, label %end
end:
  ret i32 %x
}

define i32 @exchanging(i32 %x) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  %sum = phi i32 [ %x, %entry ], [ %more, %loop ]
  %more = call i32 @llvm.zgpu.subgroup.reduce.int.i32(i32 0, i32 0, i32 %sum)
  %next = add nuw nsw i32 %i, 1
  %again = icmp ult i32 %next, 3
  br i1 %again, label %loop, label %end
end:
  ret i32 %more
}
declare i32 @llvm.zgpu.subgroup.reduce.int.i32(i32, i32, i32)

; A long loop waits for four or eight samples at a time, and counts in floats. A second loop runs what
; is left over when the number of rounds is a uniform. Samples that need the one before stay alone.
; CHECK-LABEL: define {{.*}}@parts
; CHECK: sitofp
; CHECK-NOT: sitofp
; CHECK: fadd float %x, 7.0
; CHECK: call <4 x float> @llvm.zgpu.fsample
; CHECK-NOT: call
; CHECK: ret
; CHECK-LABEL: define {{.*}}@leftOver
; CHECK: and i32 %n, 3
; CHECK-COUNT-5: call <4 x float> @llvm.zgpu.fsample
; CHECK-NOT: call
; CHECK: ret
; CHECK-LABEL: define {{.*}}@chained
; CHECK-COUNT-1: call <4 x float> @llvm.zgpu.fsample
; CHECK-NOT: call
; CHECK: ret
define <4 x float> @parts() {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  %sum = phi <4 x float> [ zeroinitializer, %entry ], [ %more, %loop ]
  %x = sitofp i32 %i to float
  %at = insertelement <2 x float> zeroinitializer, float %x, i32 0
  %s = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> %at, i32 undef)
  %more = fadd <4 x float> %sum, %s
  %next = add nuw nsw i32 %i, 1
  %again = icmp ult i32 %next, 64
  br i1 %again, label %loop, label %end
end:
  ret <4 x float> %more
}

define <4 x float> @leftOver() {
entry:
  %n = load i32, i32 addrspace(2)* null
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  %sum = phi <4 x float> [ zeroinitializer, %entry ], [ %more, %loop ]
  %x = sitofp i32 %i to float
  %at = insertelement <2 x float> zeroinitializer, float %x, i32 0
  %s = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> %at, i32 undef)
  %more = fadd <4 x float> %sum, %s
  %next = add nuw i32 %i, 1
  %again = icmp ne i32 %next, %n
  br i1 %again, label %loop, label %end
end:
  ret <4 x float> %more
}

define <4 x float> @chained() {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  %at = phi <2 x float> [ zeroinitializer, %entry ], [ %there, %loop ]
  %s = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> %at, i32 undef)
  %there = shufflevector <4 x float> %s, <4 x float> undef, <2 x i32> <i32 1, i32 2>
  %next = add nuw nsw i32 %i, 1
  %again = icmp ult i32 %next, 64
  br i1 %again, label %loop, label %end
end:
  ret <4 x float> %s
}
declare <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)

; Elementary functions of four short rounds run side by side.
; CHECK-LABEL: define {{.*}}@functions
; CHECK-COUNT-8: fdiv
; CHECK-NOT: fdiv
; CHECK: ret
define float @functions(float %x) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  %sum = phi float [ 0.0, %entry ], [ %more, %loop ]
  %f = sitofp i32 %i to float
  %a = fdiv float %x, %f
  %b = fdiv float %f, %a
  %more = fadd float %sum, %b
  %next = add nuw nsw i32 %i, 1
  %again = icmp ult i32 %next, 64
  br i1 %again, label %loop, label %end
end:
  ret float %more
}

; A byte that counts from 100 over 255 to 35 isn't the float before it and one more.
; CHECK-LABEL: define {{.*}}@goesAround
; CHECK-COUNT-8: uitofp i8
; CHECK: ret
define <4 x float> @goesAround() {
entry:
  br label %loop
loop:
  %i = phi i8 [ 100, %entry ], [ %next, %loop ]
  %sum = phi <4 x float> [ zeroinitializer, %entry ], [ %more, %loop ]
  %x = uitofp i8 %i to float
  %at = insertelement <2 x float> zeroinitializer, float %x, i32 0
  %s = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> %at, i32 undef)
  %more = fadd <4 x float> %sum, %s
  %next = add i8 %i, 1
  %again = icmp ne i8 %next, 36
  br i1 %again, label %loop, label %end
end:
  ret <4 x float> %more
}

; A loop that includes its last number is counted, too, also when it may begin behind it.
; CHECK-LABEL: define {{.*}}@upTo
; CHECK-COUNT-5: call <4 x float> @llvm.zgpu.fsample
; CHECK: ret
; CHECK-LABEL: define {{.*}}@mayBeginBehind
; CHECK-COUNT-5: call <4 x float> @llvm.zgpu.fsample
; CHECK: ret
define <4 x float> @upTo() {
entry:
  %n = load i32, i32 addrspace(2)* null
  %none = icmp slt i32 %n, 1
  br i1 %none, label %end, label %loop
loop:
  %i = phi i32 [ 1, %entry ], [ %next, %loop ]
  %sum = phi <4 x float> [ zeroinitializer, %entry ], [ %more, %loop ]
  %x = sitofp i32 %i to float
  %at = insertelement <2 x float> zeroinitializer, float %x, i32 0
  %s = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> %at, i32 undef)
  %more = fadd <4 x float> %sum, %s
  %next = add i32 %i, 1
  %over = icmp sgt i32 %next, %n
  br i1 %over, label %end, label %loop
end:
  %all = phi <4 x float> [ zeroinitializer, %entry ], [ %more, %loop ]
  ret <4 x float> %all
}

define <4 x float> @mayBeginBehind(i32 %first) {
entry:
  %n = load i32, i32 addrspace(2)* null
  br label %loop
loop:
  %i = phi i32 [ %first, %entry ], [ %next, %loop ]
  %sum = phi <4 x float> [ zeroinitializer, %entry ], [ %more, %loop ]
  %x = sitofp i32 %i to float
  %at = insertelement <2 x float> zeroinitializer, float %x, i32 0
  %s = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> %at, i32 undef)
  %more = fadd <4 x float> %sum, %s
  %next = add i32 %i, 1
  %over = icmp sgt i32 %next, %n
  br i1 %over, label %end, label %loop
end:
  ret <4 x float> %more
}

; A march reads four samples before it asks for the end. Those that look at their neighbours stay behind
; it.
; CHECK-LABEL: define {{.*}}@march
; CHECK-COUNT-4: call <4 x float> @llvm.zgpu.fsample
; CHECK: br
; CHECK-NOT: call
; CHECK: ret
; CHECK-LABEL: define {{.*}}@asksNeighbours
; CHECK-COUNT-1: call <4 x float> @llvm.zgpu.fsample
; CHECK-NOT: call
; CHECK: ret
define float @march() {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %more ]
  %x = phi float [ 0.0, %entry ], [ %there, %more ]
  %at = insertelement <2 x float> zeroinitializer, float %x, i32 0
  %s = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 2, <2 x float> %at, i32 0)
  %depth = extractelement <4 x float> %s, i32 0
  %hit = fcmp olt float %depth, %x
  br i1 %hit, label %end, label %more
more:
  %there = fadd float %x, 0.125
  %next = add nuw nsw i32 %i, 1
  %again = icmp ult i32 %next, 64
  br i1 %again, label %loop, label %end
end:
  ret float %x
}

define float @asksNeighbours() {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %more ]
  %x = phi float [ 0.0, %entry ], [ %there, %more ]
  %at = insertelement <2 x float> zeroinitializer, float %x, i32 0
  %s = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> %at, i32 0)
  %depth = extractelement <4 x float> %s, i32 0
  %hit = fcmp olt float %depth, %x
  br i1 %hit, label %end, label %more
more:
  %there = fadd float %x, 0.125
  %next = add nuw nsw i32 %i, 1
  %again = icmp ult i32 %next, 64
  br i1 %again, label %loop, label %end
end:
  ret float %x
}

; Where each fiber has its own number of rounds, it reads ahead like a march.
; CHECK-LABEL: define {{.*}}@ownRounds
; CHECK-COUNT-4: call <4 x float> @llvm.zgpu.fsample
; CHECK: br
; CHECK-NOT: call
; CHECK: ret
define <4 x float> @ownRounds(i32 %n) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  %sum = phi <4 x float> [ zeroinitializer, %entry ], [ %more, %loop ]
  %x = sitofp i32 %i to float
  %at = insertelement <2 x float> zeroinitializer, float %x, i32 0
  %s = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 2, <2 x float> %at, i32 0)
  %more = fadd <4 x float> %sum, %s
  %next = add nuw i32 %i, 1
  %again = icmp ult i32 %next, %n
  br i1 %again, label %loop, label %end
end:
  ret <4 x float> %more
}

; Each fiber begins at its own place and goes on by 64. All end at the same number, so they run as often.
; CHECK-LABEL: define {{.*}}@strided
; CHECK: lshr i32 {{.*}}, 6
; CHECK-COUNT-5: call <1 x float> @llvm.zgpu.load.uav
; CHECK: ret
define float @strided(i32 %fiber) {
entry:
  %id = and i32 %fiber, 63
  %n = load i32, i32 addrspace(2)* null
  %any = icmp slt i32 %id, %n
  br i1 %any, label %loop, label %end
loop:
  %i = phi i32 [ %id, %entry ], [ %next, %loop ]
  %sum = phi float [ 0.0, %entry ], [ %more, %loop ]
  %v = call <1 x float> @llvm.zgpu.load.uav.v1f32.i32(i32 2, i32 -1, i32 0, i32 %i)
  %x = extractelement <1 x float> %v, i32 0
  %more = fadd float %sum, %x
  %next = add i32 %i, 64
  %again = icmp slt i32 %next, %n
  br i1 %again, label %loop, label %end
end:
  %all = phi float [ 0.0, %entry ], [ %more, %loop ]
  ret float %all
}
declare <1 x float> @llvm.zgpu.load.uav.v1f32.i32(i32, i32, i32, i32)

; What copies read next to each other comes at once.
; CHECK-LABEL: define {{.*}}@neighbours
; CHECK: call <4 x float> @llvm.zgpu.load.uav
; CHECK: ret
define float @neighbours(i32 %first) {
entry:
  %n = load i32, i32 addrspace(2)* null
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  %sum = phi float [ 0.0, %entry ], [ %more, %loop ]
  %element = add i32 %first, %i
  %v = call <1 x float> @llvm.zgpu.load.uav.v1f32.i32(i32 2, i32 -1, i32 0, i32 %element)
  %x = extractelement <1 x float> %v, i32 0
  %more = fadd float %sum, %x
  %next = add nuw nsw i32 %i, 1
  %again = icmp ult i32 %next, %n
  br i1 %again, label %loop, label %end
end:
  ret float %more
}

; A round that ends early has told others something, and they may wait for what it does next.
; CHECK-LABEL: define {{.*}}@told
; CHECK-COUNT-1: atomicrmw
; CHECK-NOT: atomicrmw
; CHECK: ret void
define void @told(i32 addrspace(1)* %p) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %more ]
  %old = atomicrmw add i32 addrspace(1)* %p, i32 1 monotonic
  %is.last = icmp eq i32 %old, 7
  br i1 %is.last, label %end, label %more
more:
  %next = add nuw nsw i32 %i, 1
  %again = icmp ult i32 %next, 3
  br i1 %again, label %loop, label %end
end:
  ret void
}

; A loop that writes what it has read waits for several rounds only when the two buffers can't be the same.
; CHECK-LABEL: define {{.*}}@copy
; CHECK-COUNT-5: call <1 x float> @llvm.zgpu.load.uav
; CHECK: ret
; CHECK-LABEL: define {{.*}}@copyWithin
; CHECK-COUNT-1: call <1 x float> @llvm.zgpu.load.uav
; CHECK-NOT: call <1 x float>
; CHECK: ret
define void @copy(i32 %fiber) {
entry:
  %id = and i32 %fiber, 63
  %n = load i32, i32 addrspace(2)* null
  %any = icmp slt i32 %id, %n
  br i1 %any, label %loop, label %end
loop:
  %i = phi i32 [ %id, %entry ], [ %next, %loop ]
  %v = call <1 x float> @llvm.zgpu.load.uav.v1f32.i32(i32 2, i32 -1, i32 0, i32 %i)
  call void @llvm.zgpu.store.uav.i32.v1f32(i32 2, i32 -1, i32 5, i32 %i, <1 x float> %v)
  %next = add i32 %i, 64
  %again = icmp slt i32 %next, %n
  br i1 %again, label %loop, label %end
end:
  ret void
}
define void @copyWithin(i32 %fiber) {
entry:
  %id = and i32 %fiber, 63
  %n = load i32, i32 addrspace(2)* null
  %any = icmp slt i32 %id, %n
  br i1 %any, label %loop, label %end
loop:
  %i = phi i32 [ %id, %entry ], [ %next, %loop ]
  %v = call <1 x float> @llvm.zgpu.load.uav.v1f32.i32(i32 2, i32 -1, i32 0, i32 %i)
  call void @llvm.zgpu.store.uav.i32.v1f32(i32 2, i32 -1, i32 6, i32 %i, <1 x float> %v)
  %next = add i32 %i, 64
  %again = icmp slt i32 %next, %n
  br i1 %again, label %loop, label %end
end:
  ret void
}
declare void @llvm.zgpu.store.uav.i32.v1f32(i32, i32, i32, i32, <1 x float>)
!zgpu.unaliased.buffers = !{!0}
!0 = !{i32 0, i32 5}

; Rounds that read shared memory wait together, too.
; CHECK-LABEL: define {{.*}}@shared
; CHECK-COUNT-8: load float, float addrspace(3)*
; CHECK: br i1 {{.*}}%loop
define float @shared(float addrspace(3)* %p) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  %sum = phi float [ 0.0, %entry ], [ %more, %loop ]
  %at = getelementptr float, float addrspace(3)* %p, i32 %i
  %x = load float, float addrspace(3)* %at
  %more = fadd float %sum, %x
  %next = add nuw nsw i32 %i, 1
  %again = icmp ult i32 %next, 64
  br i1 %again, label %loop, label %end
end:
  ret float %more
}

; A march that looks at its last sample when a round ends.
; CHECK-LABEL: define {{.*}}@marchToSample
; CHECK-COUNT-4: call <4 x float> @llvm.zgpu.fsample
; CHECK: br
; CHECK-NOT: call
; CHECK: ret
define float @marchToSample() {
entry:
  br label %loop
loop:
  %x = phi float [ 0.0, %entry ], [ %there, %loop ]
  %there = fadd float %x, 0.125
  %at = insertelement <2 x float> zeroinitializer, float %there, i32 0
  %s = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 2, <2 x float> %at, i32 0)
  %depth = extractelement <4 x float> %s, i32 0
  %hit = fcmp olt float %depth, %x
  br i1 %hit, label %end, label %loop
end:
  ret float %x
}
