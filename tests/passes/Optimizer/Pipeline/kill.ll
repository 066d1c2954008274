; RUN: zgpu-run -run-pass=LowerToKillpass %s | FileCheck %s

declare void @llvm.zgpu.demote.to.helper.invocation()
declare void @llvm.zgpu.terminate.invocation()
declare void @work()

; CHECK-LABEL: define void @main
; CHECK: call void @llvm.zgpu.kill(i1 true)
; CHECK-NEXT: call void @work()
; CHECK: call void @llvm.zgpu.kill(i1 true)
; CHECK-NEXT: ret void
; The block behind it is gone.
; CHECK-NOT: call
define void @main(i1 %thin) {
entry:
  call void @llvm.zgpu.demote.to.helper.invocation()
  call void @work()
  br i1 %thin, label %drop, label %go

drop:
  call void @llvm.zgpu.terminate.invocation()
  call void @work()
  br label %go

go:
  %n = phi i32 [ 1, %entry ], [ 2, %drop ]
  ret void
}
