; RUN: zgpu-run -run-pass=ZGPULiteralLowering %s | FileCheck %s

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>
@Promoted = addrspace(2) constant [3 x float] [float 1.0, float 2.0, float 3.0]
@Rows = constant [20 x <3 x half>] [<3 x half> <half 1.0, half 2.0, half 3.0>, <3 x half> <half 4.0, half 5.0, half 6.0>,
  <3 x half> zeroinitializer, <3 x half> zeroinitializer, <3 x half> zeroinitializer, <3 x half> zeroinitializer,
  <3 x half> zeroinitializer, <3 x half> zeroinitializer, <3 x half> zeroinitializer, <3 x half> zeroinitializer,
  <3 x half> zeroinitializer, <3 x half> zeroinitializer, <3 x half> zeroinitializer, <3 x half> zeroinitializer,
  <3 x half> zeroinitializer, <3 x half> zeroinitializer, <3 x half> zeroinitializer, <3 x half> zeroinitializer,
  <3 x half> zeroinitializer, <3 x half> zeroinitializer]

; Behind the reserved registers and the table that was promoted.
; CHECK: @intLiteral0_c48 = internal addrspace(2) constant i32 600, align 4
; CHECK: @intLiteral1_c49 = internal addrspace(2) constant i32 -513, align 4
; CHECK: @intLiteral2_c50 = internal addrspace(2) constant i32 1024, align 4

