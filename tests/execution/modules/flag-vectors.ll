; A vector of flags that comes from two branches.
;
; groups 1 1 1
; buffer 0 i32 305419896 -1985229329 -1 2147483647 0 7 -2147483648 65535
; buffer 1 i32 3 31 17 -5 1 8 12345678 -65536
; buffer 2 i32 5 0 -9 1000000 77 -1 2 33
; buffer 3 i32 0 0 0 0 0 0 0 0
; result 3 i32 3040 3002 3002 140 102 140 3040 140

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>, align 16
@__tessaly_DXMetaInfo = constant [48 x i32] [
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0,
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0,
  i32 0, i32 15, i32 0, i32 0, i32 0, i32 0, i32 0, i32 7,
  i32 0, i32 8, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0,
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0,
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0], align 16

define void @main() {
  call void @llvm.opencl.reqd.work.group.size(i32 8, i32 1, i32 1)
  %i = call i32 @llvm.opencl.get.local.id(i32 0), !range !5
  %av = call <1 x i32> @llvm.zgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 0, i32 %i), !resource_usage !10
  %a = extractelement <1 x i32> %av, i32 0
  %bv = call <1 x i32> @llvm.zgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 1, i32 %i), !resource_usage !12
  %b = extractelement <1 x i32> %bv, i32 0
  %cv = call <1 x i32> @llvm.zgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 2, i32 %i), !resource_usage !14
  %c = extractelement <1 x i32> %cv, i32 0
  br label %body
body:
  %x = icmp sgt i32 %b, 0
  %y = icmp sgt i32 %c, 0
  %v0 = insertelement <2 x i1> undef, i1 %x, i32 0
  %v1 = insertelement <2 x i1> %v0, i1 %y, i32 1
  switch i32 %a, label %d [ i32 0, label %j
    i32 7, label %j ]
d:
  %n = xor <2 x i1> %v1, <i1 true, i1 true>
  br label %j
j:
  %ph = phi <2 x i1> [ %v1, %body ], [ %v1, %body ], [ %n, %d ]
  %s = select <2 x i1> %ph, <2 x i32> <i32 1, i32 2>, <2 x i32> <i32 30, i32 40>
  %e0 = extractelement <2 x i32> %s, i32 0
  %e1 = extractelement <2 x i32> %s, i32 1
  %m = mul i32 %e0, 100
  %r = add i32 %m, %e1
  %rv = insertelement <1 x i32> undef, i32 %r, i32 0
  call void @llvm.zgpu.store.uav.i32.v1i32(i32 2, i32 -1, i32 3, i32 %i, <1 x i32> %rv), !resource_usage !16
  ret void
}


declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32) #0
declare i32 @llvm.opencl.get.local.id(i32) #1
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
!5 = !{i32 0, i32 8}
!6 = !{i32 0, i32 65535}

!10 = !{!11}
!11 = !{i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0}
!12 = !{!13}
!13 = !{i32 0, i32 1, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0}
!14 = !{!15}
!15 = !{i32 0, i32 2, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0}
!16 = !{!17}
!17 = !{i32 0, i32 3, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0}
