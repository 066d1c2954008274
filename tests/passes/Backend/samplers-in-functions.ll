; RUN: zgpu-run -codegen %s | FileCheck %s
; A function can't know the slot of a sampler: the kernel counts its samplers, and tells the driver. So functions that
; read with samplers take the place of their calls, also if the sampler or the image comes from a caller.
;
; CHECK: "opencl_kernel_sampler_literals", i32 1, i32 119, i32 2, i32 34}
; CHECK-NOT: name: {{[a-z]+}}_colour
; CHECK-LABEL: name: flip
; CHECK-NOT: CALL
; CHECK: FISAM{{.*}}, 0, 1, 128
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
%opencl.image2d_t = type opaque

define <4 x float> @own_colour(%opencl.image2d_t addrspace(1)* %from, <2 x i32> %at) #2 {
  %colour = call <4 x float> @llvm.zgpu.opencl.image.load.v4f32.p1i8.v2i32.v2i32.v2i32(%opencl.image2d_t addrspace(1)* %from, <2 x i32> %at, i32 119, <2 x i32> <i32 6, i32 65>, <2 x i32> zeroinitializer, <2 x i32> zeroinitializer)
  ret <4 x float> %colour
}
define <4 x float> @given_colour(%opencl.image2d_t addrspace(1)* %from, i32 %sampler, <2 x i32> %at) #2 {
  %colour = call <4 x float> @llvm.zgpu.opencl.image.load.v4f32.p1i8.v2i32.v2i32.v2i32(%opencl.image2d_t addrspace(1)* %from, <2 x i32> %at, i32 %sampler, <2 x i32> <i32 6, i32 65>, <2 x i32> zeroinitializer, <2 x i32> zeroinitializer)
  ret <4 x float> %colour
}
define <4 x float> @all_colour(%opencl.image2d_t addrspace(1)* %from, i32 %sampler, <2 x i32> %at) #2 {
  %a = call <4 x float> @own_colour(%opencl.image2d_t addrspace(1)* %from, <2 x i32> %at)
  %b = call <4 x float> @given_colour(%opencl.image2d_t addrspace(1)* %from, i32 %sampler, <2 x i32> %at)
  %c = call <4 x float> @given_colour(%opencl.image2d_t addrspace(1)* %from, i32 34, <2 x i32> %at)
  %ab = fadd <4 x float> %a, %b
  %abc = fadd <4 x float> %ab, %c
  ret <4 x float> %abc
}
define void @flip(%opencl.image2d_t addrspace(1)* %from, <4 x float> addrspace(1)* %to, <2 x i32> %at, i32 %sampler) #0 {
  call void @llvm.opencl.kernel.argument.samplert.fake.use(i32 %sampler)
  %colour = call <4 x float> @all_colour(%opencl.image2d_t addrspace(1)* %from, i32 %sampler, <2 x i32> %at)
  store <4 x float> %colour, <4 x float> addrspace(1)* %to, align 16
  ret void
}

declare void @llvm.opencl.kernel.argument.samplert.fake.use(i32)
declare <4 x float> @llvm.zgpu.opencl.image.load.v4f32.p1i8.v2i32.v2i32.v2i32(%opencl.image2d_t addrspace(1)*, <2 x i32>, i32, <2 x i32>, <2 x i32>, <2 x i32>) #1
attributes #0 = { nounwind "kernel" }
attributes #1 = { nounwind readonly }
attributes #2 = { nounwind noinline }
!opencl.kernels = !{!0}
!0 = !{void (%opencl.image2d_t addrspace(1)*, <4 x float> addrspace(1)*, <2 x i32>, i32)* @flip, !1}
!1 = !{!"arg_name_type", !"image2d_t", !"float4*", !"int2", !"sampler_t"}
