; RUN: zgpu-run -chip=q100v1 -run-pass=ResourceVectorizer %s | FileCheck %s
;
; Outside of a buffer there are zeros, but the word behind number 0xffffffff is the first one.

declare <1 x i32> @llvm.zgpu.load.uav.v1i32.i32(i32, i32, i32, i32)

; CHECK-LABEL: @wraps(
; CHECK-COUNT-2: call <1 x i32> @llvm.zgpu.load.uav
define i32 @wraps(i32 %i) {
  %a = call <1 x i32> @llvm.zgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 7, i32 %i)
  %one = add i32 %i, 1
  %b = call <1 x i32> @llvm.zgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 7, i32 %one)
  %x = extractelement <1 x i32> %a, i32 0
  %y = extractelement <1 x i32> %b, i32 0
  %r = sub i32 %x, %y
  ret i32 %r
}

; A row that begins at an even number doesn't end there, nor does what is known to be small.
; CHECK-LABEL: @stays(
; CHECK: call <2 x i32> @llvm.zgpu.load.uav
; CHECK: call <2 x i32> @llvm.zgpu.load.uav
; CHECK-NOT: load.uav
; CHECK: ret
define i32 @stays(i32 %i) {
  %even = shl i32 %i, 1
  %a = call <1 x i32> @llvm.zgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 7, i32 %even)
  %odd = or i32 %even, 1
  %b = call <1 x i32> @llvm.zgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 7, i32 %odd)
  %small = lshr i32 %i, 2
  %c = call <1 x i32> @llvm.zgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 7, i32 %small)
  %next = add i32 %small, 1
  %d = call <1 x i32> @llvm.zgpu.load.uav.v1i32.i32(i32 2, i32 -1, i32 7, i32 %next)
  %v = extractelement <1 x i32> %a, i32 0
  %w = extractelement <1 x i32> %b, i32 0
  %x = extractelement <1 x i32> %c, i32 0
  %y = extractelement <1 x i32> %d, i32 0
  %vw = sub i32 %v, %w
  %xy = sub i32 %x, %y
  %r = xor i32 %vw, %xy
  ret i32 %r
}
!zgpu.reads.zeros.outside = !{}
