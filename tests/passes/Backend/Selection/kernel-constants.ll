; RUN: zgpu-run -codegen -stop-after=ZGPUInstructionSelector -verify-machineinstrs %s | FileCheck %s
;
; Buffer arguments that lie in constant registers: preloads write there, reads take their component.

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>

; CHECK-LABEL: name: preload
; CHECK: [[R0:%[0-9]+]]:fullrc = COPY $c20_z
; CHECK-NEXT: [[R1:%[0-9]+]]:fullrc = COPY $c20_y
; CHECK-NEXT: [[R2:%[0-9]+]]:fullrc = IMOVri 0, 1
; CHECK-NEXT: $hw_a1 = IMOVA1i 100, 1
; CHECK-NEXT: LDCKri $hw_a1, [[R0]], 3, 4, 0, 0, 1
; CHECK-NEXT: [[R3:%[0-9]+]]:fullrc = COPY $c26_w
; CHECK-NEXT: [[R4:%[0-9]+]]:fullrc = ISHLri [[R0]], 4, 536870913
; CHECK-NEXT: [[R5:%[0-9]+]]:fullrc = UADDrr [[R2]], [[R4]], 536870913
; CHECK-NEXT: [[R6:%[0-9]+]]:fullrc = COPY [[R5]]
; CHECK-NEXT: [[R7:%[0-9]+]]:fullrc = ISHRri [[R6]], 2, 1
; CHECK-NEXT: [[R8:%[0-9]+]]:halfrc = CVTr [[R7]], 1284, 1
; CHECK-NEXT: $hw_a0 = HIMOVAr [[R8]], 1
; CHECK-NEXT: [[R9:%[0-9]+]]:fullrc = FMOVra $c24_x, $hw_a0, 1, 1
; CHECK-NEXT: [[R10:%[0-9]+]]:fullrc = FADDrr [[R3]], [[R9]], 1
; CHECK-NEXT: FSTOREg [[R1]], 0, [[R10]], $hw_null0, $hw_null0, $hw_null0, 1, 1
define void @preload(<4 x float> addrspace(2)* %table, float addrspace(1)* %out, i32 %row, <4 x float> addrspace(2)* %from) #0 {
  call void @llvm.zgpu.ldck.p2v4f32.p2v4f32(<4 x float> addrspace(2)* %table, i32 %row, i32 3, i32 1, i32 4, <4 x float> addrspace(2)* %from)
  %p = getelementptr <4 x float>, <4 x float> addrspace(2)* %table, i32 2
  %x = call float @llvm.zgpu.fload.component.f32.p2v4f32(<4 x float> addrspace(2)* %p, i32 3, i32 16, i32 0)
  %q = getelementptr <4 x float>, <4 x float> addrspace(2)* %table, i32 %row
  %y = call float @llvm.zgpu.fload.component.f32.p2v4f32(<4 x float> addrspace(2)* %q, i32 1, i32 16, i32 0)
  %s = fadd float %x, %y
  store float %s, float addrspace(1)* %out
  ret void
}

; CHECK-LABEL: name: texels
; CHECK: [[R0:%[0-9]+]]:fullrc = COPY $c20_w
; CHECK-NEXT: [[R1:%[0-9]+]]:fullrc = COPY $c20_z
; CHECK-NEXT: [[R2:%[0-9]+]]:fullrc = COPY $c20_y
; CHECK-NEXT: $hw_a1 = IMOVA1i 96, 1
; CHECK-NEXT: HFLDIBK $hw_a1, [[R1]], [[R0]], $hw_null0, 5, 0, 2, 0, 0, 1
; CHECK-NEXT: [[R3:%[0-9]+]]:fullrc = COPY $c24_w
; CHECK-NEXT: FSTOREg [[R2]], 0, [[R3]], $hw_null0, $hw_null0, $hw_null0, 1, 1
define void @texels(<4 x float> addrspace(2)* %table, float addrspace(1)* %out, <2 x i32> %at) #0 {
  call void @llvm.zgpu.ldibk.p2v4f32.p1i32.v2i32(<4 x float> addrspace(2)* %table, i32 addrspace(1)* inttoptr (i32 5 to i32 addrspace(1)*), i32 0, <2 x i32> %at, <2 x i32> <i32 2, i32 8>, i32 2)
  %x = call float @llvm.zgpu.fload.component.f32.p2v4f32(<4 x float> addrspace(2)* %table, i32 3, i32 16, i32 0)
  store float %x, float addrspace(1)* %out
  ret void
}

declare void @llvm.zgpu.ldck.p2v4f32.p2v4f32(<4 x float> addrspace(2)* nocapture, i32, i32, i32, i32, <4 x float> addrspace(2)*) #2
declare float @llvm.zgpu.fload.component.f32.p2v4f32(<4 x float> addrspace(2)* nocapture, i32, i32, i32) #1
declare void @llvm.zgpu.ldibk.p2v4f32.p1i32.v2i32(<4 x float> addrspace(2)* nocapture, i32 addrspace(1)* nocapture, i32, <2 x i32>, <2 x i32>, i32) #2
attributes #0 = { nounwind "kernel" }
attributes #1 = { nounwind readonly }
attributes #2 = { nounwind }
!opencl.kernels = !{!0, !1}
!max_constant_size = !{!4, !5}
!0 = !{void (<4 x float> addrspace(2)*, float addrspace(1)*, i32, <4 x float> addrspace(2)*)* @preload, !2}
!1 = !{void (<4 x float> addrspace(2)*, float addrspace(1)*, <2 x i32>)* @texels, !3}
!2 = !{!"arg_name_type", !"float4*", !"float*", !"int", !"float4*"}
!3 = !{!"arg_name_type", !"float4*", !"float*", !"int2"}
!4 = !{void (<4 x float> addrspace(2)*, float addrspace(1)*, i32, <4 x float> addrspace(2)*)* @preload, !6}
!5 = !{void (<4 x float> addrspace(2)*, float addrspace(1)*, <2 x i32>)* @texels, !6}
!6 = !{i32 0, i32 256}
