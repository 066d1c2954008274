; RUN: zgpu-run -run-pass=ZGPUISelPrepare %s | FileCheck %s

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 13, i32 0, i32 0>

; The registers of vectors that cheap arithmetic makes are free at the barrier. One reader gets its
; vector right in front of it; a vector that nobody reads before the barrier stays.
; CHECK-LABEL: define {{.*}}@vectors
; CHECK: call void @llvm.tessaly.barrier
; CHECK-NEXT: br
; CHECK: split:
; CHECK-NEXT: %[[A:.*]] = add i32 %x, 4
; CHECK-NEXT: %[[V:.*]] = call {{.*}}icreate.map2{{.*}}(i32 %x, i32 %[[A]])
; CHECK-NEXT: store <2 x i32> %[[V]], <2 x i32>* %p
; CHECK-NEXT: store <2 x i32> %[[V]], <2 x i32>* %p
; CHECK-NEXT: store <2 x i32> %v3, <2 x i32>* %p
; CHECK-NEXT: store <2 x i32> %v3, <2 x i32>* %p
; CHECK-NEXT: store i32 %x
; CHECK-NEXT: %[[B:.*]] = add i32 %x, 1
; CHECK-NEXT: %[[W:.*]] = call {{.*}}icreate.map2{{.*}}(i32 %x, i32 %[[B]])
; CHECK-NEXT: store <2 x i32> %[[W]], <2 x i32>* %p
; CHECK-NEXT: ret
define void @vectors(i32 %x, <2 x i32>* %p, i32* %q) {
entry:
  %a1 = add i32 %x, 1
  %a2 = add i32 %x, 2
  %a3 = add i32 %x, 3
  %a4 = add i32 %x, 4
  %v1 = call <2 x i32> @llvm.zgpu.icreate.map2.v2i32.i32(i32 %x, i32 %a1)
  %v2 = call <2 x i32> @llvm.zgpu.icreate.map2.v2i32.i32(i32 %x, i32 %a2)
  %v3 = call <2 x i32> @llvm.zgpu.icreate.map2.v2i32.i32(i32 %x, i32 %a3)
  %v4 = call <2 x i32> @llvm.zgpu.icreate.map2.v2i32.i32(i32 %x, i32 %a4)
  store <2 x i32> %v1, <2 x i32>* %p
  store <2 x i32> %v2, <2 x i32>* %p
  store <2 x i32> %v2, <2 x i32>* %p
  store <2 x i32> %v4, <2 x i32>* %p
  call void @llvm.tessaly.barrier(i32 0)
  store <2 x i32> %v4, <2 x i32>* %p
  store <2 x i32> %v4, <2 x i32>* %p
  store <2 x i32> %v3, <2 x i32>* %p
  store <2 x i32> %v3, <2 x i32>* %p
  store i32 %x, i32* %q
  store <2 x i32> %v1, <2 x i32>* %p
  ret void
}
declare <2 x i32> @llvm.zgpu.icreate.map2.v2i32.i32(i32, i32)
declare void @llvm.tessaly.barrier(i32)
