; RUN: zgpu-run -run-pass=FSOutFullpToHalfpPass %s | FileCheck %s

declare float @llvm.sqrt.f32(float)
declare float @llvm.zgpu.max.f32(float, float)

; One conversion for each value that comes in, and one for the result.
; CHECK-LABEL: define float @colour
; CHECK: [[P:%.*]] = fmul nnan half
; CHECK: [[S:%.*]] = fadd half [[P]],
; CHECK: [[M:%.*]] = call half @llvm.zgpu.max.f16(half [[S]], half 0xH2E66)
; CHECK-NEXT: [[R:%.*]] = fpext half [[M]] to float
; CHECK-NEXT: ret float [[R]]
define float @colour(float %a, float %b, float %c) {
  %p = fmul nnan float %a, %b
  %s = fadd float %p, %c
  %m = call float @llvm.zgpu.max.f32(float %s, float 0x3FB99999A0000000)
  ret float %m
}

; CHECK-LABEL: define float @precise
; CHECK-NEXT: %p = fmul float %a, %b
; CHECK-NEXT: %large = fadd float %a, 7.000000e+04
; CHECK-NEXT: %r = call float @llvm.sqrt.f32(float %p)
; CHECK: %place = fadd float %a, %b
define float @precise(float %a, float %b, i32* %to) {
  %p = fmul float %a, %b
  %large = fadd float %a, 7.0e+04
  %r = call float @llvm.sqrt.f32(float %p)
  %place = fadd float %a, %b
  %i = fptosi float %place to i32
  store i32 %i, i32* %to
  %s = fsub float %r, %large
  ret float %s
}

; CHECK-LABEL: define float @loop
; CHECK: phi half [ {{.*}}, %0 ], [ [[NEXT:%.*]], %again ]
; CHECK: [[NEXT]] = fmul half
define float @loop(float %a, i1 %c) {
  br label %again
again:
  %v = phi float [ %a, %0 ], [ %next, %again ]
  %next = fmul float %v, 5.0e-01
  br i1 %c, label %again, label %end
end:
  ret float %next
}
