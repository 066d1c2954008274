; RUN: zgpu-run -run-pass=licm,plain-gvn,LowerHighLevelIntrinsics,licm %s | FileCheck %s
; RUN: sed 's/ \[ "volatile"() \]//' %s | zgpu-run -run-pass=licm - | FileCheck %s --check-prefix=ONCE

; Others write to the image while this invocation waits for them: each round reads it, and so does the code behind.
; CHECK: round:
; CHECK: call <4 x i32> @llvm.zgpu.load.uav{{.*}} [ "volatile"() ]
; CHECK: behind:
; CHECK: call <4 x i32> @llvm.zgpu.load.uav{{.*}} [ "volatile"() ]

; ONCE: call <4 x i32> @llvm.zgpu.image.load
; ONCE: round:

target triple = "q100v1-mobile-win32"
@flag = external global i32

define i32 @main() {
entry:
  br label %round
round:
  %texel = call <4 x i32> @llvm.zgpu.image.load.v4i32.p0i32.v2i32(i32* @flag, <2 x i32> zeroinitializer, i32 undef, <2 x i32> <i32 6, i32 260>, i32 -1, i32 0) [ "volatile"() ]
  %value = extractelement <4 x i32> %texel, i32 0
  %waits = icmp eq i32 %value, 0
  br i1 %waits, label %round, label %behind
behind:
  %again = call <4 x i32> @llvm.zgpu.image.load.v4i32.p0i32.v2i32(i32* @flag, <2 x i32> zeroinitializer, i32 undef, <2 x i32> <i32 6, i32 260>, i32 -1, i32 0) [ "volatile"() ]
  %result = extractelement <4 x i32> %again, i32 0
  ret i32 %result
}

declare <4 x i32> @llvm.zgpu.image.load.v4i32.p0i32.v2i32(i32*, <2 x i32>, i32, <2 x i32>, i32, i32)
