; RUN: zgpu-run -run-pass=lower-aggregates %s | FileCheck %s

; A swap reads both sides before it writes one.
; CHECK-LABEL: define void @swap
; CHECK-COUNT-4: load
; CHECK-NOT: load
; CHECK-COUNT-4: store
; CHECK-NEXT: ret void
define void @swap({ float, [1 x i32] }* %p, { float, [1 x i32] }* %q) {
  %a = load { float, [1 x i32] }, { float, [1 x i32] }* %p
  %b = load { float, [1 x i32] }, { float, [1 x i32] }* %q
  store { float, [1 x i32] } %b, { float, [1 x i32] }* %p
  store { float, [1 x i32] } %a, { float, [1 x i32] }* %q
  ret void
}

; CHECK-LABEL: define float @loop
; CHECK-NOT: { float, float }
; CHECK: phi float
; CHECK: phi float
; CHECK: ret float
define float @loop(float %x, i32 %n) {
entry:
  %first = insertvalue { float, float } undef, float %x, 0
  br label %next

next:
  %pair = phi { float, float } [ %first, %entry ], [ %swapped, %next ]
  %i = phi i32 [ 0, %entry ], [ %j, %next ]
  %a = extractvalue { float, float } %pair, 0
  %b = extractvalue { float, float } %pair, 1
  %sum = fadd float %a, %b
  %half = insertvalue { float, float } undef, float %b, 0
  %swapped = insertvalue { float, float } %half, float %sum, 1
  %j = add i32 %i, 1
  %again = icmp ult i32 %j, %n
  br i1 %again, label %next, label %done

done:
  ret float %b
}

declare { float, [2 x i32] } @pair()
declare void @take({ float, [2 x i32] })

; Calls pass whole values.
; CHECK-LABEL: define void @call
; CHECK: call void @take({ float, [2 x i32] } %
define void @call(i32 %x) {
  %v = call { float, [2 x i32] } @pair()
  %w = insertvalue { float, [2 x i32] } %v, i32 %x, 1, 0
  call void @take({ float, [2 x i32] } %w)
  ret void
}
