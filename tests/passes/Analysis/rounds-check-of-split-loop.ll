; RUN: not zgpu-run -verify-rounds -run-pass=mem2reg,loop-unroll %s 2>&1 | FileCheck %s

; A round that doesn't get the lock begins anew with the same count. LLVM makes a loop of its own of
; such rounds. Who has the lock would wait behind it. What is left of the unrolled loop has more
; instructions than the rounds have themselves.
; CHECK: what a round does has left its loop

target triple = "q100v1"

define void @main(i32* %lock, i32* %in) {
entry:
  br label %round
round:
  %n = phi i32 [ 0, %entry ], [ %n, %try ], [ %n.next, %mine ]
  br label %part
part:
  %k = phi i32 [ 0, %round ], [ %k.next, %part ]
  %sum = phi i32 [ 0, %round ], [ %sum.next, %part ]
  %place = getelementptr inbounds i32, i32* %in, i32 %k
  %value = load i32, i32* %place, align 4
  %sum.next = add i32 %sum, %value
  %k.next = add nuw nsw i32 %k, 1
  %more = icmp ult i32 %k.next, 3
  br i1 %more, label %part, label %try
try:
  %was = cmpxchg i32* %lock, i32 0, i32 1 monotonic monotonic
  %free = extractvalue { i32, i1 } %was, 1
  br i1 %free, label %mine, label %round
mine:
  store atomic i32 0, i32* %lock monotonic, align 4
  %n.next = add i32 %n, %sum.next
  %again = icmp ult i32 %n.next, 40
  br i1 %again, label %round, label %end
end:
  ret void
}
