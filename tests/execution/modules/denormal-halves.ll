; Constant registers keep all bits of constants of type half.
;
; kernel k
; pointer 0 i32 1 0 0
; result 0 i32 1 0x8001 0x7C01

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
define void @k(i32 addrspace(1)* %out) "kernel" {
  call void @llvm.opencl.reqd.work.group.size(i32 1, i32 1, i32 1)
  %i = load i32, i32 addrspace(1)* %out
  %c = icmp eq i32 %i, 1
  %x = select i1 %c, half 0xH8001, half 0xH3C00
  %y = select i1 %c, half 0xH7C01, half 0xH3C00
  %a = bitcast half %x to i16
  %b = bitcast half %y to i16
  %p = getelementptr i32, i32 addrspace(1)* %out, i32 1
  %q = getelementptr i32, i32 addrspace(1)* %out, i32 2
  %v = zext i16 %a to i32
  %w = zext i16 %b to i32
  store i32 %v, i32 addrspace(1)* %p
  store i32 %w, i32 addrspace(1)* %q
  ret void
}
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
