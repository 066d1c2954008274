; A division that nobody has computed yet becomes a product of two short constants. An instruction reads only one
; of those, so the other one moves.
;
; kernel    divide
; groups    1 1 1
; pointer 0 i32  0
; result  0 i32  7769

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

define void @divide(i32 addrspace(1)* %out) #0 {
  call void @llvm.opencl.reqd.work.group.size(i32 1, i32 1, i32 1)
  %third = udiv i16 23308, 3
  %word = zext i16 %third to i32
  store i32 %word, i32 addrspace(1)* %out, align 4
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)

attributes #0 = { nounwind "kernel" }

!opencl.kernels = !{!0}
!0 = !{void (i32 addrspace(1)*)* @divide, !1}
!1 = !{!"arg_name_type", !"int*"}
