; Each invocation works four times under one lock. Who doesn't get it starts the round again, with the
; same count: that round mustn't become a loop of its own, behind which the owner would wait.
;
;   for (n = 0; n < 4;) {
;     for (k = 0, sum = 0; k < 3; ++k) sum += in[k];
;     if (compare and swap(lock, 0, 1)) continue;
;     *total += sum; release the lock; ++n;
;   }
;
; kernel    add
; groups    1 1 1
; pointer 0 i32  1 2 4
; pointer 1 i32  0 0
; result  1 i32  448 0

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

define void @add(i32 addrspace(1)* nocapture readonly %in, i32 addrspace(1)* %total) #0 {
entry:
  call void @llvm.opencl.reqd.work.group.size(i32 16, i32 1, i32 1)
  %lock = getelementptr inbounds i32, i32 addrspace(1)* %total, i32 1
  br label %round

round:
  %n = phi i32 [ 0, %entry ], [ %n, %try ], [ %n.next, %mine ]
  br label %part

part:
  %k = phi i32 [ 0, %round ], [ %k.next, %part ]
  %sum = phi i32 [ 0, %round ], [ %sum.next, %part ]
  %place = getelementptr inbounds i32, i32 addrspace(1)* %in, i32 %k
  %value = load i32, i32 addrspace(1)* %place, align 4
  %sum.next = add i32 %sum, %value
  %k.next = add nuw nsw i32 %k, 1
  %more = icmp ult i32 %k.next, 3
  br i1 %more, label %part, label %try

try:
  %was = cmpxchg i32 addrspace(1)* %lock, i32 0, i32 1 acquire monotonic
  %free = extractvalue { i32, i1 } %was, 1
  br i1 %free, label %mine, label %round

mine:
  %old = load volatile i32, i32 addrspace(1)* %total, align 4
  %new = add i32 %old, %sum.next
  store volatile i32 %new, i32 addrspace(1)* %total, align 4
  store atomic i32 0, i32 addrspace(1)* %lock release, align 4
  %n.next = add nuw nsw i32 %n, 1
  %again = icmp ult i32 %n.next, 4
  br i1 %again, label %round, label %end

end:
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)

attributes #0 = { nounwind "kernel" }

!opencl.kernels = !{!900}
!900 = !{void (i32 addrspace(1)*, i32 addrspace(1)*)* @add, !901}
!901 = !{!"arg_name_type", !"int*", !"int*"}
