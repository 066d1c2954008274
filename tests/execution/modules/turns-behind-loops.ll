; Who has his turn changes memory before the next one comes, also where that leads out of the loop: in one
; block, in several, and where a lane only takes its turn when it is ready.
;
; kernel    k
; pointer 0 i32  4 * 0
; result  0 i32  8 28 8 36

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

define internal void @k(i32 addrspace(1)* %p) "kernel" {
entry:
  call void @llvm.opencl.reqd.work.group.size(i32 8, i32 1, i32 1)
  %id = call i32 @llvm.opencl.get.local.id(i32 0)
  %p1 = getelementptr i32, i32 addrspace(1)* %p, i32 1
  %p2 = getelementptr i32, i32 addrspace(1)* %p, i32 2
  %p3 = getelementptr i32, i32 addrspace(1)* %p, i32 3
  br label %first

first:
  %one = call i1 @llvm.zgpu.getone()
  br i1 %one, label %add, label %first

add:
  %x = load i32, i32 addrspace(1)* %p
  %x1 = add i32 %x, 1
  store i32 %x1, i32 addrspace(1)* %p
  br label %second

second:
  %other = call i1 @llvm.zgpu.getone()
  br i1 %other, label %ask, label %second

ask:
  %some = icmp ne i32 %id, 0
  br i1 %some, label %sum, label %count

sum:
  %y = load i32, i32 addrspace(1)* %p1
  %y1 = add i32 %y, %id
  store i32 %y1, i32 addrspace(1)* %p1
  br label %count

count:
  %z = load i32, i32 addrspace(1)* %p2
  %z1 = add i32 %z, 1
  store i32 %z1, i32 addrspace(1)* %p2
  br label %third

third:
  %round = phi i32 [ 0, %count ], [ %next, %third ]
  %next = add i32 %round, 1
  %ready = icmp uge i32 %round, %id
  %last = call i1 @llvm.zgpu.getone()
  %turn = and i1 %ready, %last
  br i1 %turn, label %end, label %third

end:
  %v = load i32, i32 addrspace(1)* %p3
  %w = add i32 %v, %id
  %v1 = add i32 %w, 1
  store i32 %v1, i32 addrspace(1)* %p3
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.local.id(i32)
declare i1 @llvm.zgpu.getone()
