; Invocations that leave early, in several places, beside a way that no invocation takes.
;
; kernel k
; pointer 0 i32 305419896 -1985229329 -1 2147483647 0 7 -2147483648 65535
; pointer 1 i32 3 31 17 -5 1 8 12345678 -65536
; pointer 2 i32 5 0 -9 1000000 77 -1 2 33
; pointer 3 i32 0 0 0 0 0 0 0 0
; result 3 i32 305419901 -1985229329 0 0 0 11 -2147483646 0

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
define void @k(i32 addrspace(1)* %in_a, i32 addrspace(1)* %in_b, i32 addrspace(1)* %in_c, i32 addrspace(1)* %out_o) #0 {
  call void @llvm.opencl.reqd.work.group.size(i32 8, i32 1, i32 1)
  %i = call i32 @llvm.opencl.get.global.id(i32 0)
  %aa = getelementptr i32, i32 addrspace(1)* %in_a, i32 %i
  %a = load i32, i32 addrspace(1)* %aa, align 4
  %ba = getelementptr i32, i32 addrspace(1)* %in_b, i32 %i
  %b = load i32, i32 addrspace(1)* %ba, align 4
  %ca = getelementptr i32, i32 addrspace(1)* %in_c, i32 %i
  %c = load i32, i32 addrspace(1)* %ca, align 4
  %oa = getelementptr i32, i32 addrspace(1)* %out_o, i32 %i
  br label %body
body:
  switch i32 %a, label %d [ i32 0, label %r1
   i32 7, label %r2
   i32 -1, label %u1
   i32 123455, label %u2 ]
r1:
  ret void
r2:
  br label %late
u1:
  ret void
u2:
  unreachable
d:
  %q = icmp slt i32 %b, 0
  br i1 %q, label %u3, label %late
u3:
  ret void
late:
  %p = phi i32 [ 4, %r2 ], [ %c, %d ]
  %r = add i32 %a, %p
  store i32 %r, i32 addrspace(1)* %oa, align 4
  ret void
}


declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32) #1
declare i32 @llvm.opencl.get.global.id(i32) #2
attributes #0 = { nounwind "kernel" }
attributes #1 = { nounwind }
attributes #2 = { nounwind readonly }
!opencl.kernels = !{!0}
!0 = !{void (i32 addrspace(1)*, i32 addrspace(1)*, i32 addrspace(1)*, i32 addrspace(1)*)* @k, !1}
!1 = !{!"arg_name_type", !"int*", !"int*", !"int*", !"int*"}
