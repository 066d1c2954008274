; Inline assembly with all kinds of operands: results that begin as a source, several results, groups
; of registers, named registers, constant and uniform ones, in a loop and behind it.
;
; groups    1 1 1
; uniform 0 f32  2.5
; buffer  0 i32  1 2 3 4
; buffer  1 i32  0 0 0 0
; result  1 i32  62762 15585 1184 19559

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

; Shader type 7 is compute; 15 says that a graphics front end made the module.
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>, align 16

; Word 7 is a mask of uniform blocks; 17, 23 and 25 are masks of buffer slots: used, read, written.
@__tessaly_DXMetaInfo = constant [48 x i32] [
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 1,
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0,
  i32 0, i32 3, i32 0, i32 0, i32 0, i32 0, i32 0, i32 3,
  i32 0, i32 2, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0,
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0,
  i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0], align 16

; The variables of the shader. Only metadata mentions them by now.
@Params = global { float } zeroinitializer
@X = addrspace(1) global { [0 x float] } zeroinitializer
@Y = addrspace(1) global { [0 x float] } zeroinitializer

define void @main() {
entry:
  call void @llvm.opencl.reqd.work.group.size(i32 4, i32 1, i32 1)
  %i = call i32 @llvm.opencl.get.local.id(i32 0), !range !5
  %params = call <4 x float> @llvm.zgpu.ldc.v4f32(i32 32, i32 -1, i32 0, i32 0, i32 0, i32 16), !resource_usage !10
  %a = extractelement <4 x float> %params, i32 0
  %x.load = call <1 x i32> @llvm.zgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 0, i32 %i), !resource_usage !10
  %x = extractelement <1 x i32> %x.load, i32 0
  br label %loop

loop:
  %n = phi i32 [ 0, %entry ], [ %n.next, %loop ]
  %sum = phi i32 [ %x, %entry ], [ %sum.next, %loop ]
  ; The old sum is read again behind the assembly that overwrites it.
  %added = call i32 asm "add.s $0, $0, $2;\0A\09(rpt2)nop;\0A\09add.s $0, $0, 1;", "=r,0,r"(i32 %sum, i32 %n) nounwind readnone
  %sum.next = xor i32 %added, %sum
  %n.next = add i32 %n, 1
  %again = icmp ult i32 %n.next, 5
  br i1 %again, label %loop, label %exit

exit:
  ; Two results, each begins as the other's source.
  %two = call { i32, i32 } asm "add.s $0, $0, 100;\0A\09add.s $1, $1, 200;", "=r,=r,0,1"(i32 %sum.next, i32 %x) nounwind readnone
  %t0 = extractvalue { i32, i32 } %two, 0
  %t1 = extractvalue { i32, i32 } %two, 1
  %swapped = call { i32, i32 } asm "add.s $0, $0, 1;\0A\09add.s $1, $1, 2;", "=r,=r,1,0"(i32 %t0, i32 %t1) nounwind readnone
  %s0 = extractvalue { i32, i32 } %swapped, 0
  %s1 = extractvalue { i32, i32 } %swapped, 1
  %s = shl i32 %s1, 8
  %result = xor i32 %s, %s0
  ; Groups: parts are named by their letters.
  %v0 = insertelement <4 x i32> undef, i32 %result, i32 0
  %v1 = insertelement <4 x i32> %v0, i32 %x, i32 1
  %v2 = insertelement <4 x i32> %v1, i32 7, i32 2
  %v3 = insertelement <4 x i32> %v2, i32 %i, i32 3
  %w = call <2 x i32> asm "add.s $0.s0, $1.s0, $1.s1;\0A\09add.s $0.s1, $1.s2, $1.s3;", "=r,r"(<4 x i32> %v3) nounwind readnone
  %w0 = extractelement <2 x i32> %w, i32 0
  %w1 = extractelement <2 x i32> %w, i32 1
  %wsum = mul i32 %w0, %w1
  ; A register by its name, and one that the text spoils.
  %named = call i32 asm sideeffect "add.s r2.y, r3.x, 5;\0A\09(rpt2)nop;\0A\09mov.s32s32 r0.x, r2.y;\0A\09(rpt2)nop;\0A\09mov.s32s32 $0, r0.x;", "=r,{r3.x},~{r0.x},~{r2.y}"(i32 %wsum) nounwind
  ; A constant register and a half.
  %f = call float asm "mul.f $0, $1, $2;", "=r,c,r"(float %a, float 2.000000e+00) nounwind readnone
  %fi = fptosi float %f to i32
  %h = trunc i32 %named to i16
  %h1 = call i16 asm "add.s $0, $1, $1;", "=r,r"(i16 %h) nounwind readnone
  %hz = zext i16 %h1 to i32
  %o1 = add i32 %hz, %fi
  %o2 = add i32 %o1, %x
  %data = insertelement <1 x i32> undef, i32 %o2, i32 0
  call void @llvm.zgpu.store.uav.i32.v1i32(i32 2, i32 -1, i32 1, i32 %i, <1 x i32> %data), !resource_usage !12
  ret void
}

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32) #0
declare i32 @llvm.opencl.get.local.id(i32) #1
declare i32 @llvm.opencl.get.group.id(i32) #2
declare <4 x float> @llvm.zgpu.ldc.v4f32(i32, i32, i32, i32, i32, i32) #1
declare <1 x i32> @llvm.zgpu.load.uav.v1i32.i32(i32, i32, i32, i32) #2
declare void @llvm.zgpu.store.uav.i32.v1i32(i32, i32, i32, i32, <1 x i32>) #0

attributes #0 = { nounwind }
attributes #1 = { nounwind readnone }
attributes #2 = { nounwind readonly }

; What the back end reads.
!zgpu.module.shader.stage = !{!0}
!zgpu.constant_store.limits = !{!1}
!zgpu.constant_store.reg.index.limits = !{!2}
!zgpu.use.constant_ram_mode = !{!3, !4}
!zgpu.disable.tiled.wi.rasterization = !{}
!zgpu_no_base_pointers = !{}
!zgpu_uav_sizes_in_elements = !{}
!zgpu.symbols.const = !{!7}

!0 = !{i32 5}
!1 = !{i32 192}
!2 = !{i32 512}
!3 = !{i32 0}
!4 = !{i32 3}

; The ranges of the ids.
!5 = !{i32 0, i32 4}
!6 = !{i32 0, i32 65535}

; Global, category (1: uniform block), components, location, type, ..., binding, ...
!7 = !{{ float }* @Params, i32 1, i32 1, i64 u0xA0000000, i32 u0x40008, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 0, i32 0}

; The slot that an access uses stands in second place.
!10 = !{!11}
!11 = !{i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0}
!12 = !{!13}
!13 = !{i32 0, i32 1, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0}

