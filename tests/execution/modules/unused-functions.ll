; Functions that nobody calls are left out, and those that only they call.
;
; kernel    k
; pointer 0 i32  5
; result  0 i32  6

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

define { i32, i32 } @inner(i32 %x) {
  %pair = insertvalue { i32, i32 } undef, i32 %x, 0
  ret { i32, i32 } %pair
}

define { i32, i32 } @unused(i32 %x) {
  %pair = call { i32, i32 } @inner(i32 %x)
  ret { i32, i32 } %pair
}

define void @k(i32 addrspace(1)* %p) "kernel" {
  call void @llvm.opencl.reqd.work.group.size(i32 1, i32 1, i32 1)
  %x = load i32, i32 addrspace(1)* %p
  %y = add i32 %x, 1
  store i32 %y, i32 addrspace(1)* %p
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
