; RUN: zgpu-run -chip=q100v1 -run-pass=mat %s | FileCheck %s

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>
@tile = external addrspace(8388612) global [1024 x float]

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.local.id(i32)
declare void @llvm.tessaly.barrier(i32)

; An invocation reads a column, and its neighbour the next one: the rows become the inner dimension,
; and four elements of a column one vector.
; CHECK-LABEL: define void @main
; CHECK: store float
; CHECK: call void @llvm.tessaly.barrier
; CHECK: %[[COLUMN:.*]] = load <4 x float>, <4 x float> addrspace(8388612)* %{{.*}}, align 4
; CHECK: extractelement <4 x float> %[[COLUMN]], i64 0
; CHECK: extractelement <4 x float> %[[COLUMN]], i64 3
; CHECK-NOT: load
define void @main(float addrspace(1)* %out, float %v) {
  call void @llvm.opencl.reqd.work.group.size(i32 32, i32 8, i32 1)
  %x = call i32 @llvm.opencl.get.local.id(i32 0)
  %y = call i32 @llvm.opencl.get.local.id(i32 1)
  %group = mul i32 %y, 128
  %i0 = add i32 %group, %x
  %i1 = add i32 %i0, 32
  %i2 = add i32 %i0, 64
  %i3 = add i32 %i0, 96
  %s0 = getelementptr [1024 x float], [1024 x float] addrspace(8388612)* @tile, i32 0, i32 %i0
  %s1 = getelementptr [1024 x float], [1024 x float] addrspace(8388612)* @tile, i32 0, i32 %i1
  %s2 = getelementptr [1024 x float], [1024 x float] addrspace(8388612)* @tile, i32 0, i32 %i2
  %s3 = getelementptr [1024 x float], [1024 x float] addrspace(8388612)* @tile, i32 0, i32 %i3
  store float %v, float addrspace(8388612)* %s0
  call void @llvm.tessaly.barrier(i32 3)
  %a = load float, float addrspace(8388612)* %s0
  %b = load float, float addrspace(8388612)* %s1
  %c = load float, float addrspace(8388612)* %s2
  %d = load float, float addrspace(8388612)* %s3
  %ab = fadd float %a, %b
  %cd = fadd float %c, %d
  %r = fadd float %ab, %cd
  store float %r, float addrspace(1)* %out
  ret void
}

!zgpu.symbols.shared = !{!0}
!0 = !{[1024 x float] addrspace(8388612)* @tile}
