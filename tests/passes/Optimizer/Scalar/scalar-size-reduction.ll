; RUN: zgpu-run -run-pass=ScalarSizeReduction %s | FileCheck %s
; RUN: zgpu-run -run-pass=ScalarSizeReduction -disable-ssr %s | FileCheck %s --check-prefix=OFF

; OFF-NOT: i16

; A quotient of small numbers; who needs it wide gets it extended.
; CHECK-LABEL: @quotient
; CHECK: %[[X:.*]] = trunc i32 %x to i16
; CHECK: %[[SMALL:.*]] = and i16 %{{.*}}, 4095
; CHECK: %[[Q:.*]] = udiv i16 %[[X]], %[[SMALL]]
; CHECK: %[[WIDE:.*]] = zext i16 %[[Q]] to i32
; CHECK: ret i32 %[[WIDE]]
define i32 @quotient(i32 %a, i32 %b) {
  %x = and i32 %a, 65535
  %y = and i32 %b, 4095
  %z = or i32 %y, 1
  %small = and i32 %z, 4095
  %q = udiv i32 %x, %small
  ret i32 %q
}

; 65535 isn't a positive number in 16 bits.
; CHECK-LABEL: @signed
; CHECK: sdiv i32
define i32 @signed(i32 %a, i32 %b) {
  %x = and i32 %a, 65535
  %y = and i32 %b, 255
  %q = sdiv i32 %x, %y
  ret i32 %q
}

; A shift by 16 or more leaves nothing in 32 bits, and anything in 16.
; CHECK-LABEL: @shift
; CHECK: lshr i32
; CHECK: urem i16
define i32 @shift(i32 %a, i32 %n) {
  %x = and i32 %a, 65535
  %m = and i32 %n, 31
  %s = lshr i32 %x, %m
  %r = urem i32 %s, 10
  ret i32 %r
}

; What is below 0 comes back with its sign.
; CHECK-LABEL: @negative
; CHECK: srem i16
; CHECK: sext i16
define i32 @negative(i32 %a) {
  %x = ashr i32 %a, 20
  %y = srem i32 %x, 100
  ret i32 %y
}

; The GPU has no integers of 64 bits in this module.
; CHECK-LABEL: @wide
; CHECK: udiv i64
define i64 @wide(i64 %a, i64 %b) {
  %x = and i64 %a, 65535
  %y = and i64 %b, 255
  %q = udiv i64 %x, %y
  ret i64 %q
}
