; Who has his turn leaves two loops at once and changes memory before the next one comes. Then all wait until
; everybody has said that he is there.
;
; run --all
; kernel    k
; pointer 0 i32  4 * 0
; result  0 i32  8 8 8 64

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

define void @k(i32 addrspace(1)* %p) "kernel" {
entry:
  call void @llvm.opencl.reqd.work.group.size(i32 8, i32 1, i32 1)
  %p1 = getelementptr i32, i32 addrspace(1)* %p, i32 1
  %p2 = getelementptr i32, i32 addrspace(1)* %p, i32 2
  %p3 = getelementptr i32, i32 addrspace(1)* %p, i32 3
  br label %outer

outer:
  br label %first

first:
  %round = phi i32 [ 0, %outer ], [ %next, %again ]
  %one = call i1 @llvm.zgpu.getone()
  br i1 %one, label %add, label %again

again:
  %next = add i32 %round, 1
  %few = icmp ult i32 %next, 3
  br i1 %few, label %first, label %outer

add:
  %x = load i32, i32 addrspace(1)* %p
  %x1 = add i32 %x, 1
  store i32 %x1, i32 addrspace(1)* %p
  br label %more

more:
  %y = load i32, i32 addrspace(1)* %p1
  %y1 = add i32 %y, 1
  store i32 %y1, i32 addrspace(1)* %p1
  %old = atomicrmw add i32 addrspace(1)* %p2, i32 1 seq_cst
  br label %wait

wait:
  %there = load atomic i32, i32 addrspace(1)* %p2 seq_cst, align 4
  %all = icmp eq i32 %there, 8
  br i1 %all, label %end, label %wait

end:
  %sum = atomicrmw add i32 addrspace(1)* %p3, i32 8 seq_cst
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i1 @llvm.zgpu.getone()
