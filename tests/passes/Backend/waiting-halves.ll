; RUN: zgpu-run -chip=q100v1 -run-pass=waiting-halves %s | FileCheck %s

; Where not all fits into the registers, values of medium precision wait in half ones. A reader right behind the
; value takes it as it is, and a sample gives halves at once. What has no mark keeps all its bits.
; CHECK-LABEL: define void @crowded
; CHECK: call afn <4 x half> @llvm.zgpu.fsample.v4f16
; CHECK: %product = fmul afn float
; CHECK-NEXT: fptrunc float %product to half
; CHECK: store float %product
; CHECK-NOT: fptrunc
; CHECK: store <192 x float>
; CHECK: [[TEXEL:%.*]] = fpext half
; CHECK: [[PRODUCT:%.*]] = fpext half
; CHECK: fadd float [[PRODUCT]], [[TEXEL]]
; CHECK: fadd float %{{.*}}, %exact
define void @crowded(float %a, <2 x float> %at, <192 x float>* %many, float* %to, i32* %other) {
  %sample = call afn <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> %at, i32 undef), !medium !0
  %texel = extractelement <4 x float> %sample, i32 0
  %exact = fmul afn float %a, 3.0
  %product = fmul afn float %a, %a, !medium !0
  store float %product, float* %to
  %registers = load <192 x float>, <192 x float>* %many
  store volatile i32 1, i32* %other
  store volatile i32 2, i32* %other
  store volatile i32 3, i32* %other
  store volatile i32 4, i32* %other
  store volatile i32 5, i32* %other
  store volatile i32 6, i32* %other
  store volatile i32 7, i32* %other
  store volatile i32 8, i32* %other
  store volatile i32 9, i32* %other
  store volatile i32 10, i32* %other
  store volatile i32 11, i32* %other
  store volatile i32 12, i32* %other
  store volatile i32 13, i32* %other
  store <192 x float> %registers, <192 x float>* %many
  %sum = fadd float %product, %texel
  %all = fadd float %sum, %exact
  store float %all, float* %to
  ret void
}

; What a loop carries waits as well, when all that comes in is as precise.
; CHECK-LABEL: define void @loop
; CHECK: phi half [ 0xH3C00, %entry ], [ [[NEXT:%.*]], %loop ]
; CHECK: %next = fmul
; CHECK-NEXT: [[NEXT]] = fptrunc float %next to half
define void @loop(float %a, i32 %n, <192 x float>* %many, float* %to, i32* %other) {
entry:
  %registers = load <192 x float>, <192 x float>* %many
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %more, %loop ]
  %carried = phi float [ 1.0, %entry ], [ %next, %loop ]
  store volatile i32 1, i32* %other
  store volatile i32 2, i32* %other
  store volatile i32 3, i32* %other
  store volatile i32 4, i32* %other
  store volatile i32 5, i32* %other
  store volatile i32 6, i32* %other
  store volatile i32 7, i32* %other
  store volatile i32 8, i32* %other
  store volatile i32 9, i32* %other
  store volatile i32 10, i32* %other
  store volatile i32 11, i32* %other
  store volatile i32 12, i32* %other
  store volatile i32 13, i32* %other
  %next = fmul afn float %carried, %a, !medium !0
  %more = add i32 %i, 1
  %again = icmp ult i32 %more, %n
  br i1 %again, label %loop, label %done
done:
  store <192 x float> %registers, <192 x float>* %many
  ret void
}

; Numbers that a half doesn't hold keep their digits, whoever chooses between them. A switch can come in several times from
; one block.
; CHECK-LABEL: define void @choices
; CHECK: [[PRODUCT:%.*]] = fptrunc float %product to half
; CHECK-NOT: fptrunc
; CHECK: %exact = phi float [ 0x3FF19999A0000000, %entry ]
; CHECK: phi half [ [[PRODUCT]], %entry ], [ [[PRODUCT]], %entry ], [ [[PRODUCT]], %entry ], [ 0xH3C00, %other ]
define void @choices(float %a, i32 %n, <192 x float>* %many, float* %to, i32* %out) {
entry:
  %product = fmul afn float %a, %a, !medium !0
  switch i32 %n, label %other [ i32 0, label %done
                                i32 5, label %done
                                i32 7, label %done ]
other:
  store volatile i32 0, i32* %out
  br label %done
done:
  %exact = phi float [ 0x3FF19999A0000000, %entry ], [ 0x3FF19999A0000000, %entry ], [ 0x3FF19999A0000000, %entry ], [ 1.0, %other ]
  %medium = phi float [ %product, %entry ], [ %product, %entry ], [ %product, %entry ], [ 1.0, %other ]
  %registers = load <192 x float>, <192 x float>* %many
  store volatile i32 1, i32* %out
  store volatile i32 2, i32* %out
  store volatile i32 3, i32* %out
  store volatile i32 4, i32* %out
  store volatile i32 5, i32* %out
  store volatile i32 6, i32* %out
  store volatile i32 7, i32* %out
  store volatile i32 8, i32* %out
  store volatile i32 9, i32* %out
  store volatile i32 10, i32* %out
  store volatile i32 11, i32* %out
  store volatile i32 12, i32* %out
  store volatile i32 13, i32* %out
  store <192 x float> %registers, <192 x float>* %many
  store float %exact, float* %to
  store float %medium, float* %to
  ret void
}

; Here they have room.
; CHECK-LABEL: define void @roomy
; CHECK-NOT: half
; CHECK: ret void
define void @roomy(float %a, <64 x float>* %many, float* %to, i32* %other) {
  %product = fmul afn float %a, %a, !medium !0
  %registers = load <64 x float>, <64 x float>* %many
  store volatile i32 1, i32* %other
  store volatile i32 2, i32* %other
  store volatile i32 3, i32* %other
  store volatile i32 4, i32* %other
  store volatile i32 5, i32* %other
  store volatile i32 6, i32* %other
  store volatile i32 7, i32* %other
  store volatile i32 8, i32* %other
  store volatile i32 9, i32* %other
  store volatile i32 10, i32* %other
  store volatile i32 11, i32* %other
  store volatile i32 12, i32* %other
  store volatile i32 13, i32* %other
  store <64 x float> %registers, <64 x float>* %many
  store float %product, float* %to
  ret void
}

declare <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)

!0 = !{}
