; RUN: zgpu-run -chip=n700v1 -run-pass=LowerHighLevelIntrinsics %s | FileCheck %s

; On a chip that holds writes back, reads of the scratch memory follow a release for all devices (4).
target triple = "q100v1_64-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>

declare void @llvm.zgpu.atomic.work.item.fence(i32, i32, i32)

; CHECK-LABEL: define void @k
; CHECK: fence(i32 2, i32 5, i32 4)
; CHECK-NEXT: [[P:%.*]] = call i32 addrspace(1)* @llvm.zgpu.get.scratch.ptr
; CHECK: and i64 {{.*}}, -512
; CHECK: load atomic volatile i32
; CHECK: load atomic volatile i32
; CHECK: fence(i32 2, i32 6, i32 2)
; For this device alone, nothing is to be done.
; CHECK-NEXT: fence(i32 2, i32 5, i32 2)
; CHECK-NEXT: ret void
define void @k() {
  call void @llvm.zgpu.atomic.work.item.fence(i32 2, i32 5, i32 4)
  call void @llvm.zgpu.atomic.work.item.fence(i32 2, i32 5, i32 2)
  ret void
}
