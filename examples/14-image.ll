; A kernel that turns a picture upside down. It reads one image and writes another.
;
;   __attribute__((reqd_work_group_size(2, 2, 1)))
;   kernel void flip(read_only image2d_t from, write_only image2d_t to, int height, float brighter) {
;     const sampler_t plain = CLK_NORMALIZED_COORDS_FALSE | CLK_ADDRESS_CLAMP | CLK_FILTER_NEAREST;
;     int2 at = (int2)(get_global_id(0), get_global_id(1));
;     float4 colour = read_imagef(from, plain, at);
;     write_imagef(to, (int2)(at.x, height - 1 - at.y), colour * brighter);
;   }
;
; kernel    flip
; groups    1 1 1
; texture 0 2x2  1 2 3 4 | 5 6 7 8 | 9 10 11 12 | 13 14 15 16
; image 0 2x2    16 * 0
; value   2 i32  2
; value   3 f32  2
; result  0 f32  18 20 22 24 | 26 28 30 32 | 2 4 6 8 | 10 12 14 16

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

; Images are pointers to a structure that nobody knows. In the names of intrinsics they are `i8`.
%opencl.image2d_t = type opaque

define void @flip(%opencl.image2d_t addrspace(1)* %from, %opencl.image2d_t addrspace(1)* "write_only" %to, i32 %height, float %brighter) #0 {
  call void @llvm.opencl.reqd.work.group.size(i32 2, i32 2, i32 1)
  %x = call i32 @llvm.opencl.get.global.id(i32 0)
  %y = call i32 @llvm.opencl.get.global.id(i32 1)
  %at.x = insertelement <2 x i32> undef, i32 %x, i32 0
  %at = insertelement <2 x i32> %at.x, i32 %y, i32 1
  ; Image, coordinate, sampler; two dimensions, floats that are read like a texture.
  %colour = call <4 x float> @llvm.zgpu.opencl.image.load.v4f32.p1i8.v2i32.v2i32.v2i32(%opencl.image2d_t addrspace(1)* %from, <2 x i32> %at, i32 16, <2 x i32> <i32 6, i32 65>, <2 x i32> zeroinitializer, <2 x i32> zeroinitializer)
  %factor.0 = insertelement <4 x float> undef, float %brighter, i32 0
  %factor = shufflevector <4 x float> %factor.0, <4 x float> undef, <4 x i32> zeroinitializer
  %bright = fmul <4 x float> %colour, %factor
  %last = sub i32 %height, 1
  %to.y = sub i32 %last, %y
  %place = insertelement <2 x i32> %at, i32 %to.y, i32 1
  call void @llvm.zgpu.image.store.p1i8.v2i32.v4f32(%opencl.image2d_t addrspace(1)* %to, <2 x i32> %place, i32 0, <4 x float> %bright, <2 x i32> <i32 6, i32 1>, i32 0, i32 0)
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32) #1
declare i32 @llvm.opencl.get.global.id(i32) #2
declare <4 x float> @llvm.zgpu.opencl.image.load.v4f32.p1i8.v2i32.v2i32.v2i32(%opencl.image2d_t addrspace(1)*, <2 x i32>, i32, <2 x i32>, <2 x i32>, <2 x i32>) #2
declare void @llvm.zgpu.image.store.p1i8.v2i32.v4f32(%opencl.image2d_t addrspace(1)*, <2 x i32>, i32, <4 x float>, <2 x i32>, i32, i32) #1

attributes #0 = { nounwind "kernel" }
attributes #1 = { nounwind }
attributes #2 = { nounwind readonly }

!opencl.kernels = !{!0}
!0 = !{void (%opencl.image2d_t addrspace(1)*, %opencl.image2d_t addrspace(1)*, i32, float)* @flip, !1}
!1 = !{!"arg_name_type", !"image2d_t", !"image2d_t", !"int", !"float"}
