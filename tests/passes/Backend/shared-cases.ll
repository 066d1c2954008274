; RUN: zgpu-run -run-pass=SharedCases %s | FileCheck %s
; Many values lead to few blocks: the value becomes the number of the block.

; CHECK-LABEL: @near(
; CHECK: %[[D:.*]] = sub i32 %x, 3
; CHECK: lshr i32 1365, %
; CHECK: lshr i32 2730, %
; CHECK: switch i32 %{{.*}}, label %end [
; CHECK-NEXT: i32 0, label %a
; CHECK-NEXT: i32 1, label %end
; CHECK-NEXT: ]
; CHECK: phi i32 [ 0, %0 ], [ 0, %0 ], [ 1, %a ]
define i32 @near(i32 %x) {
  switch i32 %x, label %end [ i32 3, label %a i32 4, label %end i32 5, label %a i32 6, label %end
    i32 7, label %a i32 8, label %end i32 9, label %a i32 10, label %end i32 11, label %a
    i32 12, label %end i32 13, label %a i32 14, label %end ]
a:
  br label %end
end:
  %r = phi i32 [ 0, %0 ], [ 0, %0 ], [ 0, %0 ], [ 0, %0 ], [ 0, %0 ], [ 0, %0 ], [ 0, %0 ], [ 1, %a ]
  ret i32 %r
}

; Values that lie far apart have a mask for each stretch.
; CHECK-LABEL: @far(
; CHECK: switch i16 %{{.*}}, label %[[JOIN:.*]] [
; CHECK-NEXT: i16 0, label %
; CHECK-NEXT: i16 31, label %
; CHECK-NEXT: ]
; CHECK: phi i32 [ 2, %0 ], [ %{{.*}}, %{{.*}} ], [ %{{.*}}, %{{.*}} ]
; CHECK-NEXT: switch i32
define i32 @far(i16 %x) {
  switch i16 %x, label %end [ i16 0, label %a i16 1, label %b i16 2, label %a i16 3, label %b
    i16 4, label %a i16 1000, label %b i16 1001, label %a i16 1002, label %b i16 1003, label %a
    i16 1004, label %b ]
a:
  br label %end
b:
  br label %end
end:
  %r = phi i32 [ 0, %0 ], [ 1, %a ], [ 2, %b ]
  ret i32 %r
}

; CHECK-LABEL: @few(
; CHECK-NEXT: switch i32 %x
define void @few(i32 %x) {
  switch i32 %x, label %end [ i32 0, label %a i32 1, label %b i32 2, label %a ]
a:
  br label %end
b:
  br label %end
end:
  ret void
}
