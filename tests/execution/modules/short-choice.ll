; Arithmetic with three sources takes a byte with a sign in the place of a short integer.
;
; option 56 1
; buffer 0 f32  1 5 -7 300
; buffer 1 i32  4 * 0
; result 1 i32  1 -2 -7 -2

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>, align 16

define void @main() {
  call void @llvm.opencl.reqd.work.group.size(i32 4, i32 1, i32 1)
  %i = call i32 @llvm.opencl.get.local.id(i32 0)
  %load = call <1 x float> @llvm.zgpu.load.uav.v1f32.i32(i32 2, i32 -1, i32 0, i32 %i)
  %x = extractelement <1 x float> %load, i32 0
  %short = fptosi float %x to i16
  %test = icmp sgt i16 %short, 3
  %low = sub i16 0, 2
  %chosen = select i1 %test, i16 %low, i16 %short
  %wide = sext i16 %chosen to i32
  %data = insertelement <1 x i32> undef, i32 %wide, i32 0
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
