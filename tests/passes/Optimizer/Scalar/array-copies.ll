; RUN: zgpu-run -run-pass=arraycopyelision -min-elision-temp-array-size-local-src=4 %s | FileCheck %s
; RUN: zgpu-run -run-pass=arraycopyelision %s | FileCheck %s --check-prefix=SMALL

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
