; Where else 64-bit integers turn up: in what a function returns, as an address, in vectors, behind an atomic.
;
; kernel    k
; pointer 0 i32  5 0 6 0 7 1 8 0
; pointer 1 i32  0 0 0 0 0 0 0 0
; result  1 i32  6 0 1 0 7 1 10 0

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
@table = internal addrspace(3) global [4 x i32] undef, align 16

define { i64, i32 } @pair(i64 %x) noinline {
  %first = insertvalue { i64, i32 } undef, i64 %x, 0
  %both = insertvalue { i64, i32 } %first, i32 1, 1
  ret { i64, i32 } %both
}

define void @k(i64 addrspace(1)* %in, i64 addrspace(1)* %out) #0 {
  call void @llvm.opencl.reqd.work.group.size(i32 1, i32 1, i32 1)
  %x = load i64, i64 addrspace(1)* %in, align 8

  %pair = call { i64, i32 } @pair(i64 %x)
  %first = extractvalue { i64, i32 } %pair, 0
  %second = extractvalue { i64, i32 } %pair, 1
  %wide = zext i32 %second to i64
  %sum = add i64 %first, %wide
  store i64 %sum, i64 addrspace(1)* %out, align 8

  store i32 7, i32 addrspace(3)* getelementptr ([4 x i32], [4 x i32] addrspace(3)* @table, i32 0, i32 1), align 4
  %far = or i64 %x, 4611686018427387904
  %is.behind = icmp ugt i64 %far, add (i64 ptrtoint ([4 x i32] addrspace(3)* @table to i64), i64 4)
  %behind = zext i1 %is.behind to i64
  %out.1 = getelementptr i64, i64 addrspace(1)* %out, i32 1
  store i64 %behind, i64 addrspace(1)* %out.1, align 8

  %in.2 = getelementptr i64, i64 addrspace(1)* %in, i32 2
  %now = load atomic i64, i64 addrspace(1)* %in.2 seq_cst, align 8
  %out.2 = getelementptr i64, i64 addrspace(1)* %out, i32 2
  store atomic i64 %now, i64 addrspace(1)* %out.2 seq_cst, align 8

  %place = and i64 %x, 1
  %vector = insertelement <2 x i64> <i64 3, i64 4>, i64 %x, i64 %place
  %doubled = add <2 x i64> %vector, %vector
  %element = extractelement <2 x i64> %doubled, i64 %place
  %out.3 = getelementptr i64, i64 addrspace(1)* %out, i32 3
  store i64 %element, i64 addrspace(1)* %out.3, align 8
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)

attributes #0 = { "kernel" }
!opencl.kernels = !{!0}
!0 = !{void (i64 addrspace(1)*, i64 addrspace(1)*)* @k}
