; RUN: zgpu-run -run-pass=unreached-blocks %s | FileCheck %s

; Nobody enters the two blocks, so the PHI has one value.
; CHECK-LABEL: @lost
; CHECK-NEXT:  br label %end
; CHECK:     end:
; CHECK-NEXT:  ret i32 %n
define i32 @lost(i32 %n) {
  br label %end
first:
  br label %second
second:
  br i1 undef, label %first, label %end
end:
  %result = phi i32 [ %n, %0 ], [ 1, %second ]
  ret i32 %result
}

; So does a loop of no rounds.
; CHECK-LABEL: @neverRuns
; CHECK-NOT:   store
; CHECK:       ret void
define void @neverRuns(i32* %p) {
  br i1 false, label %loop, label %end
loop:
  store i32 1, i32* %p
  br label %loop
end:
  ret void
}
