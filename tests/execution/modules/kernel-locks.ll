; Who gets a lock works behind the loop in which the others still try.
;
;   while (compare and swap(lock[0], 0, 1)) ;     total[0] += id; lock[0] = 0;
;   while (exchange(own, 1)) ;                    total[1] += id; own = 0;
;   mine = lock[1]++; while (lock[2] != mine) ;   total[2] += id; lock[2]++;
;
; kernel    add
; groups    1 1 1
; pointer 0 i32  3 * 0
; result  0 i32  120 120 120
; pointer 1 i32  3 * 0
; result  1 i32  0 16 16

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

@add.own = internal addrspace(3) global i32 undef, align 4

define void @add(i32 addrspace(1)* %total, i32 addrspace(1)* %locks) #0 {
entry:
  call void @llvm.opencl.reqd.work.group.size(i32 16, i32 1, i32 1)
  %id = call i32 @llvm.opencl.get.local.id(i32 0)
  store i32 0, i32 addrspace(3)* @add.own, align 4
  fence syncscope("zgpu.3.4") acq_rel
  call void @llvm.tessaly.barrier(i32 3)
  br label %swap

swap:
  %was = cmpxchg i32 addrspace(1)* %locks, i32 0, i32 1 acquire monotonic
  %free = extractvalue { i32, i1 } %was, 1
  br i1 %free, label %first, label %swap

first:
  %old.0 = load volatile i32, i32 addrspace(1)* %total, align 4
  %new.0 = add i32 %old.0, %id
  store volatile i32 %new.0, i32 addrspace(1)* %total, align 4
  store atomic i32 0, i32 addrspace(1)* %locks release, align 4
  br label %exchange

exchange:
  %taken = atomicrmw xchg i32 addrspace(3)* @add.own, i32 1 acquire
  %is.taken = icmp ne i32 %taken, 0
  br i1 %is.taken, label %exchange, label %second

second:
  %total.1 = getelementptr inbounds i32, i32 addrspace(1)* %total, i32 1
  %old.1 = load volatile i32, i32 addrspace(1)* %total.1, align 4
  %new.1 = add i32 %old.1, %id
  store volatile i32 %new.1, i32 addrspace(1)* %total.1, align 4
  store atomic i32 0, i32 addrspace(3)* @add.own release, align 4
  %next.ticket = getelementptr inbounds i32, i32 addrspace(1)* %locks, i32 1
  %mine = atomicrmw add i32 addrspace(1)* %next.ticket, i32 1 monotonic
  %serving = getelementptr inbounds i32, i32 addrspace(1)* %locks, i32 2
  br label %queue

queue:
  %now = load atomic i32, i32 addrspace(1)* %serving acquire, align 4
  %is.mine = icmp eq i32 %now, %mine
  br i1 %is.mine, label %third, label %queue

third:
  %total.2 = getelementptr inbounds i32, i32 addrspace(1)* %total, i32 2
  %old.2 = load volatile i32, i32 addrspace(1)* %total.2, align 4
  %new.2 = add i32 %old.2, %id
  store volatile i32 %new.2, i32 addrspace(1)* %total.2, align 4
  %ignored = atomicrmw add i32 addrspace(1)* %serving, i32 1 release
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.local.id(i32)
declare void @llvm.tessaly.barrier(i32) #1

attributes #0 = { nounwind "kernel" }
attributes #1 = { convergent }

!opencl.kernels = !{!900}
!900 = !{void (i32 addrspace(1)*, i32 addrspace(1)*)* @add, !901}
!901 = !{!"arg_name_type", !"int*", !"int*"}
