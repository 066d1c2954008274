; RUN: zgpu-run -run-pass=LowerNamedPointers %s | FileCheck %s
; Accesses to uniforms, storage buffers and shared memory become accesses to where these lie.

target datalayout = "e-p:32:32-i32:32:32-v64:64:64-v96:128:128"
target triple = "q100v1-mobile-win32"

%block = type { float, <2 x float>, <4 x float>, [8 x <4 x float>], [8 x float] }

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>
@uniforms = addrspace(8388608) global %block zeroinitializer
@buffers = addrspace(8388609) global { i32, [0 x float] } zeroinitializer
@shared = addrspace(8388610) global [10 x i32] zeroinitializer
@zeroed = addrspace(8388611) global [5 x float] zeroinitializer
@unbound = addrspace(8388612) global float 0.0

; CHECK: @uniforms = global %block zeroinitializer
; CHECK: @buffers = addrspace(1) global
; CHECK: @shared = global

; CHECK-LABEL: define float @uniforms
define float @uniforms.read(i32 %i) {
  ; A vector that crosses rows.
  ; CHECK: [[ROW0:%.*]] = call <4 x float> @llvm.zgpu.ldc.v4f32(i32 384, i32 -1, i32 2, i32 0, i32 0, i32 192)
  ; CHECK: extractelement <4 x float> [[ROW0]], i32 3
  ; CHECK: call <4 x float> @llvm.zgpu.ldc.v4f32(i32 384, i32 -1, i32 2, i32 1, i32 0, i32 192)
  %across = load <2 x float>, <2 x float> addrspace(8388608)* inttoptr (i32 12 to <2 x float> addrspace(8388608)*), align 4
  %a = extractelement <2 x float> %across, i32 0
  %b = extractelement <2 x float> %across, i32 1

  ; A row that the shader chooses.
  ; CHECK: [[I:%.*]] = add i32 %i, 2
  ; CHECK: [[CHOSEN:%.*]] = call <4 x float> @llvm.zgpu.ldc.v4f32(i32 384, i32 -1, i32 2, i32 [[I]], i32 0, i32 192)
  ; CHECK: extractelement <4 x float> [[CHOSEN]], i32 1
  %row = shl i32 %i, 4
  %in.row = add i32 %row, 36
  %row.at = inttoptr i32 %in.row to float addrspace(8388608)*
  %c = load float, float addrspace(8388608)* %row.at, align 4

  ; A word that the shader chooses.
  ; CHECK: [[W:%.*]] = add i32 %i, 40
  ; CHECK: call <1 x float> @llvm.zgpu.scalar.ldc.v1f32(i32 384, i32 -1, i32 2, i32 [[W]], i32 0, i32 192)
  %word = shl i32 %i, 2
  %in.words = add i32 %word, 160
  %word.at = inttoptr i32 %in.words to float addrspace(8388608)*
  %d = load float, float addrspace(8388608)* %word.at, align 4

  ; Nobody has bound the last one.
  ; CHECK: fadd float {{%.*}}, 0.000000e+00
  %e = load float, float addrspace(8388612)* null
  %ab = fadd float %a, %b
  %cd = fadd float %c, %d
  %abcd = fadd float %ab, %cd
  %sum = fadd float %abcd, %e
  ret float %sum
}

; 12 * (i * 0xAAAAAAAC) is a multiple of 16, but the index wraps before it is divided by 16.
; CHECK-LABEL: define float @wrapped.row
define float @wrapped.row(i32 %i) {
  ; CHECK: [[ROW:%.*]] = lshr i32 {{%.*}}, 4
  ; CHECK: call <4 x float> @llvm.zgpu.ldc.v4f32(i32 384, i32 -1, i32 2, i32 [[ROW]], i32 0, i32 192)
  %wraps = mul i32 %i, -1431655764
  %number = call i32 @llvm.zgpu.imin.i32(i32 %wraps, i32 2147483647)
  %offset = mul i32 %number, 12
  %at = inttoptr i32 %offset to float addrspace(8388608)*
  %x = load float, float addrspace(8388608)* %at, align 4
  ret float %x
}

