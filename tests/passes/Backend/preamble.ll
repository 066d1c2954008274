; RUN: zgpu-run -codegen -verify-machineinstrs %s | FileCheck %s

; The fibers that don't run the preamble meet the one that does right before its end.
; CHECK: body:
; CHECK: SHPS %bb.3, 1
; CHECK-NEXT: GETONE %bb.2, 1
; CHECK: bb.1
; CHECK: USTIBOi
; CHECK: bb.2
; CHECK: NOP 0, 2097153
; CHECK-NEXT: SHPE 12289
; CHECK: bb.3
; CHECK: END
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>
define void @main() {
  %begin = call i32 @llvm.zgpu.preamble.begin()
  call void @llvm.zgpu.store.uav.i32.v1i32(i32 2, i32 -1, i32 1, i32 5, <1 x i32> <i32 1>)
  call void @llvm.zgpu.preamble.end(i32 %begin)
  br label %shader
shader:
  call void @llvm.zgpu.store.uav.i32.v1i32(i32 2, i32 -1, i32 1, i32 6, <1 x i32> <i32 2>)
  ret void
}
declare i32 @llvm.zgpu.preamble.begin() nounwind
declare void @llvm.zgpu.preamble.end(i32) nounwind
declare void @llvm.zgpu.store.uav.i32.v1i32(i32, i32, i32, i32, <1 x i32>) nounwind
!zgpu.constant_store.limits = !{!0}
!zgpu.constant_store.reg.index.limits = !{!0}
!0 = !{i32 192}
