; RUN: zgpu-run -codegen -verify-machineinstrs %s | FileCheck %s
; The driver puts the address of the buffer for texts into constant registers when a kernel prints.

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>

; CHECK: $[[BUFFER:dp_r[0-9]+_.]] = FMOVrr $c10_x
; CHECK: AADDgu32 $[[BUFFER]],
define void @print(i32 addrspace(1)* %out) "kernel" {
  %buffer = call i32 addrspace(1)* @llvm.zgpu.get.printf.buffer.reg.p1i32()
  %end = atomicrmw add i32 addrspace(1)* %buffer, i32 16 monotonic
  store i32 %end, i32 addrspace(1)* %out
  ret void
}
declare i32 addrspace(1)* @llvm.zgpu.get.printf.buffer.reg.p1i32()
