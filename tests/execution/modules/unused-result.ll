; run --all
; kernel k
; pointer 0 i32 0
; result 0 i32 5

; Nobody needs what @unused gives, so its only call goes. The function must go with it.

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>

define spir_kernel void @k(i32 addrspace(1)* %out) #0 {
  call void @llvm.opencl.reqd.work.group.size(i32 1, i32 1, i32 1)
  %1 = call i32 @unused(i32 3)
  %2 = call i32 @used(i32 4)
  store i32 %2, i32 addrspace(1)* %out
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)

define internal i32 @unused(i32 %x) #1 {
  ret i32 %x
}

define internal i32 @used(i32 %x) #1 {
  %1 = add i32 %x, 1
  ret i32 %1
}

attributes #0 = { "kernel" }
attributes #1 = { noinline nounwind readnone willreturn }
