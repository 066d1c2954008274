; What selection has short instructions for: products of 24 bits, shifts by an amount in five or four
; bits, compares as numbers, selects by a number's sign, and reciprocals of roots.
;
; groups  1 1 1
; buffer  0 i32  0 -1 16777215 1084227584
; buffer  1 i32  33 -1 16777215 37
; buffer  2 i32  64 * 0
; result  2 i32  0 0 0 -1 0 33 0 33
; result  2 i32  0 33 -1073741824 0 65535 1056964608 1048576000 0
; result  2 i32  -16777727 -2147483648 1 0 0 1 -1 1
; result  2 i32  -1 1 1069547520 -32768 0 1048576000 1031798784 1
; result  2 i32  33488385 -2147483648 0 0 0 2 16777215 16777215
; result  2 i32  2 16777215 -1073741824 -32768 0 1048576000 1031798784 2
; result  2 i32  0 335544320 33882112 0 1 3 37 37
; result  2 i32  3 37 -1073741824 0 65535 1048576000 1031798784 3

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
  %base = shl i32 %i, 4
  %a24 = and i32 %a, 511
  %b24 = lshr i32 %b, 8
  %product = mul i32 %a24, %b24
  %amount = and i32 %b, 31
  %left = shl i32 %a, %amount
  %right = lshr i32 %a, %amount
  %less = icmp slt i32 %a, %b
  %mask = sext i1 %less to i32
  %above = icmp ugt i32 %a, %b
  %one = zext i1 %above to i32
  %is.eq = icmp eq i32 %a, 0
  %sel.eq = select i1 %is.eq, i32 %b, i32 %i
  %is.ne = icmp ne i32 %a, 0
  %sel.ne = select i1 %is.ne, i32 %b, i32 %i
  %is.sge = icmp sge i32 %a, 0
  %sel.sge = select i1 %is.sge, i32 %b, i32 %i
  %is.slt = icmp slt i32 %a, 0
  %sel.slt = select i1 %is.slt, i32 %b, i32 %i
  %is.sgt = icmp sgt i32 %a, -1
  %sel.sgt = select i1 %is.sgt, i32 %b, i32 %i
  %f = select i1 %is.slt, float 1.5, float -2.0
  %f.bits = bitcast float %f to i32
  %a16 = trunc i32 %a to i16
  %b16 = trunc i32 %b to i16
  %amount16 = and i16 %b16, 15
  %left16 = shl i16 %a16, %amount16
  %half = sext i16 %left16 to i32
  %less16 = icmp slt i16 %a16, %b16
  %mask16 = sext i1 %less16 to i16
  %half.mask = zext i16 %mask16 to i32
  %square = uitofp i32 %a24 to float
  %square1 = fadd float %square, 4.0
  %even = select i1 %is.eq, float %square1, float 16.0
  %root = call contract float @llvm.sqrt.f32(float %even)
  %inverse = fdiv contract float 1.0, %root
  %inverse.bits = bitcast float %inverse to i32
  %plain = fdiv float 1.0, %even
  %plain.bits = bitcast float %plain to i32
  %v0.0 = insertelement <4 x i32> undef, i32 %product, i32 0
  %v0.1 = insertelement <4 x i32> %v0.0, i32 %left, i32 1
  %v0.2 = insertelement <4 x i32> %v0.1, i32 %right, i32 2
  %v0.3 = insertelement <4 x i32> %v0.2, i32 %mask, i32 3
  %to.0 = add i32 %base, 0
  call void @llvm.zgpu.store.uav.i32.v4i32(i32 2, i32 -1, i32 2, i32 %to.0, <4 x i32> %v0.3), !resource_usage !14
  %v4.0 = insertelement <4 x i32> undef, i32 %one, i32 0
  %v4.1 = insertelement <4 x i32> %v4.0, i32 %sel.eq, i32 1
  %v4.2 = insertelement <4 x i32> %v4.1, i32 %sel.ne, i32 2
  %v4.3 = insertelement <4 x i32> %v4.2, i32 %sel.sge, i32 3
  %to.4 = add i32 %base, 4
  call void @llvm.zgpu.store.uav.i32.v4i32(i32 2, i32 -1, i32 2, i32 %to.4, <4 x i32> %v4.3), !resource_usage !14
  %v8.0 = insertelement <4 x i32> undef, i32 %sel.slt, i32 0
  %v8.1 = insertelement <4 x i32> %v8.0, i32 %sel.sgt, i32 1
  %v8.2 = insertelement <4 x i32> %v8.1, i32 %f.bits, i32 2
  %v8.3 = insertelement <4 x i32> %v8.2, i32 %half, i32 3
  %to.8 = add i32 %base, 8
  call void @llvm.zgpu.store.uav.i32.v4i32(i32 2, i32 -1, i32 2, i32 %to.8, <4 x i32> %v8.3), !resource_usage !14
  %v12.0 = insertelement <4 x i32> undef, i32 %half.mask, i32 0
  %v12.1 = insertelement <4 x i32> %v12.0, i32 %inverse.bits, i32 1
  %v12.2 = insertelement <4 x i32> %v12.1, i32 %plain.bits, i32 2
  %v12.3 = insertelement <4 x i32> %v12.2, i32 %i, i32 3
  %to.12 = add i32 %base, 12
  call void @llvm.zgpu.store.uav.i32.v4i32(i32 2, i32 -1, i32 2, i32 %to.12, <4 x i32> %v12.3), !resource_usage !14
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32) #0
declare i32 @llvm.opencl.get.local.id(i32) #1
declare i32 @llvm.opencl.get.group.id(i32) #2
declare <1 x i32> @llvm.zgpu.load.uav.v1i32.i32(i32, i32, i32, i32) #2
declare void @llvm.zgpu.store.uav.i32.v4i32(i32, i32, i32, i32, <4 x i32>) #0
declare float @llvm.sqrt.f32(float)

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
