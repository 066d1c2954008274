; A private array gets the values of a table, of which one changes.
; kernel k
; pointer 0 i32 0 13 26 99
; result 0 i32 101 14 27 100

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
@table = private addrspace(2) constant [100 x i32] [i32 1, i32 2, i32 3, i32 4, i32 5, i32 6, i32 7, i32 8, i32 9, i32 10, i32 11, i32 12, i32 13, i32 14, i32 15, i32 16, i32 17, i32 18, i32 19, i32 20, i32 21, i32 22, i32 23, i32 24, i32 25, i32 26, i32 27, i32 28, i32 29, i32 30, i32 31, i32 32, i32 33, i32 34, i32 35, i32 36, i32 37, i32 38, i32 39, i32 40, i32 41, i32 42, i32 43, i32 44, i32 45, i32 46, i32 47, i32 48, i32 49, i32 50, i32 51, i32 52, i32 53, i32 54, i32 55, i32 56, i32 57, i32 58, i32 59, i32 60, i32 61, i32 62, i32 63, i32 64, i32 65, i32 66, i32 67, i32 68, i32 69, i32 70, i32 71, i32 72, i32 73, i32 74, i32 75, i32 76, i32 77, i32 78, i32 79, i32 80, i32 81, i32 82, i32 83, i32 84, i32 85, i32 86, i32 87, i32 88, i32 89, i32 90, i32 91, i32 92, i32 93, i32 94, i32 95, i32 96, i32 97, i32 98, i32 99, i32 100], align 4
define void @k(i32 addrspace(1)* %out) "kernel" {
  call void @llvm.opencl.reqd.work.group.size(i32 1, i32 1, i32 1)
  %t = alloca [100 x i32], align 4
  %to = bitcast [100 x i32]* %t to i8*
  call void @llvm.memcpy.p0i8.p2i8.i32(i8* align 4 %to, i8 addrspace(2)* align 4 bitcast ([100 x i32] addrspace(2)* @table to i8 addrspace(2)*), i32 400, i1 false)
  %i0 = load i32, i32 addrspace(1)* %out
  %e0 = getelementptr [100 x i32], [100 x i32]* %t, i32 0, i32 %i0
  %v0 = load i32, i32* %e0
  %w0 = add i32 %v0, 100
  store i32 %w0, i32* %e0
  store i32 %w0, i32 addrspace(1)* %out
  %o1 = getelementptr i32, i32 addrspace(1)* %out, i32 1
  %i1 = load i32, i32 addrspace(1)* %o1
  %e1 = getelementptr [100 x i32], [100 x i32]* %t, i32 0, i32 %i1
  %v1 = load i32, i32* %e1
  store i32 %v1, i32 addrspace(1)* %o1
  %o2 = getelementptr i32, i32 addrspace(1)* %out, i32 2
  %i2 = load i32, i32 addrspace(1)* %o2
  %e2 = getelementptr [100 x i32], [100 x i32]* %t, i32 0, i32 %i2
  %v2 = load i32, i32* %e2
  store i32 %v2, i32 addrspace(1)* %o2
  %o3 = getelementptr i32, i32 addrspace(1)* %out, i32 3
  %i3 = load i32, i32 addrspace(1)* %o3
  %e3 = getelementptr [100 x i32], [100 x i32]* %t, i32 0, i32 %i3
  %v3 = load i32, i32* %e3
  store i32 %v3, i32 addrspace(1)* %o3
  ret void
}
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare void @llvm.memcpy.p0i8.p2i8.i32(i8*, i8 addrspace(2)*, i32, i1)
