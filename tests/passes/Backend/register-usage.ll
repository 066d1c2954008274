; RUN: zgpu-run -codegen %s | FileCheck %s
; A value lives on behind a call in a register that neither the function nor what it calls touches.

target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>

define i32 @leaf(i32 %x) #0 {
  %y = mul i32 %x, %x
  ret i32 %y
}
define i32 @middle(i32 %x) #0 {
  %y = call i32 @leaf(i32 %x)
  %z = add i32 %y, 1
  ret i32 %z
}
; CHECK-LABEL: name: k
; CHECK-NOT: STOREp
; CHECK: CALL @middle
; CHECK-NOT: LOADp
; CHECK: END
define void @k(i32 addrspace(1)* %p) #1 {
  %x = load i32, i32 addrspace(1)* %p
  %y = call i32 @middle(i32 %x)
  %z = add i32 %x, %y
  store i32 %z, i32 addrspace(1)* %p
  ret void
}

attributes #0 = { noinline nounwind }
attributes #1 = { nounwind "kernel" }
!opencl.kernels = !{!0}
!0 = !{void (i32 addrspace(1)*)* @k}
