; RUN: zgpu-run -run-pass=VROA %s | FileCheck %s
; RUN: zgpu-run -run-pass=VROA -vroa-aggressive-cutoff=0 %s | FileCheck %s --check-prefix=FEW
; RUN: zgpu-run -run-pass=VROA -disable-scalarrepl %s | FileCheck %s --check-prefix=FEW

; Vectors stand for the components of the elements, lanes for the elements.
; CHECK-LABEL: define float @vectors
; CHECK-NOT: alloca
; CHECK: %[[LANE:.*]] = add i32 %i, 1
; CHECK: %[[A:.*]] = insertelement <3 x float> undef, float %x, i32 %[[LANE]]
; CHECK: %[[Y:.*]] = extractelement <3 x float> %[[A]], i32 %j
; CHECK: insertelement <2 x float> %{{.*}}, float %[[Y]], i64 1
define float @vectors(i32 %i, i32 %j, float %x) {
  %a = alloca [3 x <2 x float>]
  %next = add i32 %i, 1
  %at = getelementptr [3 x <2 x float>], [3 x <2 x float>]* %a, i32 0, i32 %next, i32 1
  store float %x, float* %at
  %from = getelementptr [3 x <2 x float>], [3 x <2 x float>]* %a, i32 0, i32 %j
  %element = load <2 x float>, <2 x float>* %from
  %y = extractelement <2 x float> %element, i32 1
  ret float %y
}

; A table needs no registers, however large it is.
; CHECK-LABEL: define i32 @table
; CHECK-NOT: alloca
; CHECK: extractelement <100 x i32> <i32 7, i32 undef, i32 9, i32 undef,
define i32 @table(i32 %i) {
  %t = alloca [100 x i32]
  %first = getelementptr [100 x i32], [100 x i32]* %t, i32 0, i32 0
  store i32 7, i32* %first
  %third = getelementptr [100 x i32], [100 x i32]* %t, i32 0, i32 2
  store i32 9, i32* %third
  %at = getelementptr [100 x i32], [100 x i32]* %t, i32 0, i32 %i
  %x = load i32, i32* %at
  ret i32 %x
}

; An index that was read from the array itself, and rows of a matrix.
; CHECK-LABEL: define i32 @rows
; CHECK-NOT: alloca
; CHECK: %[[ROW:.*]] = extractelement <12 x i32> %{{.*}}, i32 %i
; CHECK: %[[START:.*]] = mul i32 %[[ROW]], 4
; CHECK: extractelement <12 x i32> %{{.*}}, i32 %{{.*}}
define i32 @rows(i32 %i, i32 %x) {
  %m = alloca [3 x [4 x i32]]
  %second = getelementptr [3 x [4 x i32]], [3 x [4 x i32]]* %m, i32 0, i32 1, i32 0
  store i32 %x, i32* %second
  %at = getelementptr [3 x [4 x i32]], [3 x [4 x i32]]* %m, i32 0, i32 0, i32 %i
  %row = load i32, i32* %at
  %element = getelementptr [3 x [4 x i32]], [3 x [4 x i32]]* %m, i32 0, i32 %row, i32 1
  %y = load i32, i32* %element
  ret i32 %y
}

; Marks of a lifetime say nothing about the accesses beside them.
declare void @llvm.lifetime.end.p0i8(i64, i8*)
; CHECK-LABEL: define float @marked
; CHECK-NOT: alloca
; CHECK: extractelement <3 x float> %{{.*}}, i32 %i
define float @marked(i32 %i, float %x) {
  %a = alloca [3 x float]
  %first = getelementptr [3 x float], [3 x float]* %a, i32 0, i32 0
  store float %x, float* %first
  %at = getelementptr [3 x float], [3 x float]* %a, i32 0, i32 %i
  %y = load float, float* %at
  %mark = bitcast [3 x float]* %a to i8*
  call void @llvm.lifetime.end.p0i8(i64 12, i8* %mark)
  ret float %y
}

