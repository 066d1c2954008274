; RUN: zgpu-run -run-pass=calls-of-both-arms %s | FileCheck %s

declare <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)
declare float @llvm.exp2.f32(float)
declare void @use(float)
declare void @write()

; The place of the sample is computed in both arms. Only one of them wants its square.
; CHECK-LABEL: define void @sample
; CHECK: %at = insertelement
; CHECK-NEXT: %a = call <4 x float> @llvm.zgpu.fsample
; CHECK-NEXT: br i1 %c
; CHECK-NOT: call <4 x float>
define void @sample(i1 %c, float %u) {
  br i1 %c, label %then, label %else
then:
  %x = fmul nsz float %u, 2.0
  %at = insertelement <2 x float> zeroinitializer, float %x, i32 0
  %a = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 2, <2 x float> %at, i32 0)
  %e = extractelement <4 x float> %a, i32 0
  %f = fmul float %e, %e
  call void @use(float %f)
  br label %end
else:
  %y = fmul float %u, 2.0
  %beside = insertelement <2 x float> zeroinitializer, float %y, i32 0
  %b = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 2, <2 x float> %beside, i32 0)
  %g = extractelement <4 x float> %b, i32 0
  call void @use(float %g)
  br label %end
end:
  ret void
}

; This one looks at its neighbours, and in the arms some may be missing.
; CHECK-LABEL: define void @derivative
; CHECK-NEXT: %a = call {{.*}}fsample
; CHECK-NEXT: br i1 %c
define void @derivative(i1 %c, <2 x float> %at) {
  br i1 %c, label %then, label %else
then:
  %a = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> %at, i32 0)
  %e = extractelement <4 x float> %a, i32 0
  call void @use(float %e)
  br label %end
else:
  %b = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> %at, i32 0)
  %g = extractelement <4 x float> %b, i32 1
  call void @use(float %g)
  br label %end
end:
  ret void
}

; What inner arms share leaves the outer ones, too. Behind a write everything stays.
; CHECK-LABEL: define void @nested
; CHECK-NEXT: %p = call float @llvm.exp2.f32(float %x)
; CHECK-NEXT: br i1 %c
; CHECK-COUNT-2: call float @llvm.exp2.f32(float %y)
define void @nested(i1 %c, i1 %d, float %x, float %y) {
  br i1 %c, label %outer, label %else
outer:
  br i1 %d, label %first, label %second
first:
  %p = call float @llvm.exp2.f32(float %x)
  call void @use(float %p)
  br label %end
second:
  %q = call float @llvm.exp2.f32(float %x)
  call void @write()
  call void @use(float %q)
  br label %end
else:
  %r = call float @llvm.exp2.f32(float %x)
  call void @use(float %r)
  br label %more
more:
  br i1 %d, label %third, label %fourth
third:
  call void @write()
  %s = call float @llvm.exp2.f32(float %y)
  call void @use(float %s)
  br label %end
fourth:
  %t = call float @llvm.exp2.f32(float %y)
  call void @use(float %t)
  br label %end
end:
  ret void
}
