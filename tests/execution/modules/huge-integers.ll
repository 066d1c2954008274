; Arguments of a kernel become integers of 128 bits, and so does something that nobody reads. What is shifted out on the
; right doesn't come back on the way to the left. Half of a vector is an element of one whose elements are huge.
; run --all
; kernel    k
; groups    1 1 1
; value   0 i32  -2147483647
; pointer 1 i32  11 12 13 14 3 0 0 0 0 0 0 0 0 0 0 0
; result  1 i32  -2147483648 1073741824 0 0 0 0 32 0 917504 851968 786432 720896 768 0 0 0

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

define void @k(i32 %a, i32 addrspace(1)* %o) #0 {
  call void @llvm.opencl.reqd.work.group.size(i32 1, i32 1, i32 1)
  %row = bitcast i32 addrspace(1)* %o to <4 x i32> addrspace(1)*
  %old = load <4 x i32>, <4 x i32> addrspace(1)* %row, align 16
  %rows = bitcast i32 addrspace(1)* %o to <8 x i32> addrspace(1)*
  %all = load <8 x i32>, <8 x i32> addrspace(1)* %rows, align 16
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

  %halves = bitcast <8 x i32> %all to <2 x i128>
  %first = extractelement <2 x i128> %halves, i64 0
  %shorts = bitcast i128 %first to <8 x i16>
  %turned = shufflevector <8 x i16> %shorts, <8 x i16> undef, <8 x i32> <i32 7, i32 6, i32 5, i32 4, i32 3, i32 2, i32 1, i32 0>
  %third = getelementptr <4 x i32>, <4 x i32> addrspace(1)* %row, i32 2
  %third.shorts = bitcast <4 x i32> addrspace(1)* %third to <8 x i16> addrspace(1)*
  store <8 x i16> %turned, <8 x i16> addrspace(1)* %third.shorts, align 16
  %second = extractelement <2 x i128> %halves, i64 1
  %second.moved = shl i128 %second, 8
  %second.words = bitcast i128 %second.moved to <4 x i32>
  %last = getelementptr <4 x i32>, <4 x i32> addrspace(1)* %row, i32 3
  store <4 x i32> %second.words, <4 x i32> addrspace(1)* %last, align 16
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)

attributes #0 = { nounwind "kernel" }

!opencl.kernels = !{!0}
!0 = !{void (i32, i32 addrspace(1)*)* @k, !1}
!1 = !{!"arg_name_type", !"int", !"int*"}
