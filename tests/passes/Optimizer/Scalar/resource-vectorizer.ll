; RUN: zgpu-run -run-pass=ResourceVectorizer %s | FileCheck %s
;
; Accesses of neighbouring words in a buffer become one.

declare <1 x float> @llvm.zgpu.load.uav.v1f32.i32(i32, i32, i32, i32)
declare <3 x float> @llvm.zgpu.load.uav.v3f32.i32(i32, i32, i32, i32)
declare <1 x i32> @llvm.zgpu.load.uav.v1i32.i32(i32, i32, i32, i32)
declare void @llvm.zgpu.store.uav.i32.v1i32(i32, i32, i32, i32, <1 x i32>)
declare void @llvm.zgpu.store.uav.i32.v2i32(i32, i32, i32, i32, <2 x i32>)
declare i32 @llvm.zgpu.dot.product.acc(i32, i32, i32, i32)
declare void @llvm.zgpu.kill(i1)

; Reads go where the first of them stands, in whichever order they come. A fifth one begins anew.
; CHECK-LABEL: @reads(
; CHECK: [[FIRST:%.*]] = sub i32 %one, 1
; CHECK-NOT: load.uav.v1
; CHECK: call <4 x float> @llvm.zgpu.load.uav.v4f32.i32(i32 2, i32 -1, i32 7, i32 [[FIRST]])
; CHECK: call <1 x float> @llvm.zgpu.load.uav.v1f32.i32(i32 2, i32 -1, i32 7, i32 %four)
; CHECK: ret
define float @reads(i32 %i) {
  %place = shl i32 %i, 2
  %one = or i32 %place, 1
  %b = call <1 x float> @llvm.zgpu.load.uav.v1f32.i32(i32 2, i32 -1, i32 7, i32 %one)
  %four = add i32 %place, 4
  %e = call <1 x float> @llvm.zgpu.load.uav.v1f32.i32(i32 2, i32 -1, i32 7, i32 %four)
  %same = mul i32 %i, 4
  %a = call <1 x float> @llvm.zgpu.load.uav.v1f32.i32(i32 2, i32 -1, i32 7, i32 %same)
  %three = or i32 %place, 3
  %d = call <1 x float> @llvm.zgpu.load.uav.v1f32.i32(i32 2, i32 -1, i32 7, i32 %three)
  %two = or i32 %place, 2
  %c = call <1 x float> @llvm.zgpu.load.uav.v1f32.i32(i32 2, i32 -1, i32 7, i32 %two)
  %ab = fsub <1 x float> %a, %b
  %cd = fsub <1 x float> %c, %d
  %abcd = fsub <1 x float> %ab, %cd
  %all = fsub <1 x float> %abcd, %e
  %sum = extractelement <1 x float> %all, i32 0
  ret float %sum
}

; Members of a structure, each in its own type.
; CHECK-LABEL: @members(
; CHECK: [[ALL:%.*]] = call <4 x float> @llvm.zgpu.load.uav.v4f32.i32(i32 2, i32 -1, i32 7, i32 %i)
; CHECK: [[WORD:%.*]] = extractelement <4 x float> [[ALL]], i64 3
; CHECK: bitcast float [[WORD]] to i32
; CHECK-NOT: load.uav
; CHECK: ret
define float @members(i32 %i, i32 %lane) {
  %place = call <3 x float> @llvm.zgpu.load.uav.v3f32.i32(i32 2, i32 -1, i32 7, i32 %i)
  %behind = add i32 %i, 3
  %number = call <1 x i32> @llvm.zgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 7, i32 %behind)
  %n = extractelement <1 x i32> %number, i32 0
  %f = sitofp i32 %n to float
  %x = extractelement <3 x float> %place, i32 %lane
  %sum = fadd float %x, %f
  ret float %sum
}

; Another buffer, a gap, and a word below a variable index, which may lie outside of the buffer.
; CHECK-LABEL: @apart(
; CHECK-NOT: load.uav.v2
; CHECK: ret
define <1 x float> @apart(i32 %i) {
  %a = call <1 x float> @llvm.zgpu.load.uav.v1f32.i32(i32 2, i32 -1, i32 7, i32 %i)
  %next = add i32 %i, 1
  %b = call <1 x float> @llvm.zgpu.load.uav.v1f32.i32(i32 2, i32 -1, i32 8, i32 %next)
  %second = add i32 %i, 2
  %c = call <1 x float> @llvm.zgpu.load.uav.v1f32.i32(i32 2, i32 -1, i32 7, i32 %second)
  %before = add i32 %i, -1
  %d = call <1 x float> @llvm.zgpu.load.uav.v1f32.i32(i32 2, i32 -1, i32 7, i32 %before)
  %ab = fsub <1 x float> %a, %b
  %cd = fsub <1 x float> %c, %d
  %all = fsub <1 x float> %ab, %cd
  ret <1 x float> %all
}

; Writes go where the last of them stands.
; CHECK-LABEL: @writes(
; CHECK-NOT: call
; CHECK: call void @llvm.zgpu.store.uav.i32.v3i32(i32 2, i32 -1, i32 7, i32 5, <3 x i32> {{.*}})
; CHECK-NEXT: ret
define void @writes(<1 x i32> %x, <2 x i32> %yz) {
  call void @llvm.zgpu.store.uav.i32.v1i32(i32 2, i32 -1, i32 7, i32 5, <1 x i32> %x)
  call void @llvm.zgpu.store.uav.i32.v2i32(i32 2, i32 -1, i32 7, i32 6, <2 x i32> %yz)
  ret void
}

; Nothing moves past a write that it could meet, or past the end of an invocation.
; CHECK-LABEL: @kept_apart(
; CHECK-NOT: <2 x
; CHECK: ret
define <1 x float> @kept_apart(<1 x i32> %x, i1 %done) {
  %a = call <1 x float> @llvm.zgpu.load.uav.v1f32.i32(i32 2, i32 -1, i32 7, i32 0)
  call void @llvm.zgpu.store.uav.i32.v1i32(i32 2, i32 -1, i32 8, i32 0, <1 x i32> %x)
  %b = call <1 x float> @llvm.zgpu.load.uav.v1f32.i32(i32 2, i32 -1, i32 7, i32 1)
  call void @llvm.zgpu.store.uav.i32.v1i32(i32 2, i32 -1, i32 8, i32 1, <1 x i32> %x)
  call void @llvm.zgpu.kill(i1 %done)
  call void @llvm.zgpu.store.uav.i32.v1i32(i32 2, i32 -1, i32 8, i32 2, <1 x i32> %x)
  %sum = fsub <1 x float> %a, %b
  ret <1 x float> %sum
}

declare <1 x half> @llvm.zgpu.load.uav.v1f16.i32(i32, i32, i32, i32)

; So do halves. Words have places of their own.
; CHECK-LABEL: @halves(
; CHECK: call <2 x half> @llvm.zgpu.load.uav.v2f16.i32(i32 2, i32 -1, i32 7, i32 %i)
; CHECK: call <1 x float> @llvm.zgpu.load.uav.v1f32.i32(i32 2, i32 -1, i32 7, i32 %two)
; CHECK: ret
define half @halves(i32 %i) {
  %a = call <1 x half> @llvm.zgpu.load.uav.v1f16.i32(i32 2, i32 -1, i32 7, i32 %i)
  %one = add i32 %i, 1
  %b = call <1 x half> @llvm.zgpu.load.uav.v1f16.i32(i32 2, i32 -1, i32 7, i32 %one)
  %two = add i32 %i, 2
  %c = call <1 x float> @llvm.zgpu.load.uav.v1f32.i32(i32 2, i32 -1, i32 7, i32 %two)
  %d = fptrunc <1 x float> %c to <1 x half>
  %ab = fsub <1 x half> %a, %b
  %all = fsub <1 x half> %ab, %d
  %sum = extractelement <1 x half> %all, i32 0
  ret half %sum
}

; Words that change in place: each read asks for others than those that have been written.
; CHECK-LABEL: @in_place(
; CHECK: call <2 x i32> @llvm.zgpu.load.uav.v2i32
; CHECK-NOT: load.uav
; CHECK: call void @llvm.zgpu.store.uav.i32.v2i32
; CHECK-NEXT: ret
define void @in_place(i32 %i, <1 x i32> %x) {
  %a = call <1 x i32> @llvm.zgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 7, i32 %i)
  %ax = add <1 x i32> %a, %x
  call void @llvm.zgpu.store.uav.i32.v1i32(i32 2, i32 -1, i32 7, i32 %i, <1 x i32> %ax)
  %one = add i32 %i, 1
  %b = call <1 x i32> @llvm.zgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 7, i32 %one)
  %bx = add <1 x i32> %b, %x
  call void @llvm.zgpu.store.uav.i32.v1i32(i32 2, i32 -1, i32 7, i32 %one, <1 x i32> %bx)
  ret void
}

; A sum of products isn't memory.
; CHECK-LABEL: @products(
; CHECK: call <2 x i32> @llvm.zgpu.load.uav.v2i32
; CHECK-NOT: load.uav
; CHECK: ret
define i32 @products(i32 %i, i32 %x) {
  %a = call <1 x i32> @llvm.zgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 7, i32 %i)
  %aw = extractelement <1 x i32> %a, i32 0
  %ax = call i32 @llvm.zgpu.dot.product.acc(i32 7, i32 %aw, i32 %x, i32 0)
  %one = add i32 %i, 1
  %b = call <1 x i32> @llvm.zgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 7, i32 %one)
  %bw = extractelement <1 x i32> %b, i32 0
  %bx = call i32 @llvm.zgpu.dot.product.acc(i32 7, i32 %bw, i32 %x, i32 %ax)
  ret i32 %bx
}

; Buffer 5 overlaps no other one; 6 may be 7.
; CHECK-LABEL: @copy(
; CHECK: call <2 x i32> @llvm.zgpu.load.uav.v2i32{{.*}} i32 5,
; CHECK: call <1 x i32> @llvm.zgpu.load.uav.v1i32{{.*}} i32 6,
; CHECK: call <1 x i32> @llvm.zgpu.load.uav.v1i32{{.*}} i32 6,
define void @copy(i32 %i) {
  %a = call <1 x i32> @llvm.zgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 5, i32 %i)
  call void @llvm.zgpu.store.uav.i32.v1i32(i32 2, i32 -1, i32 7, i32 %i, <1 x i32> %a)
  %one = add i32 %i, 1
  %b = call <1 x i32> @llvm.zgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 5, i32 %one)
  call void @llvm.zgpu.store.uav.i32.v1i32(i32 2, i32 -1, i32 7, i32 %one, <1 x i32> %b)
  %c = call <1 x i32> @llvm.zgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 6, i32 %i)
  call void @llvm.zgpu.store.uav.i32.v1i32(i32 2, i32 -1, i32 7, i32 %i, <1 x i32> %c)
  %d = call <1 x i32> @llvm.zgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 6, i32 %one)
  call void @llvm.zgpu.store.uav.i32.v1i32(i32 2, i32 -1, i32 7, i32 %one, <1 x i32> %d)
  ret void
}
!zgpu.unaliased.buffers = !{!0}
!0 = !{i32 0, i32 5}
