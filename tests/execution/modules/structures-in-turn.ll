; Three structures take turns in a loop. Only their members are needed.
; kernel k
; pointer 0 i32 4 7
; result 0 i32 7 4
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
define void @k(i32 addrspace(1)* %p) #0 {
  call void @llvm.opencl.reqd.work.group.size(i32 1, i32 1, i32 1)
  %x = load i32, i32 addrspace(1)* %p
  %at = getelementptr i32, i32 addrspace(1)* %p, i32 1
  %y = load i32, i32 addrspace(1)* %at
  %s = insertvalue { i32, i32 } zeroinitializer, i32 %x, 0
  %t = insertvalue { i32, i32 } %s, i32 %y, 1
  br label %loop
loop:
  %a = phi { i32, i32 } [ zeroinitializer, %0 ], [ %b, %loop ]
  %b = phi { i32, i32 } [ %s, %0 ], [ %c, %loop ]
  %c = phi { i32, i32 } [ %t, %0 ], [ %a, %loop ]
  %n = phi i32 [ 0, %0 ], [ %next, %loop ]
  %next = add i32 %n, 1
  %more = icmp slt i32 %n, %x
  br i1 %more, label %loop, label %end
end:
  %first = extractvalue { i32, i32 } %b, 0
  %second = extractvalue { i32, i32 } %b, 1
  store i32 %second, i32 addrspace(1)* %p
  store i32 %first, i32 addrspace(1)* %at
  ret void
}
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32) #1
attributes #0 = { nounwind "kernel" }
attributes #1 = { nounwind }
!opencl.kernels = !{!0}
!0 = !{void (i32 addrspace(1)*)* @k}
