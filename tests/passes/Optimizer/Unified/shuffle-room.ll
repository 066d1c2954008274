; RUN: zgpu-run -chip=p1100v1 -run-pass=UnifiedExpansion %s | FileCheck %s
; A shader may have 32 KB of shared memory and shuffles, too: chips have 36 KB.

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 1, i32 0, i32 0>
declare i32 @llvm.zgpu.subgroup.ishuffle.i32.i32.i32.i32(i32, i32, i32, i32, i32, i32)

; CHECK: load i32, i32 addrspace(3)*
; CHECK: !zgpu.local.scratch.mem.used = !{[[USED:![0-9]+]]}
; CHECK: [[USED]] = !{i32 36864}
define i32 @main(i32 %v, i32 %i, i32 %lane) {
  %other = call i32 @llvm.zgpu.subgroup.ishuffle.i32.i32.i32.i32(i32 %v, i32 %i, i32 0, i32 %v, i32 4, i32 %lane)
  ret i32 %other
}

!zgpu.local.scratch.mem.used = !{!0}
!0 = !{i32 32768}
