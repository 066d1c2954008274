; RUN: zcc --option 52=1 %s | FileCheck %s

; Two waves run at once when arithmetic reads a shared variable in place. The group of the kernel is too large for that,
; which the function doesn't know.
; CHECK:     ldl
; CHECK-NOT: l{{[0-9]+}}.
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
@shared = internal addrspace(3) global [1024 x i32] undef, align 4

define i32 @look(i32 %x) noinline nounwind {
  %p = getelementptr [1024 x i32], [1024 x i32] addrspace(3)* @shared, i32 0, i32 3
  %v = load i32, i32 addrspace(3)* %p
  %difference = sub i32 %v, %x
  ret i32 %difference
}

define void @run(i32 addrspace(1)* %out) nounwind "kernel" {
  call void @llvm.opencl.reqd.work.group.size(i32 1024, i32 1, i32 1)
  %i = call i32 @llvm.opencl.get.local.id(i32 0)
  %p = getelementptr [1024 x i32], [1024 x i32] addrspace(3)* @shared, i32 0, i32 %i
  %v = add i32 %i, 100
  store i32 %v, i32 addrspace(3)* %p
  call void @llvm.tessaly.barrier(i32 3)
  %seen = call i32 @look(i32 %i)
  %sum = add i32 %seen, %i
  %to = getelementptr i32, i32 addrspace(1)* %out, i32 %i
  store i32 %sum, i32 addrspace(1)* %to
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.local.id(i32)
declare void @llvm.tessaly.barrier(i32)

!opencl.kernels = !{!0}
!0 = !{void (i32 addrspace(1)*)* @run, !1}
!1 = !{!"arg_name_type", !"int*"}
