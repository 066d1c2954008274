; RUN: zgpu-run -run-pass=defined-results %s | FileCheck %s

; CHECK-LABEL: @unknown
; CHECK-NEXT: %[[N:.*]] = and i32 %n, 31
; CHECK-NEXT: shl i32 %x, %[[N]]
define i32 @unknown(i32 %x, i32 %n) {
  %r = shl i32 %x, %n
  ret i32 %r
}

; CHECK-LABEL: @known
; CHECK-NEXT: %a = lshr i32 %x, 5
; CHECK-NEXT: ashr i32 %a, 1
define i32 @known(i32 %x) {
  %a = lshr i32 %x, 5
  %r = ashr i32 %a, 33
  ret i32 %r
}

; Of the two kinds of undefined elements a vector can have both.
; CHECK-LABEL: @unwritten
; CHECK-NEXT: fadd <2 x float> zeroinitializer, %x
; CHECK-NEXT: fadd <2 x float> <float 0.000000e+00, float 1.000000e+00>, %a
define <2 x float> @unwritten(<2 x float> %x) {
  %a = fadd <2 x float> <float undef, float poison>, %x
  %r = fadd <2 x float> <float undef, float 1.0>, %a
  ret <2 x float> %r
}

; An index is a number, and not the element that is written.
; CHECK-LABEL: @unwrittenIndices
; CHECK-NEXT: %a = extractelement <2 x i32> %v, i32 0
; CHECK-NEXT: %b = insertelement <2 x i32> %v, i32 undef, i32 0
; CHECK-NEXT: getelementptr [2 x i32], [2 x i32]* %p, i32 0, i32 0
define <2 x i32> @unwrittenIndices(<2 x i32> %v, [2 x i32]* %p) {
  %a = extractelement <2 x i32> %v, i32 undef
  %b = insertelement <2 x i32> %v, i32 undef, i32 undef
  %c = getelementptr [2 x i32], [2 x i32]* %p, i32 0, i32 undef
  store i32 %a, i32* %c
  ret <2 x i32> %b
}
