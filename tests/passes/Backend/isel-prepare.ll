; RUN: zgpu-run -run-pass=ZGPUISelPrepare %s | FileCheck %s
; RUN: zgpu-run -run-pass=ZGPUISelPrepare -enable-combine-aware-dce=0 %s | FileCheck %s --check-prefix=KEEP

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>

; An element that was written twice has the later value, and whoever reads an element reads the scalar.
; CHECK-LABEL: define void @chain
; CHECK-NEXT: %[[V:.*]] = call <4 x float> @llvm.zgpu.fcreate.map4{{.*}}(float %x, float %z, float %y, float 0.000000e+00)
; CHECK-NEXT: store <4 x float> %[[V]]
; CHECK-NEXT: store float %z,
; CHECK-NEXT: ret
define void @chain(float %x, float %y, float %z, <4 x float>* %p, float* %q) {
  %a = insertelement <4 x float> zeroinitializer, float %x, i32 0
  %b = insertelement <4 x float> %a, float %x, i32 1
  %c = insertelement <4 x float> %b, float %y, i32 2
  %d = insertelement <4 x float> %c, float %z, i32 1
  store <4 x float> %d, <4 x float>* %p
  %e = extractelement <4 x float> %d, i32 1
  store float %e, float* %q
  ret void
}

; CHECK-LABEL: define {{.*}}@shuffle
; CHECK: %[[A0:.*]] = extractelement <4 x i32> %a, i32 0
; CHECK: %[[B1:.*]] = extractelement <4 x i32> %b, i32 1
; CHECK: %[[A2:.*]] = extractelement <4 x i32> %a, i32 2
; CHECK: icreate.map4{{.*}}(i32 %[[A0]], i32 %[[B1]], i32 %[[A2]], i32 %{{.*}})
define <4 x i32> @shuffle(<4 x i32> %a, <4 x i32> %b) {
  %s = shufflevector <4 x i32> %a, <4 x i32> %b, <4 x i32> <i32 0, i32 5, i32 2, i32 undef>
  ret <4 x i32> %s
}

; Vectors that go around a loop do so as scalars.
; CHECK-LABEL: define {{.*}}@loop
; CHECK: loop:
; CHECK-NEXT: %v_0 = phi float [ 0.000000e+00, %entry ], [ %n0, %loop ]
; CHECK-NEXT: %v_1 = phi float [ 1.000000e+00, %entry ], [ %v_0, %loop ]
; CHECK-NEXT: %n0 = fadd float %v_1, %x
; CHECK-NEXT: br
; CHECK: ret float %v_1
define float @loop(float %x, i1 %c) {
entry:
  br label %loop
loop:
  %v = phi <2 x float> [ <float 0.0, float 1.0>, %entry ], [ %w1, %loop ]
  %v0 = extractelement <2 x float> %v, i32 0
  %v1 = extractelement <2 x float> %v, i32 1
  %n0 = fadd float %v1, %x
  %w0 = insertelement <2 x float> undef, float %n0, i32 0
  %w1 = insertelement <2 x float> %w0, float %v0, i32 1
  br i1 %c, label %loop, label %end
end:
  ret float %v1
}

; What has no such call, or an unknown place, stays.
; CHECK-LABEL: define {{.*}}@others
; CHECK-NEXT: insertelement <6 x float> %v, float %x, i32 0
; CHECK-NEXT: insertelement <2 x float> %w, float %x, i32 %i
; CHECK-NEXT: insertelement <2 x i64> %l, i64 3, i32 0
define void @others(<6 x float> %v, <2 x float> %w, <2 x i64> %l, float %x, i32 %i, i8* %p) {
  %a = insertelement <6 x float> %v, float %x, i32 0
  %b = insertelement <2 x float> %w, float %x, i32 %i
  %c = insertelement <2 x i64> %l, i64 3, i32 0
  call void @use(<6 x float> %a, <2 x float> %b, <2 x i64> %c)
  ret void
}
declare void @use(<6 x float>, <2 x float>, <2 x i64>)

; CHECK-LABEL: define {{.*}}@scalars
; CHECK: %[[M:.*]] = call i32 @llvm.zgpu.umul24.i32(i32 %a, i32 %b)
; CHECK-NEXT: %[[S:.*]] = shl i32 %[[M]], %x
; CHECK-NEXT: %[[C:.*]] = call i32 @llvm.zgpu.icmpx.i32.i32(i32 %[[S]], i32 %y, i32 40, i32 0)
; CHECK-NEXT: %[[R:.*]] = call i32 @llvm.zgpu.iselx.i32(i32 %[[C]], i32 %y, i32 %x, i32 1)
; CHECK-NEXT: ret i32 %[[R]]
define i32 @scalars(i32 %x, i32 %y) {
  %a = and i32 %x, 16777215
  %b = lshr i32 %y, 8
  %m = mul i32 %a, %b
  %n = and i32 %x, 31
  %s = shl i32 %m, %n
  %c = icmp slt i32 %s, %y
  %e = sext i1 %c to i32
  %negative = icmp slt i32 %e, 0
  %r = select i1 %negative, i32 %x, i32 %y
  ret i32 %r
}

; Groups of registers have two to four computed members. They keep nothing alive.
; CHECK-LABEL: define {{.*}}@combines
; CHECK: %d = load
; CHECK-NEXT: call {{.*}}icombine4{{.*}}(i32 %a, i32 %b, i32 %c, i32 %d)
; CHECK-NOT: combine
; CHECK-NOT: %dead
; CHECK: ret
; KEEP-LABEL: define {{.*}}@combines
; KEEP: icombine5
; KEEP: icombine3
define void @combines(i32* %p, i32 %n) {
  %q = getelementptr i32, i32* null, i32 7
  %a = load volatile i32, i32* %q
  %b = load volatile i32, i32* %q
  %c = load volatile i32, i32* %q
  %d = load volatile i32, i32* %q
  %e = load volatile i32, i32* %q
  %dead.sum = add i32 %a, %n
  %dead = mul i32 %dead.sum, 3
  call void @llvm.zgpu.icombine5.i32(i32 %a, i32 %b, i32 %c, i32 %d, i32 %e)
  call void @llvm.zgpu.icombine3.i32(i32 %dead.sum, i32 1, i32 %dead)
  ret void
}
declare void @llvm.zgpu.icombine5.i32(i32, i32, i32, i32, i32)
declare void @llvm.zgpu.icombine3.i32(i32, i32, i32)

; An array stays whole from one PHI to the next, and is changed in place.
; CHECK-LABEL: @array
; CHECK: %a = phi <8 x i32>
; CHECK: %d = phi <8 x i32> [ %b, %change ], [ %a, %loop ]
define <8 x i32> @array(<8 x i32> %start, i32 %i, i1 %c, i1 %end) {
entry:
  br label %loop
loop:
  %a = phi <8 x i32> [ %start, %entry ], [ %d, %next ]
  br i1 %c, label %change, label %next
change:
  %b = insertelement <8 x i32> %a, i32 1, i32 %i
  br label %next
next:
  %d = phi <8 x i32> [ %b, %change ], [ %a, %loop ]
  br i1 %end, label %exit, label %loop
exit:
  ret <8 x i32> %d
}

; CHECK: !zgpu.iselprepare.done = !{}
