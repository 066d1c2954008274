; A dot product in a shader whose vectors stay whole until selection.
;
; groups 1 1 1
; buffer 0 f32  1 2 3 4
; buffer 1 f32  0 0 0 0
; result 1 f32  14 14 14 14

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

; Shader type 7 is compute; 15 says that a graphics front end made the module.
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>, align 16

; Word 7 is a mask of uniform blocks; 17, 23 and 25 are masks of buffer slots: used, read, written.
@__tessaly_DXMetaInfo = constant [48 x i32] [
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 1,
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0,
  i32 0, i32 3, i32 0, i32 0, i32 0, i32 0, i32 0, i32 3,
  i32 0, i32 2, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0,
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0,
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0], align 16

; The variables of the shader. Only metadata mentions them by now.
@Params = global { float } zeroinitializer
@X = addrspace(1) global { [0 x float] } zeroinitializer
@Y = addrspace(1) global { [0 x float] } zeroinitializer

define void @main() {
  call void @llvm.opencl.reqd.work.group.size(i32 4, i32 1, i32 1)
  %local = call i32 @llvm.opencl.get.local.id(i32 0), !range !5
  %group = call i32 @llvm.opencl.get.group.id(i32 0), !range !6
  %first = shl nuw nsw i32 %group, 2
  %i = add nuw nsw i32 %first, %local

  %x.load = call <4 x float> @llvm.zgpu.load.uav.v4f32.i32(i32 2, i32 -1, i32 0, i32 0), !resource_usage !10
  %d = call float @llvm.zgpu.dp3(<4 x float> %x.load, <4 x float> %x.load)
  %sum.bits = bitcast float %d to i32
  %sum.data = insertelement <1 x i32> undef, i32 %sum.bits, i32 0
  call void @llvm.zgpu.store.uav.i32.v1i32(i32 2, i32 -1, i32 1, i32 %i, <1 x i32> %sum.data), !resource_usage !12
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32) #0
declare i32 @llvm.opencl.get.local.id(i32) #1
declare i32 @llvm.opencl.get.group.id(i32) #2
declare <1 x float> @llvm.zgpu.load.uav.v1f32.i32(i32, i32, i32, i32) #2
declare void @llvm.zgpu.store.uav.i32.v1i32(i32, i32, i32, i32, <1 x i32>) #0

declare <4 x float> @llvm.zgpu.load.uav.v4f32.i32(i32, i32, i32, i32) #2
declare float @llvm.zgpu.dp3(<4 x float>, <4 x float>) #1

attributes #0 = { nounwind }
attributes #1 = { nounwind readnone }
attributes #2 = { nounwind readonly }

; What the back end reads.
!zgpu.module.shader.stage = !{!0}
!zgpu.constant_store.limits = !{!1}
!zgpu.constant_store.reg.index.limits = !{!2}
!zgpu.use.constant_ram_mode = !{!3, !4}
!zgpu.disable.tiled.wi.rasterization = !{}
!zgpu_no_base_pointers = !{}
!zgpu_uav_sizes_in_elements = !{}
!zgpu.symbols.const = !{!7}

!0 = !{i32 5}
!1 = !{i32 192}
!2 = !{i32 512}
!3 = !{i32 0}
!4 = !{i32 3}

; The ranges of the ids.
!5 = !{i32 0, i32 4}
!6 = !{i32 0, i32 65535}

; Global, category (1: uniform block), components, location, type, ..., binding, ...
!7 = !{{ float }* @Params, i32 1, i32 1, i64 u0xA0000000, i32 u0x40008, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 0, i32 0}

; The slot that an access uses stands in second place.
!10 = !{!11}
!11 = !{i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0}
!12 = !{!13}
!13 = !{i32 0, i32 1, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0}
