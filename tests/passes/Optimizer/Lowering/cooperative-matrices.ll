; RUN: zgpu-run -chip=q100v1 -run-pass=LowerCooperativeMatrices %s | FileCheck %s

; 8 x 8 elements, one in each of 64 lanes. The second matrix stands column by column.

declare <64 x float> @llvm.zgpu.coopmat.load.v64f32.p1f32(i64, float addrspace(1)*, i32, i32)
declare <64 x float> @llvm.zgpu.coopmat.layout.annotate.v64f32(i64, i32, i32, i32, <64 x float>)
declare <64 x float> @llvm.zgpu.coopmat.muladd.v64f32.v64f32.v64f32.v64f32(i64, <64 x float>, <64 x float>, <64 x float>)
declare void @llvm.zgpu.coopmat.store.p1f32.v64f32(i64, float addrspace(1)*, i32, i32, <64 x float>)

; CHECK-LABEL: define void @main
; CHECK: %[[ID:.*]] = call i32 @llvm.zgpu.get.fiber.id()
; CHECK: %[[LANE:.*]] = and i32 %[[ID]], 63
; CHECK: %[[ROW:.*]] = lshr i32 %[[LANE]], 3
; CHECK: %[[COLUMN:.*]] = and i32 %[[LANE]], 7
; CHECK: mul i32 %[[ROW]], %stride
; CHECK: load float
; CHECK: mul i32 %{{.*}}, 8
; CHECK: load float
; A row of one and a column of the other, element by element.
; CHECK-COUNT-16: call float @llvm.zgpu.subgroup.fshuffle
; CHECK-NOT: fshuffle
; CHECK: store float
; CHECK-NOT: coopmat.{{[a-z]*}}.
; CHECK: ret void
define void @main(float addrspace(1)* %a, float addrspace(1)* %b, i32 %stride) {
  %x = call <64 x float> @llvm.zgpu.coopmat.load.v64f32.p1f32(i64 0, float addrspace(1)* %a, i32 %stride, i32 0)
  %ax = call <64 x float> @llvm.zgpu.coopmat.layout.annotate.v64f32(i64 12, i32 8, i32 8, i32 undef, <64 x float> %x)
  %y = call <64 x float> @llvm.zgpu.coopmat.load.v64f32.p1f32(i64 0, float addrspace(1)* %b, i32 8, i32 1)
  %ay = call <64 x float> @llvm.zgpu.coopmat.layout.annotate.v64f32(i64 13, i32 8, i32 8, i32 undef, <64 x float> %y)
  %az = call <64 x float> @llvm.zgpu.coopmat.layout.annotate.v64f32(i64 14, i32 8, i32 8, i32 undef, <64 x float> zeroinitializer)
  %p = call <64 x float> @llvm.zgpu.coopmat.muladd.v64f32.v64f32.v64f32.v64f32(i64 0, <64 x float> %ax, <64 x float> %ay, <64 x float> %az)
  %ap = call <64 x float> @llvm.zgpu.coopmat.layout.annotate.v64f32(i64 14, i32 8, i32 8, i32 undef, <64 x float> %p)
  call void @llvm.zgpu.coopmat.store.p1f32.v64f32(i64 0, float addrspace(1)* %a, i32 8, i32 0, <64 x float> %ap)
  ret void
}

