; RUN: zgpu-run -chip=q100v1 -run-pass=instcombine %s | FileCheck %s

target triple = "q100v1-mobile-win32"

declare float @llvm.zgpu.mad.f32(float, float, float)
declare float @llvm.zgpu.clamp.f32(float)
declare i32 @llvm.zgpu.umin.i32(i32, i32)

; A product with a row of a rotation: (0, 1, 0) * v + t
; CHECK-LABEL: define float @row
; CHECK-NEXT: %[[SUM:.*]] = fadd nnan nsz float %y, %t
; CHECK-NEXT: ret float %[[SUM]]
define float @row(float %x, float %y, float %z, float %t) {
  %a = call nnan nsz float @llvm.zgpu.mad.f32(float %z, float 0.0, float %t)
  %b = call nnan nsz float @llvm.zgpu.mad.f32(float 1.0, float %y, float %a)
  %c = call nnan nsz float @llvm.zgpu.mad.f32(float 0.0, float %x, float %b)
  ret float %c
}

; Without `nnan` an infinite x gives no number.
; CHECK-LABEL: define float @exact
; CHECK-NEXT: call nsz float @llvm.zgpu.mad
define float @exact(float %x, float %y) {
  %a = call nsz float @llvm.zgpu.mad.f32(float %x, float 0.0, float %y)
  ret float %a
}

; CHECK-LABEL: define float @clamps
; CHECK-NEXT: %[[ONE:.*]] = call float @llvm.zgpu.clamp
; CHECK-NEXT: ret float %[[ONE]]
define float @clamps(float %x) {
  %a = call float @llvm.zgpu.clamp.f32(float %x)
  %b = call float @llvm.zgpu.clamp.f32(float %a)
  ret float %b
}

; CHECK-LABEL: define i32 @same
; CHECK-NEXT: ret i32 %x
define i32 @same(i32 %x) {
  %a = call i32 @llvm.zgpu.umin.i32(i32 %x, i32 %x)
  ret i32 %a
}

; An element of a vector that one call puts together is the call's operand.
; CHECK-LABEL: define i32 @element
; CHECK-NEXT: ret i32 %b
define i32 @element(i32 %a, i32 %b) {
  %map = call <3 x i32> @llvm.zgpu.icreate.map3.v3i32.i32(i32 %a, i32 %b, i32 1)
  %x = extractelement <3 x i32> %map, i32 1
  ret i32 %x
}
declare <3 x i32> @llvm.zgpu.icreate.map3.v3i32.i32(i32, i32, i32)

declare i32 @llvm.zgpu.umul24.i32(i32, i32)
declare i32 @llvm.zgpu.umad.i32(i32, i32, i32)
declare i32 @llvm.zgpu.umadsh.i32(i32, i32, i32)
declare i32 @llvm.zgpu.umull16.i32(i32, i32)
declare float @llvm.zgpu.min.f32(float, float)
declare float @llvm.zgpu.max.f32(float, float)

; CHECK-LABEL: define void @products
; CHECK: %[[A:.*]] = and i32 %x, 16777215
; CHECK: store volatile i32 %[[A]]
; CHECK: store volatile i32 %y
; CHECK: %[[B:.*]] = call i32 @llvm.zgpu.umull16.i32(i32 %x, i32 %y)
; CHECK: store volatile i32 %[[B]]
; CHECK: %[[HIGH:.*]] = and i32 %x, -65536
; CHECK: %[[C:.*]] = sub i32 %y, %[[HIGH]]
; CHECK: store volatile i32 %[[C]]
; CHECK: store volatile i32 %x
define void @products(i32 %x, i32 %y, i32* %p) {
  %a = call i32 @llvm.zgpu.umul24.i32(i32 1, i32 %x)
  store volatile i32 %a, i32* %p
  %b = call i32 @llvm.zgpu.umad.i32(i32 %x, i32 65536, i32 %y)
  store volatile i32 %b, i32* %p
  %low = and i32 %x, 65535
  %c = call i32 @llvm.zgpu.umull16.i32(i32 %low, i32 %y)
  store volatile i32 %c, i32* %p
  %d = call i32 @llvm.zgpu.umadsh.i32(i32 65535, i32 %x, i32 %y)
  store volatile i32 %d, i32* %p
  %e = call i32 @llvm.zgpu.umin.i32(i32 %x, i32 -1)
  store volatile i32 %e, i32* %p
  ret void
}

