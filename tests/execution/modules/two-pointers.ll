; Two arguments are the same memory: the second read sees what the other one wrote.
; kernel run
; groups 1 1 1
; pointer 0 i32 3 4
; one-memory 0 1
; pointer 2 i32 0 0
; result 0 i32 7 4
; result 1 i32 7 4
; result 2 i32 3 7
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
define void @run(i32 addrspace(1)* %a, i32 addrspace(1)* %b, i32 addrspace(1)* noalias %found) "kernel" {
  %old = load i32, i32 addrspace(1)* %a
  store i32 7, i32 addrspace(1)* %b
  %new = load i32, i32 addrspace(1)* %a
  store i32 %old, i32 addrspace(1)* %found
  %second = getelementptr i32, i32 addrspace(1)* %found, i32 1
  store i32 %new, i32 addrspace(1)* %second
  ret void
}
