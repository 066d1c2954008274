; An optimiser has made one access of two that differ in their image or sampler. The function wasn't optimised.
;
; kernel    choose
; groups    1 1 1
; texture 0 2x1  1 2 3 4 | 5 6 7 8
; texture 1 2x1  11 12 13 14 | 15 16 17 18
; image 0 2x1    8 * 0
; image 1 2x1    8 * 0
; value 4   i32  1
; result  0 f32  0 0 0 0 | 10 12 14 16
; result  1 f32  22 24 26 28 | 0 0 0 0
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
%opencl.image2d_t = type opaque

define <4 x float> @get(%opencl.image2d_t addrspace(1)* %from, <2 x i32> %at) #3 {
  %variable = alloca %opencl.image2d_t addrspace(1)*
  store %opencl.image2d_t addrspace(1)* %from, %opencl.image2d_t addrspace(1)** %variable
  %image = load %opencl.image2d_t addrspace(1)*, %opencl.image2d_t addrspace(1)** %variable
  %colour = call <4 x float> @llvm.zgpu.opencl.image.load.v4f32.p1i8.v2i32.v2i32.v2i32(%opencl.image2d_t addrspace(1)* %image, <2 x i32> %at, i32 16, <2 x i32> <i32 6, i32 65>, <2 x i32> zeroinitializer, <2 x i32> zeroinitializer)
  ret <4 x float> %colour
}

define void @choose(%opencl.image2d_t addrspace(1)* %a, %opencl.image2d_t addrspace(1)* %b, %opencl.image2d_t addrspace(1)* "write_only" %c, %opencl.image2d_t addrspace(1)* "write_only" %d, i32 %n) #0 {
  call void @llvm.opencl.reqd.work.group.size(i32 2, i32 1, i32 1)
  %x = call i32 @llvm.opencl.get.global.id(i32 0)
  %at = insertelement <2 x i32> zeroinitializer, i32 %x, i32 0
  %is.first = icmp eq i32 %x, %n
  br i1 %is.first, label %first, label %second
first:
  br label %both
second:
  br label %both
both:
  %from = phi %opencl.image2d_t addrspace(1)* [ %a, %first ], [ %b, %second ]
  %sampler = phi i32 [ 16, %first ], [ 20, %second ]
  %to = select i1 %is.first, %opencl.image2d_t addrspace(1)* %c, %opencl.image2d_t addrspace(1)* %d
  %read = call <4 x float> @llvm.zgpu.opencl.image.load.v4f32.p1i8.v2i32.v2i32.v2i32(%opencl.image2d_t addrspace(1)* %from, <2 x i32> %at, i32 %sampler, <2 x i32> <i32 6, i32 65>, <2 x i32> zeroinitializer, <2 x i32> zeroinitializer)
  %got = call <4 x float> @get(%opencl.image2d_t addrspace(1)* %from, <2 x i32> %at)
  %sum = fadd <4 x float> %read, %got
  call void @llvm.zgpu.image.store.p1i8.v2i32.v4f32(%opencl.image2d_t addrspace(1)* %to, <2 x i32> %at, i32 0, <4 x float> %sum, <2 x i32> <i32 6, i32 1>, i32 0, i32 0)
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32) #1
declare i32 @llvm.opencl.get.global.id(i32) #2
declare <4 x float> @llvm.zgpu.opencl.image.load.v4f32.p1i8.v2i32.v2i32.v2i32(%opencl.image2d_t addrspace(1)*, <2 x i32>, i32, <2 x i32>, <2 x i32>, <2 x i32>) #2
declare void @llvm.zgpu.image.store.p1i8.v2i32.v4f32(%opencl.image2d_t addrspace(1)*, <2 x i32>, i32, <4 x float>, <2 x i32>, i32, i32) #1
attributes #0 = { nounwind "kernel" }
attributes #1 = { nounwind }
attributes #2 = { nounwind readonly }
attributes #3 = { nounwind noinline }
!opencl.kernels = !{!0}
!0 = !{void (%opencl.image2d_t addrspace(1)*, %opencl.image2d_t addrspace(1)*, %opencl.image2d_t addrspace(1)*, %opencl.image2d_t addrspace(1)*, i32)* @choose, !1}
!1 = !{!"arg_name_type", !"image2d_t", !"image2d_t", !"image2d_t", !"image2d_t", !"int"}
