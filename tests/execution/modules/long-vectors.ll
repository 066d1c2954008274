; Vectors that no group of registers holds are loaded and stored in parts. A long array of zeros is a fill.
;
; kernel k
; pointer 0 i32 1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 16 17 18 19 20 21 22 23 24 25 26 27 28 29 30 31 32 33
; pointer 1 i32 66 * 1
; pointer 2 i32 80 * 7
; result 0 i32 570491137 553713921 536936705 520159489 503382273 486605057 469827841 453050625 436273409 419496193 402718977 385941761 369164545 352387329 335610113 318832897 302055681 285278465 268501249 251724033 234946817 218169601 201392385 184615169 167837953 151060737 134283521 117506305 100729089 83951873 67174657 50397441 33620225
; result 1 i32 66 * 2
; result 2 i32 7 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 0 7 7 7 7 7 7 7 7 7

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

define void @k(<132 x i8> addrspace(1)* %bytes, <33 x i64> addrspace(1)* %pairs, [70 x i32] addrspace(1)* %array) "kernel" {
  call void @llvm.opencl.reqd.work.group.size(i32 1, i32 1, i32 1)
  %b = load <132 x i8>, <132 x i8> addrspace(1)* %bytes, align 4
  %one = insertelement <132 x i8> undef, i8 1, i32 0
  %ones = shufflevector <132 x i8> %one, <132 x i8> undef, <132 x i32> zeroinitializer
  %c = add <132 x i8> %b, %ones
  %r = shufflevector <132 x i8> %c, <132 x i8> undef, <132 x i32> <
    i32 131, i32 130, i32 129, i32 128, i32 127, i32 126, i32 125, i32 124, i32 123, i32 122, i32 121, i32 120, i32 119, i32
    118, i32 117, i32 116, i32 115, i32 114, i32 113, i32 112, i32 111, i32 110, i32 109, i32 108, i32 107, i32 106, i32
    105, i32 104, i32 103, i32 102, i32 101, i32 100, i32 99, i32 98, i32 97, i32 96, i32 95, i32 94, i32 93, i32 92, i32
    91, i32 90, i32 89, i32 88, i32 87, i32 86, i32 85, i32 84, i32 83, i32 82, i32 81, i32 80, i32 79, i32 78, i32 77, i32
    76, i32 75, i32 74, i32 73, i32 72, i32 71, i32 70, i32 69, i32 68, i32 67, i32 66, i32 65, i32 64, i32 63, i32 62, i32
    61, i32 60, i32 59, i32 58, i32 57, i32 56, i32 55, i32 54, i32 53, i32 52, i32 51, i32 50, i32 49, i32 48, i32 47, i32
    46, i32 45, i32 44, i32 43, i32 42, i32 41, i32 40, i32 39, i32 38, i32 37, i32 36, i32 35, i32 34, i32 33, i32 32, i32
    31, i32 30, i32 29, i32 28, i32 27, i32 26, i32 25, i32 24, i32 23, i32 22, i32 21, i32 20, i32 19, i32 18, i32 17, i32
    16, i32 15, i32 14, i32 13, i32 12, i32 11, i32 10, i32 9, i32 8, i32 7, i32 6, i32 5, i32 4, i32 3, i32 2, i32 1, i32 0>
  store <132 x i8> %r, <132 x i8> addrspace(1)* %bytes, align 4
  %p = load <33 x i64>, <33 x i64> addrspace(1)* %pairs, align 8
  %s = add <33 x i64> %p, %p
  store <33 x i64> %s, <33 x i64> addrspace(1)* %pairs, align 8
  %word = bitcast [70 x i32] addrspace(1)* %array to i32 addrspace(1)*
  %second = getelementptr i32, i32 addrspace(1)* %word, i32 1
  %rest = bitcast i32 addrspace(1)* %second to [70 x i32] addrspace(1)*
  store [70 x i32] zeroinitializer, [70 x i32] addrspace(1)* %rest
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
