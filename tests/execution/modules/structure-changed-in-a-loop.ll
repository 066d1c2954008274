; A loop carries a nested structure and changes one member of it in each round.
; kernel k
; pointer 0 i32 4 7 0
; result 0 i32 7 10 4
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
define void @k(i32 addrspace(1)* %p) #0 {
  call void @llvm.opencl.reqd.work.group.size(i32 1, i32 1, i32 1)
  %x = load i32, i32 addrspace(1)* %p
  %at = getelementptr i32, i32 addrspace(1)* %p, i32 1
  %y = load i32, i32 addrspace(1)* %at
  %s = insertvalue { i32, [2 x i32] } zeroinitializer, i32 %x, 1, 1
  %t = insertvalue { i32, [2 x i32] } %s, i32 %y, 0
  br label %loop
loop:
  %a = phi { i32, [2 x i32] } [ %t, %0 ], [ %b, %loop ]
  %n = phi i32 [ 0, %0 ], [ %next, %loop ]
  %pair = extractvalue { i32, [2 x i32] } %a, 1
  %old = extractvalue [2 x i32] %pair, 0
  %new = add i32 %old, %n
  %changed = insertvalue [2 x i32] %pair, i32 %new, 0
  %b = insertvalue { i32, [2 x i32] } %a, [2 x i32] %changed, 1
  %next = add i32 %n, 1
  %more = icmp slt i32 %n, %x
  br i1 %more, label %loop, label %end
end:
  %first = extractvalue { i32, [2 x i32] } %b, 0
  %second = extractvalue { i32, [2 x i32] } %b, 1, 0
  %third = extractvalue { i32, [2 x i32] } %b, 1, 1
  store i32 %first, i32 addrspace(1)* %p
  store i32 %second, i32 addrspace(1)* %at
  %behind = getelementptr i32, i32 addrspace(1)* %p, i32 2
  store i32 %third, i32 addrspace(1)* %behind
  ret void
}
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32) #1
attributes #0 = { nounwind "kernel" }
attributes #1 = { nounwind }
!opencl.kernels = !{!0}
!0 = !{void (i32 addrspace(1)*)* @k}
