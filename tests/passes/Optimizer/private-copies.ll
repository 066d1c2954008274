; RUN: zgpu-run -run-pass=private-copies %s | FileCheck %s

declare void @llvm.memcpy.p0i8.p0i8.i32(i8*, i8*, i32, i1)

; The array changes in each round, but not between the copy and what is read from it.
; CHECK-LABEL: @read_only
; CHECK-NOT: memcpy
; CHECK: %x = load i32, i32* %at
define i32 @read_only(i32 %n) {
entry:
  %a = alloca [90 x i32]
  %copy = alloca [90 x i32]
  br label %round
round:
  %i = phi i32 [ 0, %entry ], [ %next, %round ]
  %place = getelementptr [90 x i32], [90 x i32]* %a, i32 0, i32 %i
  store i32 %i, i32* %place
  %to = bitcast [90 x i32]* %copy to i8*
  %from = bitcast [90 x i32]* %a to i8*
  call void @llvm.memcpy.p0i8.p0i8.i32(i8* %to, i8* %from, i32 360, i1 false)
  %at = getelementptr [90 x i32], [90 x i32]* %copy, i32 0, i32 %n
  %x = load i32, i32* %at
  %next = add i32 %i, 1
  %ends = icmp eq i32 %x, %i
  br i1 %ends, label %end, label %round
end:
  ret i32 %x
}

; The next round reads what the variable was.
; CHECK-LABEL: @changed_later
; CHECK: memcpy
define i32 @changed_later(i32 %n) {
entry:
  %a = alloca [90 x i32]
  %copy = alloca [90 x i32]
  %to = bitcast [90 x i32]* %copy to i8*
  %from = bitcast [90 x i32]* %a to i8*
  call void @llvm.memcpy.p0i8.p0i8.i32(i8* %to, i8* %from, i32 360, i1 false)
  br label %round
round:
  %i = phi i32 [ 0, %entry ], [ %next, %round ]
  %at = getelementptr [90 x i32], [90 x i32]* %copy, i32 0, i32 %n
  %x = load i32, i32* %at
  %place = getelementptr [90 x i32], [90 x i32]* %a, i32 0, i32 %i
  store i32 %i, i32* %place
  %next = add i32 %i, 1
  %ends = icmp eq i32 %x, %i
  br i1 %ends, label %end, label %round
end:
  ret i32 %x
}

; The function changes its own copy.
; CHECK-LABEL: @changed_copy
; CHECK: memcpy
define i32 @changed_copy(i32 %n) {
  %a = alloca [90 x i32]
  %copy = alloca [90 x i32]
  %to = bitcast [90 x i32]* %copy to i8*
  %from = bitcast [90 x i32]* %a to i8*
  call void @llvm.memcpy.p0i8.p0i8.i32(i8* %to, i8* %from, i32 360, i1 false)
  %at = getelementptr [90 x i32], [90 x i32]* %copy, i32 0, i32 %n
  store i32 7, i32* %at
  %place = getelementptr [90 x i32], [90 x i32]* %a, i32 0, i32 %n
  %x = load i32, i32* %place
  ret i32 %x
}
