; Floats stored as halves, at an index that may be negative. Their addresses have 64 bits.
;
; kernel k
; pointer 0 i32 0 0 0 0 0 0 0 0 0 0 0 0
; value 1 i32 -1
; value 2 i32 1
; result 0 i32 0 0 0 0x3C000000 0x42004000 0 0 0x44000000 0x45000000 0x47004600 0 0

target datalayout = "e-p0:32:32-p1:64:64-p2:32:32-p3:32:32-p4:64:64-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v64:64:64-v96:32:32"
target triple = "q100v1_64-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
define void @k(i32 addrspace(1)* %out, i32 %i, i32 %j) "kernel" {
  call void @llvm.opencl.reqd.work.group.size(i32 1, i32 1, i32 1)
  %p = getelementptr i32, i32 addrspace(1)* %out, i32 4
  %h = bitcast i32 addrspace(1)* %p to half addrspace(1)*
  call void @llvm.opencl.vstore.half.p1f16(float 1.0, i32 -1, half addrspace(1)* %h)
  call void @llvm.opencl.vstore.half.p1f16(float 2.0, i32 0, half addrspace(1)* %h)
  call void @llvm.opencl.vstore.half.p1f16(float 3.0, i32 1, half addrspace(1)* %h)
  %p2 = getelementptr i32, i32 addrspace(1)* %out, i32 8
  %h2 = bitcast i32 addrspace(1)* %p2 to half addrspace(1)*
  call void @llvm.opencl.vstore.half.p1f16(float 4.0, i32 %i, half addrspace(1)* %h2)
  call void @llvm.opencl.vstore.half.p1f16(float 5.0, i32 %j, half addrspace(1)* %h2)
  call void @llvm.opencl.vstore.half2.p1f16(<2 x float> <float 6.0, float 7.0>, i32 %j, half addrspace(1)* %h2)
  ret void
}
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare void @llvm.opencl.vstore.half.p1f16(float, i32, half addrspace(1)*)
declare void @llvm.opencl.vstore.half2.p1f16(<2 x float>, i32, half addrspace(1)*)
