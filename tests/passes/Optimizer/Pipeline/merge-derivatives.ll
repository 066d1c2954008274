; RUN: zgpu-run -run-pass=merge-derivatives %s | FileCheck %s

declare <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)

; The sample in the branch has been taken already. The two behind the branches have only each other.
; CHECK-LABEL: define void @samples
; CHECK: [[A:%.*]] = call <4 x float> @llvm.zgpu.fsample
; CHECK: then:
; CHECK-NEXT: store <4 x float> [[A]]
; CHECK-NEXT: call <4 x float> @llvm.zgpu.fsample{{.*}}%other
; CHECK: else:
; CHECK-NEXT: call <4 x float> @llvm.zgpu.fsample{{.*}}%other
define void @samples(<2 x float> %at, <2 x float> %other, i1 %c, <4 x float>* %to) {
  %a = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> %at, i32 undef)
  store <4 x float> %a, <4 x float>* %to
  br i1 %c, label %then, label %else
then:
  %b = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> %at, i32 undef)
  store <4 x float> %b, <4 x float>* %to
  %d = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> %other, i32 undef)
  store <4 x float> %d, <4 x float>* %to
  ret void
else:
  %e = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> %other, i32 undef)
  store <4 x float> %e, <4 x float>* %to
  ret void
}

; Neighbours may leave the loop in different rounds, and then differ in another way than inside.
; CHECK-LABEL: define float @rounds
; CHECK-COUNT-2: call float @llvm.zgpu.dsx
declare float @llvm.zgpu.dsx.f32(float)
define float @rounds(float %step, float %end) {
  br label %loop
loop:
  %x = phi float [ 0.0, %0 ], [ %next, %loop ]
  %next = fadd float %x, %step
  %inside = call float @llvm.zgpu.dsx.f32(float %next)
  %again = fcmp olt float %inside, %end
  br i1 %again, label %loop, label %exit
exit:
  %behind = call float @llvm.zgpu.dsx.f32(float %next)
  ret float %behind
}
