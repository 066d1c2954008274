; RUN: zcc --option 52=1 %s | FileCheck %s
; RUN: sed 's/i32 64, i32 1/i32 1024, i32 1/' %s > %t.ll
; RUN: not zcc --option 52=1 %t.ll 2>&1 | FileCheck %s --check-prefix=LARGE

; A module can ask for it that arithmetic reads a shared variable in place. It must not be too large a group then.
; CHECK: l1.y
; LARGE: Failed to force LM broadcast! 's' can't be read in place by the shader 'main'
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 11, i32 0, i32 0>, align 16
@s = internal addrspace(3) global [16 x i32] undef, align 4
define void @main() {
  call void @llvm.opencl.reqd.work.group.size(i32 64, i32 1, i32 1)
  %id = call i32 @llvm.opencl.get.local.id(i32 0)
  %p = getelementptr [16 x i32], [16 x i32] addrspace(3)* @s, i32 0, i32 %id
  store i32 %id, i32 addrspace(3)* %p, align 4
  call void @llvm.tessaly.barrier(i32 3)
  %q = getelementptr [16 x i32], [16 x i32] addrspace(3)* @s, i32 0, i32 5
  %x = load i32, i32 addrspace(3)* %q, align 4
  %y = add i32 %x, %id
  %e = insertelement <1 x i32> undef, i32 %y, i32 0
  call void @llvm.zgpu.store.uav.i32.v1i32(i32 2, i32 -1, i32 1, i32 %id, <1 x i32> %e)
  ret void
}
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.local.id(i32)
declare void @llvm.tessaly.barrier(i32)
declare void @llvm.zgpu.store.uav.i32.v1i32(i32, i32, i32, i32, <1 x i32>)
!lm_broadcast_control = !{!0}
!zgpu.module.shader.stage = !{!1}
!zgpu.constant_store.limits = !{!2}
!zgpu.constant_store.reg.index.limits = !{!3}
!0 = !{[16 x i32] addrspace(3)* @s, i32 1}
!1 = !{i32 5}
!2 = !{i32 192}
!3 = !{i32 512}
