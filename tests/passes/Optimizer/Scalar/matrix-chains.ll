; RUN: zgpu-run -run-pass=matrix-chains %s | FileCheck %s

declare float @llvm.zgpu.mad.f32(float, float, float)
declare void @use(float, float)

; (A * B) * (x, 1), where A * B was in a variable: B takes 2 operations, and A takes 4.
; CHECK-LABEL: @point(
; CHECK: %[[P:[0-9]+]] = call reassoc nsz float @llvm.zgpu.mad.f32(float %b00, float %x, float %b10)
; CHECK: %[[Q:[0-9]+]] = call reassoc nsz float @llvm.zgpu.mad.f32(float %b01, float %x, float %b11)
; CHECK-COUNT-4: float %{{a..}}, {{(float )?}}%
; CHECK-NOT: = {{fmul|call}}
; CHECK: call void @use
define void @point(<4 x float> %a, <4 x float> %b, float %x) {
  %a00 = extractelement <4 x float> %a, i32 0
  %a01 = extractelement <4 x float> %a, i32 1
  %a10 = extractelement <4 x float> %a, i32 2
  %a11 = extractelement <4 x float> %a, i32 3
  %b00 = extractelement <4 x float> %b, i32 0
  %b01 = extractelement <4 x float> %b, i32 1
  %b10 = extractelement <4 x float> %b, i32 2
  %b11 = extractelement <4 x float> %b, i32 3
  %p00 = fmul reassoc nsz float %a10, %b01
  %m00 = call reassoc nsz float @llvm.zgpu.mad.f32(float %a00, float %b00, float %p00)
  %p01 = fmul reassoc nsz float %a11, %b01
  %m01 = call reassoc nsz float @llvm.zgpu.mad.f32(float %a01, float %b00, float %p01)
  %p10 = fmul reassoc nsz float %a10, %b11
  %m10 = call reassoc nsz float @llvm.zgpu.mad.f32(float %a00, float %b10, float %p10)
  %p11 = fmul reassoc nsz float %a11, %b11
  %m11 = call reassoc nsz float @llvm.zgpu.mad.f32(float %a01, float %b10, float %p11)
  %c0 = insertelement <2 x float> undef, float %m00, i32 0
  %c1 = insertelement <2 x float> %c0, float %m01, i32 1
  %r00 = extractelement <2 x float> %c1, i32 0
  %r01 = extractelement <2 x float> %c1, i32 1
  %x0 = call reassoc nsz float @llvm.zgpu.mad.f32(float %r00, float %x, float %m10)
  %x1 = call reassoc nsz float @llvm.zgpu.mad.f32(float %r01, float %x, float %m11)
  call void @use(float %x0, float %x1)
  ret void
}

; CHECK-LABEL: @blocks(
; CHECK: behind:
; CHECK: %[[P:[0-9]+]] = call reassoc nsz float @llvm.zgpu.mad.f32(float %b00, float %x
; CHECK-COUNT-3: float %a0{{[012]}}, float %[[P]]
define void @blocks(float %a00, float %a01, float %a02, float %a10, float %a11, float %a12, float %b00, float %b01, float %x, float %y, i1 %c) {
  %p00 = fmul reassoc nsz float %a10, %b01
  %m00 = call reassoc nsz float @llvm.zgpu.mad.f32(float %a00, float %b00, float %p00)
  %p10 = fmul reassoc nsz float %a10, %b00
  %m10 = call reassoc nsz float @llvm.zgpu.mad.f32(float %a00, float %b01, float %p10)
  %p01 = fmul reassoc nsz float %a11, %b01
  %m01 = call reassoc nsz float @llvm.zgpu.mad.f32(float %a01, float %b00, float %p01)
  %p11 = fmul reassoc nsz float %a11, %b00
  %m11 = call reassoc nsz float @llvm.zgpu.mad.f32(float %a01, float %b01, float %p11)
  %p02 = fmul reassoc nsz float %a12, %b01
  %m02 = call reassoc nsz float @llvm.zgpu.mad.f32(float %a02, float %b00, float %p02)
  %p12 = fmul reassoc nsz float %a12, %b00
  %m12 = call reassoc nsz float @llvm.zgpu.mad.f32(float %a02, float %b01, float %p12)
  br i1 %c, label %between, label %behind

between:
  call void @use(float %m00, float %m01)
  br label %behind

behind:
  %y0 = fmul reassoc nsz float %m10, %y
  %x0 = call reassoc nsz float @llvm.zgpu.mad.f32(float %m00, float %x, float %y0)
  %y1 = fmul reassoc nsz float %m11, %y
  %x1 = call reassoc nsz float @llvm.zgpu.mad.f32(float %m01, float %x, float %y1)
  %y2 = fmul reassoc nsz float %m12, %y
  %x2 = call reassoc nsz float @llvm.zgpu.mad.f32(float %m02, float %x, float %y2)
  call void @use(float %x0, float %x1)
  call void @use(float %x1, float %x2)
  ret void
}

; What a loop finds ready stays so.
; CHECK-LABEL: @loop(
; CHECK-COUNT-3: float %m0{{[012]}}, float %x
define void @loop(float %a00, float %a01, float %a02, float %a10, float %a11, float %a12, float %b00, float %b01, float %x, float %y, i1 %c) {
entry:
  %p00 = fmul reassoc nsz float %a10, %b01
  %m00 = call reassoc nsz float @llvm.zgpu.mad.f32(float %a00, float %b00, float %p00)
  %p10 = fmul reassoc nsz float %a10, %b00
  %m10 = call reassoc nsz float @llvm.zgpu.mad.f32(float %a00, float %b01, float %p10)
  %p01 = fmul reassoc nsz float %a11, %b01
  %m01 = call reassoc nsz float @llvm.zgpu.mad.f32(float %a01, float %b00, float %p01)
  %p11 = fmul reassoc nsz float %a11, %b00
  %m11 = call reassoc nsz float @llvm.zgpu.mad.f32(float %a01, float %b01, float %p11)
  %p02 = fmul reassoc nsz float %a12, %b01
  %m02 = call reassoc nsz float @llvm.zgpu.mad.f32(float %a02, float %b00, float %p02)
  %p12 = fmul reassoc nsz float %a12, %b00
  %m12 = call reassoc nsz float @llvm.zgpu.mad.f32(float %a02, float %b01, float %p12)
  br label %round

round:
  %y0 = fmul reassoc nsz float %m10, %y
  %x0 = call reassoc nsz float @llvm.zgpu.mad.f32(float %m00, float %x, float %y0)
  %y1 = fmul reassoc nsz float %m11, %y
  %x1 = call reassoc nsz float @llvm.zgpu.mad.f32(float %m01, float %x, float %y1)
  %y2 = fmul reassoc nsz float %m12, %y
  %x2 = call reassoc nsz float @llvm.zgpu.mad.f32(float %m02, float %x, float %y2)
  call void @use(float %x0, float %x1)
  call void @use(float %x1, float %x2)
  br i1 %c, label %round, label %end

end:
  ret void
}

; What else the shader does mustn't change the bits of its position.
; CHECK-LABEL: @invariant(
; CHECK-COUNT-3: float %m0{{[012]}}, float %x
define void @invariant(float %a00, float %a01, float %a02, float %a10, float %a11, float %a12, float %b00, float %b01, float %x, float %y, i1 %c) {
  %p00 = fmul nsz float %a10, %b01
  %m00 = call nsz float @llvm.zgpu.mad.f32(float %a00, float %b00, float %p00)
  %p10 = fmul nsz float %a10, %b00
  %m10 = call nsz float @llvm.zgpu.mad.f32(float %a00, float %b01, float %p10)
  %p01 = fmul nsz float %a11, %b01
  %m01 = call nsz float @llvm.zgpu.mad.f32(float %a01, float %b00, float %p01)
  %p11 = fmul nsz float %a11, %b00
  %m11 = call nsz float @llvm.zgpu.mad.f32(float %a01, float %b01, float %p11)
  %p02 = fmul nsz float %a12, %b01
  %m02 = call nsz float @llvm.zgpu.mad.f32(float %a02, float %b00, float %p02)
  %p12 = fmul nsz float %a12, %b00
  %m12 = call nsz float @llvm.zgpu.mad.f32(float %a02, float %b01, float %p12)
  br i1 %c, label %between, label %behind

between:
  call void @use(float %m00, float %m01)
  br label %behind

behind:
  %y0 = fmul nsz float %m10, %y
  %x0 = call nsz float @llvm.zgpu.mad.f32(float %m00, float %x, float %y0)
  %y1 = fmul nsz float %m11, %y
  %x1 = call nsz float @llvm.zgpu.mad.f32(float %m01, float %x, float %y1)
  %y2 = fmul nsz float %m12, %y
  %x2 = call nsz float @llvm.zgpu.mad.f32(float %m02, float %x, float %y2)
  call void @use(float %x0, float %x1)
  call void @use(float %x1, float %x2)
  ret void
}