; A byte is never above 300, but it can be above 100.
; CHECK-LABEL: define float @limits
; CHECK-NEXT: %[[X:.*]] = uitofp i8 %n to float
; CHECK-NEXT: %[[R:.*]] = call float @llvm.zgpu.min.f32(float %[[X]], float 1.000000e+02)
; CHECK-NEXT: ret float %[[R]]
define float @limits(i8 %n) {
  %x = uitofp i8 %n to float
  %a = call float @llvm.zgpu.min.f32(float %x, float 300.0)
  %b = call float @llvm.zgpu.max.f32(float -1.0, float %a)
  %c = call float @llvm.zgpu.min.f32(float %b, float 100.0)
  ret float %c
}

; Votes stay, even over constants: without them, subgroup operations behind them gave wrong values.
; CHECK-LABEL: define i1 @votes
; CHECK: call i1 @llvm.zgpu.subgroup.ball(i1 true)
; CHECK: call i1 @llvm.zgpu.subgroup.bany(i1 true)
define i1 @votes() {
  %all = call i1 @llvm.zgpu.subgroup.ball(i1 true)
  %any = call i1 @llvm.zgpu.subgroup.bany(i1 true)
  %r = xor i1 %all, %any
  ret i1 %r
}
declare i1 @llvm.zgpu.subgroup.ball(i1)
declare i1 @llvm.zgpu.subgroup.bany(i1)

; The lower halves need no cutting.
; CHECK-LABEL: define i32 @low.halves
; CHECK-NEXT: call i32 @llvm.zgpu.umull16.i32(i32 %x, i32 %y)
define i32 @low.halves(i32 %x, i32 %y) {
  %a = trunc i32 %x to i16
  %b = trunc i32 %y to i16
  %p = call i32 @llvm.zgpu.umul16(i16 %a, i16 %b)
  ret i32 %p
}
declare i32 @llvm.zgpu.umul16(i16, i16)

; Halves travel between lanes as they are, but not with a default that needs more bits.
; CHECK-LABEL: define float @narrow.shuffle
; CHECK: %[[H:.*]] = call half @llvm.zgpu.subgroup.fshuffle.f16.f16.f16.i32(half %x, i32 %i, i32 0, half %x, i32 5, i32 %lane)
; CHECK-NEXT: %[[W:.*]] = fpext half %[[H]] to float
; CHECK: call float @llvm.zgpu.subgroup.fshuffle.f32
define float @narrow.shuffle(half %x, float %y, i32 %i, i32 %lane) {
  %w = fpext half %x to float
  %a = call float @llvm.zgpu.subgroup.fshuffle.f32.f32.f32.i32(float %w, i32 %i, i32 0, float %w, i32 5, i32 %lane)
  %b = call float @llvm.zgpu.subgroup.fshuffle.f32.f32.f32.i32(float %w, i32 %i, i32 0, float %y, i32 5, i32 %lane)
  %sum = fadd float %a, %b
  ret float %sum
}
declare float @llvm.zgpu.subgroup.fshuffle.f32.f32.f32.i32(float, i32, i32, float, i32, i32)

; Factors join when infinities don't matter on the way; here they may, in the second product.
; CHECK-LABEL: define float @factors
; CHECK-NEXT: %[[A:.*]] = call reassoc nnan ninf float @llvm.zgpu.mad.f32(float %x, float 6.000000e+00, float %y)
; CHECK-NEXT: %[[B:.*]] = fmul reassoc nnan float %[[A]], 2.000000e+00
; CHECK-NEXT: call reassoc nnan ninf float @llvm.zgpu.mad.f32(float %[[B]], float 3.000000e+00, float %y)
define float @factors(float %x, float %y) {
  %a = fmul reassoc nnan ninf float %x, 2.0
  %b = call reassoc nnan ninf float @llvm.zgpu.mad.f32(float %a, float 3.0, float %y)
  %c = fmul reassoc nnan float %b, 2.0
  %d = call reassoc nnan ninf float @llvm.zgpu.mad.f32(float %c, float 3.0, float %y)
  ret float %d
}

; CHECK-LABEL: define half @clamp.first
; CHECK-NEXT: %[[C:.*]] = call float @llvm.zgpu.clamp.f32(float %x)
; CHECK-NEXT: fptrunc float %[[C]] to half
define half @clamp.first(float %x) {
  %h = fptrunc float %x to half
  %c = call half @llvm.zgpu.clamp.f16(half %h)
  ret half %c
}
declare half @llvm.zgpu.clamp.f16(half)

