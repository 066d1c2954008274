; RUN: zgpu-run -run-pass=ReorderFunctionInSCCOrderPass %s | FileCheck %s

declare i1 @llvm.zgpu.ball(i32)

; CHECK-LABEL: define void @nest
; CHECK: entry:
; CHECK: outer:
; CHECK: inner:
; CHECK: body:
; CHECK: latch:
; CHECK: exit:
; CHECK-NOT: nowhere:
define void @nest(i1 %c) {
entry:
  br label %outer
exit:
  ret void
nowhere:
  br label %exit
latch:
  br i1 %c, label %outer, label %exit
body:
  br i1 %c, label %inner, label %latch
outer:
  br label %inner
inner:
  br label %body
}

; CHECK-LABEL: define void @pinned
; CHECK: exit:
; CHECK: all:
define void @pinned(i1 %c) {
entry:
  %b = call i1 @llvm.zgpu.ball(i32 1)
  br i1 %b, label %all, label %exit
exit:
  ret void
all:
  br label %exit
}
