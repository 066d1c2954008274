; Functions take the lock and give it back, as a front end writes them that doesn't optimise. The lock is in shared memory,
; the sum in a buffer; LLVM's own fences keep them in order for the second wave.
;
; kernel    add
; groups    1 1 1
; pointer 0 i32  0
; result  0 i32  8128

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

@add.lock = internal addrspace(3) global i32 undef, align 4

define void @take(i32 addrspace(3)* %lock) #2 {
entry:
  %lock.address = alloca i32 addrspace(3)*, align 4
  %answer = alloca i32, align 4
  store i32 addrspace(3)* %lock, i32 addrspace(3)** %lock.address, align 4
  br label %try
try:
  %place = load i32 addrspace(3)*, i32 addrspace(3)** %lock.address, align 4
  %pair = cmpxchg i32 addrspace(3)* %place, i32 0, i32 1 seq_cst seq_cst
  %was = extractvalue { i32, i1 } %pair, 0
  store i32 %was, i32* %answer, align 4
  %now = load i32, i32* %answer, align 4
  %taken = icmp ne i32 %now, 0
  br i1 %taken, label %try, label %got
got:
  ret void
}

define void @work(i32 addrspace(1)* %sum, i32 %id) #2 {
  %old = load volatile i32, i32 addrspace(1)* %sum, align 4
  %new = add i32 %old, %id
  store volatile i32 %new, i32 addrspace(1)* %sum, align 4
  ret void
}

define void @release(i32 addrspace(3)* %lock) #2 {
  %ignored = atomicrmw xchg i32 addrspace(3)* %lock, i32 0 seq_cst
  ret void
}

define void @add(i32 addrspace(1)* %sum) #0 {
  call void @llvm.opencl.reqd.work.group.size(i32 128, i32 1, i32 1)
  %id = call i32 @llvm.opencl.get.local.id(i32 0)
  store i32 0, i32 addrspace(3)* @add.lock, align 4
  call void @llvm.tessaly.barrier(i32 3)
  call void @take(i32 addrspace(3)* @add.lock)
  fence seq_cst
  call void @work(i32 addrspace(1)* %sum, i32 %id)
  fence seq_cst
  call void @release(i32 addrspace(3)* @add.lock)
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.local.id(i32)
declare void @llvm.tessaly.barrier(i32) #1

attributes #0 = { nounwind "kernel" }
attributes #1 = { convergent }
attributes #2 = { noinline nounwind }

!opencl.kernels = !{!900}
!900 = !{void (i32 addrspace(1)*)* @add, !901}
!901 = !{!"arg_name_type", !"int*"}
