; The next stage reads two components of colour and one of extra; nobody knows which ones of indexed.
;
; RUN: zgpu-run -run-pass=PreFSDownScalePass %s | FileCheck %s

@__tessaly_gShaderLang = constant <4 x i32> <i32 0, i32 15, i32 0, i32 0>
@colour = external global <4 x float>
@extra = external global <2 x i32>
@indexed = external global <4 x float>

; CHECK-LABEL: define void @main
define void @main(<4 x float> %c, <2 x i32> %e, i32 %i) {
; CHECK:       fset.reg.p0v4f32.v2f32(<4 x float>* @colour, <2 x float> %{{.*}}, i32 0, i32 2)
  call void @llvm.zgpu.global.fset.reg.p0v4f32.v4f32(<4 x float>* @colour, <4 x float> %c, i32 0, i32 4)
; CHECK-NOT:   @colour
  call void @llvm.zgpu.global.scalar.fset.reg.p0v4f32.f32(<4 x float>* @colour, float 1.0, i32 3, i32 1)
; CHECK:       scalar.iset.reg.p0v2i32.i32(<2 x i32>* @extra, i32 %{{.*}}, i32 0, i32 1)
  call void @llvm.zgpu.global.iset.reg.p0v2i32.v2i32(<2 x i32>* @extra, <2 x i32> %e, i32 0, i32 2)
; CHECK:       @indexed, float 1.000000e+00, i32 %i
  call void @llvm.zgpu.global.scalar.fset.reg.p0v4f32.f32(<4 x float>* @indexed, float 1.0, i32 %i, i32 1)
  ret void
}

declare void @llvm.zgpu.global.fset.reg.p0v4f32.v4f32(<4 x float>*, <4 x float>, i32, i32)
declare void @llvm.zgpu.global.scalar.fset.reg.p0v4f32.f32(<4 x float>*, float, i32, i32)
declare void @llvm.zgpu.global.iset.reg.p0v2i32.v2i32(<2 x i32>*, <2 x i32>, i32, i32)

; CHECK:       !{<4 x float>* @colour, i32 3, i32 2,
; CHECK:       !{<2 x i32>* @extra, i32 3, i32 1,
; CHECK:       !{<4 x float>* @indexed, i32 3, i32 4,
!zgpu.symbols.output = !{!1, !2, !3}
!1 = !{<4 x float>* @colour, i32 3, i32 4, i64 0, i32 3932196, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 2}
!2 = !{<2 x i32>* @extra, i32 3, i32 2, i64 4, i32 3932196, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 1}
!3 = !{<4 x float>* @indexed, i32 3, i32 4, i64 8, i32 3932196, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 1}
