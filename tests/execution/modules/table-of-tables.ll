; A table of the addresses of two other tables.
;
; kernel    run
; groups    1 1 1
; pointer 0 i32  0 1 2 3 4 5 6 7
; pointer 1 i32  8 * 0
; result 1 i32  10 21 30 41 50 61 70 81

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
@t = internal addrspace(2) constant [8 x i32] [i32 10, i32 20, i32 30, i32 40, i32 50, i32 60, i32 70, i32 80], align 4
@u = internal addrspace(2) constant [8 x i32] [i32 11, i32 21, i32 31, i32 41, i32 51, i32 61, i32 71, i32 81], align 4
@tt = internal addrspace(2) constant [2 x i32 addrspace(2)*] [i32 addrspace(2)* getelementptr ([8 x i32], [8 x i32] addrspace(2)* @t, i32 0, i32 0), i32 addrspace(2)* getelementptr ([8 x i32], [8 x i32] addrspace(2)* @u, i32 0, i32 0)]

define void @run(i32 addrspace(1)* %in, i32 addrspace(1)* %out) nounwind "kernel" {
entry:
  call void @llvm.opencl.reqd.work.group.size(i32 8, i32 1, i32 1)
  %i = call i32 @llvm.opencl.get.global.id(i32 0)
  %from = getelementptr i32, i32 addrspace(1)* %in, i32 %i
  %x = load i32, i32 addrspace(1)* %from, align 4
  %to = getelementptr i32, i32 addrspace(1)* %out, i32 %i
  %w = and i32 %x, 1
  %pp = getelementptr [2 x i32 addrspace(2)*], [2 x i32 addrspace(2)*] addrspace(2)* @tt, i32 0, i32 %w
  %b = load i32 addrspace(2)*, i32 addrspace(2)* addrspace(2)* %pp
  %q = getelementptr i32, i32 addrspace(2)* %b, i32 %x
  %r = load i32, i32 addrspace(2)* %q
  store i32 %r, i32 addrspace(1)* %to, align 4
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.global.id(i32)
!opencl.kernels = !{!0}
!0 = !{void (i32 addrspace(1)*, i32 addrspace(1)*)* @run, !1}
!1 = !{!"arg_name_type", !"int*", !"int*"}
