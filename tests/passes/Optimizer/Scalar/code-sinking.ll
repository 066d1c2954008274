; RUN: zgpu-run -run-pass=loop-simplify,AdvSink %s | FileCheck %s

declare float @llvm.sin.f32(float)
declare float @llvm.zgpu.dsx.f32(float)

; Two users in one arm. What compares neighbours isn't moved to where only some fibers get; nothing gets into a loop.
; CHECK-LABEL: @arm(
; CHECK: call float @llvm.zgpu.dsx
; CHECK-NEXT: %c = fcmp
; CHECK-NEXT: br i1
; CHECK: then:
; CHECK: call float @llvm.sin
; CHECK-NEXT: br label %loop
; CHECK: loop:
define float @arm(float %x) {
  %s = call float @llvm.sin.f32(float %x)
  %d = call float @llvm.zgpu.dsx.f32(float %x)
  %c = fcmp olt float %x, 1.0
  br i1 %c, label %then, label %end
then:
  br label %loop
loop:
  %t = phi float [ %d, %then ], [ %next, %loop ]
  %a = fadd float %s, %t
  %next = fmul float %a, %s
  %more = fcmp olt float %next, 1.0
  br i1 %more, label %loop, label %end
end:
  %r = phi float [ 0.0, %0 ], [ %next, %loop ]
  ret float %r
}