; A load between the stores must not see what comes later, be it a component of what is there.
; CHECK-LABEL: define float @changed
; CHECK-NOT: <float 9.0
; CHECK: ret float
define float @changed(i32 %i) {
  %a = alloca [2 x <2 x float>]
  %p0 = getelementptr [2 x <2 x float>], [2 x <2 x float>]* %a, i32 0, i32 0
  %p1 = getelementptr [2 x <2 x float>], [2 x <2 x float>]* %a, i32 0, i32 1
  store <2 x float> <float 1.0, float 1.0>, <2 x float>* %p0
  store <2 x float> <float 2.0, float 2.0>, <2 x float>* %p1
  %p = getelementptr [2 x <2 x float>], [2 x <2 x float>]* %a, i32 0, i32 %i, i32 1
  %x = load float, float* %p
  %c = getelementptr [2 x <2 x float>], [2 x <2 x float>]* %a, i32 0, i32 0, i32 1
  store float 9.0, float* %c
  %y = load float, float* %p
  %r = fsub float %y, %x
  ret float %r
}

; Stores that leave some components as they are make a table, too.
; CHECK-LABEL: define float @parts
; CHECK: %[[Y:.*]] = extractelement <2 x float> <float 2.0{{.*}}, float 4.0{{.*}}>, i32 %i
; CHECK-NEXT: ret float %[[Y]]
define float @parts(i32 %i) {
  %a = alloca [2 x <4 x float>]
  %p0 = getelementptr [2 x <4 x float>], [2 x <4 x float>]* %a, i32 0, i32 0
  %p1 = getelementptr [2 x <4 x float>], [2 x <4 x float>]* %a, i32 0, i32 1
  %l0 = load <4 x float>, <4 x float>* %p0
  %v0 = shufflevector <4 x float> <float 1.0, float 2.0, float undef, float undef>, <4 x float> %l0, <4 x i32> <i32 0, i32 1, i32 6, i32 7>
  store <4 x float> %v0, <4 x float>* %p0
  %l1 = load <4 x float>, <4 x float>* %p1
  %v1 = insertelement <4 x float> %l1, float 3.0, i32 0
  %w1 = insertelement <4 x float> %v1, float 4.0, i32 1
  store <4 x float> %w1, <4 x float>* %p1
  %p = getelementptr [2 x <4 x float>], [2 x <4 x float>]* %a, i32 0, i32 %i, i32 1
  %y = load float, float* %p
  ret float %y
}

; Stays: a component is chosen at run time, the array is too large, or somebody else gets its address.
declare void @f(i32*)
; CHECK-LABEL: define void @others
; CHECK-COUNT-3: alloca
define void @others(i32 %i) {
  %components = alloca [3 x <4 x i32>]
  %c = getelementptr [3 x <4 x i32>], [3 x <4 x i32>]* %components, i32 0, i32 %i, i32 %i
  store i32 %i, i32* %c
  %large = alloca [65 x i32]
  %l = getelementptr [65 x i32], [65 x i32]* %large, i32 0, i32 %i
  store i32 %i, i32* %l
  %known = alloca [4 x i32]
  %k = getelementptr [4 x i32], [4 x i32]* %known, i32 0, i32 %i
  call void @f(i32* %k)
  ret void
}

