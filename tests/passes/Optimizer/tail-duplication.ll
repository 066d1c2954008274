; RUN: zgpu-run -run-pass=ir-taildup %s | FileCheck %s
; RUN: zgpu-run -run-pass=ir-taildup -ir-taildup-heur-min-num-calls=6 %s | FileCheck %s --check-prefix=OFF
; RUN: zgpu-run -run-pass=ir-taildup -enable-ir-taildup=false %s | FileCheck %s --check-prefix=OFF

; OFF-NOT: taildup

define internal i32 @f(i32 %mode, i32 %x) {
  %y = mul i32 %mode, %x
  ret i32 %y
}

; Each of three ways gets an end of its own. One of them also leads to the end directly.
; CHECK-LABEL: @three
; CHECK-NOT:  call
; CHECK:      a:
; CHECK-NEXT:   br i1 %c, label %join.taildup.0, label %end
; CHECK:      b:
; CHECK-NEXT:   br label %join.taildup.1
; CHECK:      d:
; CHECK-NEXT:   br label %join
; CHECK:      join.taildup.0:
; CHECK-NEXT:   %mode.taildup.0 = phi i32 [ 1, %a ]
; CHECK:      end.taildup.0:
; CHECK-NEXT:   phi i32 [ %{{.*}}.taildup.0, %join.taildup.0 ]
; CHECK:      join.taildup.1:
; CHECK-NEXT:   %mode.taildup.1 = phi i32 [ 2, %b ]
; CHECK:      join:
; CHECK-NEXT:   %mode = phi i32 [ 3, %d ]
; CHECK:      end:
; CHECK-NEXT:   phi i32 [ %{{.*}}, %join ], [ 0, %a ]
define i32 @three(i32 %x, i1 %c, i1 %e) {
entry:
  br i1 %c, label %a, label %other
other:
  br i1 %e, label %b, label %d
a:
  br i1 %c, label %join, label %end
b:
  br label %join
d:
  br label %join
join:
  %mode = phi i32 [ 1, %a ], [ 2, %b ], [ 3, %d ]
  %x1 = call i32 @f(i32 %mode, i32 %x)
  %x2 = call i32 @f(i32 %mode, i32 %x1)
  %x3 = call i32 @f(i32 %mode, i32 %x2)
  %x4 = call i32 @f(i32 %mode, i32 %x3)
  %x5 = call i32 @f(i32 %mode, i32 %x4)
  %x6 = call i32 @f(i32 %mode, i32 %x5)
  br label %end
end:
  %r = phi i32 [ %x6, %join ], [ 0, %a ]
  ret i32 %r
}

; In a loop, copies would never end.
; CHECK-LABEL: @cycle
; CHECK-NOT: taildup
define i32 @cycle(i32 %x, i1 %c) {
entry:
  br label %join
join:
  %mode = phi i32 [ 1, %entry ], [ 2, %join ]
  %x1 = call i32 @f(i32 %mode, i32 %x)
  %x2 = call i32 @f(i32 %mode, i32 %x1)
  %x3 = call i32 @f(i32 %mode, i32 %x2)
  %x4 = call i32 @f(i32 %mode, i32 %x3)
  %x5 = call i32 @f(i32 %mode, i32 %x4)
  %x6 = call i32 @f(i32 %mode, i32 %x5)
  br i1 %c, label %join, label %end
end:
  ret i32 %x6
}
