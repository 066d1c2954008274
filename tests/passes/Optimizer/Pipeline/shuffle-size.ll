; RUN: zgpu-run -chip=n100v1 -run-pass=InstPatternMatch %s | FileCheck %s
; A lane number that goes around says how many lanes there are, when nobody else does.
declare i32 @llvm.zgpu.subgroup.ishuffle.i32.i32.i32.i32(i32, i32, i32, i32, i32, i32)
@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 7, i32 0, i32 0>

; CHECK: ishuffle{{.*}}(i32 %v, i32 %odd, i32 0, i32 %v, i32 5, i32 %lane)
; CHECK: ishuffle{{.*}}(i32 %v, i32 3, i32 0, i32 %v, i32 3, i32 %lane)
; CHECK: !zgpu.subgroupsize = !{[[SIZE:![0-9]+]]}
; CHECK: [[SIZE]] = !{i32 64}
define void @main(i32 %v, i32 %lane, i32* %to) {
  %next = add i32 %lane, 3
  %odd = and i32 %next, 15
  %a = call i32 @llvm.zgpu.subgroup.ishuffle.i32.i32.i32.i32(i32 %v, i32 %odd, i32 0, i32 %v, i32 5, i32 %lane)
  store i32 %a, i32* %to
  %around = and i32 %next, 63
  %b = call i32 @llvm.zgpu.subgroup.ishuffle.i32.i32.i32.i32(i32 %v, i32 %around, i32 0, i32 %v, i32 5, i32 %lane)
  store i32 %b, i32* %to
  ret void
}
