; RUN: zgpu-run -run-pass=MemoryFenceOptimization %s | FileCheck %s

declare void @llvm.tessaly.barrier(i32)

; The first barrier and fences have only a read before them, and the loop behind them writes. The last
; barrier stands between two writes, for the loop goes round.
; CHECK-LABEL: define void @loop
; CHECK: call void @llvm.tessaly.barrier(i32 3)
; CHECK: loop:
; CHECK: call void @llvm.tessaly.barrier(i32 3)
define void @loop(i32 addrspace(1)* %p, i1 %c) {
  %x = load i32, i32 addrspace(1)* %p
  call void @llvm.tessaly.barrier(i32 3)
  br label %loop
loop:
  store i32 %x, i32 addrspace(1)* %p
  call void @llvm.tessaly.barrier(i32 3)
  br i1 %c, label %loop, label %end
end:
  ret void
}

; Work group memory (4) keeps its fence, and one for buffers alone (8) goes.
; CHECK-LABEL: define void @tile
; CHECK-NEXT: load i32
; CHECK-NEXT: store i32 %x
; CHECK-NEXT: fence syncscope("zgpu.3.4") acq_rel
; CHECK-NEXT: call void @llvm.tessaly.barrier(i32 1)
; CHECK-NEXT: load i32
; CHECK-NEXT: store i32 %y
; CHECK-NEXT: ret void
define void @tile(i32 addrspace(3)* %t, i32 addrspace(3)* %s, i32 addrspace(1)* %p) {
  %x = load i32, i32 addrspace(3)* %s
  store i32 %x, i32 addrspace(3)* %t
  fence syncscope("zgpu.3.12") acq_rel
  fence syncscope("zgpu.3.8") acq_rel
  call void @llvm.tessaly.barrier(i32 3)
  %y = load i32, i32 addrspace(3)* %t
  store i32 %y, i32 addrspace(1)* %p
  ret void
}
