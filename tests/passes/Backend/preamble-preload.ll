; RUN: zgpu-run -run-pass=preamble-preload --chip=q100v1 %s | FileCheck %s
;
; Parts of constant buffers move into constant registers. Neighbouring units become one range, and
; a load with an index takes all that it can reach.
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 1, i32 15, i32 0, i32 0>
; Words 3, 4 and 6: buffer, byte where the range begins, components.
; CHECK-DAG: @cb2_0_31 = internal constant <12 x float> <float 0.000000e+00, float 0.000000e+00, float 0.000000e+00, float 2.000000e+00, float 0.000000e+00, float 0.000000e+00, float 3.200000e+01,
; CHECK-DAG: @cb2_64_79 = internal constant <12 x i32> <i32 0, i32 0, i32 0, i32 2, i32 256, i32 0, i32 16,
; CHECK-DAG: @cb3_0_31 = internal constant <12 x float>

; CHECK-LABEL: define void @main
; CHECK: @llvm.zgpu.ldc.v4f32(i32 512, i32 -1, i32 2, i32 1, {{.*}} !promote.ldc ![[Row1:[0-9]+]]
; CHECK: @llvm.zgpu.ldc.v4f32(i32 512, i32 -1, i32 2, i32 6, {{.*}} !promote.ldc ![[Row6:[0-9]+]]
; CHECK: @llvm.zgpu.ldc.v4i32(i32 512, i32 -1, i32 2, i32 17, {{.*}} !promote.ldc ![[Row17:[0-9]+]]
; CHECK: @llvm.zgpu.ldc.v4f32(i32 256, i32 -1, i32 3, i32 9, i32 0, i32 128){{$}}
; CHECK: @llvm.zgpu.scalar.ldc.v1f32(i32 256, i32 -1, i32 3, i32 5, {{.*}} !promote.ldc ![[Word5:[0-9]+]]
; CHECK: @llvm.zgpu.ldc.v4f32(i32 256, i32 -1, i32 3, i32 %i, {{.*}} !promote.ldc ![[Any:[0-9]+]]
; CHECK: @llvm.zgpu.ldc.v4f32(i32 65536, i32 -1, i32 4, i32 %i, {{.*}} i32 32768)
; CHECK-NOT: ldc
; CHECK: }
define void @main() {
  %i = call i32 @llvm.zgpu.get.wid()
  %a = call <4 x float> @llvm.zgpu.ldc.v4f32(i32 512, i32 -1, i32 2, i32 1, i32 0, i32 256)
  %b = call <4 x float> @llvm.zgpu.ldc.v4f32(i32 512, i32 -1, i32 2, i32 6, i32 0, i32 256)
  %c = call <4 x i32> @llvm.zgpu.ldc.v4i32(i32 512, i32 -1, i32 2, i32 17, i32 0, i32 512)
  ; behind the buffer's end
  %behind = call <4 x float> @llvm.zgpu.ldc.v4f32(i32 256, i32 -1, i32 3, i32 9, i32 0, i32 128)
  call void @read_row(<4 x float> %behind)
  %d = call <1 x float> @llvm.zgpu.scalar.ldc.v1f32(i32 256, i32 -1, i32 3, i32 5, i32 0, i32 128)
  %e = call <4 x float> @llvm.zgpu.ldc.v4f32(i32 256, i32 -1, i32 3, i32 %i, i32 0, i32 128)
  ; larger than all constant registers
  %f = call <4 x float> @llvm.zgpu.ldc.v4f32(i32 65536, i32 -1, i32 4, i32 %i, i32 0, i32 32768)
  call void @read(<4 x float> %a, <4 x float> %b, <4 x i32> %c, <1 x float> %d, <4 x float> %e, <4 x float> %f)
  %unread = call <4 x float> @llvm.zgpu.ldc.v4f32(i32 512, i32 -1, i32 5, i32 1, i32 0, i32 256)
  ret void
}
declare void @read(<4 x float>, <4 x float>, <4 x i32>, <1 x float>, <4 x float>, <4 x float>)
declare void @read_row(<4 x float>)
declare i32 @llvm.zgpu.get.wid()
declare <4 x float> @llvm.zgpu.ldc.v4f32(i32, i32, i32, i32, i32, i32)
declare <4 x i32> @llvm.zgpu.ldc.v4i32(i32, i32, i32, i32, i32, i32)
declare <1 x float> @llvm.zgpu.scalar.ldc.v1f32(i32, i32, i32, i32, i32, i32)
!zgpu.constant_store.limits = !{!0}
!zgpu_no_base_pointers = !{}
!0 = !{i32 256}
; Row in the range, its variable, its components, whether it is indexed, its first unit.
; CHECK-DAG: ![[Row1]] = !{i32 1, <12 x float>* @cb2_0_31, i32 32, i32 0, i32 0}
; CHECK-DAG: ![[Row6]] = !{i32 6, <12 x float>* @cb2_0_31, i32 32, i32 0, i32 0}
; CHECK-DAG: ![[Row17]] = !{i32 1, <12 x i32>* @cb2_64_79, i32 16, i32 0, i32 4}
; CHECK-DAG: ![[Word5]] = !{i32 5, <12 x float>* @cb3_0_31, i32 32, i32 0, i32 0}
; CHECK-DAG: ![[Any]] = !{i32 0, <12 x float>* @cb3_0_31, i32 32, i32 1, i32 0}
