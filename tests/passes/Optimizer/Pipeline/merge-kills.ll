; RUN: zgpu-run -run-pass=merge-kills %s | FileCheck %s
; Kills of a block become one, unless something between them tells dropped fragments from others.

target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 1, i32 15, i32 0, i32 0>

declare void @llvm.zgpu.kill(i1)
declare <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)

; CHECK-LABEL: define void @three
; CHECK: %[[AB:.*]] = or i1 %c, %b
; CHECK: %[[ALL:.*]] = or i1 %[[AB]], %a
; CHECK-NEXT: call void @llvm.zgpu.kill(i1 %[[ALL]])
; CHECK-NEXT: br label
define void @three(i1 %a, i1 %b, i1 %c, i32 %x) {
  call void @llvm.zgpu.kill(i1 %a)
  call void @llvm.zgpu.kill(i1 %b)
  %y = add i32 %x, 1
  call void @llvm.zgpu.kill(i1 false)
  call void @llvm.zgpu.kill(i1 %c)
  br label %end
end:
  ret void
}

; A sample needs its neighbours; at the end nothing waits for the kills.
; CHECK-LABEL: define float @apart
; CHECK: kill(i1 %a)
; CHECK-NEXT: fsample
; CHECK: kill(i1 %b)
; CHECK-NEXT: kill(i1 %c)
define float @apart(i1 %a, i1 %b, i1 %c, <2 x float> %at) {
  call void @llvm.zgpu.kill(i1 %a)
  %v = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> %at, i32 0)
  %x = extractelement <4 x float> %v, i32 0
  call void @llvm.zgpu.kill(i1 %b)
  call void @llvm.zgpu.kill(i1 %c)
  ret float %x
}
