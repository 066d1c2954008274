; RUN: zgpu-run -run-pass=ZGPUUndefInitialization %s | FileCheck %s

; CHECK: add i32 %a, 0
; CHECK-NEXT: fadd <4 x float> %v, <float 1.000000e+00, float 0.000000e+00, float 2.000000e+00, float 0.000000e+00>
; CHECK-NEXT: insertelement <2 x i32> zeroinitializer, i32 %a, i32 0
; CHECK: phi i32 [ %sum, %entry ], [ 0, %loop ]
; CHECK: call i32 @llvm.zgpu.ishuffle.i32.i32.i32(i32 0, i32 %a, i32 0, i32 undef, i32 5)
declare i32 @llvm.zgpu.ishuffle.i32.i32.i32(i32, i32, i32, i32, i32)
define void @main(i32 %a, <4 x float> %v, i32* %p, i1 %c) {
entry:
  %sum = add i32 %a, undef
  %w = fadd <4 x float> %v, <float 1.0, float undef, float 2.0, float undef>
  %pair = insertelement <2 x i32> undef, i32 %a, i32 0
  br label %loop
loop:
  %x = phi i32 [ %sum, %entry ], [ undef, %loop ]
  %y = call i32 @llvm.zgpu.ishuffle.i32.i32.i32(i32 undef, i32 %a, i32 0, i32 undef, i32 5)
  br i1 %c, label %loop, label %end
end:
  ret void
}
