; Bit fields: with known and unknown places, empty ones, and ones that end with the value.
;
; groups  1 1 1
; buffer  0 i32  305419896 -1985229329 -1 2147483647
; buffer  1 i32  0 4 31 8
; buffer  2 i32  32 * 0
; result  2 i32  103 0 0 305419896 305419896 305419896 0 0
; result  2 i32  222 0 15 -124076834 144358622 -1985229329 0 -1
; result  2 i32  255 -1 2147483647 -1 1 -1 0 -1
; result  2 i32  255 -1 255 8388607 8388607 2147483647 0 0

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>, align 16
@__tessaly_DXMetaInfo = constant [48 x i32] [
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0,
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0,
  i32 0, i32 7, i32 0, i32 0, i32 0, i32 0, i32 0, i32 3,
  i32 0, i32 4, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0,
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0,
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0], align 16

define void @main() {
  call void @llvm.opencl.reqd.work.group.size(i32 4, i32 1, i32 1)
  %local = call i32 @llvm.opencl.get.local.id(i32 0), !range !5
  %group = call i32 @llvm.opencl.get.group.id(i32 0), !range !6
  %first = shl nuw nsw i32 %group, 2
  %i = add nuw nsw i32 %first, %local
  %a.load = call <1 x i32> @llvm.zgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 0, i32 %i), !resource_usage !10
  %a = extractelement <1 x i32> %a.load, i32 0
  %b.load = call <1 x i32> @llvm.zgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 1, i32 %i), !resource_usage !12
  %b = extractelement <1 x i32> %b.load, i32 0
  %base = shl i32 %i, 3
  %rest = sub i32 32, %b
  %f0 = call i32 @llvm.zgpu.ubfe.i32(i32 8, i32 4, i32 %a)
  %f1 = call i32 @llvm.zgpu.ibfe.i32(i32 1, i32 %b, i32 %a)
  %f2 = call i32 @llvm.zgpu.ubfe.i32(i32 %b, i32 0, i32 %a)
  %f3 = call i32 @llvm.zgpu.ibfe.i32(i32 %rest, i32 %b, i32 %a)
  %f4 = call i32 @llvm.zgpu.ubfe.i32(i32 %rest, i32 %b, i32 %a)
  %f5 = call i32 @llvm.zgpu.ibfe.i32(i32 32, i32 0, i32 %a)
  %f6 = call i32 @llvm.zgpu.ubfe.i32(i32 0, i32 3, i32 %a)
  %f7 = call i32 @llvm.zgpu.ibfe.i32(i32 1, i32 31, i32 %a)
  %v0.0 = insertelement <4 x i32> undef, i32 %f0, i32 0
  %v0.1 = insertelement <4 x i32> %v0.0, i32 %f1, i32 1
  %v0.2 = insertelement <4 x i32> %v0.1, i32 %f2, i32 2
  %v0.3 = insertelement <4 x i32> %v0.2, i32 %f3, i32 3
  %to.0 = add i32 %base, 0
  call void @llvm.zgpu.store.uav.i32.v4i32(i32 2, i32 -1, i32 2, i32 %to.0, <4 x i32> %v0.3), !resource_usage !14
  %v4.0 = insertelement <4 x i32> undef, i32 %f4, i32 0
  %v4.1 = insertelement <4 x i32> %v4.0, i32 %f5, i32 1
  %v4.2 = insertelement <4 x i32> %v4.1, i32 %f6, i32 2
  %v4.3 = insertelement <4 x i32> %v4.2, i32 %f7, i32 3
  %to.4 = add i32 %base, 4
  call void @llvm.zgpu.store.uav.i32.v4i32(i32 2, i32 -1, i32 2, i32 %to.4, <4 x i32> %v4.3), !resource_usage !14
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32) #0
declare i32 @llvm.opencl.get.local.id(i32) #1
declare i32 @llvm.opencl.get.group.id(i32) #2
declare <1 x i32> @llvm.zgpu.load.uav.v1i32.i32(i32, i32, i32, i32) #2
declare void @llvm.zgpu.store.uav.i32.v4i32(i32, i32, i32, i32, <4 x i32>) #0
declare i32 @llvm.zgpu.ubfe.i32(i32, i32, i32) #1
declare i32 @llvm.zgpu.ibfe.i32(i32, i32, i32) #1

attributes #0 = { nounwind }
attributes #1 = { nounwind readnone }
attributes #2 = { nounwind readonly }

!zgpu.module.shader.stage = !{!0}
!zgpu.constant_store.limits = !{!1}
!zgpu.constant_store.reg.index.limits = !{!2}
!zgpu.use.constant_ram_mode = !{!3, !4}
!zgpu.disable.tiled.wi.rasterization = !{}
!zgpu_no_base_pointers = !{}
!zgpu_uav_sizes_in_elements = !{}

!0 = !{i32 5}
!1 = !{i32 192}
!2 = !{i32 512}
!3 = !{i32 0}
!4 = !{i32 3}
!5 = !{i32 0, i32 4}
!6 = !{i32 0, i32 65535}

!10 = !{!11}
!11 = !{i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0}
!12 = !{!13}
!13 = !{i32 0, i32 1, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0}
!14 = !{!15}
!15 = !{i32 0, i32 2, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0}
