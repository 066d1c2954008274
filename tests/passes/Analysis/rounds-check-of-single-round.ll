; RUN: zgpu-run -verify-rounds -run-pass=loop-simplify,lcssa,loop-deletion %s | FileCheck %s

; Nobody goes back in the inner loop. What stands on that way has left both loops, and no work with it.
; CHECK: br i1 false, label %back, label %next
; CHECK: back:
; CHECK: unreachable

target triple = "q100v1"

define void @main(i1* %more) {
entry:
  br label %outer
outer:
  br label %inner
inner:
  %any = call i1 @llvm.zgpu.subgroup.bany(i1 true)
  br i1 false, label %back, label %next
back:
  store atomic i32 0, i32* null monotonic, align 4
  br label %inner
next:
  %stays = load volatile i1, i1* %more
  br i1 %stays, label %outer, label %end
end:
  ret void
}

declare i1 @llvm.zgpu.subgroup.bany(i1)
