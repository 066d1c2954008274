; RUN: zgpu-run -run-pass=gvn %s | FileCheck %s

; A texture has no part in buffers: what was read before a sample needn't be read again, though the sample stays where it is.
; CHECK-LABEL: @f(
; CHECK: load i32
; CHECK: br i1
; CHECK: call <4 x float> @llvm.zgpu.fsample
; CHECK-NOT: load
; CHECK: ret
define float @f(i32 addrspace(1)* %count, i1 %lit, <2 x float> %place) {
  %before = load i32, i32 addrspace(1)* %count
  br i1 %lit, label %sample, label %end
sample:
  %texel = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> %place, i32 undef)
  %behind = load i32, i32 addrspace(1)* %count
  %sum = add i32 %before, %behind
  %number = uitofp i32 %sum to float
  %red = extractelement <4 x float> %texel, i32 0
  %lighter = fadd float %red, %number
  ret float %lighter
end:
  ret float 0.0
}

declare <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)
