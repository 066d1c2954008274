; RUN: zgpu-run -chip=q100v1 -run-pass=UnifiedExpansion %s | FileCheck %s

declare i32 @llvm.zgpu.dot.product.acc(i32, i32, i32, i32)
declare i32 @llvm.zgpu.msad(i32, i32, i32)
declare i8 @llvm.zgpu.subgroup.reduce.int.i8(i32, i8, i8)

; The second factor has signs: what its highest bits add to the product counts the other way.
; CHECK-LABEL: define i32 @dot
; CHECK: %[[LOW:.*]] = and i32 %b, 2139062143
; CHECK: %[[HIGH:.*]] = and i32 %b, -2139062144
; CHECK: %[[MINUS:.*]] = call i32 @llvm.zgpu.dot.product.acc(i32 21, i32 %a, i32 %[[HIGH]], i32 %c)
; CHECK: call i32 @llvm.zgpu.dot.product.acc(i32 21, i32 %a, i32 %[[LOW]], i32 %[[MINUS]])
define i32 @dot(i32 %a, i32 %b, i32 %c) {
  %sum = call i32 @llvm.zgpu.dot.product.acc(i32 7, i32 %a, i32 %b, i32 %c)
  ret i32 %sum
}

; Products begin with what they are added to, also behind a sum of two products.
; CHECK-LABEL: define i32 @sums
; CHECK-NEXT: %[[FIRST:.*]] = call i32 @llvm.zgpu.dot.product.acc(i32 0, i32 %c, i32 %d, i32 %x)
; CHECK-NEXT: %[[BOTH:.*]] = call i32 @llvm.zgpu.dot.product.acc(i32 0, i32 %a, i32 %b, i32 %[[FIRST]])
; CHECK-NEXT: ret i32 %[[BOTH]]
define i32 @sums(i32 %a, i32 %b, i32 %c, i32 %d, i32 %x) {
  %p = call i32 @llvm.zgpu.dot.product.acc(i32 0, i32 %a, i32 %b, i32 0)
  %q = call i32 @llvm.zgpu.dot.product.acc(i32 0, i32 %c, i32 %d, i32 0)
  %both = add i32 %p, %q
  %sum = add i32 %x, %both
  ret i32 %sum
}

; One that is needed by itself, or that keeps to the limits, stays.
; CHECK-LABEL: define i32 @stays
; CHECK: add i32 %p, %x
; CHECK: add i32 %q, %x
define i32 @stays(i32 %a, i32 %b, i32 %x) {
  %p = call i32 @llvm.zgpu.dot.product.acc(i32 0, i32 %a, i32 %b, i32 0)
  %q = call i32 @llvm.zgpu.dot.product.acc(i32 8, i32 %a, i32 %b, i32 0)
  %sum = add i32 %p, %x
  %limited = add i32 %q, %x
  %both = xor i32 %sum, %limited
  %all = mul i32 %both, %p
  ret i32 %all
}

; CHECK-LABEL: define i32 @distances
; CHECK-COUNT-4: call i32 @llvm.zgpu.sad.i32(
; CHECK: call i32 @llvm.zgpu.uadd.sat.i32(i32 %c
define i32 @distances(i32 %a, i32 %b, i32 %c) {
  %sum = call i32 @llvm.zgpu.msad(i32 %a, i32 %b, i32 %c)
  ret i32 %sum
}

; The largest signed byte (4) keeps its sign on the way.
; CHECK-LABEL: define i8 @largest
; CHECK: %[[WIDE:.*]] = sext i8 %a to i16
; CHECK: call i16 @llvm.zgpu.subgroup.reduce.int.i16(i32 4, i16 -128, i16 %[[WIDE]])
define i8 @largest(i8 %a) {
  %max = call i8 @llvm.zgpu.subgroup.reduce.int.i8(i32 4, i8 -128, i8 %a)
  ret i8 %max
}

!opencl.kernels = !{}
