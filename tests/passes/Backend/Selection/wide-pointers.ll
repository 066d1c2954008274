; RUN: zgpu-run -codegen -stop-after=ZGPUInstructionSelector -verify-machineinstrs %s | FileCheck %s
;
; Global pointers of 64 bits take two registers.

target datalayout = "e-p0:32:32-p1:64:64-p2:32:32-p3:32:32-p4:64:64-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v64:64:64-v96:32:32"
target triple = "q100v1_64-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>

; The offset has a sign: it counts against the high word.
; CHECK-LABEL: name: address
; CHECK: [[R0:%[0-9]+]]:fullrc = COPY $c21_x
; CHECK-NEXT: [[R1:%[0-9]+]]:fullrc = COPY $c20_z
; CHECK-NEXT: [[R2:%[0-9]+]]:fullrc = COPY $c20_y
; CHECK-NEXT: [[R3:%[0-9]+]]:fullrc = COPY $c20_x
; CHECK-NEXT: [[R4:%[0-9]+]]:fullrc = IADDrr [[R3]], [[R1]], 0
; CHECK-NEXT: [[R5:%[0-9]+]]:fullrc = UCMP32rr [[R4]], [[R3]], 0, 0
; CHECK-NEXT: [[R6:%[0-9]+]]:fullrc = ISHRri [[R1]], 31, 0
; CHECK-NEXT: [[R7:%[0-9]+]]:fullrc = ISAD32rrr [[R2]], [[R6]], [[R5]], 65
; CHECK-NEXT: [[R8:%[0-9]+]]:fullrc = AADDgu32 [[R4]], [[R7]], 0, [[R0]], 1, 1025
; CHECK-NEXT: ISTGA32 [[R3]], [[R2]], [[R8]], $hw_null0, $hw_null0, $hw_null0, [[R0]], 1, 0, 1, 1
define void @address(i32 addrspace(1)* %p, i32 addrspace(3)* %offset, i32 %i) #0 {
  %a = call i32 addrspace(1)* @llvm.zgpu.calc.addr.p1i32.p1i32.p3i32(i32 addrspace(1)* %p, i32 addrspace(3)* %offset)
  %x = atomicrmw add i32 addrspace(1)* %a, i32 %i syncscope("zgpu.2.0") monotonic
  call void @llvm.zgpu.stga.i32.p1i32(i32 %x, i32 addrspace(1)* %p, i32 %i, i32 1, i32 0)
  ret void
}

; A buffer without room in the constant registers: two rows go through memory.
; CHECK-LABEL: name: copy
; CHECK: [[R0:%[0-9]+]]:fullrc = COPY $c20_w
; CHECK-NEXT: [[R1:%[0-9]+]]:fullrc = COPY $c20_z
; CHECK-NEXT: [[R2:%[0-9]+]]:fullrc = COPY $c20_y
; CHECK-NEXT: [[R3:%[0-9]+]]:fullrc = COPY $c20_x
; CHECK-NEXT: [[R4:%[0-9]+]]:fullrc = IMOVri 4800, 0
; CHECK-NEXT: [[R5:%[0-9]+]]:fullrc = IADDrr [[R1]], [[R4]], 0
; CHECK-NEXT: [[R6:%[0-9]+]]:fullrc = UCMP32rr [[R5]], [[R1]], 0, 0
; CHECK-NEXT: [[R7:%[0-9]+]]:fullrc = IADDrr [[R0]], [[R6]], 0
; CHECK-NEXT: [[R8:%[0-9]+]]:fullrc, [[R9:%[0-9]+]]:fullrc, [[R10:%[0-9]+]]:fullrc, [[R11:%[0-9]+]]:fullrc = VFLOADg64 [[R5]], [[R7]], 0, 4, 1
; CHECK-NEXT: FSTOREg64 [[R3]], [[R2]], 0, [[R8]], [[R9]], [[R10]], [[R11]], 4, 1
; CHECK-NEXT: [[R12:%[0-9]+]]:fullrc, [[R13:%[0-9]+]]:fullrc, [[R14:%[0-9]+]]:fullrc, [[R15:%[0-9]+]]:fullrc = VFLOADg64 [[R5]], [[R7]], 16, 4, 1
; CHECK-NEXT: FSTOREg64 [[R3]], [[R2]], 16, [[R12]], [[R13]], [[R14]], [[R15]], 4, 1
define void @copy(<4 x float> addrspace(1)* %to, <4 x float> addrspace(1)* %from) #0 {
  call void @llvm.zgpu.ldck.p1v4f32.p1v4f32(<4 x float> addrspace(1)* %to, i32 300, i32 0, i32 0, i32 2, <4 x float> addrspace(1)* %from)
  ret void
}

declare i32 addrspace(1)* @llvm.zgpu.calc.addr.p1i32.p1i32.p3i32(i32 addrspace(1)* nocapture, i32 addrspace(3)*) #1
declare void @llvm.zgpu.stga.i32.p1i32(i32, i32 addrspace(1)* nocapture, i32, i32, i32) #2
declare void @llvm.zgpu.ldck.p1v4f32.p1v4f32(<4 x float> addrspace(1)* nocapture, i32, i32, i32, i32, <4 x float> addrspace(1)*) #2
attributes #0 = { nounwind "kernel" }
attributes #1 = { nounwind readnone }
attributes #2 = { nounwind }
!opencl.kernels = !{!0, !1}
!0 = !{void (i32 addrspace(1)*, i32 addrspace(3)*, i32)* @address, !2}
!1 = !{void (<4 x float> addrspace(1)*, <4 x float> addrspace(1)*)* @copy, !3}
!2 = !{!"arg_name_type", !"int*", !"int*", !"int"}
!3 = !{!"arg_name_type", !"float4*", !"float4*"}
