; RUN: not zgpu-run -codegen -chip=p1100v1 -stop-after=ZGPUInstructionSelector %s 2>&1 | FileCheck %s
; Older chips move values by distances only.
; CHECK: The chip has no shuffle by the number of a lane{{.*}}llvm.zgpu.ishuffle

target triple = "p1100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>
define void @third(i32 addrspace(1)* %p) #0 {
  %x = load i32, i32 addrspace(1)* %p
  %y = call i32 @llvm.zgpu.ishuffle.i32.i32.i32(i32 %x, i32 3, i32 0, i32 %x, i32 5)
  store i32 %y, i32 addrspace(1)* %p
  ret void
}
declare i32 @llvm.zgpu.ishuffle.i32.i32.i32(i32, i32, i32, i32, i32)
attributes #0 = { "kernel" }
