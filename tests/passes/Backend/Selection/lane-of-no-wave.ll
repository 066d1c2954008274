; RUN: zgpu-run -chip=q100v1 -codegen -stop-after=ZGPUInstructionSelector %s | FileCheck %s

; A shader may name such a lane behind a condition that is never true.

target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>
declare i32 @llvm.zgpu.sub.group.broadcast.int.i32(i32, i32, i32)
declare i32 @llvm.zgpu.get.fiber.id()
declare void @llvm.zgpu.store.uav.i32.v1i32(i32, i32, i32, i32, <1 x i32>)

; CHECK: IMOVSri {{.*}}, 72, 0
define void @main() {
  %lane = call i32 @llvm.zgpu.get.fiber.id()
  %x = call i32 @llvm.zgpu.sub.group.broadcast.int.i32(i32 %lane, i32 200, i32 %lane)
  %v = insertelement <1 x i32> undef, i32 %x, i32 0
  call void @llvm.zgpu.store.uav.i32.v1i32(i32 20, i32 0, i32 0, i32 %lane, <1 x i32> %v)
  ret void
}

!zgpu.constant_store.limits = !{!0}
!zgpu.constant_store.reg.index.limits = !{!0}
!0 = !{i32 192}
