; A vector that waits behind a call is read at an index that is known only at run time.
;
; kernel    run
; groups    1 1 1
; pointer 0 i32  10 21 30 41
; pointer 1 i32  4 * 0
; result  1 i32  30 105 90 205

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

define i32 @last(i32 %x) noinline nounwind {
  %bit = and i32 %x, 1
  ret i32 %bit
}

define void @run(i32 addrspace(1)* %in, i32 addrspace(1)* %out) nounwind "kernel" {
  call void @llvm.opencl.reqd.work.group.size(i32 4, i32 1, i32 1)
  %i = call i32 @llvm.opencl.get.global.id(i32 0)
  %from = getelementptr i32, i32 addrspace(1)* %in, i32 %i
  %x = load i32, i32 addrspace(1)* %from, align 4
  %l0 = mul i32 %x, 3
  %w0 = insertelement <2 x i32> undef, i32 %l0, i32 0
  %l1 = mul i32 %x, 5
  %w1 = insertelement <2 x i32> %w0, i32 %l1, i32 1
  %index = call i32 @last(i32 %x)
  %chosen = extractelement <2 x i32> %w1, i32 %index
  %to = getelementptr i32, i32 addrspace(1)* %out, i32 %i
  store i32 %chosen, i32 addrspace(1)* %to, align 4
  ret void
}


declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.global.id(i32)

!opencl.kernels = !{!0}
!0 = !{void (i32 addrspace(1)*, i32 addrspace(1)*)* @run, !1}
!1 = !{!"arg_name_type", !"int*", !"int*"}
