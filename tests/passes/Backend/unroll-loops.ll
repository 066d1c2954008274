; RUN: zgpu-run -chip=q100v1 -run-pass=zgpu-unroll-loops %s | FileCheck %s

; Three rounds become three loads in a row. How often the second loop runs is unknown, and a copy of
; the third one would exchange values between fewer fibers.
; CHECK-LABEL: define {{.*}}@short
; CHECK-COUNT-3: load i32
; CHECK-NOT: br label %loop
; CHECK: ret i32
define i32 @short(i32* %p) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  %sum = phi i32 [ 0, %entry ], [ %more, %loop ]
  %at = getelementptr i32, i32* %p, i32 %i
  %x = load i32, i32* %at
  %more = add i32 %sum, %x
  %next = add nuw nsw i32 %i, 1
  %again = icmp ult i32 %next, 3
  br i1 %again, label %loop, label %end
end:
  ret i32 %more
}

; CHECK-LABEL: define {{.*}}@unknown
; CHECK-COUNT-1: load i32
; CHECK-NOT: load
; CHECK-LABEL: define {{.*}}@exchanging
; CHECK-COUNT-1: call i32 @llvm.zgpu.subgroup.reduce
; CHECK-NOT: call
define i32 @unknown(i32* %p, i32 %n) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  %at = getelementptr i32, i32* %p, i32 %i
  %x = load i32, i32* %at
  %next = add nuw nsw i32 %i, 1
  %again = icmp ult i32 %next, %n
  br i1 %again, label %loop, label %end
end:
  ret i32 %x
}

define i32 @exchanging(i32 %x) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  %sum = phi i32 [ %x, %entry ], [ %more, %loop ]
  %more = call i32 @llvm.zgpu.subgroup.reduce.int.i32(i32 0, i32 0, i32 %sum)
  %next = add nuw nsw i32 %i, 1
  %again = icmp ult i32 %next, 3
  br i1 %again, label %loop, label %end
end:
  ret i32 %more
}
declare i32 @llvm.zgpu.subgroup.reduce.int.i32(i32, i32, i32)
