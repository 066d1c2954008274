; RUN: zgpu-run -run-pass=IndicesInRange %s | FileCheck %s

; Nobody knows how large the index is.
; CHECK-LABEL: @any(
; CHECK: %[[I:.*]] = call i32 @llvm.umin.i32(i32 %i, i32 5)
; CHECK: insertelement <6 x float> %a, float %x, i32 %[[I]]
define <6 x float> @any(<6 x float> %a, float %x, i32 %i) {
  %b = insertelement <6 x float> %a, float %x, i32 %i
  ret <6 x float> %b
}

; Only the row of a[i][2] can be too large, and others find their elements from there, too.
; CHECK-LABEL: @column(
; CHECK: %[[ROW:.*]] = call i32 @llvm.umin.i32(i32 %row, i32 12)
; CHECK: %[[I:.*]] = add nuw i32 %[[ROW]], 2
; CHECK: extractelement <16 x float> %a, i32 %[[I]]
define float @column(<16 x float> %a, i32 %i) {
  %row = shl i32 %i, 2
  %place = or i32 %row, 2
  %x = extractelement <16 x float> %a, i32 %place
  ret float %x
}

; A short constant lies in registers, too.
; CHECK-LABEL: @constant(
; CHECK: %[[I:.*]] = call i32 @llvm.umin.i32(i32 %i, i32 2)
; CHECK: extractelement <3 x i32> <i32 5, i32 6, i32 9>, i32 %[[I]]
define i32 @constant(i32 %i) {
  %x = extractelement <3 x i32> <i32 5, i32 6, i32 9>, i32 %i
  ret i32 %x
}

; A test and a mask say it.
; CHECK-LABEL: @known(
; CHECK-NOT: call
define float @known(<8 x float> %a, i32 %i) {
  %m = and i32 %i, 7
  %x = extractelement <8 x float> %a, i32 %m
  %c = icmp ult i32 %i, 8
  br i1 %c, label %in, label %out
in:
  %y = extractelement <8 x float> %a, i32 %i
  ret float %y
out:
  ret float %x
}

; What was limited early is so no longer when that wasn't needed.
; CHECK-LABEL: @tested(
; CHECK: extractelement <9 x float> %a, i32 %i
define float @tested(<9 x float> %a, i32 %i) {
  %c = icmp ult i32 %i, 9
  br i1 %c, label %in, label %out
in:
  %m = call i32 @llvm.umin.i32(i32 %i, i32 8)
  %x = extractelement <9 x float> %a, i32 %m
  ret float %x
out:
  ret float 0.0
}
declare i32 @llvm.umin.i32(i32, i32)

; Nobody comes here, so there are no branches on the way.
; CHECK-LABEL: @unreached(
; CHECK: never:
; CHECK: call i32 @llvm.umin
define float @unreached(<9 x float> %a, i32 %i) {
  ret float 0.0
never:
  %x = extractelement <9 x float> %a, i32 %i
  ret float %x
}

; A limit that stands in front of the loop stays there.
; CHECK-LABEL: @outside(
; CHECK: %last = call i32 @llvm.umin.i32(i32 %i, i32 4)
; CHECK: loop:
; CHECK-NOT: @llvm.umin
; CHECK: insertelement <5 x float> %a, float %x, i32 %last
define <5 x float> @outside(float %x, i32 %i, i32 %n) {
  %last = call i32 @llvm.umin.i32(i32 %i, i32 4)
  br label %loop
loop:
  %a = phi <5 x float> [ zeroinitializer, %0 ], [ %b, %loop ]
  %k = phi i32 [ 0, %0 ], [ %l, %loop ]
  %b = insertelement <5 x float> %a, float %x, i32 %last
  %l = add i32 %k, 1
  %c = icmp ult i32 %l, %n
  br i1 %c, label %loop, label %end
end:
  ret <5 x float> %b
}
