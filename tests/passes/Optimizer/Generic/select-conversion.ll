; RUN: zgpu-run -run-pass=select-conversion %s | FileCheck %s

; Two places, addressed in both ways.
; CHECK-LABEL: @both(
; CHECK: %[[X:.*]] = select i1 %c, i32 %a, i32 %b
; CHECK-NEXT: store i32 %[[X]], i32* %p
; CHECK: %[[Y:.*]] = select i1 %c, i32 5, i32 %s
; CHECK-NEXT: store i32 %[[Y]], i32* %q
; CHECK-NEXT: ret void
define void @both(i1 %c, i32 %a, i32 %b, i32* %p) {
  br i1 %c, label %then, label %else
then:
  store i32 %a, i32* %p
  %q = getelementptr i32, i32* %p, i32 %a
  store i32 5, i32* %q
  br label %end
else:
  store i32 %b, i32* %p
  %s = add i32 %a, %b
  %r = getelementptr i32, i32* %p, i32 %a
  store i32 %s, i32* %r
  br label %end
end:
  ret void
}

; Another order, and a load that nobody may do otherwise.
; CHECK-LABEL: @others(
; CHECK-NOT: select
define void @others(i1 %c, i32 %a, i32* %p, i32* %q) {
  br i1 %c, label %then, label %else
then:
  store i32 %a, i32* %p
  store i32 5, i32* %q
  br label %middle
else:
  store i32 5, i32* %q
  store i32 %a, i32* %p
  br label %middle
middle:
  br i1 %c, label %read, label %write
read:
  %v = load i32, i32* %q
  store i32 %v, i32* %p
  br label %end
write:
  store i32 %a, i32* %p
  br label %end
end:
  ret void
}
