; RUN: zgpu-run -run-pass=zgpu-split-preamble %s | FileCheck %s

declare i32 @llvm.zgpu.preamble.begin()
declare void @llvm.zgpu.preamble.end(i32)
declare void @llvm.zgpu.fake.preamble.end()
declare void @llvm.zgpu.fake.preamble.rejoin()

; CHECK-LABEL: @merged(
; CHECK: call void @llvm.zgpu.preamble.end(
; CHECK-NEXT: br label %shader
; CHECK: shader:
; CHECK-NEXT: call void @llvm.zgpu.fake.preamble.end(
; CHECK-NEXT: call void @llvm.zgpu.fake.preamble.rejoin(
; CHECK-NEXT: br label %shader1
; CHECK: shader1:
; CHECK-NEXT: ret void
define void @merged() {
  %p = call i32 @llvm.zgpu.preamble.begin()
  call void @llvm.zgpu.preamble.end(i32 %p)
  call void @llvm.zgpu.fake.preamble.end()
  call void @llvm.zgpu.fake.preamble.rejoin()
  ret void
}

; CHECK-LABEL: @separate(
; CHECK: call void @llvm.zgpu.preamble.end(
; CHECK-NEXT: br label %next
define void @separate() {
  %p = call i32 @llvm.zgpu.preamble.begin()
  call void @llvm.zgpu.preamble.end(i32 %p)
  br label %next
next:
  ret void
}
