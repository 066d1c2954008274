; RUN: not zgpu-run -codegen -stop-after=ZGPUInstructionSelector %s 2>&1 | FileCheck %s
; No register lies 128 components before an input. Whoever reads that one mustn't write outside of LLVM's tables.
; CHECK: an access beyond the registers of a value

target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 4, i32 15, i32 0, i32 0>
@in = external global <2 x float>
@index = external global i32
@out = external global <2 x float>

define void @main() {
  %n = call i32 @llvm.zgpu.global.iget.reg.i32.p0i32(i32* @index, i32 0, i32 1)
  %x = call float @llvm.zgpu.global.fget.reg.f32.p0v2f32(<2 x float>* @in, i32 -128, i32 1)
  %v = insertelement <2 x float> zeroinitializer, float %x, i32 %n
  call void @llvm.zgpu.global.fset.reg.p0v2f32.v2f32(<2 x float>* @out, <2 x float> %v, i32 0, i32 2)
  ret void
}
declare i32 @llvm.zgpu.global.iget.reg.i32.p0i32(i32*, i32, i32)
declare float @llvm.zgpu.global.fget.reg.f32.p0v2f32(<2 x float>*, i32, i32)
declare void @llvm.zgpu.global.fset.reg.p0v2f32.v2f32(<2 x float>*, <2 x float>, i32, i32)

!zgpu.constant_store.limits = !{!3}
!zgpu.symbols.input = !{!0, !2}
!zgpu.symbols.output = !{!1}
!0 = !{<2 x float>* @in, i32 2, i32 2, i64 805306368, i32 786467, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 -1, i32 0}
!1 = !{<2 x float>* @out, i32 5, i32 2, i64 2147483648, i32 3932196, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 -1, i32 0}
!2 = !{i32* @index, i32 2, i32 1, i64 805306368, i32 786471, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 -1, i32 0}
!3 = !{i32 192}
