; RUN: zgpu-run -chip=q100v1 -run-pass=byte-products %s | FileCheck %s
;
; One instruction multiplies the bytes of two words and adds them.

; In any order, signed by unsigned. The signed word comes first.
; CHECK-LABEL: @all_bytes(
; CHECK-NEXT: %[[R:.*]] = call i32 @llvm.zgpu.dot.product.acc(i32 5, i32 %y, i32 %x, i32 %t)
; CHECK-NEXT: ret i32 %[[R]]
define i32 @all_bytes(i32 %x, i32 %y, i32 %t) {
  %x0 = and i32 %x, 255
  %xs1 = lshr i32 %x, 8
  %x1 = and i32 %xs1, 255
  %xs2 = lshr i32 %x, 16
  %x2 = and i32 %xs2, 255
  %x3 = lshr i32 %x, 24
  %ys0 = shl i32 %y, 24
  %y0 = ashr i32 %ys0, 24
  %ys1 = shl i32 %y, 16
  %y1 = ashr i32 %ys1, 24
  %ys2 = shl i32 %y, 8
  %y2 = ashr i32 %ys2, 24
  %y3 = ashr i32 %y, 24
  %p0 = mul i32 %x0, %y0
  %p1 = mul i32 %y1, %x1
  %p2 = mul i32 %x2, %y2
  %p3 = mul i32 %x3, %y3
  %a = add i32 %p3, %p0
  %b = add i32 %t, %p2
  %c = add i32 %a, %b
  %d = add i32 %c, %p1
  ret i32 %d
}

; One is missing, and one is needed by somebody else.
; CHECK-LABEL: @three_bytes(
; CHECK-NOT: dot.product
; CHECK: ret
define i32 @three_bytes(i32 %x, i32 %y, i32* %to) {
  %x0 = and i32 %x, 255
  %xs1 = lshr i32 %x, 8
  %x1 = and i32 %xs1, 255
  %x3 = lshr i32 %x, 24
  %y0 = and i32 %y, 255
  %ys1 = lshr i32 %y, 8
  %y1 = and i32 %ys1, 255
  %y3 = lshr i32 %y, 24
  %p0 = mul i32 %x0, %y0
  %p1 = mul i32 %x1, %y1
  %p3 = mul i32 %x3, %y3
  store i32 %p3, i32* %to
  %a = add i32 %p0, %p1
  %b = add i32 %a, %p3
  ret i32 %b
}