; 16 x 16 bytes with signs: a lane has a word of the right factor already, and gets one of the left. Then it takes four steps.
declare <64 x i16> @llvm.zgpu.coopmat.layout.annotate.v64i16(i64, i32, i32, i32, <64 x i16>)
declare <64 x i32> @llvm.zgpu.coopmat.layout.annotate.v64i32(i64, i32, i32, i32, <64 x i32>)
declare <64 x i32> @llvm.zgpu.coopmat.muladd.v64i32.v64i16.v64i16.v64i32(i64, <64 x i16>, <64 x i16>, <64 x i32>)
; CHECK-LABEL: define <64 x i32> @bytes
; CHECK-COUNT-4: call i32 @llvm.zgpu.subgroup.ishuffle{{.*}}, i32 undef, i32 5,
; CHECK-NOT: dot.product
; CHECK-COUNT-2: call i32 @llvm.zgpu.subgroup.ishuffle
; CHECK: call i32 @llvm.zgpu.dot.product.acc(i32 3,
; CHECK-COUNT-15: call i32 @llvm.zgpu.dot.product.acc(i32 3,
; CHECK-NOT: dot.product
define <64 x i32> @bytes(<64 x i16> %a, <64 x i16> %b, <64 x i32> %c) {
  %x = call <64 x i16> @llvm.zgpu.coopmat.layout.annotate.v64i16(i64 20, i32 16, i32 16, i32 undef, <64 x i16> %a)
  %y = call <64 x i16> @llvm.zgpu.coopmat.layout.annotate.v64i16(i64 21, i32 16, i32 16, i32 undef, <64 x i16> %b)
  %z = call <64 x i32> @llvm.zgpu.coopmat.layout.annotate.v64i32(i64 30, i32 16, i32 16, i32 undef, <64 x i32> %c)
  %p = call <64 x i32> @llvm.zgpu.coopmat.muladd.v64i32.v64i16.v64i16.v64i32(i64 15, <64 x i16> %x, <64 x i16> %y, <64 x i32> %z)
  ret <64 x i32> %p
}

; Two products with the same left factor exchange it once, and the first is computed where the second stands. The third
; reads a result, so it has to wait.
; CHECK-LABEL: define <64 x float> @row_of_tiles
; CHECK-COUNT-24: call float @llvm.zgpu.subgroup.fshuffle
; CHECK-NOT: fshuffle
; CHECK: fadd <64 x float>
; CHECK-COUNT-16: call float @llvm.zgpu.subgroup.fshuffle
; CHECK-NOT: fshuffle
define <64 x float> @row_of_tiles(<64 x float> %x, <64 x float> %y, <64 x float> %z, <64 x float> %start) {
  %a = call <64 x float> @llvm.zgpu.coopmat.layout.annotate.v64f32(i64 12, i32 8, i32 8, i32 undef, <64 x float> %x)
  %b = call <64 x float> @llvm.zgpu.coopmat.layout.annotate.v64f32(i64 13, i32 8, i32 8, i32 undef, <64 x float> %y)
  %c = call <64 x float> @llvm.zgpu.coopmat.layout.annotate.v64f32(i64 14, i32 8, i32 8, i32 undef, <64 x float> %start)
  %p = call <64 x float> @llvm.zgpu.coopmat.muladd.v64f32.v64f32.v64f32.v64f32(i64 0, <64 x float> %a, <64 x float> %b, <64 x float> %c)
  %d = call <64 x float> @llvm.zgpu.coopmat.layout.annotate.v64f32(i64 13, i32 8, i32 8, i32 undef, <64 x float> %z)
  %q = call <64 x float> @llvm.zgpu.coopmat.muladd.v64f32.v64f32.v64f32.v64f32(i64 0, <64 x float> %a, <64 x float> %d, <64 x float> %c)
  %sum = fadd <64 x float> %p, %q
  %e = call <64 x float> @llvm.zgpu.coopmat.layout.annotate.v64f32(i64 14, i32 8, i32 8, i32 undef, <64 x float> %sum)
  %r = call <64 x float> @llvm.zgpu.coopmat.muladd.v64f32.v64f32.v64f32.v64f32(i64 0, <64 x float> %a, <64 x float> %d, <64 x float> %e)
  ret <64 x float> %r
}

; Registers have no room for two sums of 64 x 64 elements, so the first product doesn't move to the second one.
declare void @between()
; CHECK-LABEL: define <64 x float> @large_tiles
; CHECK: call float @llvm.zgpu.subgroup.fshuffle
; CHECK: call void @between()
define <64 x float> @large_tiles(<64 x float> %x, <64 x float> %y, <64 x float> %start) {
  %a = call <64 x float> @llvm.zgpu.coopmat.layout.annotate.v64f32(i64 12, i32 64, i32 8, i32 undef, <64 x float> %x)
  %b = call <64 x float> @llvm.zgpu.coopmat.layout.annotate.v64f32(i64 13, i32 8, i32 64, i32 undef, <64 x float> %y)
  %c = call <64 x float> @llvm.zgpu.coopmat.layout.annotate.v64f32(i64 14, i32 64, i32 64, i32 undef, <64 x float> %start)
  %p = call <64 x float> @llvm.zgpu.coopmat.muladd.v64f32.v64f32.v64f32.v64f32(i64 0, <64 x float> %a, <64 x float> %b, <64 x float> %c)
  call void @between()
  %q = call <64 x float> @llvm.zgpu.coopmat.muladd.v64f32.v64f32.v64f32.v64f32(i64 0, <64 x float> %a, <64 x float> %b, <64 x float> %c)
  %sum = fadd <64 x float> %p, %q
  ret <64 x float> %sum
}

; A loop over the 16 elements that each lane has becomes a straight line: an index picks no register.
; CHECK-LABEL: define void @each_element
; CHECK: icmp ult i32 %next, 16
; CHECK-NEXT: br i1 %{{.*}}, label %loop, label %end, !llvm.loop ![[LOOP:[0-9]+]]
; CHECK: ![[LOOP]] = distinct !{![[LOOP]], ![[FULL:[0-9]+]]}
; CHECK: ![[FULL]] = !{!"llvm.loop.unroll.full"
declare i32 @llvm.zgpu.coopmat.get.depth(i32, i32, i32, i32, i32)
define void @each_element([64 x float]* %matrix) {
  %length = call i32 @llvm.zgpu.coopmat.get.depth(i32 3, i32 32, i32 32, i32 2, i32 3)
  br label %loop
loop:
  %i = phi i32 [ 0, %0 ], [ %next, %loop ]
  %element = getelementptr [64 x float], [64 x float]* %matrix, i32 0, i32 %i
  store float 1.0, float* %element
  %next = add i32 %i, 1
  %more = icmp ult i32 %next, %length
  br i1 %more, label %loop, label %end
end:
  ret void
}
