; RUN: zgpu-run -run-pass=wide-arrays %s | FileCheck %s

!zgpu.allow.fp.conv.folding = !{}

; CHECK-LABEL: define half @small
; CHECK: [[A:%.*]] = alloca [8 x <2 x float>]
; CHECK: [[P:%.*]] = getelementptr inbounds [8 x <2 x float>], [8 x <2 x float>]* [[A]], i32 0, i32 %i
; CHECK: [[W:%.*]] = fpext <2 x half> %x to <2 x float>, !reassoc
; CHECK: store <2 x float> [[W]], <2 x float>* [[P]]
; CHECK: [[Q:%.*]] = getelementptr [8 x <2 x float>], [8 x <2 x float>]* [[A]], i32 0, i32 1, i32 1
; CHECK: [[V:%.*]] = load float, float* [[Q]]
; CHECK: fptrunc float [[V]] to half, !reassoc
define half @small(<2 x half> %x, i32 %i) {
  %a = alloca [8 x <2 x half>]
  %p = getelementptr inbounds [8 x <2 x half>], [8 x <2 x half>]* %a, i32 0, i32 %i
  store <2 x half> %x, <2 x half>* %p
  %q = getelementptr [8 x <2 x half>], [8 x <2 x half>]* %a, i32 0, i32 1, i32 1
  %v = load half, half* %q
  ret half %v
}

; The variable of a function that was taken in lives for a while.
; CHECK-LABEL: define half @taken_in
; CHECK: [[A:%.*]] = alloca [2 x float]
; CHECK: [[M:%.*]] = bitcast [2 x float]* [[A]] to i8*
; CHECK: call void @llvm.lifetime.start.p0i8(i64 8, i8* [[M]])
; CHECK: store float
define half @taken_in(half %x, i32 %i) {
  %a = alloca [2 x half]
  %m = bitcast [2 x half]* %a to i8*
  call void @llvm.lifetime.start.p0i8(i64 4, i8* %m)
  %p = getelementptr [2 x half], [2 x half]* %a, i32 0, i32 %i
  store half %x, half* %p
  %v = load half, half* %p
  call void @llvm.lifetime.end.p0i8(i64 4, i8* %m)
  ret half %v
}
declare void @llvm.lifetime.start.p0i8(i64, i8*)
declare void @llvm.lifetime.end.p0i8(i64, i8*)

declare void @look(i8*)

; CHECK-LABEL: define void @large_and_known
; CHECK: alloca [65 x half]
; CHECK: alloca [8 x half]
define void @large_and_known(half %x, i32 %i) {
  %a = alloca [65 x half]
  %b = alloca [8 x half]
  %p = getelementptr [65 x half], [65 x half]* %a, i32 0, i32 %i
  store half %x, half* %p
  %c = bitcast [8 x half]* %b to i8*
  call void @look(i8* %c)
  ret void
}

; Other members keep their types.
; CHECK-LABEL: define float @structure
; CHECK: [[S:%.*]] = alloca { i32, [2 x float] }
; CHECK: [[V:%.*]] = alloca <3 x float>
; CHECK: [[N:%.*]] = getelementptr { i32, [2 x float] }, { i32, [2 x float] }* [[S]], i32 0, i32 0
; CHECK: store i32 %i, i32* [[N]]
; CHECK: getelementptr { i32, [2 x float] }, { i32, [2 x float] }* [[S]], i32 0, i32 1, i32 %i
; CHECK: getelementptr <3 x float>, <3 x float>* [[V]], i32 0, i32 %i
define float @structure(half %x, i32 %i) {
  %s = alloca { i32, [2 x half] }
  %v = alloca <3 x half>
  %n = getelementptr { i32, [2 x half] }, { i32, [2 x half] }* %s, i32 0, i32 0
  store i32 %i, i32* %n
  %p = getelementptr { i32, [2 x half] }, { i32, [2 x half] }* %s, i32 0, i32 1, i32 %i
  store half %x, half* %p
  %q = getelementptr <3 x half>, <3 x half>* %v, i32 0, i32 %i
  %h = load half, half* %q
  %f = fpext half %h to float
  ret float %f
}

; What points to its own type has no end.
%node = type { half, %node* }
; CHECK-LABEL: define void @list
; CHECK: alloca { float, %node* }
define void @list(half %x) {
  %n = alloca %node
  %p = getelementptr %node, %node* %n, i32 0, i32 0
  store half %x, half* %p
  ret void
}

; Readers say whether integers have a sign.
; CHECK-LABEL: define i32 @integers
; CHECK: alloca [8 x i32]
; CHECK: alloca [8 x i32]
; CHECK: sext i16 %x to i32
; CHECK: zext i16 %x to i32
; CHECK: trunc i32 {{.*}} to i16
define i32 @integers(i16 %x, i32 %i) {
  %a = alloca [8 x i16]
  %b = alloca [8 x i16]
  %p = getelementptr [8 x i16], [8 x i16]* %a, i32 0, i32 %i
  %q = getelementptr [8 x i16], [8 x i16]* %b, i32 0, i32 %i
  store i16 %x, i16* %p
  store i16 %x, i16* %q
  %v = load i16, i16* %q
  %w = zext i16 %v to i32
  %k = load i16, i16* %p
  %l = add i16 %k, 1
  %m = sext i16 %l to i32
  %r = add i32 %m, %w
  ret i32 %r
}
