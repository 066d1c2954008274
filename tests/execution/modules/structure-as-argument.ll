; The members of a structure lie one behind the other, and the next argument behind them.
; kernel k
; pointer 0 i32 0 0 0 0
; value 1 i32 5 6
; value 2 i32 7
; value 3 i32 524297
; result 0 i32 5 6 7 17

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
define void @k(i32 addrspace(1)* %out, { i32, i32 } %s, i32 %n, { i16, i16 } %h) "kernel" {
  call void @llvm.opencl.reqd.work.group.size(i32 1, i32 1, i32 1)
  %a = extractvalue { i16, i16 } %h, 0
  %b = extractvalue { i16, i16 } %h, 1
  %sum = add i16 %a, %b
  %x = zext i16 %sum to i32
  %start = bitcast i32 addrspace(1)* %out to { i32, i32 } addrspace(1)*
  %third = getelementptr i32, i32 addrspace(1)* %out, i32 2
  %fourth = getelementptr i32, i32 addrspace(1)* %out, i32 3
  store { i32, i32 } %s, { i32, i32 } addrspace(1)* %start
  store i32 %n, i32 addrspace(1)* %third
  store i32 %x, i32 addrspace(1)* %fourth
  ret void
}
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
