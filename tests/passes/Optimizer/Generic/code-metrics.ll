; RUN: zgpu-run -chip=q100v1 -analyse=code-metrics %s | FileCheck %s
; What a loop costs as it is, and when it is unrolled.

target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>

declare <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)
declare <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32, i32, i32, i32)
declare void @llvm.zgpu.store.uav.i32.v1i32(i32, i32, i32, i32, <1 x i32>)
declare float @llvm.zgpu.rcp.f32(float)

; A component with the counter as its index is free when the loop is gone.
; CHECK: code-metrics of lookup:
; CHECK-NEXT: 9 instructions
; CHECK: 1 samples
; CHECK: 1 long operations
; CHECK: loop at loop, unrolled:
; CHECK-NEXT: 7 instructions
; CHECK-NEXT: 1 blocks
; CHECK-NEXT: 1 samples
; CHECK-NEXT: 4 fetched components
; CHECK-NEXT: 1 long operations
; CHECK-NEXT: 1 full arithmetic
define float @lookup(<4 x float> %table, <2 x float> %at) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  %sum = phi float [ 0.0, %entry ], [ %more, %loop ]
  %x = extractelement <4 x float> %table, i32 %i
  %v = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> %at, i32 0)
  %r = call float @llvm.zgpu.rcp.f32(float %x)
  %more = fadd float %sum, %r
  %next = add i32 %i, 1
  %done = icmp eq i32 %next, 4
  br i1 %done, label %end, label %loop
end:
  ret float %more
}

; A store behind a load may change what the next round loads. Arrays of up to 64 elements can become registers.
; CHECK: code-metrics of writes:
; CHECK: loop at loop, unrolled:
; CHECK: 1 fetches
; CHECK-NEXT: 2 fetched components
; CHECK: indexed private write
; CHECK-NEXT: write before reads
; CHECK-NEXT: image or buffer store
; CHECK-NEXT: private memory
define void @writes(i32 %n) {
entry:
  %small = alloca [64 x i32]
  br label %loop
loop:
  %i = phi i32 [ %n, %entry ], [ %next, %loop ]
  %v = call <4 x i32> @llvm.zgpu.load.uav.v4i32.i32(i32 2, i32 -1, i32 0, i32 %i)
  %x = extractelement <4 x i32> %v, i32 0
  %z = extractelement <4 x i32> %v, i32 2
  %sum = add i32 %x, %z
  %at = getelementptr [64 x i32], [64 x i32]* %small, i32 0, i32 %i
  store i32 %sum, i32* %at
  call void @llvm.zgpu.store.uav.i32.v1i32(i32 2, i32 -1, i32 0, i32 %i, <1 x i32> zeroinitializer)
  %next = add i32 %i, 1
  %done = icmp eq i32 %next, 64
  br i1 %done, label %end, label %loop
end:
  ret void
}

; CHECK: code-metrics of reads:
; CHECK: loop at loop, unrolled:
; CHECK: 1 fetches
; CHECK-NEXT: 1 fetched components
@buffer = addrspace(8388608) global [4 x float] zeroinitializer
@uniform = addrspace(8388609) global [4 x float] zeroinitializer
define void @reads(i32 %n, float addrspace(8388608)* %b, float addrspace(8388609)* %u) {
entry:
  br label %loop
loop:
  %i = phi i32 [ %n, %entry ], [ %next, %loop ]
  %x = load float, float addrspace(8388608)* %b
  %y = load float, float addrspace(8388609)* %u
  %next = add i32 %i, 1
  %done = icmp eq i32 %next, 64
  br i1 %done, label %end, label %loop
end:
  ret void
}
!zgpu.symbols.buffer = !{!0}
!zgpu.named_addrspace.bases = !{!0, !1}
!0 = !{[4 x float] addrspace(8388608)* @buffer}
!1 = !{[4 x float] addrspace(8388609)* @uniform}
