; RUN: zgpu-run -verify-rounds -run-pass=loop-simplify,lcssa,loop-unroll %s | FileCheck %s

; Two loops are unrolled in a third one. A round of that one may do nothing of what the loop in the middle did.
; CHECK-COUNT-4: call float @llvm.zgpu.dsx.f32
; CHECK-NOT: call float

target triple = "q100v1"

define void @main(i1* %more, i1 %moves, float* %result) {
entry:
  br label %outer
outer:
  br label %middle
middle:
  %m = phi i32 [ 0, %outer ], [ %m.next, %behind ]
  br label %inner
inner:
  %i = phi i32 [ 0, %middle ], [ %i.next, %stay ]
  br i1 %moves, label %moved, label %stay
stay:
  %i.next = add i32 %i, 1
  %again = icmp ne i32 %i.next, 4
  br i1 %again, label %inner, label %behind
moved:
  %d = call float @llvm.zgpu.dsx.f32(float 1.0)
  store volatile float %d, float* %result
  br label %behind
behind:
  %m.next = add i32 %m, 1
  %all = icmp ne i32 %m.next, 4
  br i1 %all, label %middle, label %latch
latch:
  %stays = load volatile i1, i1* %more
  br i1 %stays, label %outer, label %end
end:
  ret void
}

declare float @llvm.zgpu.dsx.f32(float)
