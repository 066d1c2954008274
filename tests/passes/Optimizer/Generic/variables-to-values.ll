; RUN: zgpu-run -run-pass=variables-to-values %s | FileCheck %s

; The counter is a value. Where nothing was written, a read finds anything.
; CHECK-LABEL: @count
; CHECK-NOT:   alloca i32
; CHECK:     body:
; CHECK-NEXT:  [[I:%.*]] = phi i32 [ 0, %entry ], [ [[NEXT:%.*]], %body ]
; CHECK-NEXT:  [[NEXT]] = add i32 [[I]], 1
; CHECK:     end:
; CHECK-NEXT:  ret i32 undef
define i32 @count(i32 %n) {
entry:
  %i = alloca i32
  %unwritten = alloca i32
  store i32 0, i32* %i
  br label %body
body:
  %old = load i32, i32* %i
  %new = add i32 %old, 1
  store i32 %new, i32* %i
  %more = icmp slt i32 %new, %n
  br i1 %more, label %body, label %end
end:
  %any = load i32, i32* %unwritten
  ret i32 %any
}

; Only what differs where ways meet and is read behind gets a PHI: not %same, nor %unread. The inner
; loop's PHI of %sum reads the outer one's.
; CHECK-LABEL: @nested
; CHECK:     outer:
; CHECK-NEXT:  [[OUTER:%.*]] = phi i32 [ 0, %entry ], [ [[NEXT:%.*]], %behind ]
; CHECK-NEXT:  br label %inner
; CHECK:     inner:
; CHECK-NEXT:  [[INNER:%.*]] = phi i32 [ [[OUTER]], %outer ], [ [[NEXT]], %inner ]
; CHECK-NEXT:  [[NEXT]] = add i32 [[INNER]], %n
; CHECK:     behind:
; CHECK-NEXT:  br i1
; CHECK:     end:
; CHECK-NEXT:  [[SUM:%.*]] = add i32 [[NEXT]], %n
; CHECK-NEXT:  ret i32 [[SUM]]
define i32 @nested(i32 %n, i1 %more, i1 %again) {
entry:
  %sum = alloca i32
  %same = alloca i32
  %unread = alloca i32
  store i32 0, i32* %sum
  store i32 %n, i32* %same
  br label %outer
outer:
  store i32 1, i32* %unread
  br label %inner
inner:
  %old = load i32, i32* %sum
  %added = load i32, i32* %same
  %new = add i32 %old, %added
  store i32 %new, i32* %sum
  br i1 %more, label %inner, label %behind
behind:
  store i32 2, i32* %unread
  br i1 %again, label %outer, label %end
end:
  %all = load i32, i32* %sum
  %last = load i32, i32* %same
  %result = add i32 %all, %last
  ret i32 %result
}

; An inlined function marks how long its variable lives. Nothing leads to %nowhere.
; CHECK-LABEL: @marked
; CHECK-NEXT:  br label %end
; CHECK:     nowhere:
; CHECK-NEXT:  br label %end
; CHECK:     end:
; CHECK-NEXT:  ret i32 %n
define i32 @marked(i32 %n) {
  %inner = alloca i32
  %bytes = bitcast i32* %inner to i8*
  call void @llvm.lifetime.start.p0i8(i64 4, i8* %bytes)
  store i32 %n, i32* %inner
  br label %end
nowhere:
  %any = load i32, i32* %inner
  store i32 %any, i32* %inner
  br label %end
end:
  %value = load i32, i32* %inner
  call void @llvm.lifetime.end.p0i8(i64 4, i8* %bytes)
  ret i32 %value
}

; A variable that holds another one's address goes first.
; CHECK-LABEL: @address
; CHECK-NEXT:  ret i32 %n
define i32 @address(i32 %n) {
  %place = alloca i32*
  %variable = alloca i32
  store i32* %variable, i32** %place
  store i32 %n, i32* %variable
  %known = load i32*, i32** %place
  %value = load i32, i32* %known
  ret i32 %value
}

; Others keep their memory: one whose address is known elsewhere, one of another type, and one that
; has to be written.
; CHECK-LABEL: @keep
; CHECK:       alloca i32
; CHECK:       alloca float
; CHECK:       alloca i16
define i32 @keep(i32** %place) {
  %known = alloca i32
  %float = alloca float
  %volatile = alloca i16
  store i32* %known, i32** %place
  store float 1.0, float* %float
  store volatile i16 1, i16* %volatile
  %bits = bitcast float* %float to i32*
  %value = load i32, i32* %bits
  ret i32 %value
}

; The variable and what stands behind it go together.
; CHECK-LABEL: @first
; CHECK-NEXT:  ret i32 %n
define i32 @first(i32 %n) {
  %only = alloca i32
  store i32 %n, i32* %only
  %value = load i32, i32* %only
  ret i32 %value
}

; What is only ever copied onto itself has no value, and its PHI is its own reader.
; CHECK-LABEL: @unwritten
; CHECK-NOT:   phi float
; CHECK:       fadd float 0.000000e+00, 1.000000e+00
define float @unwritten(i1 %copies, i1 %ends) {
  %variable = alloca float
  br label %loop
loop:
  br i1 %copies, label %copy, label %next
copy:
  %old = load float, float* %variable
  store float %old, float* %variable
  br label %next
next:
  br i1 %ends, label %end, label %loop
end:
  %value = load float, float* %variable
  %sum = fadd float %value, 1.0
  ret float %sum
}

; The debugger learns what the variable is.
; CHECK-LABEL: @debugged
; CHECK-NEXT:  call void @llvm.dbg.value(metadata i32 %n
; CHECK-NEXT:  ret i32 %n
define i32 @debugged(i32 %n) !dbg !4 {
  %only = alloca i32
  call void @llvm.dbg.declare(metadata i32* %only, metadata !6, metadata !DIExpression()), !dbg !7
  store i32 %n, i32* %only, !dbg !7
  %value = load i32, i32* %only, !dbg !7
  ret i32 %value, !dbg !7
}

declare void @llvm.lifetime.start.p0i8(i64, i8*)
declare void @llvm.lifetime.end.p0i8(i64, i8*)
declare void @llvm.dbg.declare(metadata, metadata, metadata)

!llvm.dbg.cu = !{!0}
!llvm.module.flags = !{!2}
!0 = distinct !DICompileUnit(language: DW_LANG_C99, file: !1, emissionKind: FullDebug)
!1 = !DIFile(filename: "a", directory: "")
!2 = !{i32 2, !"Debug Info Version", i32 3}
!3 = !DISubroutineType(types: !{null})
!4 = distinct !DISubprogram(name: "debugged", file: !1, type: !3, unit: !0, spFlags: DISPFlagDefinition)
!5 = !DIBasicType(name: "int", size: 32, encoding: DW_ATE_signed)
!6 = !DILocalVariable(name: "only", scope: !4, file: !1, type: !5)
!7 = !DILocation(line: 1, scope: !4)