; CHECK-LABEL: @integers(
; CHECK-NEXT: [[L0:%.*]] = call i32 @llvm.zgpu.global.iget.reg.i32.p2i32(i32 addrspace(2)* @intLiteral0_c48, i32 0, i32 1)
; CHECK-NEXT: [[L1:%.*]] = call {{.*}}@intLiteral1_c49
; CHECK-NEXT: [[L2:%.*]] = call {{.*}}@intLiteral2_c50
; CHECK-NEXT: %a = add i32 %x, 300
; CHECK-NEXT: %b = add i32 %a, [[L0]]
; CHECK-NEXT: %c = sub i32 %b, -512
; CHECK-NEXT: %d = sub i32 %c, [[L1]]
; CHECK-NEXT: %e = and i32 %d, -1024
; CHECK-NEXT: %f = and i32 %e, [[L2]]
; CHECK-NEXT: %g = add i32 %f, [[L0]]
define i32 @integers(i32 %x) {
  %a = add i32 %x, 300
  %b = add i32 %a, 600
  %c = sub i32 %b, -512
  %d = sub i32 %c, -513
  %e = and i32 %d, -1024
  %f = and i32 %e, 1024
  %g = add i32 %f, 600
  ret i32 %g
}

; A half is stored as a float. 2.0 is in the instruction's own table.
; CHECK-LABEL: @halves(
; CHECK-NEXT: [[L:%.*]] = call float @llvm.zgpu.global.fget.reg.f32.p2f32({{.*}}@fullLiteral0
; CHECK-NEXT: [[T:%.*_trunc]] = fptrunc float [[L]] to half
; CHECK-NEXT: fadd half %x, [[T]]
; CHECK-NEXT: fmul half %a, 0xH4000
; CHECK-NEXT: fmul half %b, [[T]]
define half @halves(half %x) {
  %a = fadd half %x, 0xH3E01
  %b = fmul half %a, 0xH4000
  %c = fmul half %b, 0xH3E01
  ret half %c
}

; The index has room for the 3. The address that is computed with 700 keeps it.
; CHECK-LABEL: @indexed(
; CHECK: %j = add i32 %i, 3
; CHECK-NEXT: %k = add i32 %i, 700
; CHECK-NEXT: extractelement <3 x i32> %v, i32 %k
; CHECK-NEXT: [[O:%.*]] = call i32 @llvm.zgpu.get.offset(i32 %i, i32 3)
; CHECK-NEXT: call i32 @llvm.zgpu.global.iget.reg.i32.p2v3i32(<3 x i32> addrspace(2)* @intLiteral{{.*}}, i32 [[O]], i32 1)
define i32 @indexed(i32 %i, <3 x i32> %v) {
  %j = add i32 %i, 3
  %e = extractelement <3 x i32> <i32 5, i32 undef, i32 70000>, i32 %j
  %k = add i32 %i, 700
  %f = extractelement <3 x i32> %v, i32 %k
  %g = add i32 %e, %f
  ret i32 %g
}

; The loop's PHI takes the register that the addition needs anyway.
; CHECK-LABEL: @phis(
; CHECK: [[L:%.*]] = call {{.*}}@intLiteral0_c48
; CHECK: phi i32 [ [[L]], %entry ], [ %n, %loop ]
define i32 @phis(i32 %end) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 600, %entry ], [ %n, %loop ]
  %n = add i32 %i, 600
  %more = icmp ult i32 %n, %end
  br i1 %more, label %loop, label %exit
exit:
  ret i32 %n
}

; CHECK-LABEL: @tables(
; Rows of three halves begin at every fourth one. Half tables live on the stack when they are long.
; CHECK: [[COPY:%.*]] = alloca [80 x half]
; CHECK: [[P4:%.*]] = getelementptr inbounds [80 x half], [80 x half]* [[COPY]], i32 0, i32 4
; CHECK-NEXT: store half 0xH4400, half* [[P4]]
; CHECK: %p = getelementptr {{.*}} !promote.to.buffer [[PLACE:![0-9]+]]
; CHECK-NEXT: %x = load float, {{.*}} !promote.to.buffer [[PLACE]]
; CHECK-NEXT: [[ROW:%.*]] = shl i32 %i, 2
; CHECK-NEXT: [[J:%.*]] = add i32 [[ROW]], 1
; CHECK-NEXT: [[Q:%.*]] = getelementptr {{.*}} [[COPY]], i32 0, i32 [[J]]
; CHECK-NEXT: load half, half* [[Q]]
define float @tables(i32 %i) {
  %p = getelementptr [3 x float], [3 x float] addrspace(2)* @Promoted, i32 0, i32 %i
  %x = load float, float addrspace(2)* %p
  %q = getelementptr [20 x <3 x half>], [20 x <3 x half>]* @Rows, i32 0, i32 %i, i32 1
  %y = load half, half* %q
  %w = fpext half %y to float
  %z = fadd float %x, %w
  ret float %z
}

; Arithmetic can read the table itself when its other operand comes first.
; CHECK-LABEL: @waiting(
; CHECK: %factor = fmul
; CHECK-NEXT: call i32 @llvm.zgpu.get.offset
; CHECK-NEXT: call float @llvm.zgpu.global.fget.reg
; CHECK-NEXT: %product = fmul
define float @waiting(i32 %i, float %x) {
  %e = extractelement <3 x float> <float 0x3FB99999A0000000, float 0x3FC99999A0000000, float 0x3FD3333340000000>, i32 %i
  %factor = fmul float %x, %x
  %product = fmul float %e, %factor
  ret float %product
}

; Words of 16 bits lie in full registers.
; CHECK-LABEL: @shorts(
; CHECK: [[L:%.*]] = call i32 @llvm.zgpu.global.iget.reg.i32.p2v2i32(<2 x i32> addrspace(2)* @intLiteral
; CHECK-NEXT: [[X:%.*]] = trunc i32 [[L]] to i16
; CHECK-NEXT: ret i16 [[X]]
@Shorts = addrspace(2) constant [2 x i16] [i16 -5, i16 7]
define i16 @shorts(i32 %i) {
  %p = getelementptr [2 x i16], [2 x i16] addrspace(2)* @Shorts, i32 0, i32 %i
  %x = load i16, i16 addrspace(2)* %p
  ret i16 %x
}

; CHECK-LABEL: @words(
; CHECK: [[ROW:%.*]] = lshr i32 %i, 2
; CHECK: [[V:%.*]] = call <4 x float> @llvm.zgpu.ldc.v4f32(i32 32, i32 -1, i32 0, i32 [[ROW]], i32 0, i32 16), !resource_usage [[USAGE:![0-9]+]]
; CHECK: [[C:%compID.*]] = and i32 %i, 3
; CHECK: extractelement <4 x float> [[V]], i32 [[C]]
define float @words(i32 %i) {
  %x = call float @llvm.zgpu.scalar.ldc.f32(i32 32, i32 -1, i32 0, i32 %i, i32 0, i32 16), !resource_usage !1
  ret float %x
}
declare float @llvm.zgpu.scalar.ldc.f32(i32, i32, i32, i32, i32, i32) #0
attributes #0 = { nounwind readnone }

; CHECK: [[PLACE]] = !{i32 32, i32 3, i32 0}
!zgpu.constant_store.limits = !{!0}
!0 = !{i32 192}
; CHECK: [[USAGE]] = !{[[UNIFORMS:![0-9]+]]}
; CHECK: [[UNIFORMS]] = !{i32 0, i32 2, i32 0, i32 1, i32 1, i32 2, i32 0, i32 1, i32 0}
!1 = !{!2}
!2 = !{i32 0, i32 2, i32 0, i32 1, i32 1, i32 2, i32 0, i32 1, i32 0}
