; RUN: not zgpu-run -verify-rounds -run-pass=mem2reg,jump-threading %s 2>&1 | FileCheck %s
; RUN: not zgpu-run -verify-rounds -run-pass=mem2reg,simplifycfg %s 2>&1 | FileCheck %s
; RUN: sed 's/%done, label %end/%done, label %out/' %s \
; RUN:   | zgpu-run -verify-rounds -run-pass=mem2reg,jump-threading,simplifycfg - \
; RUN:   | FileCheck %s --check-prefix=CLOSED

; Who has the lock gives it back behind the loop, where he waits for the others.
; CHECK: what a round does has left its loop

; The way out is closed, so the store stays inside.
; CLOSED: store atomic
; CLOSED: call i1 @llvm.zgpu.subgroup.bany(i1 true)

target triple = "q100v1"

define void @main(i32* %lock) {
entry:
  br label %round
round:
  %was = cmpxchg i32* %lock, i32 0, i32 1 monotonic monotonic
  %free = extractvalue { i32, i1 } %was, 1
  br i1 %free, label %mine, label %next
mine:
  store atomic i32 0, i32* %lock monotonic, align 4
  br label %next
next:
  %done = phi i1 [ false, %round ], [ true, %mine ]
  br i1 %done, label %end, label %round
out: ; the way out that front ends write
  %here = call i1 @llvm.zgpu.subgroup.bany(i1 true)
  br i1 %here, label %end, label %round
end:
  ret void
}

declare i1 @llvm.zgpu.subgroup.bany(i1)
