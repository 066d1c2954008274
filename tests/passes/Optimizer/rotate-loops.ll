; RUN: zgpu-run -run-pass=rotate-loops %s | FileCheck %s

; The condition moves behind the body, so that a round has one branch. It is asked once more in front of the loop.
; CHECK-LABEL: @count
; CHECK:       [[ANY:%.*]] = icmp slt i32 0, %n
; CHECK-NEXT:  br i1 [[ANY]]
; CHECK:       store i32 [[I:%.*]], i32* %place
; CHECK-NEXT:  [[NEXT:%.*]] = add i32 [[I]], 1
; CHECK-NEXT:  [[MORE:%.*]] = icmp slt i32 [[NEXT]], %n
; CHECK-NEXT:  br i1 [[MORE]]
define void @count(i32 %n, i32* %place) {
entry:
  br label %head
head:
  %i = phi i32 [ 0, %entry ], [ %next, %body ]
  %more = icmp slt i32 %i, %n
  br i1 %more, label %body, label %end
body:
  store i32 %i, i32* %place
  %next = add i32 %i, 1
  br label %head
end:
  ret void
}

; Deep inside of others, one round is no loop, wherever its counter begins.
; CHECK-LABEL: @once
; CHECK:       body:
; CHECK-NEXT:  store i32 3, i32* %place
; CHECK:       br label
define void @once(i1 %again, i32* %place) {
entry:
  br label %first
first:
  br label %second
second:
  br label %head
head:
  %i = phi i32 [ 3, %second ], [ %next, %body ]
  %more = icmp slt i32 %i, 4
  br i1 %more, label %body, label %end
body:
  store i32 %i, i32* %place
  %next = add i32 %i, 1
  br label %head
end:
  br i1 %again, label %second, label %around
around:
  br i1 %again, label %first, label %out
out:
  ret void
}

; The counter comes to the end of a round as itself, whatever the round has asked about it.
; CHECK-LABEL: @chosen_round
; CHECK:       join:
; CHECK-NEXT:  add i32 %i1, 1
define void @chosen_round(i32* %place) {
entry:
  br label %head
head:
  %i = phi i32 [ 0, %entry ], [ %next, %join ]
  %more = icmp slt i32 %i, 8
  br i1 %more, label %body, label %end
body:
  %chosen = icmp eq i32 %i, 2
  br i1 %chosen, label %second, label %others
second:
  store i32 1, i32* %place
  br label %join
others:
  store i32 2, i32* %place
  br label %join
join:
  %next = add i32 %i, 1
  br label %head
end:
  ret void
}
