; 64 values of a switch lead to 8 blocks in turn.
;
; kernel    run
; groups    1 1 1
; pointer 0 i32  0 17 34 35 50 51 63 99
; pointer 1 i32  8 * 0
; result  1 i32  1 3 10 -7 20 -5 -44 0

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
define void @run(i32 addrspace(1)* %in, i32 addrspace(1)* %out) nounwind "kernel" {
entry:
  call void @llvm.opencl.reqd.work.group.size(i32 8, i32 1, i32 1)
  %i = call i32 @llvm.opencl.get.global.id(i32 0)
  %from = getelementptr i32, i32 addrspace(1)* %in, i32 %i
  %x = load i32, i32 addrspace(1)* %from, align 4
  switch i32 %x, label %end [ i32 0, label %c0 i32 1, label %c1 i32 2, label %c2 i32 3, label %c3 i32 4, label %c4 i32 5, label %c5 i32 6, label %c6 i32 7, label %c7 i32 8, label %c0 i32 9, label %c1 i32 10, label %c2 i32 11, label %c3 i32 12, label %c4 i32 13, label %c5 i32 14, label %c6 i32 15, label %c7 i32 16, label %c0 i32 17, label %c1 i32 18, label %c2 i32 19, label %c3 i32 20, label %c4 i32 21, label %c5 i32 22, label %c6 i32 23, label %c7 i32 24, label %c0 i32 25, label %c1 i32 26, label %c2 i32 27, label %c3 i32 28, label %c4 i32 29, label %c5 i32 30, label %c6 i32 31, label %c7 i32 32, label %c0 i32 33, label %c1 i32 34, label %c2 i32 35, label %c3 i32 36, label %c4 i32 37, label %c5 i32 38, label %c6 i32 39, label %c7 i32 40, label %c0 i32 41, label %c1 i32 42, label %c2 i32 43, label %c3 i32 44, label %c4 i32 45, label %c5 i32 46, label %c6 i32 47, label %c7 i32 48, label %c0 i32 49, label %c1 i32 50, label %c2 i32 51, label %c3 i32 52, label %c4 i32 53, label %c5 i32 54, label %c6 i32 55, label %c7 i32 56, label %c0 i32 57, label %c1 i32 58, label %c2 i32 59, label %c3 i32 60, label %c4 i32 61, label %c5 i32 62, label %c6 i32 63, label %c7 ]
c0:
  %r0 = add i32 %i, 1
  br label %end
c1:
  %r1 = xor i32 %i, 2
  br label %end
c2:
  %r2 = mul i32 %i, 5
  br label %end
c3:
  %r3 = sub i32 %i, 10
  br label %end
c4:
  %r4 = add i32 %i, 17
  br label %end
c5:
  %r5 = xor i32 %i, 26
  br label %end
c6:
  %r6 = mul i32 %i, 37
  br label %end
c7:
  %r7 = sub i32 %i, 50
  br label %end
end:
  %r = phi i32 [ 0, %entry ], [ %r0, %c0 ], [ %r1, %c1 ], [ %r2, %c2 ], [ %r3, %c3 ], [ %r4, %c4 ], [ %r5, %c5 ], [ %r6, %c6 ], [ %r7, %c7 ]
  %to = getelementptr i32, i32 addrspace(1)* %out, i32 %i
  store i32 %r, i32 addrspace(1)* %to, align 4
  ret void
}
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.global.id(i32)
!opencl.kernels = !{!0}
!0 = !{void (i32 addrspace(1)*, i32 addrspace(1)*)* @run, !1}
!1 = !{!"arg_name_type", !"int*", !"int*"}
