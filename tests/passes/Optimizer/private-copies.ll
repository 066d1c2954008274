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

; Two calls share the variable, as the inliner leaves it.
; CHECK-LABEL: @called_twice
; CHECK-NOT: memcpy
; CHECK: ret
define i32 @called_twice(i32 %n) {
  %a = alloca [90 x i32]
  %copy = alloca [90 x i32]
  %place = getelementptr [90 x i32], [90 x i32]* %a, i32 0, i32 %n
  store i32 %n, i32* %place
  %to = bitcast [90 x i32]* %copy to i8*
  %from = bitcast [90 x i32]* %a to i8*
  %at = getelementptr [90 x i32], [90 x i32]* %copy, i32 0, i32 %n
  call void @llvm.lifetime.start.p0i8(i64 360, i8* %to)
  call void @llvm.memcpy.p0i8.p0i8.i32(i8* %to, i8* %from, i32 360, i1 false)
  %x = load i32, i32* %at
  call void @llvm.lifetime.end.p0i8(i64 360, i8* %to)
  store i32 %x, i32* %place
  call void @llvm.lifetime.start.p0i8(i64 360, i8* %to)
  call void @llvm.memcpy.p0i8.p0i8.i32(i8* %to, i8* %from, i32 360, i1 false)
  %y = load i32, i32* %at
  call void @llvm.lifetime.end.p0i8(i64 360, i8* %to)
  ret i32 %y
}

; One way leads past the copy.
; CHECK-LABEL: @sometimes_copied
; CHECK: memcpy
define i32 @sometimes_copied(i32 %n, i1 %c) {
entry:
  %a = alloca [90 x i32]
  %copy = alloca [90 x i32]
  br i1 %c, label %copies, label %reads
copies:
  %to = bitcast [90 x i32]* %copy to i8*
  %from = bitcast [90 x i32]* %a to i8*
  call void @llvm.memcpy.p0i8.p0i8.i32(i8* %to, i8* %from, i32 360, i1 false)
  br label %reads
reads:
  %at = getelementptr [90 x i32], [90 x i32]* %copy, i32 0, i32 %n
  %x = load i32, i32* %at
  ret i32 %x
}

; In each round all elements are copied one by one, or one of them is missing.
; CHECK-LABEL: @elements
; CHECK: store i32 %n, i32* %a1
; CHECK-NEXT: %y = load i32, i32* %at
; CHECK-LABEL: @missing_element
; CHECK: store i32 %x1, i32* %c1
define i32 @elements(i32 %n) {
entry:
  %a = alloca [2 x i32]
  %copy = alloca [2 x i32]
  %a0 = getelementptr [2 x i32], [2 x i32]* %a, i32 0, i32 0
  %a1 = getelementptr [2 x i32], [2 x i32]* %a, i32 0, i32 1
  %c0 = getelementptr [2 x i32], [2 x i32]* %copy, i32 0, i32 0
  %c1 = getelementptr [2 x i32], [2 x i32]* %copy, i32 0, i32 1
  %at = getelementptr [2 x i32], [2 x i32]* %copy, i32 0, i32 %n
  br label %round
round:
  store i32 %n, i32* %a1
  %x0 = load i32, i32* %a0
  %x1 = load i32, i32* %a1
  store i32 %x0, i32* %c0
  store i32 %x1, i32* %c1
  %y = load i32, i32* %at
  %ends = icmp eq i32 %y, %n
  br i1 %ends, label %end, label %round
end:
  ret i32 %y
}
define i32 @missing_element(i32 %n) {
entry:
  %a = alloca [2 x i32]
  %copy = alloca [2 x i32]
  %a1 = getelementptr [2 x i32], [2 x i32]* %a, i32 0, i32 1
  %c1 = getelementptr [2 x i32], [2 x i32]* %copy, i32 0, i32 1
  %at = getelementptr [2 x i32], [2 x i32]* %copy, i32 0, i32 %n
  br label %round
round:
  store i32 %n, i32* %a1
  %x1 = load i32, i32* %a1
  store i32 %x1, i32* %c1
  %y = load i32, i32* %at
  %ends = icmp eq i32 %y, %n
  br i1 %ends, label %end, label %round
end:
  ret i32 %y
}

