; RUN: zgpu-run -chip=q100v1 -codegen -enable-hint-checker %s | FileCheck %s

; Three numbers of 64 bits go from one stage to the next through memory. As an output they have only
; three registers, and nothing is written behind these.
; CHECK: END
target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@__tessaly_gShaderLang = constant <4 x i32> <i32 0, i32 15, i32 0, i32 0>, align 16
@a = external global <4 x i32>, align 16
@v = external global <3 x i64>, align 16

define void @main() {
  %x = call i32 @llvm.zgpu.global.iget.reg.i32.p0v4i32(<4 x i32>* @a, i32 0, i32 1)
  %y = call i32 @llvm.zgpu.global.iget.reg.i32.p0v4i32(<4 x i32>* @a, i32 1, i32 1)
  %x64 = zext i32 %x to i64
  %y64 = zext i32 %y to i64
  %v0 = insertelement <3 x i64> undef, i64 %x64, i32 0
  %v1 = insertelement <3 x i64> %v0, i64 %y64, i32 1
  %v2 = insertelement <3 x i64> %v1, i64 %x64, i32 2
  call void @llvm.zgpu.global.iset.reg.p0i64.v3i64(i64* getelementptr inbounds (<3 x i64>, <3 x i64>* @v, i32 0, i32 0), <3 x i64> %v2, i32 0, i32 3)
  ret void
}

declare i32 @llvm.zgpu.global.iget.reg.i32.p0v4i32(<4 x i32>* nocapture, i32, i32) #0
declare void @llvm.zgpu.global.iset.reg.p0i64.v3i64(i64* nocapture, <3 x i64>, i32, i32) #0
attributes #0 = { nounwind }

!zgpu.module.shader.stage = !{!0}
!zgpu.constant_store.limits = !{!3}
!zgpu.constant_store.reg.index.limits = !{!4}
!zgpu.symbols.input = !{!1}
!zgpu.symbols.output = !{!2}
!0 = !{i32 0}
!1 = !{<4 x i32>* @a, i32 2, i32 4, i64 u0x30000000, i32 u0x3C0018, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 -1, i32 0}
!2 = !{<3 x i64>* @v, i32 3, i32 3, i64 u0x50000000, i32 u0x1C0018, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 -1, i32 0}
!3 = !{i32 208}
!4 = !{i32 768}
