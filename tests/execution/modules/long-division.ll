; A short shader with a 64-bit division, which takes a loop.
;
; buffer 0 i32  0 1 7
; buffer 1 i32  1 * 0
; result 1 i32  613566756

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>, align 16

define void @main() {
  call void @llvm.opencl.reqd.work.group.size(i32 1, i32 1, i32 1)
  %a = call <3 x i32> @llvm.zgpu.load.uav.v3i32.i32(i32 2, i32 -1, i32 0, i32 0)
  %low = extractelement <3 x i32> %a, i32 0
  %high = extractelement <3 x i32> %a, i32 1
  %by = extractelement <3 x i32> %a, i32 2
  %low.wide = zext i32 %low to i64
  %high.wide = zext i32 %high to i64
  %shifted = shl i64 %high.wide, 32
  %x = or i64 %shifted, %low.wide
  %y = zext i32 %by to i64
  %q = udiv i64 %x, %y
  %word = trunc i64 %q to i32
  %data = insertelement <1 x i32> undef, i32 %word, i32 0
  call void @llvm.zgpu.store.uav.i32.v1i32(i32 2, i32 -1, i32 1, i32 0, <1 x i32> %data)
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare <3 x i32> @llvm.zgpu.load.uav.v3i32.i32(i32, i32, i32, i32)
declare void @llvm.zgpu.store.uav.i32.v1i32(i32, i32, i32, i32, <1 x i32>)

!zgpu.module.shader.stage = !{!0}
!zgpu.constant_store.limits = !{!1}
!zgpu.constant_store.reg.index.limits = !{!2}

!0 = !{i32 5}
!1 = !{i32 192}
!2 = !{i32 512}
