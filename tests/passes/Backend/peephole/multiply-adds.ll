; RUN: zgpu-run -codegen -stop-after=zgpu-pre-sched-peephole -verify-machineinstrs %s | FileCheck %s
;
; A product of integers and its sum become one instruction, unless somebody else reads the product.

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>

; CHECK-LABEL: name: alone
; CHECK-NOT:   IADD
; CHECK:       UMAD16rrr
; CHECK-NOT:   IADD
; CHECK:       END
define void @alone(i32 addrspace(1)* %out, i32 %n, i32 %m) #0 {
  %product = call i32 @llvm.zgpu.umull16.i32(i32 %n, i32 %m)
  %sum = add i32 %m, %product
  store i32 %sum, i32 addrspace(1)* %out
  ret void
}

; CHECK-LABEL: name: shared
; CHECK-NOT:   UMAD16
; CHECK:       [[PRODUCT:%[0-9]+]]:fullrc = UMULLrr
; CHECK:       IADDrr {{.*}}[[PRODUCT]]
; CHECK:       END
define void @shared(i32 addrspace(1)* %out, i32 %n, i32 %m) #0 {
  %product = call i32 @llvm.zgpu.umull16.i32(i32 %n, i32 %m)
  %sum = add i32 %m, %product
  %both = xor i32 %sum, %product
  store i32 %both, i32 addrspace(1)* %out
  ret void
}

; CHECK-LABEL: name: short
; CHECK:       IMAD16Lrrr
; CHECK:       END
define void @short(i16 addrspace(1)* %out, i16 %n, i16 %m) #0 {
  %product = mul i16 %n, %m
  %sum = add i16 %product, %n
  store i16 %sum, i16 addrspace(1)* %out
  ret void
}

declare i32 @llvm.zgpu.umull16.i32(i32, i32) nounwind readnone

attributes #0 = { nounwind "kernel" }

!opencl.kernels = !{!0, !2, !3}
!0 = !{void (i32 addrspace(1)*, i32, i32)* @alone, !1}
!1 = !{!"arg_name_type", !"int*", !"int", !"int"}
!2 = !{void (i32 addrspace(1)*, i32, i32)* @shared, !1}
!3 = !{void (i16 addrspace(1)*, i16, i16)* @short, !4}
!4 = !{!"arg_name_type", !"short*", !"short", !"short"}
