; Integers chosen by the sign of a float: their bits mean nothing as floats, small ones least of all.
;
; buffer 0 f32  1 0 -1 -0.5
; buffer 1 i32  4 * 0
; result 1 i32  7 7 -8388609 -8388609

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>, align 16

define void @main() {
  call void @llvm.opencl.reqd.work.group.size(i32 4, i32 1, i32 1)
  %i = call i32 @llvm.opencl.get.local.id(i32 0)
  %load = call <1 x float> @llvm.zgpu.load.uav.v1f32.i32(i32 2, i32 -1, i32 0, i32 %i)
  %x = extractelement <1 x float> %load, i32 0
  %test = fcmp reassoc oge float %x, 0.000000e+00
  %chosen = select i1 %test, i32 7, i32 -8388609
  %data = insertelement <1 x i32> undef, i32 %chosen, i32 0
  call void @llvm.zgpu.store.uav.i32.v1i32(i32 2, i32 -1, i32 1, i32 %i, <1 x i32> %data)
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.local.id(i32)
declare <1 x float> @llvm.zgpu.load.uav.v1f32.i32(i32, i32, i32, i32)
declare void @llvm.zgpu.store.uav.i32.v1i32(i32, i32, i32, i32, <1 x i32>)

!zgpu.module.shader.stage = !{!0}
!zgpu.constant_store.limits = !{!1}
!zgpu.constant_store.reg.index.limits = !{!2}

!0 = !{i32 5}
!1 = !{i32 192}
!2 = !{i32 512}
