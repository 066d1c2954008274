; RUN: zgpu-run -run-pass=WrittenElements %s | FileCheck %s

; CHECK-LABEL: @once
; CHECK: %new = add i32 %old, %x
; CHECK-NEXT: %[[E:.*]] = select i1 %c, i32 %new, i32 %old
; CHECK-NEXT: %[[A:.*]] = insertelement <8 x i32> %a, i32 %[[E]], i32 %i
; CHECK-NEXT: ret <8 x i32> %[[A]]
define <8 x i32> @once(<8 x i32> %a, i32 %i, i32 %x, i1 %c) {
  %old = extractelement <8 x i32> %a, i32 %i
  %new = add i32 %old, %x
  %b = insertelement <8 x i32> %a, i32 %new, i32 %i
  %s = select i1 %c, <8 x i32> %b, <8 x i32> %a
  ret <8 x i32> %s
}

; Both ways write, perhaps the same element.
; CHECK-LABEL: @both
; CHECK-NEXT: %[[OI:.*]] = extractelement <8 x i32> %a, i32 %i
; CHECK-NEXT: %[[I:.*]] = select i1 %c, i32 %x, i32 %[[OI]]
; CHECK-NEXT: %[[AI:.*]] = insertelement <8 x i32> %a, i32 %[[I]], i32 %i
; CHECK-NEXT: %[[OJ:.*]] = extractelement <8 x i32> %[[AI]], i32 %j
; CHECK-NEXT: %[[J:.*]] = select i1 %c, i32 %[[OJ]], i32 %x
; CHECK-NEXT: insertelement <8 x i32> %[[AI]], i32 %[[J]], i32 %j
; CHECK-NEXT: ret
define <8 x i32> @both(<8 x i32> %a, i32 %i, i32 %j, i32 %x, i1 %c) {
  %b = insertelement <8 x i32> %a, i32 %x, i32 %i
  %d = insertelement <8 x i32> %a, i32 %x, i32 %j
  %s = select i1 %c, <8 x i32> %b, <8 x i32> %d
  ret <8 x i32> %s
}

; Somebody else needs the array with all that was written.
; CHECK-LABEL: @shared
; CHECK: select i1 %c, <8 x i32> %b, <8 x i32> %a
define <8 x i32> @shared(<8 x i32> %a, i32 %i, i1 %c, <8 x i32>* %p) {
  %b = insertelement <8 x i32> %a, i32 1, i32 %i
  store <8 x i32> %b, <8 x i32>* %p
  %s = select i1 %c, <8 x i32> %b, <8 x i32> %a
  ret <8 x i32> %s
}
