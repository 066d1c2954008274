; RUN: zgpu-run -chip=o100v1 -codegen -O=2 %s | FileCheck %s
; RUN: sed 's/size(i32 8/size(i32 128/' %s | zgpu-run -chip=o100v1 -codegen -O=2 - | FileCheck %s
; RUN: sed 's/size(i32 8/size(i32 256/' %s | zgpu-run -chip=o100v1 -codegen -O=2 - | FileCheck %s --check-prefix=WAVES

; Eight fibers are one wave, where the driver can't ask for smaller ones, and 128 are a doubled one. Nobody waits for them, and local
; memory keeps their order. Other groups see what they have written to buffers.
; CHECK-NOT: {{ BAR|FENCEl}}
; CHECK: FENCEg
; CHECK-NOT: {{ BAR|FENCEl}}
; WAVES: ISTORE
; WAVES-DAG: FENCEl
; WAVES-DAG: FENCEg
; WAVES: BAR
; WAVES: ILOAD

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>
@part = internal addrspace(3) global [128 x i32] undef

define void @main() {
  call void @llvm.opencl.reqd.work.group.size(i32 8, i32 1, i32 1)
  %id = call i32 @llvm.opencl.get.local.id(i32 0)
  %own = getelementptr [128 x i32], [128 x i32] addrspace(3)* @part, i32 0, i32 %id
  store i32 %id, i32 addrspace(3)* %own
  call void @llvm.tessaly.barrier(i32 3)
  %next = xor i32 %id, 1
  %there = getelementptr [128 x i32], [128 x i32] addrspace(3)* @part, i32 0, i32 %next
  %x = load i32, i32 addrspace(3)* %there
  %v = insertelement <1 x i32> undef, i32 %x, i32 0
  call void @llvm.zgpu.store.uav.i32.v1i32(i32 2, i32 -1, i32 0, i32 %id, <1 x i32> %v)
  ret void
}
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.local.id(i32)
declare void @llvm.tessaly.barrier(i32)
declare void @llvm.zgpu.store.uav.i32.v1i32(i32, i32, i32, i32, <1 x i32>)
!zgpu.constant_store.limits = !{!0}
!0 = !{i32 192}
