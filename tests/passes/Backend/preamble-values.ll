; RUN: zgpu-run -run-pass=preamble-preload --chip=q100v1 %s | FileCheck %s
;
; What is the same for all fibers is computed once, in the preamble. Its results wait in constant
; registers of 32 bits; equal ones have one place.
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 1, i32 15, i32 0, i32 0>
; CHECK: @[[Scale:preamble_c16]] = internal addrspace(2) global float
; CHECK: @[[Wide:preamble_c17_c18]] = internal addrspace(2) global <2 x i32>
; CHECK-NOT: addrspace(2) global

; CHECK-LABEL: define void @main
; CHECK: %preamble_uid = call i32 @llvm.zgpu.preamble.begin()
; CHECK: [[Row:%.*]] = call <4 x float> @llvm.zgpu.ldc.v4f32({{.*}} !promote.ldc
; CHECK: [[Root:%.*]] = call float @llvm.sqrt.f32(
; CHECK: store float [[Root]], float addrspace(2)* @[[Scale]]
; CHECK-NOT: call float @llvm.sqrt.f32(
; CHECK: store <2 x i32> {{.*}} @[[Wide]]
; CHECK: call void @llvm.zgpu.preamble.end(i32 %preamble_uid)
; CHECK-NEXT: br label
; What differs between fibers stays, and so does what has an effect.
; CHECK: %v = call float @llvm.zgpu.global.fget.reg.f32.p0f32(
; CHECK: [[Read:%.*]] = call float @llvm.zgpu.global.fget.reg.f32.p2f32(float addrspace(2)* @[[Scale]]
; CHECK: fmul float %v, [[Read]]
; CHECK: call void @llvm.zgpu.kill
; CHECK: ret void
@in = external global float
@out = external global <4 x float>
define void @main() {
  %v = call float @llvm.zgpu.global.fget.reg.f32.p0f32(float* @in, i32 0, i32 1)
  %row = call <4 x float> @llvm.zgpu.ldc.v4f32(i32 512, i32 -1, i32 2, i32 1, i32 0, i32 256)
  %x = extractelement <4 x float> %row, i32 0
  %root = call float @llvm.sqrt.f32(float %x)
  %again = call float @llvm.sqrt.f32(float %x)
  %a = fmul float %v, %root
  %b = fmul float %v, %again
  %bits = bitcast float %x to i32
  %long = sext i32 %bits to i64
  %square = mul i64 %long, %long
  %i = bitcast float %v to i32
  %j = zext i32 %i to i64
  %k = add i64 %j, %square
  %less = icmp ult i64 %k, 100
  call void @llvm.zgpu.kill(i1 %less)
  %sum = fadd float %a, %b
  %vector = insertelement <4 x float> zeroinitializer, float %sum, i32 0
  call void @llvm.zgpu.global.fset.reg.p0v4f32.v4f32(<4 x float>* @out, <4 x float> %vector, i32 0, i32 4)
  ret void
}
declare float @llvm.zgpu.global.fget.reg.f32.p0f32(float*, i32, i32)
declare <4 x float> @llvm.zgpu.ldc.v4f32(i32, i32, i32, i32, i32, i32)
declare float @llvm.sqrt.f32(float)
declare void @llvm.zgpu.kill(i1)
declare void @llvm.zgpu.global.fset.reg.p0v4f32.v4f32(<4 x float>*, <4 x float>, i32, i32)
!zgpu.constant_store.limits = !{!0}
!zgpu_no_base_pointers = !{}
!0 = !{i32 256}
