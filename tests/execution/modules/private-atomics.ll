; Atomics of private memory, which nobody else sees.
; kernel k
; pointer 0 i32 5 0 0
; result 0 i32 5 8 9

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
define void @k(i32 addrspace(1)* %out) "kernel" {
  call void @llvm.opencl.reqd.work.group.size(i32 1, i32 1, i32 1)
  %own = alloca i32
  %x = load i32, i32 addrspace(1)* %out
  store i32 %x, i32* %own
  %a = atomicrmw add i32* %own, i32 3 monotonic
  %pair = cmpxchg i32* %own, i32 8, i32 9 monotonic monotonic
  %b = extractvalue { i32, i1 } %pair, 0
  %c = load atomic i32, i32* %own monotonic, align 4
  %second = getelementptr i32, i32 addrspace(1)* %out, i32 1
  %third = getelementptr i32, i32 addrspace(1)* %out, i32 2
  store i32 %a, i32 addrspace(1)* %out
  store i32 %b, i32 addrspace(1)* %second
  store i32 %c, i32 addrspace(1)* %third
  ret void
}
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
