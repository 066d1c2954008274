; RUN: zgpu-run -run-pass=preamble-preload --chip=q100v1 %s | FileCheck %s
; RUN: sed 's/zgpu.rcp.f32(float %x)/zgpu.saturate.f32(float %x)/' %s | zgpu-run -run-pass=preamble-preload --chip=q100v1 - | FileCheck %s --check-prefix=LITTLE
;
; A small shader with a branch is worth a preamble when its fibers repeat an elementary function, not for less.
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 1, i32 15, i32 0, i32 0>
@in = external global float
@out = external global float
declare <4 x float> @llvm.zgpu.ldc.v4f32(i32, i32, i32, i32, i32, i32)
declare float @llvm.zgpu.rcp.f32(float)
declare float @llvm.zgpu.saturate.f32(float)
declare float @llvm.zgpu.global.fget.reg.f32.p0f32(float*, i32, i32)
declare void @llvm.zgpu.global.fset.reg.p0f32.f32(float*, float, i32, i32)

; CHECK: call float @llvm.zgpu.rcp
; CHECK: call void @llvm.zgpu.preamble.end
; CHECK-NOT: call float @llvm.zgpu.rcp
; CHECK: fmul float %v
; LITTLE-NOT: preamble.end
; LITTLE: fmul float %v
define void @main() {
entry:
  %v = call float @llvm.zgpu.global.fget.reg.f32.p0f32(float* @in, i32 0, i32 1)
  %row = call <4 x float> @llvm.zgpu.ldc.v4f32(i32 512, i32 -1, i32 2, i32 1, i32 0, i32 256)
  %x = extractelement <4 x float> %row, i32 0
  %y = extractelement <4 x float> %row, i32 1
  %inverse = call float @llvm.zgpu.rcp.f32(float %x)
  %a = fmul float %inverse, %y
  %b = fadd float %a, %x
  %r = fmul float %v, %b
  %late = fcmp olt float %r, 1.0
  br i1 %late, label %write, label %end
write:
  call void @llvm.zgpu.global.fset.reg.p0f32.f32(float* @out, float %r, i32 0, i32 1)
  br label %end
end:
  ret void
}
!zgpu.constant_store.limits = !{!0}
!zgpu_no_base_pointers = !{}
!0 = !{i32 256}
