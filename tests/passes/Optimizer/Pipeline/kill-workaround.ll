; RUN: zgpu-run -run-pass=OpenGLKillWorkaround %s | FileCheck %s

; CHECK: @__tessaly_Discard = private global i1 false, align 4

@buffer = external global i32
!zgpu.named_addrspace.bases = !{!0}
!zgpu.symbols.buffer = !{!0}
!0 = !{i32* @buffer}

declare void @llvm.zgpu.kill(i1)
declare i32 @llvm.zgpu.atomic.op.uav.i32(i32, i32, i32, i32, i32, i32, i32, i32)

; Both kills run as one where their ways meet. The one that every invocation passes stays.
; CHECK-LABEL: define i32 @main
; CHECK:        [[SLOT:%.*]] = alloca i1
; CHECK-NEXT:   store i1 false, i1* @__tessaly_Discard
; CHECK-NEXT:   call void @llvm.zgpu.kill(i1 %c)
; CHECK-NEXT:   store i1 false, i1* [[SLOT]]
; CHECK:      left:
; CHECK-NEXT:   store i1 true, i1* @__tessaly_Discard
; CHECK-NEXT:   store i1 true, i1* [[SLOT]]
; CHECK-NEXT:   br label %join
; CHECK:      right:
; CHECK:        [[OLD:%.*]] = load i1, i1* [[SLOT]]
; CHECK-NEXT:   [[NEW:%.*]] = or i1 [[OLD]], %d
; CHECK-NEXT:   store i1 [[NEW]], i1* [[SLOT]]
; CHECK-NEXT:   br label %join
; CHECK:      join:
; CHECK-NEXT:   [[KILLED:%.*]] = load i1, i1* [[SLOT]]
; CHECK-NEXT:   call void @llvm.zgpu.kill(i1 [[KILLED]])
; CHECK-NEXT:   [[DEAD:%.*]] = load i1, i1* @__tessaly_Discard
; CHECK-NEXT:   br i1 [[DEAD]], label %[[NEXT:.*]], label %[[WRAP:.*]]
; CHECK:      [[WRAP]]:
; CHECK-NEXT:   %old = call i32 @llvm.zgpu.atomic
; CHECK-NEXT:   br label %[[NEXT]]
; CHECK:      [[NEXT]]:
; CHECK-NEXT:   %potentially_skipped_value = phi i32 [ 0, %join ], [ %old, %[[WRAP]] ]
; CHECK:        ret i32 %potentially_skipped_value
define i32 @main(i1 %c, i1 %d) {
  call void @llvm.zgpu.kill(i1 %c)
  br i1 %c, label %left, label %right
left:
  call void @llvm.zgpu.kill(i1 true)
  br label %join
right:
  call void @llvm.zgpu.kill(i1 %d)
  br label %join
join:
  %old = call i32 @llvm.zgpu.atomic.op.uav.i32(i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0, i32 0)
  ret i32 %old
}
