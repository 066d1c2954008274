; RUN: zgpu-run -run-pass=gpu-adce %s | FileCheck %s

@unread = external global <2 x float>
@half_read = external global <2 x float>
@"rows[0]" = external global float
@"rows[1]" = external global float
@fixed = external global float
@at_corners = external global float

declare float @llvm.zgpu.global.fget.reg.f32.p0v2f32(<2 x float>*, i32, i32)
declare float @llvm.zgpu.global.fget.reg.f32.p0f32(float*, i32, i32)
declare float @llvm.zgpu.dsx.f32(float)
declare void @llvm.zgpu.kill(i1)

; CHECK-NOT: @unread =
; CHECK-LABEL: define float @main
; CHECK-NOT: @unread
; CHECK-NOT: dsx
; CHECK: @half_read, i32 0
; CHECK: @half_read, i32 1
; CHECK: @"rows[0]"
; CHECK: @"rows[1]"
; CHECK: @fixed
; CHECK: @at_corners
; CHECK: @llvm.zgpu.kill
; CHECK-NOT: @llvm.zgpu.kill
define float @main(i1 %c) {
  %a = call float @llvm.zgpu.global.fget.reg.f32.p0v2f32(<2 x float>* @unread, i32 0, i32 0)
  %d = call float @llvm.zgpu.dsx.f32(float %a)
  %b0 = call float @llvm.zgpu.global.fget.reg.f32.p0v2f32(<2 x float>* @half_read, i32 0, i32 0)
  %b1 = call float @llvm.zgpu.global.fget.reg.f32.p0v2f32(<2 x float>* @half_read, i32 1, i32 0)
  %r0 = call float @llvm.zgpu.global.fget.reg.f32.p0f32(float* @"rows[0]", i32 0, i32 0)
  %r1 = call float @llvm.zgpu.global.fget.reg.f32.p0f32(float* @"rows[1]", i32 0, i32 0)
  %f = call float @llvm.zgpu.global.fget.reg.f32.p0f32(float* @fixed, i32 0, i32 0)
  %v = call float @llvm.zgpu.global.fget.reg.f32.p0f32(float* @at_corners, i32 0, i32 0)
  call void @llvm.zgpu.kill(i1 %c)
  call void @llvm.zgpu.kill(i1 false)
  %r = fadd float %b1, %r1
  ret float %r
}

; Bit 52 of the location: others count on the place.
!zgpu.symbols.input = !{!0, !1, !2, !3, !4, !5}
!zgpu.symbols.pervertexKHR = !{!6}
!0 = !{<2 x float>* @unread, i32 9, i32 2, i64 0, i32 0, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
!1 = !{<2 x float>* @half_read, i32 9, i32 2, i64 4, i32 0, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
!2 = !{float* @"rows[0]", i32 9, i32 1, i64 8, i32 0, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
!3 = !{float* @"rows[1]", i32 9, i32 1, i64 12, i32 0, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
!4 = !{float* @fixed, i32 9, i32 1, i64 4503599627370512, i32 0, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
!5 = !{float* @at_corners, i32 9, i32 1, i64 16, i32 0, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
!6 = !{float* @at_corners}
