; RUN: zgpu-run -run-pass=arraycopyelision -min-elision-temp-array-size-local-src=4 %s | FileCheck %s
; RUN: zgpu-run -run-pass=arraycopyelision %s | FileCheck %s --check-prefix=SMALL
; RUN: zgpu-run -run-pass=arraycopyelision -consolidate-vector-array -min-temp-array-stores=1 %s \
; RUN:   | FileCheck %s --check-prefix=SHORT

@s = addrspace(3) global [4 x float] undef

; SMALL-LABEL: @copy(
; SMALL: alloca
; CHECK-LABEL: @copy(
; CHECK-NOT: alloca
; CHECK: %v3 = load float
; CHECK: %[[P:.*]] = getelementptr float, float addrspace(3)* {{.*}}, i32 %i
; CHECK-NEXT: %[[V:.*]] = load float, float addrspace(3)* %[[P]]
; CHECK-NEXT: fadd float %[[V]], %v3
define float @copy(i32 %i, float addrspace(1)* %out) {
  %t = alloca [4 x float]
  %f0 = getelementptr [4 x float], [4 x float] addrspace(3)* @s, i32 0, i32 0
  %v0 = load float, float addrspace(3)* %f0
  %t0 = getelementptr [4 x float], [4 x float]* %t, i32 0, i32 0
  store float %v0, float* %t0
  %f1 = getelementptr [4 x float], [4 x float] addrspace(3)* @s, i32 0, i32 1
  %v1 = load float, float addrspace(3)* %f1
  %t1 = getelementptr [4 x float], [4 x float]* %t, i32 0, i32 1
  store float %v1, float* %t1
  %f2 = getelementptr [4 x float], [4 x float] addrspace(3)* @s, i32 0, i32 2
  %v2 = load float, float addrspace(3)* %f2
  %t2 = getelementptr [4 x float], [4 x float]* %t, i32 0, i32 2
  store float %v2, float* %t2
  %f3 = getelementptr [4 x float], [4 x float] addrspace(3)* @s, i32 0, i32 3
  %v3 = load float, float addrspace(3)* %f3
  %t3 = getelementptr [4 x float], [4 x float]* %t, i32 0, i32 3
  store float %v3, float* %t3
  store float 1.0, float addrspace(1)* %out
  %p = getelementptr [4 x float], [4 x float]* %t, i32 0, i32 %i
  %a = load float, float* %p
  %b = load float, float* %t3
  %r = fadd float %a, %b
  ret float %r
}

; The shared array changes on the way back to the read.
; CHECK-LABEL: @changed(
; CHECK: alloca
define void @changed(i32 %i, float addrspace(1)* %out) {
  %t = alloca [4 x float]
  %f0 = getelementptr [4 x float], [4 x float] addrspace(3)* @s, i32 0, i32 0
  %v0 = load float, float addrspace(3)* %f0
  %t0 = getelementptr [4 x float], [4 x float]* %t, i32 0, i32 0
  store float %v0, float* %t0
  %f1 = getelementptr [4 x float], [4 x float] addrspace(3)* @s, i32 0, i32 1
  %v1 = load float, float addrspace(3)* %f1
  %t1 = getelementptr [4 x float], [4 x float]* %t, i32 0, i32 1
  store float %v1, float* %t1
  %f2 = getelementptr [4 x float], [4 x float] addrspace(3)* @s, i32 0, i32 2
  %v2 = load float, float addrspace(3)* %f2
  %t2 = getelementptr [4 x float], [4 x float]* %t, i32 0, i32 2
  store float %v2, float* %t2
  %f3 = getelementptr [4 x float], [4 x float] addrspace(3)* @s, i32 0, i32 3
  %v3 = load float, float addrspace(3)* %f3
  %t3 = getelementptr [4 x float], [4 x float]* %t, i32 0, i32 3
  store float %v3, float* %t3
  br label %loop
loop:
  %k = phi i32 [ 0, %0 ], [ %next, %loop ]
  %p = getelementptr [4 x float], [4 x float]* %t, i32 0, i32 %k
  %a = load float, float* %p
  store float %a, float addrspace(1)* %out
  store float %a, float addrspace(3)* getelementptr ([4 x float], [4 x float] addrspace(3)* @s, i32 0, i32 1)
  %next = add i32 %k, 1
  %c = icmp ult i32 %next, %i
  br i1 %c, label %loop, label %end
end:
  ret void
}

; Of each vector only y and w are ever set: they become an array of their own.
; SHORT-LABEL: @parts(
; SHORT: %[[T:.*]] = alloca [6 x float]
; SHORT-NOT: alloca
; SHORT: store float 2.000000e+00
; SHORT: %[[FIRST:.*]] = mul i32 %i, 2
; SHORT: %[[NEXT:.*]] = add i32 %[[FIRST]], 1
; SHORT: %[[P:.*]] = getelementptr [6 x float], [6 x float]* %[[T]], i32 0, i32 %[[NEXT]]
; SHORT: %[[W:.*]] = load float, float* %[[P]]
; SHORT: insertelement <4 x float> %{{.*}}, float %[[W]], i64 3
; CHECK-LABEL: @parts(
; CHECK: alloca [3 x <4 x float>]
define <4 x float> @parts(i32 %i) {
  %t = alloca [3 x <4 x float>]
  %p0 = getelementptr [3 x <4 x float>], [3 x <4 x float>]* %t, i32 0, i32 0
  %a0 = load <4 x float>, <4 x float>* %p0
  %b0 = insertelement <4 x float> %a0, float 1.0, i32 1
  %c0 = insertelement <4 x float> %b0, float 5.0, i32 3
  store <4 x float> %c0, <4 x float>* %p0
  %p1 = getelementptr [3 x <4 x float>], [3 x <4 x float>]* %t, i32 0, i32 1
  %a1 = load <4 x float>, <4 x float>* %p1
  %b1 = insertelement <4 x float> %a1, float 2.0, i32 1
  %c1 = insertelement <4 x float> %b1, float 6.0, i32 3
  store <4 x float> %c1, <4 x float>* %p1
  %p2 = getelementptr [3 x <4 x float>], [3 x <4 x float>]* %t, i32 0, i32 2
  %a2 = load <4 x float>, <4 x float>* %p2
  %b2 = insertelement <4 x float> %a2, float 3.0, i32 1
  %c2 = insertelement <4 x float> %b2, float 7.0, i32 3
  store <4 x float> %c2, <4 x float>* %p2
  %p = getelementptr [3 x <4 x float>], [3 x <4 x float>]* %t, i32 0, i32 %i
  %r = load <4 x float>, <4 x float>* %p
  ret <4 x float> %r
}

; Here elements differ in what they get.
; SHORT-LABEL: @others(
; SHORT: alloca [2 x <2 x i32>]
define <2 x i32> @others(i32 %i) {
  %t = alloca [2 x <2 x i32>]
  %p0 = getelementptr [2 x <2 x i32>], [2 x <2 x i32>]* %t, i32 0, i32 0
  %a0 = load <2 x i32>, <2 x i32>* %p0
  %b0 = insertelement <2 x i32> %a0, i32 7, i32 0
  store <2 x i32> %b0, <2 x i32>* %p0
  %p1 = getelementptr [2 x <2 x i32>], [2 x <2 x i32>]* %t, i32 0, i32 1
  %a1 = load <2 x i32>, <2 x i32>* %p1
  %b1 = insertelement <2 x i32> %a1, i32 7, i32 1
  store <2 x i32> %b1, <2 x i32>* %p1
  %p = getelementptr [2 x <2 x i32>], [2 x <2 x i32>]* %t, i32 0, i32 %i
  %r = load <2 x i32>, <2 x i32>* %p
  ret <2 x i32> %r
}

; Every second element, from behind.
; CHECK-LABEL: @apart(
; CHECK-NOT: alloca
; CHECK: %[[M:.*]] = mul i32 %i, -2
; CHECK-NEXT: %[[AT:.*]] = add i32 %[[M]], 7
; CHECK: getelementptr float, float addrspace(3)* {{.*}}, i32 %[[AT]]
@eight = addrspace(3) global [8 x float] undef
define float @apart(i32 %i) {
  %t = alloca [4 x float]
  %f0 = getelementptr [8 x float], [8 x float] addrspace(3)* @eight, i32 0, i32 7
  %v0 = load float, float addrspace(3)* %f0
  %t0 = getelementptr [4 x float], [4 x float]* %t, i32 0, i32 0
  store float %v0, float* %t0
  %f1 = getelementptr [8 x float], [8 x float] addrspace(3)* @eight, i32 0, i32 5
  %v1 = load float, float addrspace(3)* %f1
  %t1 = getelementptr [4 x float], [4 x float]* %t, i32 0, i32 1
  store float %v1, float* %t1
  %f2 = getelementptr [8 x float], [8 x float] addrspace(3)* @eight, i32 0, i32 3
  %v2 = load float, float addrspace(3)* %f2
  %t2 = getelementptr [4 x float], [4 x float]* %t, i32 0, i32 2
  store float %v2, float* %t2
  %f3 = getelementptr [8 x float], [8 x float] addrspace(3)* @eight, i32 0, i32 1
  %v3 = load float, float addrspace(3)* %f3
  %t3 = getelementptr [4 x float], [4 x float]* %t, i32 0, i32 3
  store float %v3, float* %t3
  %p = getelementptr [4 x float], [4 x float]* %t, i32 0, i32 %i
  %a = load float, float* %p
  ret float %a
}
