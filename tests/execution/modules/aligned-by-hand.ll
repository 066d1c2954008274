; A byte buffer in local memory that is aligned by hand: p = l + (-l & 15), *p = in[0], out[0] = *p + *p
;
; kernel k
; pointer 0 i32 3 9 22 1
; pointer 1 i32 0 0 0 0
; result 1 i32 6 0 0 0


target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
@l = internal addrspace(3) global [16 x i32] undef, align 4
define void @k(i32 addrspace(1)* %in, i32 addrspace(1)* %out) #0 {
  call void @llvm.opencl.reqd.work.group.size(i32 1, i32 1, i32 1)
  %j = load i32, i32 addrspace(1)* %in, align 4
  %t = trunc i32 %j to i8
  store i8 %t, i8 addrspace(3)* getelementptr (i8, i8 addrspace(3)* bitcast ([16 x i32] addrspace(3)* @l to i8 addrspace(3)*), i32 and (i32 sub (i32 0, i32 ptrtoint ([16 x i32] addrspace(3)* @l to i32)), i32 15)), align 1
  %q = load i8, i8 addrspace(3)* getelementptr (i8, i8 addrspace(3)* bitcast ([16 x i32] addrspace(3)* @l to i8 addrspace(3)*), i32 and (i32 sub (i32 0, i32 ptrtoint ([16 x i32] addrspace(3)* @l to i32)), i32 15)), align 1
  %w = zext i8 %q to i32
  %r = add i32 %w, %w
  store i32 %r, i32 addrspace(1)* %out, align 4
  ret void
}
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
attributes #0 = { "kernel" }
!opencl.kernels = !{!0}
!0 = !{void (i32 addrspace(1)*, i32 addrspace(1)*)* @k}
