; RUN: zgpu-run -chip=q100v1 -run-pass=mat %s | FileCheck %s

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>
@tile = external addrspace(8388612) global [256 x half]

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.local.id(i32)
declare void @llvm.tessaly.barrier(i32)

; The counter starts at -3, where the bit of 8 is set already: `or` is no sum, and says nothing of rows.
; CHECK-LABEL: define void @main
; CHECK: getelementptr {{.*}} @tile, i32 0, i32 %s0
; CHECK: getelementptr {{.*}} @tile, i32 0, i32 %l0
; CHECK-NOT: load <
define void @main(half addrspace(1)* %out, half %v) {
entry:
  call void @llvm.opencl.reqd.work.group.size(i32 32, i32 8, i32 1)
  %x = call i32 @llvm.opencl.get.local.id(i32 0)
  %y = call i32 @llvm.opencl.get.local.id(i32 1)
  %row = mul i32 %y, 32
  %s0 = add i32 %row, %x
  %stored = getelementptr [256 x half], [256 x half] addrspace(8388612)* @tile, i32 0, i32 %s0
  store half %v, half addrspace(8388612)* %stored
  call void @llvm.tessaly.barrier(i32 3)
  br label %loop

loop:
  %k = phi i32 [ 0, %entry ], [ %next, %loop ]
  %sum = phi half [ 0.0, %entry ], [ %more, %loop ]
  %i = add i32 %k, -1
  %or = or i32 %i, 2
  %r = add i32 %or, 1
  %base = mul i32 %r, 32
  %l0 = add i32 %base, %x
  %l1 = add i32 %l0, 32
  %l2 = add i32 %l0, 64
  %l3 = add i32 %l0, 96
  %p0 = getelementptr [256 x half], [256 x half] addrspace(8388612)* @tile, i32 0, i32 %l0
  %p1 = getelementptr [256 x half], [256 x half] addrspace(8388612)* @tile, i32 0, i32 %l1
  %p2 = getelementptr [256 x half], [256 x half] addrspace(8388612)* @tile, i32 0, i32 %l2
  %p3 = getelementptr [256 x half], [256 x half] addrspace(8388612)* @tile, i32 0, i32 %l3
  %a = load half, half addrspace(8388612)* %p0
  %b = load half, half addrspace(8388612)* %p1
  %c = load half, half addrspace(8388612)* %p2
  %d = load half, half addrspace(8388612)* %p3
  %ab = fadd half %a, %b
  %cd = fadd half %c, %d
  %abcd = fadd half %ab, %cd
  %more = fadd half %sum, %abcd
  %next = add i32 %k, 1
  %again = icmp ult i32 %next, 2
  br i1 %again, label %loop, label %behind

behind:
  store half %more, half addrspace(1)* %out
  ret void
}

!zgpu.symbols.shared = !{!0}
!0 = !{[256 x half] addrspace(8388612)* @tile}
