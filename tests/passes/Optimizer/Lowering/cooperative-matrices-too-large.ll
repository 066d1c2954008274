; RUN: not zgpu-run -chip=q100v1 -run-pass=LowerCooperativeMatrices %s 2>&1 | FileCheck %s

; 32 bits can't count its elements.

; CHECK: the chip has no matrices of this size

declare i32 @llvm.zgpu.coopmat.get.depth(i32, i32, i32, i32, i32)

define i32 @main() {
  %n = call i32 @llvm.zgpu.coopmat.get.depth(i32 3, i32 65536, i32 65536, i32 2, i32 3)
  ret i32 %n
}
