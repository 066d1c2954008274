; RUN: zgpu-run -run-pass=thread-jumps %s | FileCheck %s
; What is loaded in a loop's first block is known to who tries again. The others get it in front of the loop, and the way out
; still leads back to the loop itself.

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"
target triple = "q100v1-mobile-win32"

@lock = global i32 0
@stop = global i32 0

; CHECK: thread-pre-split: ; preds = %0
; CHECK: call i1 @llvm.zgpu.subgroup.bany(i1 true)
; CHECK-NEXT: br i1 %{{.*}}, label %behind, label %try
define void @main(i32* %sum) {
  br label %try
try:
  %state = load i32, i32* @stop
  %stopped = icmp eq i32 %state, 1
  br i1 %stopped, label %behind, label %take
take:
  %was = atomicrmw xchg i32* @lock, i32 1 monotonic
  %taken = icmp ne i32 %was, 0
  br i1 %taken, label %try, label %work
work:
  store i32 %was, i32* %sum
  store atomic i32 0, i32* @lock monotonic, align 4
  %here = call i1 @llvm.zgpu.subgroup.bany(i1 true)
  br i1 %here, label %behind, label %try
behind:
  ret void
}
declare i1 @llvm.zgpu.subgroup.bany(i1)
