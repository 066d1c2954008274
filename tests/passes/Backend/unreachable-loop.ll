; RUN: zgpu-run -codegen -O0 %s | FileCheck %s
; RUN: zgpu-run -codegen -O2 %s | FileCheck %s
; In a loop that nobody enters, an instruction can be its own operand.
; CHECK: body:
; CHECK-NOT: JUMP
; CHECK: END 0

target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>

define void @main() {
entry:
  ret void

dead:
  %x = add i32 %x, 0
  br label %dead
}

!zgpu.constant_store.limits = !{!0}
!0 = !{i32 192}
