; A vector of flags that only constants know: where variables lie.
;
; kernel k
; groups 1 1 1
; pointer 0 i32 7 7 7 7
; result 0 i32 0 1 0 1

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
@a = internal addrspace(1) global i32 1
@b = internal addrspace(1) global i32 2

define spir_kernel void @k(i32 addrspace(1)* %out) "kernel" {
  %to = bitcast i32 addrspace(1)* %out to <4 x i32> addrspace(1)*
  %old = load <4 x i32>, <4 x i32> addrspace(1)* %to
  %new = and <4 x i32> %old, zext (<4 x i1> select (
      <4 x i1> <i1 icmp eq (i32 addrspace(1)* @a, i32 addrspace(1)* null), i1 icmp ne (i32 addrspace(1)* @b, i32 addrspace(1)* null),
                i1 icmp eq (i32 addrspace(1)* @a, i32 addrspace(1)* @b), i1 icmp ne (i32 addrspace(1)* @a, i32 addrspace(1)* @b)>,
      <4 x i1> <i1 true, i1 true, i1 true, i1 true>, <4 x i1> zeroinitializer) to <4 x i32>)
  store <4 x i32> %new, <4 x i32> addrspace(1)* %to
  ret void
}
