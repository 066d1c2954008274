; Quotients and remainders of bytes, and of short arguments, which wait in constants.
;
; kernel    divide
; groups    1 1 1
; pointer 0 i32  64 * 0
; value   1 i32  -1177
; result  0 i32  0 -103398160 637120784 533722624
; result  0 i32  1217906787 1114508627 -1210114103 -1313512263
; result  0 i32  897343109 793944949 543504657 440106497
; result  0 i32  -417012919 -520411079 771900667 -37103602
; result  0 i32  1838465016 1124964626 -330502875 1387996734
; result  0 i32  -1845875971 546960186 1608054777 512872308
; result  0 i32  1573966899 -1676603671 -615509080 -483179169
; result  0 i32  577915422 -1475837453 -414742862 -1149355975
; result  0 i32  1 9 31 34
; result  0 i32  42 71 71 63
; result  0 i32  74 119 126 101
; result  0 i32  145 204 175 229
; result  0 i32  246 243 269 252
; result  0 i32  281 308 285 349
; result  0 i32  283 240 405 344
; result  0 i32  234 284 253 366

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

define void @divide(i32 addrspace(1)* %out, i16 %n) #0 {
entry:
  call void @llvm.opencl.reqd.work.group.size(i32 32, i32 1, i32 1)
  %id = call i32 @llvm.opencl.get.global.id(i32 0)
  %spread = shl i32 %id, 3
  %a = trunc i32 %spread to i8
  br label %next

next:
  %k = phi i32 [ 1, %entry ], [ %k.next, %next ]
  %sum = phi i32 [ 0, %entry ], [ %sum.next, %next ]
  %b = trunc i32 %k to i8
  %quotient = udiv i8 %a, %b
  %rest = urem i8 %a, %b
  ; -128 / -1 has no result.
  %is.lowest = icmp eq i8 %a, -128
  %c = select i1 %is.lowest, i8 3, i8 %b
  %signed.quotient = sdiv i8 %a, %c
  %signed.rest = srem i8 %a, %c
  %q = zext i8 %quotient to i32
  %r = zext i8 %rest to i32
  %sq = sext i8 %signed.quotient to i32
  %sr = sext i8 %signed.rest to i32
  %s1 = mul i32 %sum, 31
  %s2 = add i32 %s1, %q
  %s3 = mul i32 %s2, 31
  %s4 = add i32 %s3, %r
  %s5 = mul i32 %s4, 31
  %s6 = add i32 %s5, %sq
  %s7 = mul i32 %s6, 31
  %sum.next = add i32 %s7, %sr
  %k.next = add i32 %k, 15
  %done = icmp eq i32 %k.next, 256
  br i1 %done, label %short, label %next

short:
  %id.short = trunc i32 %spread to i16
  %d = or i16 %id.short, 1
  %short.rest = urem i16 %n, %d
  %short.signed = srem i16 %d, %n
  %u = zext i16 %short.rest to i32
  %s = sext i16 %short.signed to i32
  %both = add i32 %u, %s
  %place = getelementptr i32, i32 addrspace(1)* %out, i32 %id
  store i32 %sum.next, i32 addrspace(1)* %place, align 4
  %behind = getelementptr i32, i32 addrspace(1)* %place, i32 32
  store i32 %both, i32 addrspace(1)* %behind, align 4
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.global.id(i32)

attributes #0 = { nounwind "kernel" }

!opencl.kernels = !{!0}
!0 = !{void (i32 addrspace(1)*, i16)* @divide, !1}
!1 = !{!"arg_name_type", !"int*", !"short"}
