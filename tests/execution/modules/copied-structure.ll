; Structures that are loaded and stored whole are copied in memory, also over themselves.
; run
; run --switch enable-zgpu-isel=2
;
; kernel k
; pointer 0 i32 1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 16 17 18 19 20 21 22 23 24 25 26 27 28 29 30 31 32 33 34 35 36 37 38 39 40 41 42 43 44 45 46 47 48 49 50 51 52 53 54 55 56 57 58 59 60 61 62 63 64 65 66 67 68 69 70 71 72
; pointer 1 i32 9000 * 7
; result 0 i32 1 2 1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 16 17 18 19 20 21 22 23 24 25 26 27 28 29 30 31 32 33 34 35 36 37 38 39 40 41 42 43 44 45 46 47 48 49 50 51 52 53 54 55 56 57 58 59 60 61 62 63 64 65 66 67 68 69 70
; result 1 i32 9000 * 5

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

%part = type { i32, [69 x i32] }
%whole = type { [4500 x i32], [4500 x i32] }

define void @k(i32 addrspace(1)* %p, %whole addrspace(1)* %q) "kernel" {
  call void @llvm.opencl.reqd.work.group.size(i32 1, i32 1, i32 1)
  %from = bitcast i32 addrspace(1)* %p to %part addrspace(1)*
  %part = load %part, %part addrspace(1)* %from, align 4
  %next = getelementptr i32, i32 addrspace(1)* %p, i32 2
  %to = bitcast i32 addrspace(1)* %next to %part addrspace(1)*
  store %part %part, %part addrspace(1)* %to, align 4

  %copy = alloca %whole
  %whole = load %whole, %whole addrspace(1)* %q
  store %whole %whole, %whole* %copy
  br label %loop
loop:
  %i = phi i32 [ 0, %0 ], [ %j, %loop ]
  %first = bitcast %whole* %copy to i32*
  %place = getelementptr i32, i32* %first, i32 %i
  %old = load i32, i32* %place
  %new = sub i32 %old, 2
  store i32 %new, i32* %place
  %j = add i32 %i, 1
  %more = icmp ult i32 %j, 9000
  br i1 %more, label %loop, label %end
end:
  %changed = load %whole, %whole* %copy
  store %whole %changed, %whole addrspace(1)* %q
  ret void
nowhere: ; not reached, so the store may come first
  store %part %later, %part addrspace(1)* %to
  %later = load %part, %part addrspace(1)* %from
  br label %nowhere
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
