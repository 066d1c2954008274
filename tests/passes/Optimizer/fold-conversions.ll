; RUN: zgpu-run -run-pass=fold-conversions %s | FileCheck %s

!zgpu.allow.fp.conv.folding = !{}

; CHECK-LABEL: define float @detours
; CHECK-NEXT: [[I:%.*]] = sitofp i32 %i to float
; CHECK-NEXT: fadd float %x, [[I]]
define float @detours(float %x, i32 %i) {
  %a = fptrunc float %x to half, !reassoc !0
  %b = fpext half %a to float, !reassoc !0
  %c = sitofp i32 %i to half, !reassoc !0
  %d = fpext half %c to float, !reassoc !0
  %e = fadd float %b, %d
  ret float %e
}

; Without the mark somebody wants the rounding.
; CHECK-LABEL: define float @rounded
; CHECK: fptrunc
; CHECK: fpext
define float @rounded(float %x) {
  %a = fptrunc float %x to half
  %b = fpext half %a to float, !reassoc !0
  ret float %b
}

declare float @llvm.zgpu.floor.f32(float)
declare float @llvm.zgpu.max.f32(float, float)
declare float @llvm.zgpu.min.f32(float, float)

; CHECK-LABEL: define i32 @rounds_and_clamps
; CHECK-NEXT: call i32 @llvm.tessaly.f322s32.i32.f32(float %x, i1 true, i8 3)
; CHECK-NEXT: call i32 @llvm.tessaly.f322u32.i32.f32(float %x, i1 true, i8 0)
; CHECK-NEXT: add
define i32 @rounds_and_clamps(float %x) {
  %f = call float @llvm.zgpu.floor.f32(float %x)
  %a = fptosi float %f to i32
  %l = call float @llvm.zgpu.max.f32(float %x, float 0.0)
  %h = call float @llvm.zgpu.min.f32(float %l, float 4294967296.0)
  %b = fptoui float %h to i32
  %r = add i32 %a, %b
  ret i32 %r
}

; Another limit is another value.
; CHECK-LABEL: define i32 @clamps_further
; CHECK: fptoui
define i32 @clamps_further(float %x) {
  %l = call float @llvm.zgpu.max.f32(float %x, float 0.0)
  %h = call float @llvm.zgpu.min.f32(float %l, float 255.0)
  %b = fptoui float %h to i32
  ret i32 %b
}
!0 = !{}
