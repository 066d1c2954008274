; Of two fences that nothing separates the narrower one goes. A memory access separates them, and so does a
; scope that compares with no other.
;
; RUN: zgpu-run -run-pass=remove-redundant-fences %s | FileCheck %s

define i32 @main(i32* %p, i32 %a) {
; CHECK-LABEL: define i32 @main
; CHECK-NEXT:  fence syncscope("zgpu.2.1") acq_rel
; CHECK-NEXT:  %b = add
; CHECK-NEXT:  %c = load
  fence syncscope("zgpu.3.1") acq_rel
  fence syncscope("zgpu.2.1") acq_rel
  %b = add i32 %a, 1
  fence syncscope("zgpu.2.1") acq_rel
  fence syncscope("zgpu.3.1") acq_rel
  %c = load i32, i32* %p
; CHECK-NEXT:  fence syncscope("zgpu.3.1") acq_rel
; CHECK-NEXT:  fence syncscope("zgpu.3.4") acq_rel
; CHECK-NEXT:  fence syncscope("zgpu.0.4") acq_rel
; CHECK-NEXT:  ret
  fence syncscope("zgpu.3.1") acq_rel
  fence syncscope("zgpu.3.4") acq_rel
  fence syncscope("zgpu.0.4") acq_rel
  ret i32 %c
}
