; RUN: zgpu-run -run-pass=SelectableTypes,ZGPUEmulate %s | FileCheck %s
; RUN: zgpu-run -disable-I64Emulation -run-pass=ZGPUEmulate %s | FileCheck --check-prefix=OFF %s
;
; 64-bit integers become pairs of words. Whether the results are right is tested by running modules.

target datalayout = "e-p:32:32-p4:64:64"

; Words travel alone wherever one is enough, and no 64-bit value is left in a loop.
; CHECK-LABEL: @words(
; CHECK: phi i32
; CHECK-NEXT: phi i32
; CHECK-NOT: i64
; CHECK: icmp slt i32 {{.*}}, 0
; CHECK-NOT: i64
; CHECK: ret i32
define i32 @words(i32 %a, i32 %n) {
  %start = sext i32 %a to i64
  br label %loop
loop:
  %x = phi i64 [ %start, %0 ], [ %next, %loop ]
  %turned = call i64 @llvm.fshl.i64(i64 %x, i64 %x, i64 55)
  %is.negative = icmp slt i64 %turned, 0
  %flipped = xor i64 %turned, -1
  %next = select i1 %is.negative, i64 %flipped, i64 %turned
  %again = icmp ugt i64 %next, 1234567890123
  br i1 %again, label %loop, label %end
end:
  %high = lshr i64 %next, 32
  %r = trunc i64 %high to i32
  ret i32 %r
}
declare i64 @llvm.fshl.i64(i64, i64, i64)

; The upper word of a counter that only ever goes into words isn't counted.
; CHECK-LABEL: @counter(
; CHECK: phi i32
; CHECK-NOT: phi
; CHECK: ret i32
define i32 @counter(i32 %n) {
  br label %loop
loop:
  %i = phi i64 [ 0, %0 ], [ %next, %loop ]
  %next = add i64 %i, 3
  %word = trunc i64 %next to i32
  %again = icmp ult i32 %word, %n
  br i1 %again, label %loop, label %end
end:
  ret i32 %word
}

; What needs its 64 bits gets them once, behind the definition.
; CHECK-LABEL: @atomic(
; CHECK: [[Y:%.*]] = bitcast <2 x i32> %y_v to i64
; CHECK: atomicrmw add i64 addrspace(1)* %p, i64 [[Y]]
; CHECK: atomicrmw max i64 addrspace(1)* %p, i64 [[Y]]
; CHECK: load atomic i64
define i64 @atomic(i64 addrspace(1)* %p, i64 %x) {
  %y = mul i64 %x, 7
  %old = atomicrmw add i64 addrspace(1)* %p, i64 %y seq_cst
  %older = atomicrmw max i64 addrspace(1)* %p, i64 %y seq_cst
  %now = load atomic i64, i64 addrspace(1)* %p seq_cst, align 8
  %sum = add i64 %old, %now
  ret i64 %sum
}

; Integers of 33 to 63 bits are pairs, too.
; CHECK-LABEL: @odd(
; CHECK: [[HIGH:%.*]] = select i1 %c, i32 %x_1, i32 %z_1
; CHECK: and i32 [[HIGH]], 255
define i64 @odd(i64 %x, i40 %z) {
  %y = trunc i64 %x to i40
  %c = icmp eq i64 %x, 0
  %s = select i1 %c, i40 %y, i40 %z
  %w = zext i40 %s to i64
  ret i64 %w
}

; CHECK-LABEL: @broadcast(
; CHECK: [[V:%.*]] = tail call <2 x i32> @llvm.zgpu.sub.group.broadcast.int.v2i32(<2 x i32> %y_v, i32 3, i32 0)
; CHECK: extractelement <2 x i32> [[V]], i32 1
define i32 @broadcast(i64 %x) {
  %y = add i64 %x, 1
  %b = call i64 @llvm.zgpu.sub.group.broadcast.int.i64(i64 %y, i32 3, i32 0)
  %h = lshr i64 %b, 32
  %w = trunc i64 %h to i32
  ret i32 %w
}
declare i64 @llvm.zgpu.sub.group.broadcast.int.i64(i64, i32, i32)

; CHECK-LABEL: @absolute(
; CHECK: [[MASK:%.*]] = ashr i32 %x_1, 31
; CHECK: xor i32 %x_0, [[MASK]]
define i64 @absolute(i64 %x) {
  %a = call i64 @llvm.zgpu.iabsneg.i64(i64 %x, i32 0)
  ret i64 %a
}
declare i64 @llvm.zgpu.iabsneg.i64(i64, i32)

; CHECK-LABEL: @dot(
; CHECK: [[P:%.*]] = fmul float
; CHECK: [[Q:%.*]] = call float @llvm.zgpu.mad.f32({{.*}}, float [[P]])
; CHECK-NEXT: ret float [[Q]]
define float @dot(<2 x float> %x) {
  %d = call float @llvm.zgpu.dp2(<2 x float> %x, <2 x float> %x)
  ret float %d
}
declare float @llvm.zgpu.dp2(<2 x float>, <2 x float>)

; Late passes can bring new divisions.
; CHECK-LABEL: @division(
; CHECK: phi i32
; CHECK-NOT: = udiv
; CHECK: ret i64
define i64 @division(i64 %a, i64 %b) {
  %q = udiv i64 %a, %b
  ret i64 %q
}

; A function without 64-bit integers stays as it is, also one that indexes with them.
; CHECK-LABEL: @narrow(
; CHECK-NEXT: extractelement <2 x i32> %v, i64 1
; OFF-LABEL: @narrow(
define i32 @narrow(<2 x i32> %v) {
  %e = extractelement <2 x i32> %v, i64 1
  ret i32 %e
}

; Conversions are always expanded.
; OFF-LABEL: @convert(
; OFF-NOT: fptoui {{.*}} to i64
; OFF: add i64
define i64 @convert(float %f) {
  %x = fptoui float %f to i64
  %y = add i64 %x, 1
  ret i64 %y
}

; A number that turns by any amount needs no remainder of 64 bits.
; CHECK-LABEL: @turn(
; CHECK-NOT: {{udiv|urem}}
; CHECK: ret i64
; OFF-LABEL: @turn(
define i64 @turn(i64 %x, i64 %n) {
  %turned = call i64 @llvm.fshl.i64(i64 %x, i64 %x, i64 %n)
  ret i64 %turned
}
