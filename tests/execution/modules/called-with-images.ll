; A function reads the images of the kernel that calls it.
;
; kernel    flip
; groups    1 1 1
; texture 0 2x2  1 2 3 4 | 5 6 7 8 | 9 10 11 12 | 13 14 15 16
; texture 1 2x2  2 2 3 4 | 5 6 7 8 | 9 10 11 12 | 13 14 15 16
; image 0 2x2    16 * 0
; result  0 f32  3 4 6 8 | 10 12 14 16 | 18 20 22 24 | 26 28 30 32
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
%opencl.image2d_t = type opaque
define <4 x float> @get(%opencl.image2d_t addrspace(1)* %from, <2 x i32> %at) #3 {
  %colour = call <4 x float> @llvm.zgpu.opencl.image.load.v4f32.p1i8.v2i32.v2i32.v2i32(%opencl.image2d_t addrspace(1)* %from, <2 x i32> %at, i32 0, <2 x i32> <i32 6, i32 65>, <2 x i32> zeroinitializer, <2 x i32> zeroinitializer)
  ret <4 x float> %colour
}
define void @flip(%opencl.image2d_t addrspace(1)* %from, %opencl.image2d_t addrspace(1)* %from2, %opencl.image2d_t addrspace(1)* "write_only" %to) #0 {
  call void @llvm.opencl.reqd.work.group.size(i32 2, i32 2, i32 1)
  %x = call i32 @llvm.opencl.get.global.id(i32 0)
  %y = call i32 @llvm.opencl.get.global.id(i32 1)
  %at.x = insertelement <2 x i32> undef, i32 %x, i32 0
  %at = insertelement <2 x i32> %at.x, i32 %y, i32 1
  %c1 = call <4 x float> @get(%opencl.image2d_t addrspace(1)* %from, <2 x i32> %at) 
  %c2 = call <4 x float> @get(%opencl.image2d_t addrspace(1)* %from2, <2 x i32> %at) 
  %bright = fadd <4 x float> %c1, %c2
  call void @llvm.zgpu.image.store.p1i8.v2i32.v4f32(%opencl.image2d_t addrspace(1)* %to, <2 x i32> %at, i32 0, <4 x float> %bright, <2 x i32> <i32 6, i32 1>, i32 0, i32 0)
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
!0 = !{void (%opencl.image2d_t addrspace(1)*, %opencl.image2d_t addrspace(1)*, %opencl.image2d_t addrspace(1)*)* @flip, !1}
!1 = !{!"arg_name_type", !"image2d_t", !"image2d_t", !"image2d_t"}
