; RUN: zgpu-run -codegen -stop-after=ZGPUInstructionSelector -verify-machineinstrs %s | FileCheck %s
;
; A whole block shares the register of a null pointer, so stores leave its move at the top.

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>

; CHECK-LABEL: name: keep
; CHECK:       [[NULL:%[0-9]+]]:fullrc = IMOVri 0, 1
; CHECK:       BSELECTrrr [[NULL]]
; CHECK:       ISTOREg {{.*}}, 4, [[NULL]]
; CHECK:       ISTOREg {{.*}}, 12, [[NULL]]
define void @keep(i8 addrspace(1)* addrspace(1)* %all) #0 {
  %own = load i8 addrspace(1)*, i8 addrspace(1)* addrspace(1)* %all
  %word = ptrtoint i8 addrspace(1)* %own to i32
  %is.seven = icmp eq i32 %word, 7
  %chosen = select i1 %is.seven, i8 addrspace(1)* null, i8 addrspace(1)* %own
  store i8 addrspace(1)* %chosen, i8 addrspace(1)* addrspace(1)* %all
  %place.1 = getelementptr i8 addrspace(1)*, i8 addrspace(1)* addrspace(1)* %all, i32 1
  store i8 addrspace(1)* null, i8 addrspace(1)* addrspace(1)* %place.1
  %place.2 = getelementptr i8 addrspace(1)*, i8 addrspace(1)* addrspace(1)* %all, i32 2
  %local = bitcast i8 addrspace(1)* addrspace(1)* %place.2 to i8 addrspace(3)* addrspace(1)*
  store i8 addrspace(3)* null, i8 addrspace(3)* addrspace(1)* %local
  %place.3 = getelementptr i8 addrspace(1)*, i8 addrspace(1)* addrspace(1)* %all, i32 3
  store i8 addrspace(1)* null, i8 addrspace(1)* addrspace(1)* %place.3
  ret void
}

attributes #0 = { nounwind "kernel" }

!opencl.kernels = !{!0}
!0 = !{void (i8 addrspace(1)* addrspace(1)*)* @keep, !1}
!1 = !{!"arg_name_type", !"char**"}
