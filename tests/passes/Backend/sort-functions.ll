; RUN: zgpu-run -run-pass=ZGPUSortFunctionsPass %s | FileCheck %s
;
; Each kernel is followed by what it calls. @g belongs to the last of its two kernels, @u to none.

; CHECK: define void @K0
; CHECK: define void @u
; CHECK: define void @h
; CHECK: define void @K1
; CHECK: define void @g
; CHECK: declare void @d
define void @u() {
  ret void
}
define void @g() {
  ret void
}
define void @K0() #0 {
  call void @h()
  call void @g()
  ret void
}
define void @h() {
  ret void
}
define void @K1() #0 {
  call void @g()
  call void @d()
  ret void
}
declare void @d()
attributes #0 = { "kernel" }
!split.cl.program = !{}
