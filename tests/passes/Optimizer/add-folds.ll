; RUN: zgpu-run -run-pass=instcombine,add-folds %s | FileCheck %s --check-prefixes=CHECK,NARROW
; RUN: sed 's/^;FLAG //' %s | zgpu-run -run-pass=instcombine,add-folds - | FileCheck %s --check-prefixes=CHECK,WIDE

target triple = "q100v1-mobile-win32"
!zgpu.has.coop.mat = !{}
;FLAG !llvm.module.flags = !{!0}
;FLAG !0 = !{i32 1, !"zgpu.has.i64.capability", i32 1}

declare <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32, i32, i32, i32)

; CHECK-LABEL: @disjoint
; NARROW: add {{.*}}i64
; WIDE:   or i64
; CHECK:  or i32
define i64 @disjoint(i64 %x, i64 %y, i32 %z, i32* %p) {
  %a = and i64 %x, 65280
  %b = and i64 %y, 255
  %sum = add i64 %a, %b
  %c = and i32 %z, 65280
  %narrow = add i32 %c, 3
  store i32 %narrow, i32* %p
  ret i64 %sum
}

; Only operand 3 is an address.
; CHECK-LABEL: @address
; CHECK: [[SUM:%.*]] = add i32 {{.*}}, 3
; CHECK: call {{.*}}(i32 0, i32 0, i32 0, i32 [[SUM]])
; CHECK: [[OR:%.*]] = or i32 {{.*}}, 5
; CHECK: call {{.*}}(i32 0, i32 0, i32 [[OR]], i32 0)
define <4 x i32> @address(i32 %x) {
  %a = and i32 %x, 65280
  %sum = add i32 %a, 3
  %v = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 0, i32 0, i32 0, i32 %sum)
  %other = add i32 %a, 5
  %w = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 0, i32 0, i32 %other, i32 0)
  %r = xor <4 x i32> %v, %w
  ret <4 x i32> %r
}

; The load comes before the store that changes the memory.
; CHECK-LABEL: @halves
; CHECK:      [[P:%.*]] = bitcast <4 x i16>* %p to <2 x i32>*
; CHECK-NEXT: [[WHOLE:%.*]] = load <2 x i32>, <2 x i32>* [[P]], align 8
; CHECK-NEXT: store
; CHECK-NEXT: ret <2 x i32> [[WHOLE]]
define <2 x i32> @halves(<4 x i16>* %p) {
  %v = load <4 x i16>, <4 x i16>* %p, align 8
  store <4 x i16> zeroinitializer, <4 x i16>* %p, align 8
  %w = zext <4 x i16> %v to <4 x i32>
  %low = shufflevector <4 x i32> %w, <4 x i32> poison, <2 x i32> <i32 0, i32 2>
  %high = shufflevector <4 x i32> %w, <4 x i32> poison, <2 x i32> <i32 1, i32 3>
  %shifted = shl <2 x i32> %high, <i32 16, i32 16>
  %sum = add <2 x i32> %low, %shifted
  ret <2 x i32> %sum
}

; The halves of other numbers.
; CHECK-LABEL: @swapped
; CHECK-NOT: load <2 x i32>
define <2 x i32> @swapped(<4 x i16>* %p) {
  %v = load <4 x i16>, <4 x i16>* %p, align 8
  %w = zext <4 x i16> %v to <4 x i32>
  %low = shufflevector <4 x i32> %w, <4 x i32> poison, <2 x i32> <i32 1, i32 3>
  %high = shufflevector <4 x i32> %w, <4 x i32> poison, <2 x i32> <i32 0, i32 2>
  %shifted = shl <2 x i32> %high, <i32 16, i32 16>
  %sum = add <2 x i32> %low, %shifted
  ret <2 x i32> %sum
}
