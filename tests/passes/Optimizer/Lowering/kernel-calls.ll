; RUN: zgpu-run -run-pass=KernelCalls %s | FileCheck %s

target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>
%image = type opaque

; CHECK-LABEL: define float @powers
; CHECK-NEXT: [[A:%.*]] = fmul fast float %x, %x
; CHECK-NEXT: [[B:%.*]] = call float @llvm.zgpu.rcp.f32(float %x)
; CHECK-NEXT: [[S:%.*]] = fmul float %x, %x
; CHECK-NEXT: [[C:%.*]] = call float @llvm.zgpu.rcp.f32(float [[S]])
; CHECK-NEXT: call float @_Z4pownfi(float %x, i32 3)
define float @powers(float %x) {
  %a = call fast float @_Z4pownfi(float %x, i32 2)
  %b = call float @_Z4pownfi(float %x, i32 -1)
  %c = call float @_Z4pownfi(float %x, i32 -2)
  %d = call float @_Z4pownfi(float %x, i32 3)
  %ab = fadd float %a, %b
  %cd = fadd float %c, %d
  %sum = fadd float %ab, %cd
  ret float %sum
}

; The image gives numbers of 16 bits itself, unless somebody wants all 32.
; CHECK-LABEL: define <4 x i16> @reads
; CHECK-NEXT: call <4 x i16> @llvm.zgpu.opencl.image.load{{.*}}, <2 x i32> <i32 6, i32 81>,
; CHECK-NEXT: [[WIDE:%.*]] = call <4 x i32> @llvm.zgpu.opencl.image.load
; CHECK-NEXT: call <4 x i16> @_Z18convert_ushort4_rtzDv4_i(<4 x i32> [[WIDE]])
define <4 x i16> @reads(%image addrspace(1)* %i, <4 x i32>* %out) {
  %a = call <4 x i32> @llvm.zgpu.opencl.image.load.v4i32.p1i8.v2i32.v2i32.v2i32(%image addrspace(1)* %i, <2 x i32> zeroinitializer, i32 0, <2 x i32> <i32 6, i32 69>, <2 x i32> zeroinitializer, <2 x i32> zeroinitializer)
  %a.short = call <4 x i16> @_Z18convert_short4_rtzDv4_i(<4 x i32> %a)
  %b = call <4 x i32> @llvm.zgpu.opencl.image.load.v4i32.p1i8.v2i32.v2i32.v2i32(%image addrspace(1)* %i, <2 x i32> zeroinitializer, i32 0, <2 x i32> <i32 6, i32 69>, <2 x i32> zeroinitializer, <2 x i32> zeroinitializer)
  %b.short = call <4 x i16> @_Z18convert_ushort4_rtzDv4_i(<4 x i32> %b)
  store <4 x i32> %b, <4 x i32>* %out
  %sum = add <4 x i16> %a.short, %b.short
  ret <4 x i16> %sum
}

declare float @_Z4pownfi(float, i32)
declare <4 x i16> @_Z18convert_short4_rtzDv4_i(<4 x i32>)
declare <4 x i16> @_Z18convert_ushort4_rtzDv4_i(<4 x i32>)
declare <4 x i32> @llvm.zgpu.opencl.image.load.v4i32.p1i8.v2i32.v2i32.v2i32(%image addrspace(1)*, <2 x i32>, i32, <2 x i32>, <2 x i32>, <2 x i32>)
