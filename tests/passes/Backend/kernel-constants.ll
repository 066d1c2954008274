; RUN: zgpu-run -run-pass=ZGPULiteralLowering %s | FileCheck %s
; Constant memory of OpenCL kernels in registers.

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>
@Table = addrspace(2) constant [8 x float] [float 1.0, float 2.0, float 3.0, float 4.0, float 5.0, float 6.0, float 7.0, float 8.0]
@Escapes = addrspace(2) constant [8 x float] zeroinitializer

; CHECK-LABEL: @a(
; CHECK: %p = getelementptr {{.*}} !promote.to.buffer [[TABLE:![0-9]+]]
; CHECK: %x = load {{.*}} !promote.to.buffer [[TABLE]]
; CHECK: %q = getelementptr {{.*}} !promote.to.buffer [[BUFFER:![0-9]+]]
; CHECK: %y = load {{.*}} !promote.to.buffer [[BUFFER]]
define void @a(float addrspace(2)* %buffer, float addrspace(1)* %out, i32 %i) "kernel" {
  %p = getelementptr [8 x float], [8 x float] addrspace(2)* @Table, i32 0, i32 %i
  %x = load float, float addrspace(2)* %p
  %q = getelementptr float, float addrspace(2)* %buffer, i32 %i
  %y = load float, float addrspace(2)* %q
  %z = fadd float %x, %y
  store float %z, float addrspace(1)* %out
  ret void
}

; An address that a function gets must stay one, as must one of two that a PHI chooses.
; CHECK-LABEL: @b(
; CHECK-NOT: promote.to.buffer
; CHECK: ret void
define void @b(float addrspace(2)* %buffer, float addrspace(2)* %other, float addrspace(1)* %out, i1 %c) "kernel" {
entry:
  %e = getelementptr [8 x float], [8 x float] addrspace(2)* @Escapes, i32 0, i32 1
  call void @f(float addrspace(2)* %e)
  br i1 %c, label %left, label %join
left:
  br label %join
join:
  %p = phi float addrspace(2)* [ %buffer, %entry ], [ %other, %left ]
  %x = load float, float addrspace(2)* %p
  store float %x, float addrspace(1)* %out
  ret void
}
define void @f(float addrspace(2)* %p) {
  ret void
}

; CHECK-DAG: [[BUFFER]] = !{i32 0, i32 6, i32 1}
; CHECK-DAG: [[TABLE]] = !{i32 {{[0-9]+}}, i32 8, i32 0}
!max_constant_size = !{!0, !1}
!0 = !{void (float addrspace(2)*, float addrspace(1)*, i32)* @a, !2}
!1 = !{void (float addrspace(2)*, float addrspace(2)*, float addrspace(1)*, i1)* @b, !3}
!2 = !{i32 0, i32 24}
!3 = !{i32 0, i32 24, i32 1, i32 24}
