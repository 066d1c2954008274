; The kernel needs more local memory than this chip has, so it lies in global memory.
; run --all --chip p120v1
; kernel k
; pointer 0 i32 8 * 0
; result 0 i32 0 1 3 6 10 15 21 28

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
@lm = internal addrspace(3) global [7 x [1000 x i32]] undef, align 16
define void @k(i32 addrspace(1)* %out) "kernel" {
  call void @llvm.opencl.reqd.work.group.size(i32 8, i32 1, i32 1)
  %id = call i32 @llvm.opencl.get.local.id(i32 0)
  %p = getelementptr [1000 x i32], [1000 x i32] addrspace(3)* getelementptr ([7 x [1000 x i32]], [7 x [1000 x i32]] addrspace(3)* @lm, i32 0, i32 6), i32 0, i32 %id
  store i32 0, i32 addrspace(3)* %p
  call void @llvm.tessaly.barrier(i32 1)
  br label %loop
loop:
  %j = phi i32 [ %id, %0 ], [ %jn, %loop ]
  %q = getelementptr [1000 x i32], [1000 x i32] addrspace(3)* getelementptr ([7 x [1000 x i32]], [7 x [1000 x i32]] addrspace(3)* @lm, i32 0, i32 6), i32 0, i32 %j
  %old = atomicrmw add i32 addrspace(3)* %q, i32 %id syncscope("workgroup") monotonic
  %jn = add i32 %j, 1
  %more = icmp slt i32 %jn, 8
  br i1 %more, label %loop, label %done
done:
  call void @llvm.tessaly.barrier(i32 1)
  %w = load i32, i32 addrspace(3)* %p
  %o = getelementptr i32, i32 addrspace(1)* %out, i32 %id
  store i32 %w, i32 addrspace(1)* %o
  ret void
}
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare void @llvm.tessaly.barrier(i32)
declare i32 @llvm.opencl.get.local.id(i32)
