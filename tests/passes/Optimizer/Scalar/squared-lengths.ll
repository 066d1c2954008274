; RUN: zgpu-run -run-pass=squared-lengths %s | FileCheck %s

declare float @llvm.sqrt.f32(float)
declare float @llvm.zgpu.rsq.f32(float)
declare void @use(float)

; length(d) < r, where r may be below 0
; CHECK-LABEL: @compare(
; CHECK-NOT: sqrt
; CHECK: %[[ABS:.*]] = call {{.*}}@llvm.fabs.f32(float %r)
; CHECK: %[[TINY:.*]] = call float @llvm.zgpu.min.f32(float %r, float 0x3810000000000000)
; CHECK: %[[LIMIT:.*]] = call float @llvm.zgpu.mad.f32(float %r, float %[[ABS]], float %[[TINY]])
; CHECK: fcmp olt float %d, %[[LIMIT]]
; CHECK: fcmp olt float %d, 6.250000e-02
define i1 @compare(float %x, float %r) {
  %d = fmul reassoc nsz float %x, %x
  %l = call reassoc nsz float @llvm.sqrt.f32(float %d)
  %a = fcmp olt float %l, %r
  %k = call reassoc nsz float @llvm.sqrt.f32(float %d)
  %b = fcmp olt float %k, 0.25
  %c = xor i1 %a, %b
  ret i1 %c
}

; Its other reader relies on the comparison, and squares of small limits are 0.
; CHECK-LABEL: @kept(
; CHECK: fcmp olt float %l, 1.0
; CHECK: fcmp ogt float %k, 0x3BC79CA100000000
define i1 @kept(float %x) {
  %d = fmul reassoc nsz float %x, %x
  %l = call reassoc nsz float @llvm.sqrt.f32(float %d)
  %a = fcmp olt float %l, 1.0
  call void @use(float %l)
  %k = call reassoc nsz float @llvm.sqrt.f32(float %d)
  %b = fcmp ogt float %k, 0x3BC79CA100000000
  %c = xor i1 %a, %b
  ret i1 %c
}

; CHECK-LABEL: @products(
; CHECK-NEXT: %[[P:.*]] = fmul reassoc nsz float %x, 5.000000e-01
; CHECK-NEXT: fadd reassoc nsz float %[[P]], %x
define float @products(float %x) {
  %l = call reassoc nsz float @llvm.sqrt.f32(float %x)
  %s = fmul reassoc nsz float %l, %l
  %h = fmul reassoc nsz float %l, 0.5
  %t = fmul reassoc nsz float %h, %l
  %r = fadd reassoc nsz float %t, %s
  ret float %r
}

; CHECK-LABEL: @normalized_twice(
; CHECK: rsq
; CHECK-NOT: rsq
; CHECK: fmul reassoc nsz float %v, 1.0
define float @normalized_twice(float %x, float %y) {
  %a = fmul reassoc nsz float %x, %x
  %b = fmul reassoc nsz float %y, %y
  %q = fadd reassoc nsz float %a, %b
  %r = call reassoc nsz float @llvm.zgpu.rsq.f32(float %q)
  %u = fmul reassoc nsz float %x, %r
  %v = fmul reassoc nsz float %y, %r
  %c = fmul reassoc nsz float %u, %u
  %d = fmul reassoc nsz float %v, %v
  %e = fadd reassoc nsz float %c, %d
  %s = call reassoc nsz float @llvm.zgpu.rsq.f32(float %e)
  %o = fmul reassoc nsz float %v, %s
  ret float %o
}
