; Copies that are too long to be unrolled: memory that is set, moved over itself and to another
; address space.
;
; kernel    run
; groups    1 1 1
; pointer 0 i32  1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 16 17 18 19 20 21 22 23 24 25 26 27 28 29 30
; pointer 1 i32  400 * 0
; result  0 i32  1 2 3 1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 16 17 18 19 20 21 22 23 24 25 26 30
; result  1 i32  400 * 117901063

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

define void @run(i8 addrspace(1)* %numbers, i8 addrspace(1)* %out) #0 {
  call void @llvm.opencl.reqd.work.group.size(i32 1, i32 1, i32 1)
  %behind = getelementptr i8, i8 addrspace(1)* %numbers, i32 12
  call void @llvm.memmove.p1i8.p1i8.i32(i8 addrspace(1)* align 4 %behind, i8 addrspace(1)* align 4 %numbers, i32 104, i1 false)

  %sevens = alloca [1600 x i8]
  %place = bitcast [1600 x i8]* %sevens to i8*
  call void @llvm.memset.p0i8.i32(i8* %place, i8 7, i32 1600, i1 false)
  call void @llvm.memmove.p1i8.p0i8.i32(i8 addrspace(1)* %out, i8* %place, i32 1600, i1 false)
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare void @llvm.memmove.p1i8.p1i8.i32(i8 addrspace(1)*, i8 addrspace(1)*, i32, i1)
declare void @llvm.memmove.p1i8.p0i8.i32(i8 addrspace(1)*, i8*, i32, i1)
declare void @llvm.memset.p0i8.i32(i8*, i8, i32, i1)

attributes #0 = { nounwind "kernel" }

!opencl.kernels = !{!0}
!0 = !{void (i8 addrspace(1)*, i8 addrspace(1)*)* @run, !1}
!1 = !{!"arg_name_type", !"char*", !"char*"}
