; RUN: zgpu-run -run-pass=promote-type %s | FileCheck %s
; RUN: zgpu-run -run-pass=promote-type -disable-idxvar-promotion %s | FileCheck %s --check-prefix=OFF

; OFF-NOT: .pmt

; CHECK-LABEL: @bounded
; CHECK-NOT:  i16
; CHECK:      %i.pmt = phi i32 [ 0, %entry ], [ %next.pmt, %loop ]
; CHECK-NOT:  i16
; CHECK:      getelementptr i32, i32* %p, i32 %i.pmt
; CHECK:      %next.pmt = add i32 %i.pmt, 1
; CHECK-NEXT: %again.pmt = icmp slt i32 %next.pmt, 100
; CHECK-NEXT: br i1 %again.pmt
define void @bounded(i32* %p) {
entry:
  br label %loop
loop:
  %i = phi i16 [ 0, %entry ], [ %next, %loop ]
  %index = sext i16 %i to i32
  %at = getelementptr i32, i32* %p, i32 %index
  store i32 %index, i32* %at
  %next = add i16 %i, 1
  %again = icmp slt i16 %next, 100
  br i1 %again, label %loop, label %end
end:
  ret void
}

; Values from outside are extended there.
; CHECK-LABEL: @outside
; CHECK:      %n.pmt = sext i16 %n to i32
; CHECK-NEXT: br label %loop
; CHECK:      icmp slt i32 %next.pmt, %n.pmt
define void @outside(i32* %p, i16 %n) {
entry:
  br label %loop
loop:
  %i = phi i16 [ 0, %entry ], [ %next, %loop ]
  %index = sext i16 %i to i32
  store volatile i32 %index, i32* %p
  %next = add nsw i16 %i, 1
  %again = icmp slt i16 %next, %n
  br i1 %again, label %loop, label %end
end:
  ret void
}

; This one counts on from 32767 to -32768, and the next one compares without a sign.
; CHECK-LABEL: @wraps
; CHECK-NOT: .pmt
define void @wraps(i32* %p) {
entry:
  br label %loop
loop:
  %i = phi i16 [ 0, %entry ], [ %next, %loop ]
  %next = add i16 %i, 1
  %again = icmp sgt i16 %next, 0
  br i1 %again, label %loop, label %end
end:
  ret void
}

define void @unsigned(i32* %p) {
entry:
  br label %loop
loop:
  %i = phi i16 [ 0, %entry ], [ %next, %loop ]
  %next = add i16 %i, 1
  %again = icmp ult i16 %next, 100
  br i1 %again, label %loop, label %end
end:
  ret void
}
