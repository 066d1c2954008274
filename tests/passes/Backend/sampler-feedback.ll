; RUN: zgpu-run -run-pass=SamplerFeedback %s | FileCheck %s
; RUN: zcc %s | FileCheck %s --check-prefix=ASM
;
; A sample that asks for notes becomes eight, each with two atomics where it has something to note.

; ASM: sam.fb.0 r{{.*}}, s#0, t#0
; ASM: atomic.or.gen
; ASM: sam.fb.7 r{{.*}}, s#0, t#0

target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>

; CHECK-LABEL: define void @ask
; CHECK: [[NOTE:%.*]] = call <4 x i32> @llvm.zgpu.fsample.{{.*}}(i32 25165856,
; CHECK: br i1 {{.*}}, label %{{.*}}.write, label %{{.*}}.split
; CHECK: [[AT:%.*]] = inttoptr i64 {{.*}} to i32 addrspace(4)*
; CHECK: atomicrmw or i32 addrspace(4)* [[AT]], i32 {{.*}} monotonic, align 4
; CHECK: [[NEXT:%.*]] = getelementptr i32, i32 addrspace(4)* [[AT]], i32 1
; CHECK: atomicrmw or i32 addrspace(4)* [[NEXT]], i32 {{.*}} monotonic, align 4
; CHECK: call <4 x i32> @llvm.zgpu.fsample.{{.*}}(i32 58720288,
; CHECK-COUNT-6: call <4 x i32> @llvm.zgpu.fsample
; CHECK-NOT: call <4 x i32>
; CHECK: call <4 x float> @llvm.zgpu.fsample.{{.*}}(i32 32,
; CHECK-NOT: call <4 x float>
define void @ask(<2 x float> %at, <4 x float> addrspace(1)* %out) #0 {
  %1 = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 8388640, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> %at, i32 undef)
  %2 = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 32, i32 0, i32 0, <2 x i32> zeroinitializer, i32 0, <2 x float> %at, i32 undef)
  store <4 x float> %2, <4 x float> addrspace(1)* %out
  ret void
}
declare <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)
attributes #0 = { "kernel" }