; The marked array only ever gets constants, but not in one block. It takes its registers beside others that already
; need nearly all.
; CHECK-LABEL: define i32 @marked.table
; CHECK-NOT: alloca
; FEW-LABEL: define i32 @marked.table
; FEW: alloca
define i32 @marked.table(i32 %i, i32 %x) {
  %a = alloca [60 x i32]
  %b = alloca [60 x i32]
  %t = alloca [20 x i32], !SROA_IsConstant !0
  %pa = getelementptr [60 x i32], [60 x i32]* %a, i32 0, i32 %i
  %pb = getelementptr [60 x i32], [60 x i32]* %b, i32 0, i32 %i
  %pt = getelementptr [20 x i32], [20 x i32]* %t, i32 0, i32 %i
  %p0 = getelementptr [20 x i32], [20 x i32]* %t, i32 0, i32 0
  store i32 7, i32* %p0
  store i32 %x, i32* %pa
  store i32 %x, i32* %pb
  br label %next
next:
  %p1 = getelementptr [20 x i32], [20 x i32]* %t, i32 0, i32 1
  store i32 9, i32* %p1
  %va = load i32, i32* %pa
  %vb = load i32, i32* %pb
  %vt = load i32, i32* %pt
  %s = add i32 %va, %vb
  %r = add i32 %s, %vt
  ret i32 %r
}
; The rounds of a loop hand the array on, though one block has all accesses.
; CHECK-LABEL: define void @rounds
; CHECK: %[[OLD:.+]] = phi <8 x i32> [ undef, %0 ], [ %[[NEW:.+]], %loop ]
; CHECK: extractelement <8 x i32> %[[OLD]], i32 %i
; CHECK: %[[NEW]] = insertelement <8 x i32> %[[OLD]]
define void @rounds(i32 %i, i32 %n, i32* %out) {
  %a = alloca [8 x i32]
  %p = getelementptr [8 x i32], [8 x i32]* %a, i32 0, i32 %i
  br label %loop
loop:
  %k = phi i32 [ 0, %0 ], [ %next, %loop ]
  %old = load i32, i32* %p
  store i32 %old, i32* %out
  store i32 %k, i32* %p
  %next = add i32 %k, 1
  %more = icmp ult i32 %next, %n
  br i1 %more, label %loop, label %end
end:
  ret void
}
!0 = !{i32 1}

; Long integers take two registers.
; CHECK-LABEL: define i64 @long
; CHECK-NOT: alloca
; CHECK: %[[PARTS:.*]] = bitcast i64 %x to <2 x i32>
; CHECK: extractelement <2 x i32> %[[PARTS]], i64 1
; CHECK-COUNT-2: extractelement <8 x i32> %{{.*}}, i32 %i
; CHECK: bitcast <2 x i32> %{{.*}} to i64
define i64 @long(i32 %i, i64 %x) {
  %a = alloca [8 x i64]
  %first = getelementptr [8 x i64], [8 x i64]* %a, i32 0, i32 0
  store i64 %x, i64* %first
  %at = getelementptr [8 x i64], [8 x i64]* %a, i32 0, i32 %i
  %y = load i64, i64* %at
  ret i64 %y
}

; CHECK-LABEL: define i64 @longTable
; CHECK: extractelement <2 x i32> <i32 7, i32 -1>, i32 %i
; CHECK: extractelement <2 x i32> <i32 1, i32 -1>, i32 %i
define i64 @longTable(i32 %i) {
  %a = alloca [2 x i64]
  %first = getelementptr [2 x i64], [2 x i64]* %a, i32 0, i32 0
  store i64 4294967303, i64* %first
  %second = getelementptr [2 x i64], [2 x i64]* %a, i32 0, i32 1
  store i64 -1, i64* %second
  %at = getelementptr [2 x i64], [2 x i64]* %a, i32 0, i32 %i
  %y = load i64, i64* %at
  ret i64 %y
}

; A loop may write 48 registers at known places, but none of them at an index: it would copy all.
; CHECK-LABEL: define float @knownInLoop
; CHECK-NOT: alloca
; CHECK-LABEL: define float @indexedInLoop
; CHECK: alloca
define float @knownInLoop(i32 %i, float %x) {
  %a = alloca [12 x <4 x float>]
  br label %loop
loop:
  %third = getelementptr [12 x <4 x float>], [12 x <4 x float>]* %a, i32 0, i32 2, i32 1
  store float %x, float* %third
  %again = fcmp olt float %x, 1.0
  br i1 %again, label %loop, label %end
end:
  %at = getelementptr [12 x <4 x float>], [12 x <4 x float>]* %a, i32 0, i32 %i, i32 1
  %y = load float, float* %at
  ret float %y
}

define float @indexedInLoop(i32 %i, float %x) {
  %a = alloca [12 x <4 x float>]
  br label %loop
loop:
  %at = getelementptr [12 x <4 x float>], [12 x <4 x float>]* %a, i32 0, i32 %i, i32 1
  store float %x, float* %at
  %again = fcmp olt float %x, 1.0
  br i1 %again, label %loop, label %end
end:
  %y = load float, float* %at
  ret float %y
}
