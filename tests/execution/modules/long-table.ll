; A table of 16-bit numbers, which constant registers don't take: it is in a buffer of the driver's.
;
; groups    1 1 1
; buffer  0 i32  0 39 17 8
; buffer  1 i32  4 * 0
; result  1 i32  10822 19933 29041 12731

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

@table = internal constant [40 x i16] [
  i16 10822, i16 -13260, i16 18613, i16 -6504, i16 22113, i16 15249, i16 25149, i16 18489,
  i16 12731, i16 4736, i16 -28100, i16 25073, i16 515, i16 20853, i16 -13679, i16 12531,
  i16 -26602, i16 29041, i16 -19721, i16 -22581, i16 -5635, i16 740, i16 26914, i16 -13841,
  i16 -5047, i16 5635, i16 -23318, i16 7613, i16 -13660, i16 -29141, i16 17918, i16 -15797,
  i16 -3252, i16 -11684, i16 -18068, i16 26849, i16 20182, i16 -4478, i16 -19541, i16 19933], align 2

define void @main() {
  call void @llvm.opencl.reqd.work.group.size(i32 4, i32 1, i32 1)
  %local = call i32 @llvm.opencl.get.local.id(i32 0), !range !5
  %group = call i32 @llvm.opencl.get.group.id(i32 0), !range !6
  %first = shl nuw nsw i32 %group, 2
  %i = add nuw nsw i32 %first, %local
  %a.load = call <1 x i32> @llvm.zgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 0, i32 %i), !resource_usage !10
  %a = extractelement <1 x i32> %a.load, i32 0
  %place = getelementptr [40 x i16], [40 x i16]* @table, i32 0, i32 %a
  %short = load i16, i16* %place, align 2
  %number = sext i16 %short to i32
  %data = insertelement <1 x i32> undef, i32 %number, i32 0
  call void @llvm.zgpu.store.uav.i32.v1i32(i32 2, i32 -1, i32 1, i32 %i, <1 x i32> %data), !resource_usage !12
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32) #0
declare i32 @llvm.opencl.get.local.id(i32) #1
declare i32 @llvm.opencl.get.group.id(i32) #2
declare <1 x i32> @llvm.zgpu.load.uav.v1i32.i32(i32, i32, i32, i32) #2
declare void @llvm.zgpu.store.uav.i32.v1i32(i32, i32, i32, i32, <1 x i32>) #0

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
