; RUN: zgpu-run -run-pass=frozen-conversions %s | FileCheck %s

; Once is enough, wherever the pass runs, unless somebody reads past it.
; CHECK-LABEL: @twice
; CHECK-NEXT: %a = fptoui float %x to i32
; CHECK-NEXT: %[[A:.*]] = freeze i32 %a
; CHECK-NEXT: %b = fptosi float %x to i32
; CHECK-NEXT: %f = freeze i32 %b
; CHECK-NEXT: add i32 %[[A]], %f
define i32 @twice(float %x) {
  %a = fptoui float %x to i32
  %b = fptosi float %x to i32
  %f = freeze i32 %b
  %r = add i32 %a, %f
  ret i32 %r
}
