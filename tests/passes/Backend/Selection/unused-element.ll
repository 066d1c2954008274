; RUN: zgpu-run -codegen -O0 -stop-after=ZGPUInstructionSelector %s | FileCheck %s
; A load leaves out what nobody uses, so an element without a use must not be copied from it.
; CHECK: body:
; CHECK-NOT: COPY
; CHECK: END

target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>
define void @main() {
  %row = call <4 x i32> @llvm.zgpu.ldc.v4i32(i32 64, i32 -1, i32 0, i32 1, i32 0, i32 32)
  %unused = extractelement <4 x i32> %row, i32 3
  ret void
}
declare <4 x i32> @llvm.zgpu.ldc.v4i32(i32, i32, i32, i32, i32, i32) #0
attributes #0 = { nounwind readnone }
!zgpu.constant_store.limits = !{!0}
!0 = !{i32 192}
