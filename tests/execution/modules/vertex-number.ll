; A vertex shader with a number that has no place in an instruction word: a constant register holds it.
;
; input  a f32  1 | 0.5
; result gl_Position f32  301.25 300.75 300.25 1 | 300.75 300.5 300.25 1

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 0, i32 15, i32 0, i32 0>, align 16
@a = external global float, align 4
@gl_Position = external global <4 x float>, align 16

define void @main() {
  %a = call float @llvm.zgpu.global.fget.reg.f32.p0f32(float* @a, i32 0, i32 1)
  %half = fmul float %a, 5.000000e-01
  %x = fadd float %a, 3.002500e+02
  %y = fadd float %half, 3.002500e+02
  %p0 = insertelement <4 x float> undef, float %x, i32 0
  %p1 = insertelement <4 x float> %p0, float %y, i32 1
  %p2 = insertelement <4 x float> %p1, float 3.002500e+02, i32 2
  %p3 = insertelement <4 x float> %p2, float 1.000000e+00, i32 3
  call void @llvm.zgpu.global.fset.reg.p0f32.v4f32(float* bitcast (<4 x float>* @gl_Position to float*), <4 x float> %p3, i32 0, i32 4)
  ret void
}

declare float @llvm.zgpu.global.fget.reg.f32.p0f32(float*, i32, i32)
declare void @llvm.zgpu.global.fset.reg.p0f32.v4f32(float*, <4 x float>, i32, i32)

!zgpu.module.shader.stage = !{!0}
!zgpu.constant_store.limits = !{!1}
!zgpu.constant_store.reg.index.limits = !{!2}
!zgpu.symbols.input = !{!3}
!zgpu.symbols.output = !{!4}

!0 = !{i32 0}
!1 = !{i32 192}
!2 = !{i32 768}
!3 = !{float* @a, i32 2, i32 1, i64 u0x30000000, i32 u0x40008, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 -1, i32 0}
!4 = !{<4 x float>* @gl_Position, i32 5, i32 4, i64 u0x530000000, i32 u0x3C9824, i32 0, i32 undef, i32 0, i32 1, i32 -1, i32 -1, i32 0}
