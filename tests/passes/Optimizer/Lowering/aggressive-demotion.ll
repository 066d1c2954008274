; RUN: zgpu-run -chip=q100v1 -run-pass=aggressive-demotion %s | FileCheck %s
; RUN: zgpu-run -run-pass=aggressive-demotion %s | FileCheck %s --check-prefix=OTHER

; Chips that sample once an instruction keep everything as it is.
; OTHER-NOT: fmul half

declare <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)

; Both components are scaled in halves. One addend is a constant, the other was a half before.
; CHECK-LABEL: @scaled
; CHECK:     %[[X:.*]] = fptrunc float %x to half
; CHECK:     %[[K:.*]] = fptrunc float %k to half
; CHECK:     %[[XK:.*]] = fmul nnan half %[[X]], %[[K]]
; CHECK:     %[[A:.*]] = fadd half %[[XK]], 0xH3800
; CHECK:     %[[YK:.*]] = fmul half
; CHECK:     %[[B:.*]] = fadd ninf half %[[YK]], %h
; CHECK-NOT: fadd float
; CHECK:     fsub half %[[A]], %[[B]]
define half @scaled(<2 x float> %uv, float* %p, half %h) {
  %t = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> %uv, i32 undef)
  %k = load float, float* %p, !relaxed !0
  %x = extractelement <4 x float> %t, i32 0
  %y = extractelement <4 x float> %t, i32 1
  %wide = fpext half %h to float
  %xk = fmul nnan float %x, %k
  %yk = fmul float %k, %y
  %xs = fadd float %xk, 0.5
  %ys = fadd ninf float %wide, %yk
  %xh = fptrunc float %xs to half
  %yh = fptrunc float %ys to half
  %r = fsub half %xh, %yh
  ret half %r
}

; No half is 0.1, and one component that doesn't match keeps the others, too.
; CHECK-LABEL: @inexact
; CHECK-NOT: fmul half
define half @inexact(<2 x float> %uv, float* %p) {
  %t = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> %uv, i32 undef)
  %k = load float, float* %p, !relaxed !0
  %x = extractelement <4 x float> %t, i32 0
  %y = extractelement <4 x float> %t, i32 1
  %xk = fmul float %x, %k
  %yk = fmul float %y, %k
  %xs = fadd float %xk, 0.5
  %ys = fadd float %yk, 0x3FB99999A0000000
  %xh = fptrunc float %xs to half
  %yh = fptrunc float %ys to half
  %r = fsub half %xh, %yh
  ret half %r
}

; Two components that scale each other.
; CHECK-LABEL: @square
; CHECK:     fmul half
; CHECK-NOT: fmul
define half @square(<2 x float> %uv) {
  %t = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> %uv, i32 undef)
  %x = extractelement <4 x float> %t, i32 0, !relaxed !0
  %y = extractelement <4 x float> %t, i32 1, !relaxed !0
  %xy = fmul float %x, %y
  %s = fadd float %xy, 0.5
  %r = fptrunc float %s to half
  ret half %r
}

!0 = !{null}
