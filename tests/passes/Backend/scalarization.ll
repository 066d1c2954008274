; RUN: zgpu-run -run-pass=ZGPUScalarization %s | FileCheck %s

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>

; CHECK-LABEL: @elements(
; CHECK-DAG: %v_0 = extractelement <3 x float> %v, i32 0
; CHECK-DAG: %v_2 = extractelement <3 x float> %v, i32 2
; CHECK: %s_0 = fadd fast float %v_0, 1.000000e+00
; CHECK-NEXT: %s_1 = fadd fast float %v_1, 0.000000e+00
; CHECK-NEXT: %s_2 = fadd fast float %v_2, 3.000000e+00
; CHECK-NEXT: call void @llvm.zgpu.fcombine3.f32(float %s_0, float %s_1, float %s_2) {{.*}}!preserve
; CHECK-NEXT: ret float %s_2
define float @elements(<3 x float> %v) {
  %s = fadd fast <3 x float> %v, <float 1.0, float undef, float 3.0>
  %r = shufflevector <3 x float> %s, <3 x float> undef, <2 x i32> <i32 2, i32 undef>
  %i = insertelement <2 x float> %r, float 5.0, i32 1
  %x = extractelement <2 x float> %i, i32 0
  ret float %x
}

; Whole again for a store and for an index that is known at run time only.
; CHECK-LABEL: @whole(
; CHECK: %a_0 = call i32 @llvm.zgpu.iload.component.i32.p1v2i32(<2 x i32> addrspace(1)* %p, i32 0, i32 8, i32 0)
; CHECK-NEXT: %a_1 = call {{.*}}(<2 x i32> addrspace(1)* %p, i32 1, i32 4, i32 0)
; CHECK: %b_v = call <2 x i32> @llvm.zgpu.icreate.map2.v2i32.i32(i32 %b_0, i32 %b_1)
; CHECK-NEXT: %x = extractelement <2 x i32> %b_v, i32 %i
; CHECK-NEXT: store <2 x i32> %b_v
define i32 @whole(<2 x i32> addrspace(1)* %p, i32 %i) {
  %a = load <2 x i32>, <2 x i32> addrspace(1)* %p, align 8
  %b = mul <2 x i32> %a, %a
  %x = extractelement <2 x i32> %b, i32 %i
  store <2 x i32> %b, <2 x i32> addrspace(1)* %p
  ret i32 %x
}

; Wide integers are split later, so no intrinsic gets one.
; CHECK-LABEL: @wide(
; CHECK-NEXT: %v = load <2 x i64>
; CHECK: load volatile <2 x i24>
; CHECK: add i64 %v_1, %v_1
; CHECK-NOT: combine
; CHECK-NOT: create
; CHECK: store <2 x i64>
define void @wide(<2 x i64>* %p) {
  %v = load <2 x i64>, <2 x i64>* %p
  %odd = load volatile <2 x i24>, <2 x i24>* null
  %w = add <2 x i64> %v, %v
  store <2 x i64> %w, <2 x i64>* %p
  ret void
}

; The value that goes round is defined behind its PHI. The block that returns becomes the last one.
; CHECK-LABEL: @loop(
; CHECK: %s_0 = phi float [ %v_0, %entry ], [ %t_0, %next ]
; CHECK-NEXT: %s_1 = phi float [ %v_1, %entry ], [ %t_1, %next ]
; CHECK: next:
; CHECK: %t_0 = call float @llvm.zgpu.mad.f32(float %s_1, float %s_0, float 2.000000e+00)
; CHECK: done:
; CHECK-NEXT: ret float %s_0
define float @loop(<2 x float> %v, i1 %c) {
entry:
  br label %head
head:
  %s = phi <2 x float> [ %v, %entry ], [ %t, %next ]
  br i1 %c, label %next, label %done
done:
  %x = extractelement <2 x float> %s, i32 0
  ret float %x
next:
  %r = shufflevector <2 x float> %s, <2 x float> undef, <2 x i32> <i32 1, i32 0>
  %t = call <2 x float> @llvm.zgpu.mad.v2f32(<2 x float> %r, <2 x float> %s, <2 x float> <float 2.0, float 3.0>)
  br label %head
}

; CHECK-LABEL: @calls(
; CHECK: %d_0 = fmul float %v_0, %v_0
; CHECK-NEXT: %d_1 = call float @llvm.zgpu.mad.f32(float %v_1, float %v_1, float %d_0)
; CHECK-NEXT: %d_2 = call float @llvm.zgpu.mad.f32(float %v_2, float %v_2, float %d_1)
; CHECK-NEXT: %h_0 = call half @llvm.tessaly.f322f16.f16.f32(float %v_0, i1 false, i8 0)
; CHECK: %g_0 = call i32 @llvm.zgpu.shlg.i32.i32(i32 %n_0, i32 2, i32 3)
; CHECK: %m_1 = call float @llvm.fabs.f32(float %v_1)
define float @calls(<4 x float> %v, <2 x i32> %n) {
  %d = call float @llvm.zgpu.dp3(<4 x float> %v, <4 x float> %v)
  %h = call <4 x half> @llvm.tessaly.f322f16.v4f16.v4f32(<4 x float> %v, i1 false, i8 0)
  %g = call <2 x i32> @llvm.zgpu.shlg.v2i32.v2i32(<2 x i32> %n, <2 x i32> <i32 2, i32 2>, <2 x i32> <i32 3, i32 3>)
  %m = call <4 x float> @llvm.fabs.v4f32(<4 x float> %v)
  ret float %d
}

; CHECK-LABEL: @registers(
; CHECK: call float @llvm.zgpu.global.fget.reg.f32.p2v4f32(<4 x float> addrspace(2)* @G, i32 5, i32 1)
; CHECK: [[X:%.*]] = shl i32 %i, 2
; CHECK: [[O:%.*]] = call i32 @llvm.zgpu.get.offset(i32 [[X]], i32 1)
; CHECK: %w_1 = call float @llvm.zgpu.global.fget.reg.f32.p2v4f32(<4 x float> addrspace(2)* @G, i32 [[O]], i32 1)
; CHECK: ret float %w_1
@G = external addrspace(2) global <4 x float>
define float @registers(i32 %i) {
  %v = call <4 x float> @llvm.zgpu.global.fget.reg.v4f32.p2v4f32(<4 x float> addrspace(2)* @G, i32 4, i32 4)
  %w = call <4 x float> @llvm.zgpu.global.fget.reg.v4f32.p2v4f32(<4 x float> addrspace(2)* @G, i32 %i, i32 4)
  %x = extractelement <4 x float> %w, i32 1
  ret float %x
}

declare <2 x float> @llvm.zgpu.mad.v2f32(<2 x float>, <2 x float>, <2 x float>) #0
declare float @llvm.zgpu.dp3(<4 x float>, <4 x float>) #0
declare <4 x half> @llvm.tessaly.f322f16.v4f16.v4f32(<4 x float>, i1, i8) #0
declare <2 x i32> @llvm.zgpu.shlg.v2i32.v2i32(<2 x i32>, <2 x i32>, <2 x i32>) #0
declare <4 x float> @llvm.fabs.v4f32(<4 x float>)
declare <4 x float> @llvm.zgpu.global.fget.reg.v4f32.p2v4f32(<4 x float> addrspace(2)* nocapture, i32, i32) #1
attributes #0 = { nounwind readnone }
attributes #1 = { nounwind }
