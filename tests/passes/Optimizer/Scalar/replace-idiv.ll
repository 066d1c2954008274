; RUN: zgpu-run -run-pass=ReplaceIDIV %s | FileCheck %s
;
; Divisions of 64-bit integers become code of the runtime library, of which nothing else stays.

; CHECK-NOT: @long_
; CHECK-NOT: @divide

; CHECK-LABEL: @quotient(
; CHECK: call float @llvm.zgpu.rcp.f32
; CHECK: [[DONE:%.*]] = icmp ult i64 {{%.*}}, {{%.*}}
; CHECK: br i1 [[DONE]]
; CHECK: ret i64
define i64 @quotient(i64 %a, i64 %b) {
  %q = udiv i64 %a, %b
  ret i64 %q
}

; CHECK-LABEL: @short_numbers(
; CHECK: [[Q:%.*]] = udiv i32
; CHECK: zext i32 [[Q]] to i64
; CHECK-NOT: br
define i64 @short_numbers(i32 %x, i64 %y) {
  %a = zext i32 %x to i64
  %b = lshr i64 %y, 32
  %q = udiv i64 %a, %b
  ret i64 %q
}

; CHECK-LABEL: @elements(
; CHECK-COUNT-2: call float @llvm.zgpu.rcp.f32
; CHECK-NOT: srem
define <2 x i64> @elements(<2 x i64> %a, <2 x i64> %b) {
  %r = srem <2 x i64> %a, %b
  ret <2 x i64> %r
}

; A function of the shader may have any name.
; CHECK-LABEL: @long_mulhi_vk.own(
define i64 @long_mulhi_vk(i64 %a, i64 %b) {
  ret i64 7
}

; CHECK-LABEL: @upper_half(
; CHECK: lshr i64 %a, 32
; CHECK-NOT: call
; CHECK: ret i64
define i64 @upper_half(i64 %a, i64 %b) {
  %h = call i64 @llvm.zgpu.mulhi64(i64 %a, i64 %b)
  ret i64 %h
}
declare i64 @llvm.zgpu.mulhi64(i64, i64)

; CHECK-LABEL: @words(
; CHECK-NEXT: udiv i32
define i32 @words(i32 %a, i32 %b) {
  %q = udiv i32 %a, %b
  ret i32 %q
}
