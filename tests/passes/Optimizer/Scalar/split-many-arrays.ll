; RUN: awk '/^ *; FILL/ { for (I = 0; I < 1000; ++I) print "  %v" I " = alloca i32"; next } 1' %s > %t.ll
; RUN: zgpu-run -run-pass=SplitArrayOfStruct %t.ll | FileCheck %s

; Among so many variables elements get their own here. Indices of different types name the same one.
; CHECK-LABEL: define i32 @indices
; CHECK: store i32 %x, i32* %[[ELEMENT:.*]],
; CHECK: load i32, i32* %[[ELEMENT]],
define i32 @indices(i32 %x) {
  %a = alloca [2 x i32]
  ; FILL
  %p = getelementptr [2 x i32], [2 x i32]* %a, i32 0, i32 1
  %q = getelementptr [2 x i32], [2 x i32]* %a, i32 0, i64 1
  store i32 %x, i32* %p
  %r = load i32, i32* %q
  ret i32 %r
}
