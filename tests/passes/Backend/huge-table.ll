; RUN: not zgpu-run -codegen %s 2>&1 | FileCheck %s
; A module names a size in a few bytes. The table mustn't be made before somebody has looked at it.
; CHECK: the table 'table' has 4294967295 elements and may have 16777216

target triple = "q100v1-mobile-win32"
@__tessaly_gShaderLang = constant <4 x i32> <i32 4, i32 15, i32 0, i32 0>
@table = constant [4294967295 x i32] zeroinitializer
@index = external global i32
@out = external global i32

define void @main() {
  %n = call i32 @llvm.zgpu.global.iget.reg.i32.p0i32(i32* @index, i32 0, i32 1)
  %p = getelementptr [4294967295 x i32], [4294967295 x i32]* @table, i32 0, i32 %n
  %x = load i32, i32* %p
  call void @llvm.zgpu.global.iset.reg.p0i32.i32(i32* @out, i32 %x, i32 0, i32 1)
  ret void
}
declare i32 @llvm.zgpu.global.iget.reg.i32.p0i32(i32*, i32, i32)
declare void @llvm.zgpu.global.iset.reg.p0i32.i32(i32*, i32, i32, i32)

!zgpu.constant_store.limits = !{!2}
!zgpu.symbols.input = !{!0}
!zgpu.symbols.output = !{!1}
!0 = !{i32* @index, i32 2, i32 1, i64 805306368, i32 786471, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 -1, i32 0}
!1 = !{i32* @out, i32 5, i32 1, i64 2147483648, i32 3932196, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 -1, i32 0}
!2 = !{i32 192}
