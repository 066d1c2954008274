; RUN: zgpu-run -codegen -stop-after=ZGPUInstructionSelector %s | FileCheck %s
; RUN: zgpu-run -codegen -O0 %s | FileCheck %s
; RUN: zgpu-run -codegen -O3 -verify-machineinstrs %s | FileCheck %s
; The whole road of the code generator, also where it is cut off.
; CHECK: body:
; CHECK: END 0

target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>
define void @main() {
  ret void
}
!zgpu.constant_store.limits = !{!0}
!0 = !{i32 192}
