; RUN: not zgpu-run -codegen -stop-after=ZGPUInstructionSelector %s 2>&1 | FileCheck %s
; The number of elements is a part of the instruction. Without one nothing would be copied.
; CHECK: isn't supported{{.*}}llvm.zgpu.g2l

target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>
define void @copy(i32 addrspace(3)* %to, i32 addrspace(1)* %from, i32 %count) #0 {
  call void @llvm.zgpu.g2l.p3i32.p1i32(i32 addrspace(3)* %to, i32 addrspace(1)* %from, i32 %count)
  ret void
}
declare void @llvm.zgpu.g2l.p3i32.p1i32(i32 addrspace(3)*, i32 addrspace(1)*, i32)
attributes #0 = { "kernel" }
