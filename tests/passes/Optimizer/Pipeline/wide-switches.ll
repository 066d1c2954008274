; RUN: zgpu-run -run-pass=zgpu-wide-switches %s | FileCheck %s

; CHECK-LABEL: @materials
; CHECK: %[[BYTE:.*]] = and i32 %x, 255
; CHECK: switch i32 %[[BYTE]], label %other [
; CHECK-NEXT: i32 3, label %three
; CHECK-NEXT: i32 200, label %other
define i32 @materials(i32 %x) {
  %material = trunc i32 %x to i8
  switch i8 %material, label %other [
    i8 3, label %three
    i8 -56, label %other
  ]
three:
  ret i32 1
other:
  ret i32 0
}

; CHECK-LABEL: @halves
; CHECK: switch i16 %x
define void @halves(i16 %x) {
  switch i16 %x, label %end [ i16 3, label %end ]
end:
  ret void
}
