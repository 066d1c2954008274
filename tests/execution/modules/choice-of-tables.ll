; One of two tables, read at a row that all invocations choose for themselves.
;
; kernel    k
; groups    2 1 1
; pointer 0 f32  1 2 3 4 5 6 7 8
; pointer 1 f32  -1 -1 -1 -1 -1 -1 -1 -1
; value   2 i32  6
; result 1 f32 0.1 20 30 40 0.1 20 7 8
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
@a = internal addrspace(2) constant [4 x float] [float 0x3FB99999A0000000, float 20.0, float 30.0, float 40.0]
@b = internal addrspace(2) constant [4 x float] [float 5.0, float 6.0, float 7.0, float 8.0]

define void @k(float addrspace(1)* %in, float addrspace(1)* %out, i32 %n) #0 {
entry:
  call void @llvm.opencl.reqd.work.group.size(i32 4, i32 1, i32 1)
  %i = call i32 @llvm.opencl.get.global.id(i32 0)
  %inside = icmp slt i32 %i, %n
  br i1 %inside, label %compute, label %done
compute:
  br label %done
done:
  %t = phi [4 x float] addrspace(2)* [ @b, %entry ], [ @a, %compute ]
  %j = and i32 %i, 3
  %p = getelementptr [4 x float], [4 x float] addrspace(2)* %t, i32 0, i32 %j
  %v = load float, float addrspace(2)* %p
  %q = getelementptr float, float addrspace(1)* %out, i32 %i
  store float %v, float addrspace(1)* %q
  ret void
}
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32) #1
declare i32 @llvm.opencl.get.global.id(i32) #2
attributes #0 = { nounwind "kernel" }
attributes #1 = { nounwind }
attributes #2 = { nounwind readonly }
!opencl.kernels = !{!0}
!0 = !{void (float addrspace(1)*, float addrspace(1)*, i32)* @k, !1}
!1 = !{!"arg_name_type", !"float*", !"float*", !"int"}
