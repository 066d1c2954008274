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
; CHECK-NEXT:  phi i32 [ 3, %{{.*}} ]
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
