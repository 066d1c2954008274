; RUN: zgpu-run -run-pass=ZGPULiteralLowering %s | FileCheck %s
; Tables that constant registers have no room for: a vertex shader with 8 of them.

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 0, i32 15, i32 0, i32 0>

%pair = type { i32, [2 x float] }
@Long = constant [34 x float] [float 0.0, float 1.0, float 2.0, float 3.0, float 4.0, float 5.0, float 6.0, float 7.0,
  float 8.0, float 9.0, float 10.0, float 11.0, float 12.0, float 13.0, float 14.0, float 15.0, float 16.0, float 17.0,
  float 18.0, float 19.0, float 20.0, float 21.0, float 22.0, float 23.0, float 24.0, float 25.0, float 26.0, float 27.0,
  float 28.0, float 29.0, float 30.0, float 31.0, float 32.0, float 33.0]
@Mixed = constant [15 x %pair] [%pair { i32 7, [2 x float] [float 1.0, float 2.0] },
  %pair { i32 8, [2 x float] [float 3.0, float 4.0] }, %pair zeroinitializer, %pair zeroinitializer,
  %pair zeroinitializer, %pair zeroinitializer, %pair zeroinitializer, %pair zeroinitializer, %pair zeroinitializer,
  %pair zeroinitializer, %pair zeroinitializer, %pair zeroinitializer, %pair zeroinitializer, %pair zeroinitializer,
  %pair zeroinitializer]
@Same = constant [40 x i32] zeroinitializer

; Slot 16 is the driver's buffer. Its bytes 0 to 144 hold this table.
; CHECK-LABEL: @long(
; CHECK: [[ROW:%.*]] = ashr i32 %i, 2
; CHECK-NEXT: [[V:%.*]] = call <4 x float> @llvm.zgpu.ldc.v4f32(i32 0, i32 -1, i32 16, i32 [[ROW]], i32 0, i32 144)
; CHECK-NEXT: [[C:%.*]] = and i32 %i, 3
; CHECK-NEXT: [[X:%.*]] = extractelement <4 x float> [[V]], i32 [[C]]
; CHECK-NEXT: %y = fadd float [[X]], 2.000000e+00
define float @long(i32 %i) {
  %p = getelementptr [34 x float], [34 x float]* @Long, i32 0, i32 %i
  %x = load float, float* %p
  %q = getelementptr [34 x float], [34 x float]* @Long, i32 0, i32 2
  %z = load float, float* %q
  %y = fadd float %x, %z
  ret float %y
}

; Elements of 12 bytes, each read as a vector of integers.
; CHECK-LABEL: @mixed(
; CHECK: [[FIRST:%.*]] = mul i32 %i, 3
; CHECK-NEXT: [[ONE:%.*]] = add i32 [[FIRST]], 1
; CHECK: call <4 x i32> @llvm.zgpu.ldc.v4i32(i32 0, i32 -1, i32 16, i32 {{%.*}}, i32 144, i32 336)
; CHECK: add i32 [[ONE]], 1
; CHECK: call <4 x i32> @llvm.zgpu.ldc.v4i32(
define <2 x float> @mixed(i32 %i) {
  %p = getelementptr [15 x %pair], [15 x %pair]* @Mixed, i32 0, i32 %i, i32 1
  %q = bitcast [2 x float]* %p to <2 x float>*
  %x = load <2 x float>, <2 x float>* %q, align 4
  ret <2 x float> %x
}

; CHECK-LABEL: @same(
; CHECK: ret i32 0
define i32 @same(i32 %i) {
  %p = getelementptr [40 x i32], [40 x i32]* @Same, i32 0, i32 %i
  %x = load i32, i32* %p
  ret i32 %x
}

; The buffer is in use now.
; CHECK-DAG: !zgpu_cbusagedata = !{[[USE:![0-9]+]]}
; CHECK-DAG: [[USE]] = !{<2 x i32> <i32 1, i32 5>}
; CHECK-DAG: !zgpu.dcb.scs = !{[[A:![0-9]+]], [[B:![0-9]+]]}
; CHECK-DAG: [[A]] = !{i32 0, i32 9, <34 x float> <float 0.000000e+00, float 1.000000e+00,
; CHECK-DAG: [[B]] = !{i32 9, i32 21, <45 x i32> <i32 7, i32 1065353216, i32 1073741824, i32 8,
!zgpu.constant_store.limits = !{!0}
!zgpu_cbusagedata = !{!1}
!0 = !{i32 8}
!1 = !{<2 x i32> <i32 65537, i32 5>}
