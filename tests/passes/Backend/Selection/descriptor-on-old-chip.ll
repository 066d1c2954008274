; RUN: not zgpu-run -codegen -chip=p1410v1 -stop-after=ZGPUInstructionSelector %s 2>&1 | FileCheck %s
; Older chips don't tell a shader what a descriptor says, such as the size of a large texel buffer.
; CHECK: The chip can't read descriptors{{.*}}llvm.zgpu.get.resbase

target triple = "p1410v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>
define void @size(i32 addrspace(1)* %p) #0 {
  %words = call <2 x i32> @llvm.zgpu.get.resbase(i32 1057, i32 0, i32 3)
  %low = extractelement <2 x i32> %words, i32 0
  store i32 %low, i32 addrspace(1)* %p
  ret void
}
declare <2 x i32> @llvm.zgpu.get.resbase(i32, i32, i32)
attributes #0 = { "kernel" }
