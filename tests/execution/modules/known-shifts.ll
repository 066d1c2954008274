; Shifts by known amounts, of which only the low five bits count.
;
; buffer 0 i32  -2 5 -3
; buffer 1 i32  4 * 0
; result 1 i32  -2147483648 268435455 80 3

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>, align 16

define void @main() {
  call void @llvm.opencl.reqd.work.group.size(i32 1, i32 1, i32 1)
  %a = call <3 x i32> @llvm.zgpu.load.uav.v3i32.i32(i32 2, i32 -1, i32 0, i32 0)
  %a0 = extractelement <3 x i32> %a, i32 0
  %a1 = extractelement <3 x i32> %a, i32 1
  %low0 = and i32 255, 31
  %low1 = and i32 -28, 31
  %b0 = shl i32 255, %low0
  %b1 = lshr i32 %a0, %low1
  %b2 = shl i32 %a1, %low1
  %b3 = lshr i32 48, %low1
  %v0 = insertelement <4 x i32> undef, i32 %b0, i32 0
  %v1 = insertelement <4 x i32> %v0, i32 %b1, i32 1
  %v2 = insertelement <4 x i32> %v1, i32 %b2, i32 2
  %v3 = insertelement <4 x i32> %v2, i32 %b3, i32 3
  call void @llvm.zgpu.store.uav.i32.v4i32(i32 2, i32 -1, i32 1, i32 0, <4 x i32> %v3)
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare <3 x i32> @llvm.zgpu.load.uav.v3i32.i32(i32, i32, i32, i32)
declare void @llvm.zgpu.store.uav.i32.v4i32(i32, i32, i32, i32, <4 x i32>)

!zgpu.module.shader.stage = !{!0}
!zgpu.constant_store.limits = !{!1}
!zgpu.constant_store.reg.index.limits = !{!2}

!0 = !{i32 5}
!1 = !{i32 192}
!2 = !{i32 512}
