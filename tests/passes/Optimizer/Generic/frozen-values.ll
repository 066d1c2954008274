; RUN: zgpu-run -run-pass=frozen-values %s | FileCheck %s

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

; Only quotients that may have no value.
; CHECK-LABEL: @quotients
; CHECK-NEXT: %a = sdiv i32 -2147483648, %x
; CHECK-NEXT: %[[A:.*]] = freeze i32 %a
; CHECK-NEXT: %b = udiv i32 %[[A]], 3
; CHECK-NEXT: %c = srem i32 %b, -1
; CHECK-NEXT: %[[C:.*]] = freeze i32 %c
; CHECK-NEXT: ret i32 %[[C]]
define i32 @quotients(i32 %x) {
  %a = sdiv i32 -2147483648, %x
  %b = udiv i32 %a, 3
  %c = srem i32 %b, -1
  ret i32 %c
}
