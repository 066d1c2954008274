; RUN: zgpu-run -run-pass=TidyBlocks %s | FileCheck %s

; What unrolling leaves: a test with a known result, and blocks in a row.
; CHECK-LABEL: @unrolled(
; CHECK:         %a = add i32 %x, 1
; CHECK-NEXT:    %b = add i32 %a, 2
; CHECK-NEXT:    ret i32 %b
define i32 @unrolled(i32 %x) {
  %a = add i32 %x, 1
  br i1 false, label %done, label %more
more:
  %b = add i32 %a, 2
  br label %done
done:
  %sum = phi i32 [ %a, %0 ], [ %b, %more ]
  ret i32 %sum
}

; The block in front of the loop stays, the one behind it has nothing to do.
; CHECK-LABEL: @around_a_loop(
; CHECK:         br i1 %c, label %before, label %end
; CHECK:       before:
; CHECK-NEXT:    br label %loop
; CHECK:         br i1 %again, label %loop, label %end
; CHECK:       end:
; CHECK-NEXT:    phi i32 [ 0, %0 ], [ %next, %loop ]
define i32 @around_a_loop(i1 %c, i32 %n) {
  br i1 %c, label %before, label %end
before:
  br label %loop
loop:
  %i = phi i32 [ 0, %before ], [ %next, %loop ]
  %next = add i32 %i, 1
  %again = icmp ult i32 %next, %n
  br i1 %again, label %loop, label %behind
behind:
  br label %end
end:
  %r = phi i32 [ 0, %0 ], [ %next, %behind ]
  ret i32 %r
}

; Both ways lead to one block, when the empty one between them is gone. Nobody enters the loop.
; CHECK-LABEL: @one_way(
; CHECK:         store i32 1, i32* %p
; CHECK-NEXT:    store i32 2, i32* %p
; CHECK-NEXT:    ret void
define void @one_way(i1 %c, i32* %p) {
  store i32 1, i32* %p
  br i1 %c, label %empty, label %end
empty:
  br label %end
end:
  store i32 2, i32* %p
  ret void
unused:
  store i32 3, i32* %p
  br label %unused
}

; A mark keeps the branch, and with it the block.
; CHECK-LABEL: @marked(
; CHECK:       empty:
; CHECK-NEXT:    br label %end, !preserve_cfg
define i32 @marked(i1 %c) {
  br i1 %c, label %empty, label %end
empty:
  br label %end, !preserve_cfg !0
end:
  %r = phi i32 [ 0, %0 ], [ 1, %empty ]
  ret i32 %r
}

!0 = !{i32 1}

; Of two empty blocks behind a branch only one can go: the result says which way was taken. The
; third one's value comes from both ways of the last branch.
; CHECK-LABEL: @cases(
; CHECK:         br i1 %a, label %second, label %first
; CHECK:       first:
; CHECK-NEXT:    br i1 %b, label %end, label %two
; CHECK:       two:
; CHECK-NEXT:    br label %end
; CHECK:       second:
; CHECK-NEXT:    store i32 0, i32* %p
; CHECK-NEXT:    br label %end
; CHECK:       end:
; CHECK-NEXT:    phi i32 [ 1, %first ], [ 2, %two ], [ 3, %second ]
define i32 @cases(i1 %a, i1 %b, i32* %p) {
  br i1 %a, label %second, label %first
first:
  br i1 %b, label %one, label %two
one:
  br label %end
two:
  br label %end
second:
  store i32 0, i32* %p
  br i1 %b, label %three, label %end
three:
  br label %end
end:
  %r = phi i32 [ 1, %one ], [ 2, %two ], [ 3, %second ], [ 3, %three ]
  ret i32 %r
}
