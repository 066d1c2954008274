; RUN: zgpu-run -codegen -stop-after=ZGPUInstructionSelector -verify-machineinstrs %s | FileCheck %s
;
; Derivatives read pairs. Both of a number, as fwidth wants them, read the same one.

target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>

; CHECK-LABEL: name: width
; CHECK:       [[ZERO:%[0-9]+]]:fullrc = IMOVri 0, 0
; CHECK-NEXT:  FDSX1D [[X:%[0-9]+]], [[ZERO]], 128, 1
; CHECK:       FMULrr
; CHECK-NEXT:  FDSY1D [[X]], [[ZERO]], 128, 1
define void @width(float addrspace(1)* %out, float %a) {
  %x = fmul float %a, %a
  %dx = call float @llvm.zgpu.dsx.f32(float %x)
  %square = fmul float %dx, %dx
  %dy = call float @llvm.zgpu.dsy.f32(float %x)
  %sum = fadd float %square, %dy
  store float %sum, float addrspace(1)* %out, align 4
  ret void
}
declare float @llvm.zgpu.dsx.f32(float)
declare float @llvm.zgpu.dsy.f32(float)
