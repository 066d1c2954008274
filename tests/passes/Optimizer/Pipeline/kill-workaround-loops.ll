; RUN: zgpu-run -run-pass=OpenGLKillWorkaround -kill-workaround-loops-only %s | FileCheck %s

declare void @llvm.zgpu.kill(i1)

; The kill in the branch stays, the one in the loop waits for its end.
; CHECK-LABEL: define void @main
; CHECK:      branch:
; CHECK-NEXT:   call void @llvm.zgpu.kill(i1 true)
; CHECK:      loop:
; CHECK-NOT:    call
; CHECK:      end:
; CHECK-NEXT:   [[KILLED:%.*]] = load i1
; CHECK-NEXT:   call void @llvm.zgpu.kill(i1 [[KILLED]])
define void @main(i1 %c, i1 %d) {
entry:
  br i1 %c, label %branch, label %loop
branch:
  call void @llvm.zgpu.kill(i1 true)
  br label %loop
loop:
  call void @llvm.zgpu.kill(i1 %d)
  br i1 %d, label %loop, label %end
end:
  ret void
}