; From the end on.
; CHECK-LABEL: define float @backwards
define float @backwards(i32 %i) {
  ; CHECK: [[N:%.*]] = sub i32 0, %i
  ; CHECK: [[E:%.*]] = add i32 [[N]], 2
  ; CHECK: call <1 x float> @llvm.zgpu.load.uav.v1f32.i32(i32 2, i32 -1, i32 {{.*}}, i32 [[E]])
  %left = sub i32 2, %i
  %offset = shl i32 %left, 2
  %anchor = call i32 @llvm.zgpu.ssbo.index(i32 %offset, i32 0, i32 0)
  %at = inttoptr i32 %anchor to float addrspace(8388609)*
  %x = load float, float addrspace(8388609)* %at, align 4
  ret float %x
}

; CHECK-LABEL: define void @buffers.access
define void @buffers.access(i32 %block, i32 %i, <2 x half> %halves) {
  ; The block of an array, and 12-byte elements.
  ; CHECK: [[B:%.*]] = add i32 %block, 4
  ; CHECK: [[M:%.*]] = mul i32 %i, 3
  ; CHECK: [[E:%.*]] = add i32 [[M]], 1
  ; CHECK: call <3 x float> @llvm.zgpu.load.uav.v3f32.i32(i32 2, i32 -1, i32 [[B]], i32 [[E]])
  %offset = mul i32 %i, 12
  %next = add i32 %offset, 4
  %anchor = call i32 @llvm.zgpu.ssbo.index(i32 %next, i32 %block, i32 0)
  %at = inttoptr i32 %anchor to <3 x float> addrspace(8388609)*
  %v = load <3 x float>, <3 x float> addrspace(8388609)* %at, align 4

  ; The limit has kept the upper bits of the element's number, and goes.
  ; CHECK-NOT: imin
  ; CHECK: [[N:%.*]] = add i32 %i, 2147483647
  ; CHECK: call <1 x i32> @llvm.zgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 4, i32 [[N]])
  %wraps = add i32 %i, 2147483647
  %number = call i32 @llvm.zgpu.imin.i32(i32 %wraps, i32 2147483647)
  %far = shl i32 %number, 2
  %far.at = inttoptr i32 %far to i32 addrspace(8388609)*
  %w = load volatile i32, i32 addrspace(8388609)* %far.at, align 4

  ; CHECK: call void @llvm.zgpu.store.uav.i32.v3i32(i32 2, i32 -1, i32 4, i32 0, <3 x i32>
  store <3 x float> %v, <3 x float> addrspace(8388609)* null, align 4
  ; CHECK: call void @llvm.zgpu.store.uav.i32.v2i16(i32 2, i32 -1, i32 4, i32 6, <2 x i16>
  store <2 x half> %halves, <2 x half> addrspace(8388609)* inttoptr (i32 12 to <2 x half> addrspace(8388609)*), align 2

  ; CHECK: call i32 @llvm.zgpu.atomic.op.uav.i32(i32 66, i32 -1, i32 4, i32 10, i32 3, i32 %i, i32 undef, i32 7)
  %old = call i32 @llvm.zgpu.atomic.imin.oob.p8388609i32.i32(i32 addrspace(8388609)* inttoptr (i32 12 to i32 addrspace(8388609)*), i32 %i, i32 0, i32 0, i32 1, i32 7)

  ; CHECK: [[SIZE:%.*]] = call i32 @llvm.zgpu.uav.resinfo.i32(i32 2, i32 -1, i32 4)
  ; CHECK: mul i32 [[SIZE]], 4
  ; CHECK: call i32 @llvm.zgpu.imax.i32(i32 {{%.*}}, i32 0)
  %length = call i32 @llvm.zgpu.get.ssbo.unsized.array.length.i32.p8388609i32(i32 addrspace(8388609)* null, i32 4, i32 4)
  %sum = add i32 %old, %length
  store i32 %sum, i32 addrspace(8388609)* null, align 4
  ret void
}

; A sum that others need, too, isn't computed again.
; CHECK-LABEL: define void @buffers.places
define void @buffers.places(i32 %group, i32 %local, i32 %row) {
  ; CHECK-NEXT: %place = add i32 %group, %local
  ; CHECK-NEXT: [[ROW:%.*]] = mul i32 %row, 10
  ; CHECK-NEXT: [[SUM:%.*]] = add i32 %place, [[ROW]]
  ; CHECK-NEXT: add i32 [[SUM]], 3
  %place = add i32 %group, %local
  %start = mul i32 %row, 10
  %sum = add i32 %start, %place
  %next = add i32 %sum, 3
  %offset = shl i32 %next, 2
  %at = inttoptr i32 %offset to i32 addrspace(8388609)*
  store i32 %place, i32 addrspace(8388609)* %at, align 4
  ret void
}

; A buffer without bytes has no view for them.
; CHECK-LABEL: define void @buffers.bytes
define void @buffers.bytes(i32 %i) {
  ; CHECK: [[WORDS:%.*]] = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 4, i32 0)
  ; CHECK: bitcast <4 x i32> [[WORDS]] to <16 x i8>
  %row = load <16 x i8>, <16 x i8> addrspace(8388609)* null, align 16
  %bytes = shufflevector <16 x i8> %row, <16 x i8> undef, <4 x i32> <i32 0, i32 5, i32 9, i32 13>
  ; CHECK: bitcast <4 x i8> {{%.*}} to i32
  ; CHECK: call void @llvm.zgpu.store.uav.i32.v1i32(i32 2, i32 -1, i32 4, i32 %i, <1 x i32>
  %offset = shl i32 %i, 2
  %at = inttoptr i32 %offset to <4 x i8> addrspace(8388609)*
  store <4 x i8> %bytes, <4 x i8> addrspace(8388609)* %at, align 4
  ret void
}

; Matrices reach buffers and shared variables through handles.
; CHECK-LABEL: define void @matrices
define void @matrices() {
  ; CHECK: [[BUFFER:%.*]] = call i16 addrspace(6)* @llvm.zgpu.create.resource.handle.p6i16.p1i32(i32 10, i32 -1, i32 4, i32 {{[0-9]+}}, i32 addrspace(1)* null)
  ; CHECK: call <8 x i32> @llvm.zgpu.malu.layout.load.v8i32.p6i16(i64 0, i16 addrspace(6)* [[BUFFER]], i32 0, i32 16, i32 1)
  %buffer = call half addrspace(8388609)* @llvm.zgpu.create.resource.handle.p8388609f16.p8388609f16(i32 undef, i32 1, i32 undef, i32 undef, half addrspace(8388609)* null)
  %m = call <8 x i32> @llvm.zgpu.malu.layout.load.v8i32.p8388609f16(i64 0, half addrspace(8388609)* %buffer, i32 0, i32 16, i32 1)
  ; CHECK: [[LOCAL:%.*]] = call i8 addrspace(3)* @llvm.zgpu.create.resource.handle.p3i8.p3i8(i32 0, i32 20, i32 0, i32 0, i8 addrspace(3)* undef)
  ; CHECK: call void @llvm.zgpu.malu.layout.store.p3i8.v8i32(i64 0, i8 addrspace(3)* [[LOCAL]], i32 0, i32 16, i32 1, <8 x i32>
  %shared = call half addrspace(8388611)* @llvm.zgpu.create.resource.handle.p8388611f16.p8388611f16(i32 undef, i32 3, i32 undef, i32 undef, half addrspace(8388611)* null)
  call void @llvm.zgpu.malu.layout.store.p8388611f16.v8i32(i64 0, half addrspace(8388611)* %shared, i32 0, i32 16, i32 1, <8 x i32> %m)
  ret void
}

; Shared variables lie one behind the other, those that begin as zero at the end.
; CHECK-LABEL: define void @main
define void @main() {
  ; CHECK: call void @llvm.opencl.reqd.work.group.size(i32 2, i32 1, i32 1)
  ; CHECK: wginit:
  ; CHECK: add i32 {{%.*}}, 20
  ; CHECK: store i32 0, i32 addrspace(3)*
  ; CHECK: wginit_tail:
  ; CHECK-NEXT: call void @llvm.tessaly.barrier(i32 1)
  call void @llvm.opencl.reqd.work.group.size(i32 2, i32 1, i32 1)
  %i = call i32 @llvm.opencl.get.local.id(i32 0)
  %zeroed.at = getelementptr [5 x float], [5 x float] addrspace(8388611)* null, i32 0, i32 %i
  ; CHECK: [[BYTE:%.*]] = shl i32 %i, 2
  ; CHECK: [[SUM:%.*]] = add i32 [[BYTE]], 20
  ; CHECK: inttoptr i32 [[SUM]] to float addrspace(3)*
  %x = load float, float addrspace(8388611)* %zeroed.at, align 4
  ; Constants that fit are kept in 16 bits.
  ; CHECK: store i16 -3, i16 addrspace(3)* inttoptr (i32 2 to i16 addrspace(3)*), align 2
  store i32 -3, i32 addrspace(8388610)* inttoptr (i32 4 to i32 addrspace(8388610)*), align 4
  ret void
}


declare i32 @llvm.zgpu.ssbo.index(i32, i32, i32)
declare i32 @llvm.zgpu.imin.i32(i32, i32)
declare i32 @llvm.zgpu.atomic.imin.oob.p8388609i32.i32(i32 addrspace(8388609)*, i32, i32, i32, i32, i32)
declare i32 @llvm.zgpu.get.ssbo.unsized.array.length.i32.p8388609i32(i32 addrspace(8388609)*, i32, i32)
declare half addrspace(8388609)* @llvm.zgpu.create.resource.handle.p8388609f16.p8388609f16(i32, i32, i32, i32, half addrspace(8388609)*)
declare half addrspace(8388611)* @llvm.zgpu.create.resource.handle.p8388611f16.p8388611f16(i32, i32, i32, i32, half addrspace(8388611)*)
declare <8 x i32> @llvm.zgpu.malu.layout.load.v8i32.p8388609f16(i64, half addrspace(8388609)*, i32, i32, i32)
declare void @llvm.zgpu.malu.layout.store.p8388611f16.v8i32(i64, half addrspace(8388611)*, i32, i32, i32, <8 x i32>)
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.local.id(i32)

!zgpu.named_addrspace.bases = !{!0, !1, !2, !3, !4}
!zgpu.symbols.buffer = !{!5}
!zgpu.symbols.shared = !{!2, !3}
!zgpu.zeroiinitialized.symbol = !{!3}
!zrodeza_cb_locations = !{!6, !7}
!zrodeza_default_ubo_size = !{!8}
; CHECK: !zgpu.local.scratch.mem.used = !{[[USED:![0-9]+]]}
; CHECK: !{%block* @uniforms}
; CHECK: [[USED]] = !{i32 40}
!0 = !{%block addrspace(8388608)* @uniforms}
!1 = !{{ i32, [0 x float] } addrspace(8388609)* @buffers}
!2 = !{[10 x i32] addrspace(8388610)* @shared}
!3 = !{[5 x float] addrspace(8388611)* @zeroed}
!4 = !{float addrspace(8388612)* @unbound}
!5 = !{{ i32, [0 x float] } addrspace(8388609)* @buffers, i32 24, i32 1, i64 4, i32 0, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
!6 = !{%block addrspace(8388608)* @uniforms, <13 x i32> <i32 2, i32 0, i32 0, i32 0, i32 192, i32 0, i32 0, i32 0, i32 0, i32 64, i32 0, i32 -1, i32 -1>}
!7 = !{float addrspace(8388612)* @unbound, <13 x i32> <i32 17, i32 0, i32 0, i32 0, i32 4, i32 0, i32 0, i32 0, i32 0, i32 64, i32 0, i32 -1, i32 -1>}
!8 = !{i32 0}
