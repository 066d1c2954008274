; Constants that a shader leaves open take their defaults when the request gives no values. The size of a work
; group that hangs on one becomes known, with the literal sizes beside it.
;
; RUN: zgpu-run -run-pass=opengl-specialization %s | FileCheck %s
; RUN: sed 's/i32 8)$/i32 0)/' %s > %t.ll
; RUN: not zgpu-run -run-pass=opengl-specialization %t.ll 2>&1 | FileCheck %s --check-prefix=EMPTY
; EMPTY: the shader has a work group of no invocations

declare i32 @llvm.zgpu.get.special.const.int.i32.i32(i32, i32)
declare float @llvm.zgpu.get.special.const.float.f32.f32(i32, float)
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.local.id(i32)

define void @main(float* %out, i32* %ids) {
; CHECK-LABEL: define void @main
  %size = call i32 @llvm.zgpu.get.special.const.int.i32.i32(i32 3, i32 8)
  %scale = call float @llvm.zgpu.get.special.const.float.f32.f32(i32 4, float 0.5)
; CHECK: call void @llvm.opencl.reqd.work.group.size(i32 8, i32 4, i32 1)
  call void @llvm.opencl.reqd.work.group.size(i32 %size, i32 4, i32 1)
; CHECK: store float 5.000000e-01, float* %out
  store float %scale, float* %out
; CHECK: %x = call i32 @llvm.opencl.get.local.id(i32 0), !range [[X:![0-9]+]]
  %x = call i32 @llvm.opencl.get.local.id(i32 0)
  store i32 %x, i32* %ids
; CHECK: store i32 0, i32* %ids
  %z = call i32 @llvm.opencl.get.local.id(i32 2)
  store i32 %z, i32* %ids
  ret void
}

; CHECK: !zgpu.workgroup.size = !{[[SIZE:![0-9]+]]}
; CHECK: !zgpu.workgroup.num.threads = !{[[THREADS:![0-9]+]]}
; CHECK-DAG: [[X]] = !{i32 0, i32 8}
; CHECK-DAG: [[SIZE]] = !{i32 32}
; CHECK-DAG: [[THREADS]] = !{i32 8, i32 4, i32 1}

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>, align 16
