; Arguments of a kernel become integers of 128 bits, and so does something that nobody reads. What is shifted out on the
; right doesn't come back on the way to the left.
; run --all
; kernel    k
; groups    1 1 1
; value   0 i32  -2147483647
; pointer 1 i32  0 0 0 0 3 0 0 0
; result  1 i32  -2147483648 1073741824 0 0 0 0 32 0

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

define void @k(i32 %a, i32 addrspace(1)* %o) #0 {
  call void @llvm.opencl.reqd.work.group.size(i32 1, i32 1, i32 1)
  %row = bitcast i32 addrspace(1)* %o to <4 x i32> addrspace(1)*
  %old = load <4 x i32>, <4 x i32> addrspace(1)* %row, align 16
  %unread = bitcast <4 x i32> %old to i128
  %huge = zext i32 %a to i128
  %moved = shl i128 %huge, 31
  %words = bitcast i128 %moved to <4 x i32>
  store <4 x i32> %words, <4 x i32> addrspace(1)* %row, align 16

  %next = getelementptr <4 x i32>, <4 x i32> addrspace(1)* %row, i32 1
  %three = load <4 x i32>, <4 x i32> addrspace(1)* %next, align 16
  %whole = bitcast <4 x i32> %three to i128
  %one = lshr i128 %whole, 1
  %high = shl i128 %one, 69
  %high.words = bitcast i128 %high to <4 x i32>
  store <4 x i32> %high.words, <4 x i32> addrspace(1)* %next, align 16
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)

attributes #0 = { nounwind "kernel" }

!opencl.kernels = !{!0}
!0 = !{void (i32, i32 addrspace(1)*)* @k, !1}
!1 = !{!"arg_name_type", !"int", !"int*"}
