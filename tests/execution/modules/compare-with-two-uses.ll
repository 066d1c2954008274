; groups 1 1 1
; buffer 0 i32 0 1073741824 -1069547520 1084227584
; buffer 1 i32 1069547520 1075838976 1080033280 1083179008
; buffer 2 i32 8 * 0
; uniform 0 i32 3 5 -7 70000
; result 2 i32 1088421888 0 1080033280 1065353216 1097859072 0 1085276160 1065353216

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>, align 16
@__tessaly_DXMetaInfo = constant [48 x i32] [i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 1, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 7, i32 0, i32 0, i32 0, i32 0, i32 0, i32 7, i32 0, i32 4, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0], align 16

define void @main() {
  call void @llvm.opencl.reqd.work.group.size(i32 4, i32 1, i32 1)
  %local = call i32 @llvm.opencl.get.local.id(i32 0), !range !5
  %group = call i32 @llvm.opencl.get.group.id(i32 0), !range !6
  %first = shl nuw nsw i32 %group, 2
  %i = or i32 %first, %local
  %a.load = call <1 x i32> @llvm.zgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 0, i32 %i), !resource_usage !7
  %b.load = call <1 x i32> @llvm.zgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 1, i32 %i), !resource_usage !9
  %base = shl nuw nsw i32 %i, 1
  %bc = bitcast <1 x i32> %a.load to <1 x float>
  %x = extractelement <1 x float> %bc, i64 0
  %bc1 = bitcast <1 x i32> %b.load to <1 x float>
  %yf = extractelement <1 x float> %bc1, i64 0
  %y = fptrunc float %yf to half
  %c = fcmp ogt float %x, 1.000000e+00
  %y4 = fmul half %y, 0xH4400
  %s = select i1 %c, half %y, half %y4
  %h = fadd half %s, 0xH3C00
  %n = uitofp i1 %c to float
  %hf = fpext half %h to float
  %ins0 = bitcast float %hf to <1 x i32>
  call void @llvm.zgpu.store.uav.i32.v1i32(i32 2, i32 -1, i32 2, i32 %base, <1 x i32> %ins0), !resource_usage !11
  %ix1 = or i32 %base, 1
  %ins1 = bitcast float %n to <1 x i32>
  call void @llvm.zgpu.store.uav.i32.v1i32(i32 2, i32 -1, i32 2, i32 %ix1, <1 x i32> %ins1), !resource_usage !11
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32) #0

declare i32 @llvm.opencl.get.local.id(i32) #1

declare i32 @llvm.opencl.get.group.id(i32) #2

declare <1 x i32> @llvm.zgpu.load.uav.v1i32.i32(i32, i32, i32, i32) #2

declare <4 x i32> @llvm.zgpu.ldc.v4i32(i32, i32, i32, i32, i32, i32) #1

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
!7 = !{!8}
!8 = !{i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0}
!9 = !{!10}
!10 = !{i32 0, i32 1, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0}
!11 = !{!12}
!12 = !{i32 0, i32 2, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0}
