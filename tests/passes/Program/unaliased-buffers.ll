; RUN: zgpu-run -run-pass=LowerNamedPointers %s | FileCheck %s
; RUN: sed 's/^;IMAGE //' %s | zgpu-run -run-pass=LowerNamedPointers - | FileCheck %s --check-prefix=IMAGE
; Accesses to a buffer that nothing overlaps pass those to others. An array of buffers can hold one buffer twice, and
; an image can be made of a buffer.

target datalayout = "e-p:32:32-i32:32:32-v64:64:64-v96:128:128"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>
@single = addrspace(8388608) global [0 x i32] zeroinitializer
@array = addrspace(8388609) global [0 x i32] zeroinitializer
@image = addrspace(1) global i32 0

define void @main(i32 %block) {
  %x = load i32, i32 addrspace(8388608)* null
  store i32 %x, i32 addrspace(8388609)* null
  %anchor = call i32 @llvm.zgpu.ssbo.index(i32 0, i32 %block, i32 0)
  %at = inttoptr i32 %anchor to i32 addrspace(8388609)*
  store i32 %x, i32 addrspace(8388609)* %at
;IMAGE   call void @llvm.zgpu.image.store.p1i32.v2i32.v4i32(i32 addrspace(1)* @image, <2 x i32> undef, i32 0, <4 x i32> undef, <2 x i32> <i32 3, i32 4>, i32 0, i32 0)
  ret void
}

declare i32 @llvm.zgpu.ssbo.index(i32, i32, i32)
declare void @llvm.zgpu.image.store.p1i32.v2i32.v4i32(i32 addrspace(1)*, <2 x i32>, i32, <4 x i32>, <2 x i32>, i32, i32)

; CHECK: !zgpu.unaliased.buffers = !{[[SINGLE:![0-9]+]]}
; CHECK: [[SINGLE]] = !{i32 0, i32 2}
; IMAGE-NOT: !zgpu.unaliased.buffers
!zgpu.named_addrspace.bases = !{!0, !1}
!zgpu.symbols.buffer = !{!2, !3}
!zrodeza_default_ubo_size = !{!4}
!0 = !{[0 x i32] addrspace(8388608)* @single}
!1 = !{[0 x i32] addrspace(8388609)* @array}
!2 = !{[0 x i32] addrspace(8388608)* @single, i32 24, i32 1, i64 2, i32 0, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
!3 = !{[0 x i32] addrspace(8388609)* @array, i32 24, i32 1, i64 4, i32 0, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
!4 = !{i32 0}