; A table is copied in a loop. It has all its values before that.
; CHECK-LABEL: @table
; CHECK: store i32 5, i32* %p1
; CHECK-NOT: {{load|store}}
; CHECK: br i1 false, label %copies, label %end
; CHECK: %at = getelementptr [4 x i32], [4 x i32]* %table, i32 0, i32 %n
; CHECK-LABEL: @changed_table
; CHECK: %at = getelementptr [4 x i32], [4 x i32]* %copy, i32 0, i32 %n
define i32 @table(i32 %n) {
entry:
  %table = alloca [4 x i32]
  %copy = alloca [4 x i32]
  %p1 = getelementptr [4 x i32], [4 x i32]* %table, i32 0, i32 1
  store i32 5, i32* %p1
  br label %copies
copies:
  %i = phi i32 [ 0, %entry ], [ %next, %copies ]
  %from = getelementptr [4 x i32], [4 x i32]* %table, i32 0, i32 %i
  %to = getelementptr [4 x i32], [4 x i32]* %copy, i32 0, i32 %i
  %x = load i32, i32* %from
  store i32 %x, i32* %to
  %next = add i32 %i, 1
  %more = icmp ult i32 %next, 4
  br i1 %more, label %copies, label %end
end:
  %at = getelementptr [4 x i32], [4 x i32]* %copy, i32 0, i32 %n
  %y = load i32, i32* %at
  ret i32 %y
}
define i32 @changed_table(i32 %n) {
entry:
  %table = alloca [4 x i32]
  %copy = alloca [4 x i32]
  br label %copies
copies:
  %i = phi i32 [ 0, %entry ], [ %next, %copies ]
  %from = getelementptr [4 x i32], [4 x i32]* %table, i32 0, i32 %i
  %to = getelementptr [4 x i32], [4 x i32]* %copy, i32 0, i32 %i
  %x = load i32, i32* %from
  store i32 %x, i32* %to
  %next = add i32 %i, 1
  %more = icmp ult i32 %next, 4
  br i1 %more, label %copies, label %end
end:
  store i32 5, i32* %from
  %at = getelementptr [4 x i32], [4 x i32]* %copy, i32 0, i32 %n
  %y = load i32, i32* %at
  ret i32 %y
}

; A uniform is read where it is. Its elements may be further apart, but equally far.
@colours = addrspace(8388608) global [12 x float] zeroinitializer
; CHECK-LABEL: @uniform
; CHECK-NEXT: %[[N:.*]] = call i32 @llvm.zgpu.imin.i32(i32 %n, i32 2147483647)
; CHECK-NEXT: %[[I:.*]] = mul i32 %[[N]], 16
; CHECK-NEXT: %[[A:.*]] = add i32 %[[I]], 4
; CHECK-NEXT: %[[P:.*]] = inttoptr i32 %[[A]] to float addrspace(8388608)*
; CHECK-NEXT: load float, float addrspace(8388608)* %[[P]], align 4
; CHECK-NEXT: ret
; CHECK-LABEL: @other_distances
; CHECK: alloca
define float @uniform(i32 %n) {
  %copy = alloca [3 x float]
  %p0 = getelementptr [3 x float], [3 x float]* %copy, i32 0, i32 0
  %p1 = getelementptr [3 x float], [3 x float]* %copy, i32 0, i32 1
  %p2 = getelementptr [3 x float], [3 x float]* %copy, i32 0, i32 2
  %a = load float, float addrspace(8388608)* inttoptr (i32 4 to float addrspace(8388608)*)
  store float %a, float* %p0
  %b = load float, float addrspace(8388608)* inttoptr (i32 20 to float addrspace(8388608)*)
  store float %b, float* %p1
  %c = load float, float addrspace(8388608)* inttoptr (i32 36 to float addrspace(8388608)*)
  store float %c, float* %p2
  %at = getelementptr [3 x float], [3 x float]* %copy, i32 0, i32 %n
  %x = load float, float* %at
  ret float %x
}
define float @other_distances(i32 %n) {
  %copy = alloca [3 x float]
  %p0 = getelementptr [3 x float], [3 x float]* %copy, i32 0, i32 0
  %p1 = getelementptr [3 x float], [3 x float]* %copy, i32 0, i32 1
  %p2 = getelementptr [3 x float], [3 x float]* %copy, i32 0, i32 2
  %a = load float, float addrspace(8388608)* inttoptr (i32 4 to float addrspace(8388608)*)
  store float %a, float* %p0
  %b = load float, float addrspace(8388608)* inttoptr (i32 20 to float addrspace(8388608)*)
  store float %b, float* %p1
  %c = load float, float addrspace(8388608)* inttoptr (i32 24 to float addrspace(8388608)*)
  store float %c, float* %p2
  %at = getelementptr [3 x float], [3 x float]* %copy, i32 0, i32 %n
  %x = load float, float* %at
  ret float %x
}