; The sign of a zero that `+ 0.0` clears matters when it is flipped only.
; CHECK-LABEL: define float @signs
; CHECK-NEXT: %[[A:.*]] = fadd float %x, 0.0
; CHECK-NEXT: call float @llvm.zgpu.absneg.f32(float %x, i32 2)
; CHECK-NEXT: call float @llvm.zgpu.absneg.f32(float %[[A]], i32 1)
; CHECK-NEXT: call float @llvm.zgpu.absneg.f32(float %y, i32 1)
define float @signs(float %x, float %y) {
  %a = fadd float %x, 0.0
  %b = call float @llvm.zgpu.absneg.f32(float %a, i32 2)
  %c = call float @llvm.zgpu.absneg.f32(float %a, i32 1)
  %one = fmul float %y, 1.0
  %d = call float @llvm.zgpu.absneg.f32(float %one, i32 1)
  %s = fadd float %b, %c
  %r = fadd float %s, %d
  ret float %r
}
declare float @llvm.zgpu.absneg.f32(float, i32)

; The second power must be exact: 10 * 10 is 100, not 99.
; CHECK-LABEL: define i16 @powers
; CHECK: %[[LOG:.*]] = call afn float @llvm.log2.f32(float %f)
; CHECK: %[[EXP:.*]] = call afn float @llvm.exp2.f32
; CHECK-NEXT: call i16 @llvm.tessaly.f322u16.i16.f32(float %[[EXP]], i1 true, i8 0)
; CHECK-NEXT: call float @_Z8__cl_powff(float %f, float 2.0
; CHECK-NEXT: call i16 @llvm.tessaly.f322u16.i16.f32(float %q
define i16 @powers(i32 %n) {
  %f = uitofp i32 %n to float
  %p = call afn float @_Z8__cl_powff(float %f, float 1.5)
  %i = call i16 @llvm.tessaly.f322u16.i16.f32(float %p, i1 true, i8 0)
  %q = call float @_Z8__cl_powff(float %f, float 2.0)
  %j = call i16 @llvm.tessaly.f322u16.i16.f32(float %q, i1 true, i8 0)
  %r = xor i16 %i, %j
  ret i16 %r
}
declare float @_Z8__cl_powff(float, float)
declare i16 @llvm.tessaly.f322u16.i16.f32(float, i1, i8)

; A work group with a single row: its second id is always 0.
; CHECK-LABEL: define i32 @single.row
; CHECK: %[[X:.*]] = call i32 @llvm.opencl.get.local.id(i32 0)
; CHECK-NEXT: store volatile i32 0
; CHECK-NEXT: ret i32 %[[X]]
define i32 @single.row(i32* %p) {
  call void @llvm.opencl.reqd.work.group.size(i32 64, i32 1, i32 1)
  %x = call i32 @llvm.opencl.get.local.id(i32 0)
  %y = call i32 @llvm.opencl.get.local.id(i32 1)
  store volatile i32 %y, i32* %p
  ret i32 %x
}
declare i32 @llvm.opencl.get.local.id(i32)
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)

declare i32 @llvm.zgpu.ubfe.i32(i32, i32, i32)
declare i32 @llvm.zgpu.ibfe.i32(i32, i32, i32)

; The GPU takes 32 bits for none.
; CHECK-LABEL: define i32 @fields
; CHECK-NEXT: %[[HIGH:.*]] = lshr i32 %x, 8
; CHECK-NEXT: %[[FIELD:.*]] = and i32 %[[HIGH]], 15
; CHECK-NEXT: %[[LEFT:.*]] = shl i32 %x, 5
; CHECK-NEXT: %[[SIGNED:.*]] = ashr i32 %[[LEFT]], 29
; CHECK-NEXT: %[[ALL:.*]] = call i32 @llvm.zgpu.ubfe.i32(i32 32, i32 0, i32 %x)
define i32 @fields(i32 %x) {
  %a = call i32 @llvm.zgpu.ubfe.i32(i32 4, i32 8, i32 %x)
  %b = call i32 @llvm.zgpu.ibfe.i32(i32 3, i32 24, i32 %x)
  %c = call i32 @llvm.zgpu.ubfe.i32(i32 32, i32 0, i32 %x)
  %d = mul i32 %a, %b
  %e = mul i32 %d, %c
  ret i32 %e
}
