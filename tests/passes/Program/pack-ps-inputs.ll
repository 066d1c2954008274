; uv needs two components, so colour begins at component 2. Nobody reads lost: it has no place any more.
;
; RUN: zgpu-run -run-pass=PackPSInputs %s | FileCheck %s

@__tessaly_gShaderLang = constant <4 x i32> <i32 1, i32 15, i32 0, i32 0>
@uv = external global <2 x float>
@lost = external global float
@colour = external global <4 x float>

; CHECK-LABEL: define void @main
define void @main() {
  %a = call float @llvm.zgpu.global.fget.reg.f32.p0v2f32(<2 x float>* @uv, i32 1, i32 1)
; CHECK:       interpolate.f32(i32 1, float %a, i32 1,
  %b = call float @llvm.zgpu.interpolate.f32(i32 1, float %a, i32 1, i32 2, <2 x float> undef)
  %c = call float @llvm.zgpu.global.fget.reg.f32.p0v4f32(<4 x float>* @colour, i32 3, i32 1)
; CHECK:       interpolate.f32(i32 1, float %c, i32 5,
  %d = call float @llvm.zgpu.interpolate.f32(i32 1, float %c, i32 11, i32 2, <2 x float> undef)
  ret void
}

declare float @llvm.zgpu.global.fget.reg.f32.p0v2f32(<2 x float>*, i32, i32)
declare float @llvm.zgpu.global.fget.reg.f32.p0v4f32(<4 x float>*, i32, i32)
declare float @llvm.zgpu.interpolate.f32(i32, float, i32, i32, <2 x float>)

; Bit 60 says that bits 44 to 51 are the place.
; CHECK:       !{<2 x float>* @uv, i32 9, i32 2, i64 1152921504606846976,
; CHECK:       !{float* null, i32 9, i32 1, i64 4,
; CHECK:       !{<4 x float>* @colour, i32 9, i32 4, i64 1152956688978935816,
!zgpu.symbols.input = !{!1, !2, !3}
!1 = !{<2 x float>* @uv, i32 9, i32 2, i64 0, i32 0, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
!2 = !{float* @lost, i32 9, i32 1, i64 4, i32 0, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
!3 = !{<4 x float>* @colour, i32 9, i32 4, i64 8, i32 0, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
