; Who has both locks gives them back and ends. Only when short loops are unrolled is it known that he
; doesn't try again, and then his work must stay in both loops: the others wait for him there.
;
;   do {
;     if (exchange(lock[0], 1)) continue;
;     do {
;       if (exchange(lock[1], 1)) continue;
;       for (k = 0; k < 2; ++k) lock[2] += k + 1;
;       lock[1] = 0; lock[0] = 0;
;       if (k == 2) return;
;     } while (lock[3]);
;   } while (true);
;
; run --all --verify
; kernel    add
; groups    1 1 1
; pointer 0 i32  0 0 0 0
; result  0 i32  0 0 384 0

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

define void @add(i32 addrspace(1)* %lock) #0 {
entry:
  call void @llvm.opencl.reqd.work.group.size(i32 128, i32 1, i32 1)
  %lock1 = getelementptr inbounds i32, i32 addrspace(1)* %lock, i32 1
  %sum = getelementptr inbounds i32, i32 addrspace(1)* %lock, i32 2
  %last = getelementptr inbounds i32, i32 addrspace(1)* %lock, i32 3
  br label %outer

outer:
  %was0 = atomicrmw xchg i32 addrspace(1)* %lock, i32 1 monotonic
  %free0 = icmp eq i32 %was0, 0
  br i1 %free0, label %inner, label %outer

inner:
  %was1 = atomicrmw xchg i32 addrspace(1)* %lock1, i32 1 monotonic
  %free1 = icmp eq i32 %was1, 0
  br i1 %free1, label %work, label %inner

work:
  %k = phi i32 [ 0, %inner ], [ %next, %work ]
  %next = add i32 %k, 1
  %old = load volatile i32, i32 addrspace(1)* %sum, align 4
  %new = add i32 %old, %next
  store volatile i32 %new, i32 addrspace(1)* %sum, align 4
  %more = icmp ult i32 %next, 2
  br i1 %more, label %work, label %release

release:
  %own1 = atomicrmw xchg i32 addrspace(1)* %lock1, i32 0 monotonic
  %own0 = atomicrmw xchg i32 addrspace(1)* %lock, i32 0 monotonic
  %done = icmp eq i32 %next, 2
  br i1 %done, label %end, label %again

again:
  %stays = load volatile i32, i32 addrspace(1)* %last, align 4
  %in = icmp ne i32 %stays, 0
  br i1 %in, label %inner, label %outer

end:
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)

attributes #0 = { nounwind "kernel" }

!opencl.kernels = !{!0}
!0 = !{void (i32 addrspace(1)*)* @add, !1}
!1 = !{!"arg_name_type", !"int*"}
