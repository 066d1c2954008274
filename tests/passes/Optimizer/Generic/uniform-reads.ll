; RUN: zgpu-run -run-pass=uniforms-to-values %s | FileCheck %s --check-prefix=VALUES
; RUN: zgpu-run -run-pass=uniforms-to-values,gvn,values-to-uniforms %s | FileCheck %s

@light = addrspace(8388608) global [4 x float] zeroinitializer
@buffer = addrspace(8388609) global [4 x float] zeroinitializer

; A store into a buffer doesn't end the life of a uniform. Marked reads aren't merged.
; VALUES-LABEL: define float @main
; VALUES: call float @uniform-read(float addrspace(8388608)* null, i32 16)
; VALUES: load float, float addrspace(8388609)*
; VALUES: call float @uniform-read(float addrspace(8388608)* null, i32 4)
; VALUES: call float @uniform-read(float addrspace(8388608)* null, i32 16)
; VALUES: load float, float addrspace(8388608)* null, align 16, !zgpu.use.per.draw.offset

; CHECK-LABEL: define float @main
; CHECK: %a = load float, float addrspace(8388608)* null, align 16
; CHECK: store
; CHECK: %c = load float, float addrspace(8388608)* null, align 4
; CHECK-NOT: load
; CHECK: %e = load float, float addrspace(8388608)* null, align 16, !zgpu.use.per.draw.offset
; CHECK-NOT: uniform-read
define float @main(float addrspace(8388609)* %p) {
  %a = load float, float addrspace(8388608)* null, align 16
  %b = load float, float addrspace(8388609)* %p
  store float %a, float addrspace(8388609)* null
  %c = load float, float addrspace(8388608)* null, align 4
  %d = load float, float addrspace(8388608)* null, align 16
  %e = load float, float addrspace(8388608)* null, align 16, !zgpu.use.per.draw.offset !2
  %ab = fadd float %a, %b
  %cd = fadd float %c, %d
  %abcd = fadd float %ab, %cd
  %sum = fadd float %abcd, %e
  ret float %sum
}

!zgpu.named_addrspace.bases = !{!0, !1}
!zgpu.symbols.const = !{!3}
!0 = !{[4 x float] addrspace(8388608)* @light}
!1 = !{[4 x float] addrspace(8388609)* @buffer}
!2 = !{}
!3 = !{[4 x float] addrspace(8388608)* @light, i32 1, i32 1, i64 2684354560, i32 262152, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 0, i32 0}
