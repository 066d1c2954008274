; RUN: zgpu-run -run-pass=kill-merge %s | FileCheck %s

declare void @llvm.zgpu.kill(i1)
declare void @work()

; Both conditions decide about one kill, and no branch is left.
; CHECK-LABEL: define i32 @nested
; CHECK: [[DEEP:%.*]] = fcmp olt float %b, 1.000000e+00
; CHECK: [[BOTH:%.*]] = select i1 %a, i1 [[DEEP]], i1 false
; CHECK-NEXT: call void @llvm.zgpu.kill(i1 [[BOTH]])
; CHECK: select i1 %a, i32 1, i32 2
; CHECK-NOT: br i1
define i32 @nested(i1 %a, float %b) {
  br i1 %a, label %outer, label %end
outer:
  %deep = fcmp olt float %b, 1.0
  br i1 %deep, label %inner, label %next
inner:
  call void @llvm.zgpu.kill(i1 true)
  br label %next
next:
  br label %end
end:
  %n = phi i32 [ 1, %next ], [ 2, %0 ]
  ret i32 %n
}

; CHECK-LABEL: define void @otherwise
; CHECK: [[NOT:%.*]] = xor i1 %a, true
; CHECK: call void @llvm.zgpu.kill(i1 [[NOT]])
define void @otherwise(i1 %a) {
  br i1 %a, label %end, label %drop
drop:
  call void @llvm.zgpu.kill(i1 true)
  br label %end
end:
  ret void
}

; Others must not do the work.
; CHECK-LABEL: define void @works
; CHECK: br i1 %a
define void @works(i1 %a) {
  br i1 %a, label %drop, label %end
drop:
  call void @work()
  call void @llvm.zgpu.kill(i1 true)
  br label %end
end:
  ret void
}
