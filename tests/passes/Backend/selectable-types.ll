; RUN: zgpu-run -run-pass=SelectableTypes %s | FileCheck %s
;
; What selection has no registers or instructions for. Whether the results are right is tested with
; random functions; here is what becomes of memory, votes and switches.

target datalayout = "e-p:32:32-p4:64:64"
declare i1 @llvm.zgpu.getone()

; CHECK-LABEL: @structures(
; CHECK-NOT: insertvalue
; CHECK: [[B:%.*]] = load float, {{.*}}, align 4
; CHECK-NOT: insertvalue
; CHECK: ret float [[B]]
define float @structures({i16, float} addrspace(1)* %p) {
  %s = load {i16, float}, {i16, float} addrspace(1)* %p, align 8
  %b = extractvalue {i16, float} %s, 1
  ret float %b
}

; CHECK-LABEL: @long_vectors(
; CHECK: load <4 x i32>
; CHECK: load <4 x i32>
; CHECK-NOT: load
; CHECK: store <8 x i32>
define void @long_vectors(<8 x i32> addrspace(1)* %p) {
  %v = load <8 x i32>, <8 x i32> addrspace(1)* %p, align 32
  %w = mul <8 x i32> %v, %v
  store <8 x i32> %w, <8 x i32> addrspace(1)* %p, align 32
  ret void
}

; Only the branch of its own block can use the vote; others get a value that tells the fibers apart.
; CHECK-LABEL: @votes(
; CHECK: [[G:%.*]] = call i1 @llvm.zgpu.getone()
; CHECK-NEXT: br i1 [[G]], label %chosen, label %[[JOIN:.*]]
; CHECK: [[JOIN]]:
; CHECK-NEXT: [[P:%.*]] = phi i1 [ true, %chosen ], [ false, %0 ]
; CHECK-NEXT: select i1 [[P]]
define i32 @votes(i32 %x) {
  %g = call i1 @llvm.zgpu.getone()
  %r = select i1 %g, i32 %x, i32 0
  ret i32 %r
}

; CHECK-LABEL: @wide_switch(
; CHECK: switch i32 {{%.*}}, label %other [
; CHECK-NEXT: i32 0, label %one
define i32 @wide_switch(i64 %x) {
  switch i64 %x, label %other [ i64 1099511627776, label %one ]
one:
  ret i32 1
other:
  ret i32 2
}

; Bits are turned round in the word that they come from.
; CHECK-LABEL: @reversed(
; CHECK-NEXT: [[R:%.*]] = call i32 @llvm.bitreverse.i32(i32 %x)
; CHECK-NEXT: [[S:%.*]] = lshr i32 [[R]], 26
; CHECK-NEXT: ret i32 [[S]]
define i32 @reversed(i32 %x) {
  %short = trunc i32 %x to i6
  %turned = call i6 @llvm.bitreverse.i6(i6 %short)
  %wide = zext i6 %turned to i32
  ret i32 %wide
}
declare i6 @llvm.bitreverse.i6(i6)

; CHECK-LABEL: @reversed_half(
; CHECK-NEXT: [[R:%.*]] = call i32 @llvm.bitreverse.i32(i32 %x)
; CHECK-NEXT: lshr i32 [[R]], 16
define i32 @reversed_half(i32 %x) {
  %short = trunc i32 %x to i16
  %turned = call i16 @llvm.bitreverse.i16(i16 %short)
  %wide = zext i16 %turned to i32
  ret i32 %wide
}
declare i16 @llvm.bitreverse.i16(i16)

; Arithmetic on a few bits of a word is done in the word, and cleaned once.
; CHECK-LABEL: @few_bits(
; CHECK-NEXT: [[S:%.*]] = shl i32 %x, 2
; CHECK-NEXT: [[A:%.*]] = add i32 [[S]], 4
; CHECK-NEXT: [[M:%.*]] = and i32 [[A]], 31
; CHECK-NEXT: ret i32 [[M]]
define i32 @few_bits(i32 %x) {
  %short = trunc i32 %x to i5
  %shifted = shl i5 %short, 2
  %sum = add i5 %shifted, 4
  %wide = zext i5 %sum to i32
  ret i32 %wide
}

; CHECK-LABEL: @fill(
; CHECK-COUNT-2: store i32 117901063,
; CHECK: call void @llvm.memset{{.*}}, i8 7, i32 1,
define void @fill(i8* align 4 %p) {
  call void @llvm.memset.p0i8.i32(i8* align 4 %p, i8 7, i32 9, i1 false)
  ret void
}
declare void @llvm.memset.p0i8.i32(i8*, i8, i32, i1)

; What LLVM has a name of its own for.
; CHECK-LABEL: @floats(
; CHECK: [[X:%.*]] = extractelement {{.*}} i32 0
; CHECK: [[R:%.*]] = call float @llvm.zgpu.roundne.f32(float [[X]])
; CHECK: [[M:%.*]] = fmul float {{.*}}, %a
; CHECK: [[S:%.*]] = fadd float [[M]], %a
; CHECK: fadd float [[S]],
; CHECK: fadd float
; CHECK-NEXT: fmul float {{.*}}, 1.0
; CHECK-NEXT: ret float
define float @floats(<2 x float> %x, float %a) {
  %r = call <2 x float> @llvm.rint.v2f32(<2 x float> %x)
  %r0 = extractelement <2 x float> %r, i32 0
  %m = call float @llvm.fmuladd.f32(float %r0, float %a, float %a)
  %s = call float @llvm.vector.reduce.fadd.v2f32(float %m, <2 x float> %r)
  %c = call float @llvm.canonicalize.f32(float %s)
  ret float %c
}
declare float @llvm.canonicalize.f32(float)
declare <2 x float> @llvm.rint.v2f32(<2 x float>)
declare float @llvm.fmuladd.f32(float, float, float)
declare float @llvm.vector.reduce.fadd.v2f32(float, <2 x float>)

; CHECK-LABEL: @wide_address(
; CHECK: inttoptr (i64 4294959104 to i32 addrspace(4)*)
define i32 @wide_address() {
  %p = inttoptr i32 -8192 to i32 addrspace(4)*
  %x = load i32, i32 addrspace(4)* %p
  ret i32 %x
}

; The number of bytes is a word in every loop.
; CHECK-LABEL: @copies(
; CHECK: [[N:%.*]] = trunc i64 %n to i32
; CHECK: icmp ult i32 {{.*}}, [[N]]
define void @copies(i8 addrspace(1)* %to, i8 addrspace(1)* %from, i64 %n) {
  call void @llvm.memcpy.p1i8.p1i8.i64(i8 addrspace(1)* %to, i8 addrspace(1)* %from, i64 %n, i1 false)
  ret void
}
declare void @llvm.memcpy.p1i8.p1i8.i64(i8 addrspace(1)*, i8 addrspace(1)*, i64, i1)

; CHECK-LABEL: @only_flag(
; CHECK: [[F:%.*]] = extractelement <1 x i1> %x, i32 0
; CHECK: ret i1 [[F]]
define i1 @only_flag(<1 x i1> %x) {
  %f = bitcast <1 x i1> %x to i1
  ret i1 %f
}

; A byte of a long vector's element; there is no type for the vector of all bytes.
; CHECK-LABEL: @byte_of_long_vector
; CHECK: %[[ELEMENT:.*]] = extractelement <24 x i32> %v, i32 4
; CHECK-NEXT: lshr i32 %[[ELEMENT]], 8
; CHECK-NOT: <96 x i8>
; CHECK: ret
define i8 @byte_of_long_vector(<24 x i32> %v) {
  %bytes = bitcast <24 x i32> %v to <96 x i8>
  %byte = extractelement <96 x i8> %bytes, i64 17
  ret i8 %byte
}

; There is a type for these bytes, but there are too few registers.
; CHECK-LABEL: @byte_of_longest_vector
; CHECK: extractelement <64 x i16> %v, i32 14
; CHECK-NOT: <128 x i8>
; CHECK: ret
define i8 @byte_of_longest_vector(<64 x i16> %v) {
  %bytes = bitcast <64 x i16> %v to <128 x i8>
  %byte = extractelement <128 x i8> %bytes, i64 28
  ret i8 %byte
}

; What stands above an odd integer in its register is no zero, though the extension looks like it.
; CHECK-LABEL: @above_odd_integer(
; CHECK: [[C:%.*]] = zext i24 %s to i32
; CHECK-NEXT: [[D:%.*]] = and i32 [[C]], 16777215
; CHECK-NEXT: [[X:%.*]] = xor i32 [[D]], 65535
; CHECK-NEXT: ret i32 [[X]]
define i32 @above_odd_integer(i1 %c, i32 %x, i32 %y) {
  %a = trunc i32 %x to i24
  %b = trunc i32 %y to i24
  %s = select i1 %c, i24 %a, i24 %b
  %r = xor i24 %s, 65535
  %z = zext i24 %r to i32
  ret i32 %z
}
