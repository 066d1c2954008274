; RUN: zgpu-run -run-pass=merge-blocks %s | FileCheck %s

; The first two blocks follow only each other. The last one has two ways to it.
; CHECK-LABEL: @rows
; CHECK-NEXT:next:
; CHECK-NEXT:  %sum = add i32 %n, 1
; CHECK-NEXT:  br i1 %way, label %then, label %end
; CHECK:     then:
; CHECK:     end:
define i32 @rows(i32 %n, i1 %way) {
  br label %next
next:
  %one = phi i32 [ 1, %0 ]
  %sum = add i32 %n, %one
  br i1 %way, label %then, label %end
then:
  br label %end
end:
  %result = phi i32 [ %sum, %next ], [ 0, %then ]
  ret i32 %result
}
