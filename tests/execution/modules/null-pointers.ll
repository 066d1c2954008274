; A null pointer that a kernel stores several times is there for what stands in front of the stores, too.
;
;   all[id] = all[id] == 7 ? null : all;   first[0] = null;   first[1] = another null;   first[2] = null;
;
; kernel    keep
; groups    1 1 1
; pointer 0 i32  4 * 7
; result  0 i32  4 * 0
; pointer 1 i32  7 7 7
; result  1 i32  0 -1 0

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

define void @keep(i8 addrspace(1)* addrspace(1)* %all, i8 addrspace(1)* addrspace(1)* %first) #0 {
  call void @llvm.opencl.reqd.work.group.size(i32 4, i32 1, i32 1)
  %id = call i32 @llvm.opencl.get.local.id(i32 0)
  %own = getelementptr i8 addrspace(1)*, i8 addrspace(1)* addrspace(1)* %all, i32 %id
  %pointer = bitcast i8 addrspace(1)* addrspace(1)* %all to i8 addrspace(1)*
  %word = bitcast i8 addrspace(1)* addrspace(1)* %own to i32 addrspace(1)*
  %was = load i32, i32 addrspace(1)* %word
  %is.seven = icmp eq i32 %was, 7
  %chosen = select i1 %is.seven, i8 addrspace(1)* null, i8 addrspace(1)* %pointer
  store i8 addrspace(1)* %chosen, i8 addrspace(1)* addrspace(1)* %own
  store i8 addrspace(1)* null, i8 addrspace(1)* addrspace(1)* %first
  %place.1 = getelementptr i8 addrspace(1)*, i8 addrspace(1)* addrspace(1)* %first, i32 1
  %second = bitcast i8 addrspace(1)* addrspace(1)* %place.1 to i8 addrspace(3)* addrspace(1)*
  store i8 addrspace(3)* null, i8 addrspace(3)* addrspace(1)* %second
  %place.2 = getelementptr i8 addrspace(1)*, i8 addrspace(1)* addrspace(1)* %first, i32 2
  store i8 addrspace(1)* null, i8 addrspace(1)* addrspace(1)* %place.2
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.local.id(i32)

attributes #0 = { nounwind "kernel" }

!opencl.kernels = !{!0}
!0 = !{void (i8 addrspace(1)* addrspace(1)*, i8 addrspace(1)* addrspace(1)*)* @keep, !1}
!1 = !{!"arg_name_type", !"char**", !"char**"}
