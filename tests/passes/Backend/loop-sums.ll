; An `or` that is a sum becomes one, where a loop counts in one of its terms.
; RUN: zgpu-run -run-pass=zgpu-loop-sums %s | FileCheck %s

; CHECK-LABEL: @rows
; CHECK: %row = add i32 %tile, %y
; CHECK: %odd = or i32 %tile, %x
; CHECK: %last = or i32 %tile, 7
define i32 @rows(i32 %x, i32 %width) {
entry:
  %y = and i32 %x, 7
  br label %loop

loop:
  %tile = phi i32 [ 0, %entry ], [ %next, %loop ]
  %sum = phi i32 [ 0, %entry ], [ %total, %loop ]
  %row = or i32 %tile, %y
  %odd = or i32 %tile, %x
  %last = or i32 %tile, 7
  %place = mul i32 %row, %width
  %a = xor i32 %place, %odd
  %b = xor i32 %a, %last
  %total = add i32 %sum, %b
  %next = add i32 %tile, 8
  %again = icmp ult i32 %next, %width
  br i1 %again, label %loop, label %done

done:
  ret i32 %total
}
