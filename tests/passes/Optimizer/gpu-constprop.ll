; Constants that LLVM would compute in another way than the GPU.
; RUN: zgpu-run -run-pass=gpu-constprop,dce,instcombine %s | FileCheck %s

target triple = "o100v1-mobile-win32"

declare float @llvm.exp2.f32(float)
declare float @llvm.zgpu.rcp.f32(float)
declare i32 @llvm.zgpu.umax.i32(i32, i32)

; The emulated unit says 0x3F6EDB40, a correctly rounded function something else.
; CHECK-LABEL: @exponential
; CHECK-NEXT:    ret float 0x3FEDDB6800000000
define float @exponential() {
  %x = fneg float 0x3FB99999A0000000
  %r = call float @llvm.exp2.f32(float %x)
  ret float %r
}

; Half of the smallest normal number is zero.
; CHECK-LABEL: @denormal
; CHECK-NEXT:    ret float 0.000000e+00
define float @denormal() {
  %x = fmul float 0x3810000000000000, 0.5
  ret float %x
}

; Folds reach from call to call, and through integer code between them.
; CHECK-LABEL: @chain
; CHECK-NEXT:    ret i32 9
define i32 @chain() {
  %a = call i32 @llvm.zgpu.umax.i32(i32 3, i32 7)
  %b = add i32 %a, 1
  %c = call i32 @llvm.zgpu.umax.i32(i32 %b, i32 9)
  ret i32 %c
}

; CHECK-LABEL: @unknown
; CHECK-NEXT:    call float @llvm.zgpu.rcp.f32(float %x)
define float @unknown(float %x) {
  %r = call float @llvm.zgpu.rcp.f32(float %x)
  ret float %r
}

; NaN, not undefined: what a shader does because of it still has to happen.
; CHECK-LABEL: @noNumber
; CHECK-NEXT:    ret i1 true
define i1 @noNumber(float %x) {
  %y = fmul nnan float %x, 0x7FF8000000000000
  %z = fsub nnan float %x, %y
  %r = fcmp une float %z, 0.0
  ret i1 %r
}

; LLVM would take all of it for undefined when it finds out later that %x is one.
; CHECK-LABEL: @noPromise
; CHECK-NEXT:    fadd reassoc nsz float %x, 1.000000e+00
define float @noPromise(float %x) {
  %r = fadd reassoc nnan ninf nsz float %x, 1.0
  ret float %r
}

; CHECK-LABEL: @zeros
; CHECK-NEXT:    ret float %x
define float @zeros(float %x, float %y) {
  %a = fmul nsz float %y, 0.0
  %b = fsub nsz float %y, %y
  %c = fadd nsz float %a, %x
  %r = fadd nsz float %c, %b
  ret float %r
}

; CHECK-LABEL: @infinity
; CHECK-NEXT:    fmul float %x, 0.000000e+00
define float @infinity(float %x) {
  %r = fmul float %x, 0.0
  ret float %r
}

; CHECK-LABEL: @missingElements
; CHECK-NEXT:    ret <2 x i32> %v
define <2 x i32> @missingElements(<2 x i32> %v, <2 x i32> %w) {
  %a = extractelement <2 x i32> %w, i32 2
  %r = insertelement <2 x i32> %v, i32 %a, i32 5
  ret <2 x i32> %r
}

; CHECK-LABEL: @overflow
; CHECK-NEXT:    ret i1 true
define i1 @overflow() {
  %a = sdiv i32 -2147483648, -1
  %r = icmp eq i32 %a, 0
  ret i1 %r
}
