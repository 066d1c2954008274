; Inline assembly in a kernel: arguments read in place, directives, uniform registers, and registers
; that hold the ids.
;
; kernel    k
; groups    1 1 1
; pointer 0 i32  1 2 3 4
; value   1 i32  30
; result  0 i32  237 353 469 585

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

; Shader type 7 and language 7: a kernel module. It has none of the graphics records.
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>, align 16

define void @k(i32 addrspace(1)* %out, i32 %n) #1 {
  call void @llvm.opencl.reqd.work.group.size(i32 4, i32 1, i32 1)
  %i = call i32 @llvm.opencl.get.local.id(i32 0)
  %address = getelementptr inbounds i32, i32 addrspace(1)* %out, i32 %i
  %x = load i32, i32 addrspace(1)* %address, align 4
  %y = call i32 asm "add.s $0, $1, $2;", "=r,r,c"(i32 %x, i32 %n) nounwind readnone
  %z = call i32 asm "(rpt5)nop;\0A\09add.s $0, $0, $2;", "=r,0,u"(i32 %y, i32 %n) nounwind readnone
  %old = call i32 asm sideeffect "mov.s32s32 r0.x, $1;\0A\09(rpt2)nop;\0A\09add.s $0, r0.x, r0.x;", "=r,r,lm_size,use_wmm,~{r0.x},~{r0.y}"(i32 %z, i32 256, i32 0) nounwind
  %v = mul i32 %x, 115
  %w = add i32 %v, %old
  %u = sub i32 %w, %i
  store i32 %u, i32 addrspace(1)* %address, align 4
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32) #2
declare i32 @llvm.opencl.get.local.id(i32) #3

attributes #1 = { nounwind "kernel" }
attributes #2 = { nounwind }
attributes #3 = { nounwind readonly }

!opencl.kernels = !{!0}
!0 = !{void (i32 addrspace(1)*, i32)* @k, !1}
!1 = !{!"arg_name_type", !"int*", !"int"}