; A number that is cleared before the copy doesn't matter.
; CHECK-LABEL: @cleared_before
; CHECK-NOT: alloca
; CHECK-LABEL: @cleared_behind
; CHECK: alloca
define float @cleared_before(i32 %n) {
  %copy = alloca [2 x float]
  %p0 = getelementptr [2 x float], [2 x float]* %copy, i32 0, i32 0
  %p1 = getelementptr [2 x float], [2 x float]* %copy, i32 0, i32 1
  store float 0.0, float* %p1
  %a = load float, float addrspace(8388608)* inttoptr (i32 4 to float addrspace(8388608)*)
  store float %a, float* %p0
  br label %next
next:
  %b = load float, float addrspace(8388608)* inttoptr (i32 20 to float addrspace(8388608)*)
  store float %b, float* %p1
  %at = getelementptr [2 x float], [2 x float]* %copy, i32 0, i32 %n
  %x = load float, float* %at
  ret float %x
}
define float @cleared_behind(i32 %n) {
  %copy = alloca [2 x float]
  %p0 = getelementptr [2 x float], [2 x float]* %copy, i32 0, i32 0
  %p1 = getelementptr [2 x float], [2 x float]* %copy, i32 0, i32 1
  %a = load float, float addrspace(8388608)* inttoptr (i32 4 to float addrspace(8388608)*)
  store float %a, float* %p0
  %b = load float, float addrspace(8388608)* inttoptr (i32 20 to float addrspace(8388608)*)
  store float %b, float* %p1
  store float 0.0, float* %p1
  %at = getelementptr [2 x float], [2 x float]* %copy, i32 0, i32 %n
  %x = load float, float* %at
  ret float %x
}

; The same in a loop that copies two elements a round, and one behind it.
; CHECK-LABEL: @uniform_in_loop
; CHECK-NOT: alloca
; CHECK: %[[N:.*]] = call i32 @llvm.zgpu.imin.i32(i32 %n, i32 2147483647)
; CHECK-NEXT: %[[I:.*]] = mul i32 %[[N]], 16
; CHECK-NEXT: %[[A:.*]] = add i32 %[[I]], 4
; CHECK-NEXT: inttoptr i32 %[[A]] to float addrspace(8388608)*
define float @uniform_in_loop(i32 %n) {
entry:
  %copy = alloca [5 x float]
  br label %copies
copies:
  %i = phi i32 [ 0, %entry ], [ %next, %copies ]
  %p0 = getelementptr [5 x float], [5 x float]* %copy, i32 0, i32 %i
  %d0 = shl i32 %i, 4
  %b0 = add i32 %d0, 4
  %a0 = inttoptr i32 %b0 to float addrspace(8388608)*
  %x0 = load float, float addrspace(8388608)* %a0
  store float %x0, float* %p0
  %j = or i32 %i, 1
  %p1 = getelementptr [5 x float], [5 x float]* %copy, i32 0, i32 %j
  %d1 = shl i32 %j, 4
  %b1 = add i32 %d1, 4
  %a1 = inttoptr i32 %b1 to float addrspace(8388608)*
  %x1 = load float, float addrspace(8388608)* %a1
  store float %x1, float* %p1
  %next = add i32 %i, 2
  %more = icmp ult i32 %next, 4
  br i1 %more, label %copies, label %end
end:
  %last = getelementptr [5 x float], [5 x float]* %copy, i32 0, i32 4
  %y = load float, float addrspace(8388608)* inttoptr (i32 68 to float addrspace(8388608)*)
  store float %y, float* %last
  %at = getelementptr [5 x float], [5 x float]* %copy, i32 0, i32 %n
  %z = load float, float* %at
  ret float %z
}

; A component comes from elsewhere.
; CHECK-LABEL: @other_component
; CHECK: alloca
define <2 x float> @other_component(i32 %n) {
  %copy = alloca [2 x <2 x float>]
  %p0 = getelementptr [2 x <2 x float>], [2 x <2 x float>]* %copy, i32 0, i32 0
  %p1 = getelementptr [2 x <2 x float>], [2 x <2 x float>]* %copy, i32 0, i32 1
  %p1y = getelementptr [2 x <2 x float>], [2 x <2 x float>]* %copy, i32 0, i32 1, i32 1
  %a = load <2 x float>, <2 x float> addrspace(8388608)* null
  store <2 x float> %a, <2 x float>* %p0
  %b = load <2 x float>, <2 x float> addrspace(8388608)* inttoptr (i32 8 to <2 x float> addrspace(8388608)*)
  store <2 x float> %b, <2 x float>* %p1
  %c = load float, float addrspace(8388608)* inttoptr (i32 40 to float addrspace(8388608)*)
  store float %c, float* %p1y
  %at = getelementptr [2 x <2 x float>], [2 x <2 x float>]* %copy, i32 0, i32 %n
  %x = load <2 x float>, <2 x float>* %at
  ret <2 x float> %x
}

declare void @llvm.lifetime.start.p0i8(i64, i8*)
declare void @llvm.lifetime.end.p0i8(i64, i8*)

!zgpu.named_addrspace.bases = !{!0}
!zgpu.symbols.const = !{!1}
!0 = !{[12 x float] addrspace(8388608)* @colours}
!1 = !{[12 x float] addrspace(8388608)* @colours, i32 1, i32 1, i64 2684354560, i32 262152, i32 0, i32 undef, i32 0, i32 0, i32 -1, i32 0, i32 0}
