; kernel k
; groups 1 1 1
; pointer 0 i32 1
; result 0 i32 42

; A table that isn't marked as constant, but that nobody writes, and a call that is never reached.

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16
@pointers = private global [9 x i16**] zeroinitializer, align 4
@numbers = private global [3 x i32] [i32 5, i32 42, i32 6], align 4

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare void @llvm.memcpy.p0i8.p0i8.i32(i8*, i8*, i32, i1)

define internal i32 @never(i32 %x) noinline {
  %y = mul i32 %x, 3
  ret i32 %y
}

define internal i32 @same(i32 %x) noinline {
  ret i32 %x
}

define void @k(i32 addrspace(1)* %out) "kernel" {
  call void @llvm.opencl.reqd.work.group.size(i32 1, i32 1, i32 1)
  %copy = alloca [9 x i16**], align 4
  %to = bitcast [9 x i16**]* %copy to i8*
  call void @llvm.memcpy.p0i8.p0i8.i32(i8* align 4 %to, i8* align 4 bitcast ([9 x i16**]* @pointers to i8*), i32 36, i1 false)
  %i = load i32, i32 addrspace(1)* %out
  %place = getelementptr [9 x i16**], [9 x i16**]* %copy, i32 0, i32 %i
  %pointer = load i16**, i16*** %place
  %address = ptrtoint i16** %pointer to i32
  %from = getelementptr [3 x i32], [3 x i32]* @numbers, i32 0, i32 %i
  %number = load i32, i32* %from
  %sum = add i32 %number, %address
  %result = call i32 @same(i32 %sum)
  store i32 %result, i32 addrspace(1)* %out
  ret void

dead:
  %z = call i32 @never(i32 %i)
  store i32 %z, i32 addrspace(1)* %out
  br label %dead
}
