; A function gets a structure by value and changes its copy; the caller's structure stays as it was.
;
; kernel    run
; groups    1 1 1
; pointer 0 i32  10 20 30 40
; pointer 1 i32  8 * 0
; result  1 i32  11 10 21 20 31 30 41 40

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

%S = type { i32 }

define i32 @change(%S* byval(%S) align 4 %copy) noinline nounwind {
  %at = getelementptr %S, %S* %copy, i32 0, i32 0
  %old = load i32, i32* %at, align 4
  %new = add i32 %old, 1
  store i32 %new, i32* %at, align 4
  ret i32 %new
}

define void @run(i32 addrspace(1)* %in, i32 addrspace(1)* %out) nounwind "kernel" {
  call void @llvm.opencl.reqd.work.group.size(i32 4, i32 1, i32 1)
  %i = call i32 @llvm.opencl.get.global.id(i32 0)
  %own = alloca %S, align 4
  %at = getelementptr %S, %S* %own, i32 0, i32 0
  %from = getelementptr i32, i32 addrspace(1)* %in, i32 %i
  %x = load i32, i32 addrspace(1)* %from, align 4
  store i32 %x, i32* %at, align 4
  %changed = call i32 @change(%S* byval(%S) align 4 %own)
  %kept = load i32, i32* %at, align 4
  %place = shl i32 %i, 1
  %first = getelementptr i32, i32 addrspace(1)* %out, i32 %place
  store i32 %changed, i32 addrspace(1)* %first, align 4
  %second = getelementptr i32, i32 addrspace(1)* %first, i32 1
  store i32 %kept, i32 addrspace(1)* %second, align 4
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.global.id(i32)

!opencl.kernels = !{!0}
!0 = !{void (i32 addrspace(1)*, i32 addrspace(1)*)* @run, !1}
!1 = !{!"arg_name_type", !"int*", !"int*"}
