; RUN: zgpu-run -run-pass=hoist-invariants %s | FileCheck %s

; Behind a loop in a loop, what both leave as it is stands in front of both. What is only read behind a loop is computed there.
; CHECK: entry:
; CHECK-NEXT: %square = mul i32 %x, %x
; CHECK-NEXT: %sum = add i32 %square, %n
; CHECK: end:
; CHECK: xor i32
define i32 @f(i32 %x, i32 %n) {
entry:
  br label %outer
outer:
  %i = phi i32 [ 0, %entry ], [ %i1, %next ]
  br label %inner
inner:
  %j = phi i32 [ 0, %outer ], [ %j1, %inner ]
  %square = mul i32 %x, %x
  %sum = add i32 %square, %n
  %last = xor i32 %j, %sum
  %j1 = add i32 %j, %sum
  %again = icmp ult i32 %j1, %n
  br i1 %again, label %inner, label %next
next:
  %i1 = add i32 %i, 1
  %more = icmp ult i32 %i1, %n
  br i1 %more, label %outer, label %end
end:
  ret i32 %last
}
