; RUN: zgpu-run -run-pass=wide-arithmetic %s | FileCheck %s

!zgpu.allow.fp.conv.folding = !{}

; What has become wide has a mark, since it may be narrow again.
; CHECK-LABEL: define float @swings
; CHECK-NEXT: [[Y:%.*]] = fpext half %y to float
; CHECK-NEXT: [[P:%.*]] = fmul reassoc afn float %x, [[Y]], !medium
; CHECK-NEXT: ret float [[P]]
define float @swings(float %x, half %y) {
  %h = fptrunc float %x to half, !reassoc !0
  %p = fmul reassoc half %h, %y
  %r = fpext half %p to float, !reassoc !0
  ret float %r
}

; Where nothing is converted, halves need fewer registers.
; CHECK-LABEL: define half @stays
; CHECK-NEXT: fmul reassoc half %x, %y
define half @stays(half %x, half %y) {
  %p = fmul reassoc half %x, %y
  ret half %p
}

; Without marks and flags the shader asks for these results.
; CHECK-LABEL: define float @exact
; CHECK-NEXT: fptrunc float %x to half
; CHECK-NEXT: fmul half
; CHECK-NEXT: fpext
define float @exact(float %x, half %y) {
  %h = fptrunc float %x to half
  %p = fmul half %h, %y
  %r = fpext half %p to float
  ret float %r
}

; What had to stay in order as a half may be regrouped as a float.
; CHECK-LABEL: define float @ordered
; CHECK-NEXT: fpext half %y to float
; CHECK-NEXT: fadd reassoc contract afn float %x
define float @ordered(float %x, half %y) {
  %h = fptrunc float %x to half, !reassoc !0
  %s = fadd contract half %h, %y
  %r = fpext half %s to float, !reassoc !0
  ret float %r
}

; CHECK-LABEL: define void @carried
; CHECK: [[SUM:%.*]] = phi afn float [ 1.000000e+00, %0 ], [ [[NEXT:%.*]], %loop ]
; CHECK: [[I:%.*]] = phi i32 [ 0, %0 ], [ [[INC:%.*]], %loop ]
; CHECK: [[NEXT]] = fadd reassoc afn float [[SUM]], %x, !medium
; CHECK: [[H:%.*]] = fptrunc float [[NEXT]] to half, !reassoc
; CHECK: [[INC]] = add i32 [[I]], 1
; CHECK: icmp slt i32 [[INC]], %n
; CHECK: store half [[H]]
define void @carried(float %x, i32 %n, half* %to) {
  br label %loop
loop:
  %sum = phi half [ 1.0, %0 ], [ %next, %loop ]
  %i = phi i16 [ 0, %0 ], [ %inc, %loop ]
  %wide = fpext half %sum to float, !reassoc !0
  %more = fadd reassoc float %wide, %x
  %next = fptrunc float %more to half, !reassoc !0
  %inc = add i16 %i, 1
  %count = sext i16 %inc to i32
  %again = icmp slt i32 %count, %n
  br i1 %again, label %loop, label %end
end:
  store half %next, half* %to
  ret void
}

; The upper bits are the sign for one reader, and 0 for the other.
; CHECK-LABEL: define i32 @both_signs
; CHECK: add i16
define i32 @both_signs(i32 %x) {
  %n = trunc i32 %x to i16
  %m = add i16 %n, 1
  %s = sext i16 %m to i32
  %u = zext i16 %m to i32
  %r = xor i32 %s, %u
  ret i32 %r
}

; CHECK-LABEL: define i1 @unsigned
; CHECK-NEXT: [[L:%.*]] = zext i16 %l to i32
; CHECK-NEXT: [[S:%.*]] = add i32 %x, [[L]]
; CHECK-NEXT: icmp ugt i32 [[S]], 65000
define i1 @unsigned(i32 %x, i16 %l) {
  %n = trunc i32 %x to i16
  %s = add i16 %n, %l
  %c = icmp ugt i16 %s, -536
  ret i1 %c
}

; A number of the text has all its digits where it becomes wide, and those of a half elsewhere.
; CHECK-LABEL: define float @number
; CHECK-NEXT: fmul reassoc afn float %x, 0x3FB99999A0000000
; CHECK-NEXT: store half 0xH2E66, half* %to
define float @number(float %x, half* %to) {
  %n = call reassoc half @llvm.tessaly.f322f16.f16.f32(float 0x3FB99999A0000000, i1 false, i8 1), !reassoc !0
  %h = fptrunc float %x to half, !reassoc !0
  %p = fmul reassoc half %h, %n
  %r = fpext half %p to float, !reassoc !0
  store half %n, half* %to
  ret float %r
}

; Such a number alone makes its readers wide.
; CHECK-LABEL: define i1 @remainder
; CHECK-NEXT: [[F:%.*]] = call reassoc afn float @llvm.zgpu.fract.f32(float 0x40934A4480000000)
; CHECK-NEXT: fcmp reassoc ogt float [[F]], 5.000000e-01
define i1 @remainder() {
  %n = call reassoc half @llvm.tessaly.f322f16.f16.f32(float 0x40934A4480000000, i1 false, i8 1), !reassoc !0
  %f = call reassoc half @llvm.zgpu.fract.f16(half %n)
  %c = fcmp reassoc ogt half %f, 0.5
  ret i1 %c
}

declare half @llvm.zgpu.fract.f16(half)
declare half @llvm.tessaly.f322f16.f16.f32(float, i1, i8)

!0 = !{}
