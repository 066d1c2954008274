; RUN: zgpu-run -run-pass=zgpu-steps-last %s | FileCheck %s

; CHECK-LABEL: @halves(
; CHECK:      %again = icmp ugt i32 %x, 1
; CHECK-NEXT: %next = lshr i32 %x, 1
; CHECK-NEXT: br
define void @halves(i32 %n) {
  br label %loop
loop:
  %x = phi i32 [ %n, %0 ], [ %next, %loop ]
  %next = lshr i32 %x, 1
  %again = icmp ugt i32 %x, 1
  br i1 %again, label %loop, label %end
end:
  ret void
}

; Both values are needed at once.
; CHECK-LABEL: @both(
; CHECK:      %next = add i32 %x, 5
; CHECK-NEXT: %address = inttoptr i32 %next to i32*
; CHECK-NEXT: store i32 %x
define void @both(i32 %n) {
  br label %loop
loop:
  %x = phi i32 [ %n, %0 ], [ %next, %loop ]
  %next = add i32 %x, 5
  %address = inttoptr i32 %next to i32*
  store i32 %x, i32* %address
  %again = icmp ugt i32 %next, 99
  br i1 %again, label %loop, label %end
end:
  ret void
}

; %b steps behind the last use of %a's old value: behind it, %a would come too late for %y.
; CHECK-LABEL: @together(
; CHECK:      %a.next = add i32 %a, 7
; CHECK-NEXT: %y = mul i32 %a.next, %n
; CHECK-NEXT: %x = xor i32 %b, %y
; CHECK-NEXT: %b.next = add i32 %b, %a
define void @together(i32 %n) {
  br label %loop
loop:
  %b = phi i32 [ %n, %0 ], [ %b.next, %latch ]
  %a = phi i32 [ 0, %0 ], [ %a.next, %latch ]
  br label %latch
latch:
  %a.next = add i32 %a, 7
  %b.next = add i32 %b, %a
  %y = mul i32 %a.next, %n
  %x = xor i32 %b, %y
  %again = icmp ult i32 %x, %n
  br i1 %again, label %loop, label %end
end:
  ret void
}

; A step behind the last branch comes before it.
; CHECK-LABEL: @jumps(
; CHECK:      %done = icmp eq i32 %i, %n
; CHECK-NEXT: %next = add i32 %i, 1
; CHECK-NEXT: br i1 %done, label %end, label %loop
define void @jumps(i32 %n) {
  br label %loop
loop:
  %i = phi i32 [ 0, %0 ], [ %next, %step ]
  %done = icmp eq i32 %i, %n
  br i1 %done, label %end, label %step
step:
  %next = add i32 %i, 1
  br label %loop
end:
  ret void
}

; The branch keeps the loop from an element that the array doesn't have.
; CHECK-LABEL: @fills(
; CHECK:      br i1 %more, label %step, label %end
; CHECK:      step:
; CHECK-NEXT: insertelement
define <4 x i32> @fills(i32 %n) {
  br label %loop
loop:
  %i = phi i32 [ 0, %0 ], [ %next, %step ]
  %a = phi <4 x i32> [ zeroinitializer, %0 ], [ %b, %step ]
  %more = icmp ult i32 %i, 4
  br i1 %more, label %step, label %end
step:
  %b = insertelement <4 x i32> %a, i32 %n, i32 %i
  %next = add i32 %i, 1
  br label %loop
end:
  ret <4 x i32> %a
}
