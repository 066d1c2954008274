; RUN: zgpu-run -run-pass=SplitTableLoads %s | FileCheck %s

@A = addrspace(2) constant [8 x float] zeroinitializer
@B = addrspace(2) constant [4 x float] zeroinitializer

; The index into the table that isn't chosen is 0.
; CHECK-LABEL: @chosen(
; CHECK-DAG: [[I:%.*]] = select i1 %c, i32 %i, i32 0
; CHECK-DAG: [[J:%.*]] = select i1 %c, i32 0, i32 %j
; CHECK: [[PB:%.*]] = getelementptr float, {{.*}}@B, i32 0, i32 0), i32 [[J]]
; CHECK: [[Y:%.*]] = load float, {{.*}} [[PB]]
; CHECK: [[PA:%.*]] = getelementptr float, {{.*}}@A, i32 0, i32 0), i32 [[I]]
; CHECK: [[X:%.*]] = load float, {{.*}} [[PA]]
; CHECK: %x = select i1 %c, float [[X]], float [[Y]]
; CHECK-NEXT: ret float %x
define float @chosen(i1 %c, i32 %i, i32 %j) {
  %a = getelementptr [8 x float], [8 x float] addrspace(2)* @A, i32 0, i32 %i
  %b = getelementptr [4 x float], [4 x float] addrspace(2)* @B, i32 0, i32 %j
  %p = select i1 %c, float addrspace(2)* %a, float addrspace(2)* %b
  %x = load float, float addrspace(2)* %p
  ret float %x
}

; CHECK-LABEL: @merged(
; CHECK: left:
; CHECK: [[X:%.*]] = load float, float addrspace(2)* %a
; CHECK: right:
; CHECK: [[Y:%.*]] = load float, {{.*}}@B, i32 0, i32 3)
; CHECK: %x = phi float [ [[X]], %left ], [ [[Y]], %right ]
; CHECK-NEXT: ret float %x
define float @merged(i1 %c, i32 %i) {
  br i1 %c, label %left, label %right
left:
  %a = getelementptr [8 x float], [8 x float] addrspace(2)* @A, i32 0, i32 %i
  br label %join
right:
  br label %join
join:
  %p = phi float addrspace(2)* [ %a, %left ], [ getelementptr ([4 x float], [4 x float] addrspace(2)* @B, i32 0, i32 3), %right ]
  %x = load float, float addrspace(2)* %p
  ret float %x
}

; A pointer that walks through one of two tables.
; CHECK-LABEL: @walk(
; CHECK: loop:
; CHECK: [[IB:%.*]] = phi i32 [ 0, %entry ], [ [[NB:%.*]], %loop ]
; CHECK: [[IA:%.*]] = phi i32 [ 0, %entry ], [ [[NA:%.*]], %loop ]
; CHECK-NOT: phi float addrspace
; CHECK: select i1
; CHECK-DAG: [[NA]] = add i32 [[IA]], 1
; CHECK-DAG: [[NB]] = add i32 [[IB]], 1
define float @walk(i1 %c, float %end) {
entry:
  %start = select i1 %c, float addrspace(2)* getelementptr ([8 x float], [8 x float] addrspace(2)* @A, i32 0, i32 0), float addrspace(2)* getelementptr ([4 x float], [4 x float] addrspace(2)* @B, i32 0, i32 0)
  br label %loop
loop:
  %p = phi float addrspace(2)* [ %start, %entry ], [ %next, %loop ]
  %x = load float, float addrspace(2)* %p
  %next = getelementptr float, float addrspace(2)* %p, i32 1
  %more = fcmp olt float %x, %end
  br i1 %more, label %loop, label %exit
exit:
  ret float %x
}

; One table, or memory that nobody knows: nothing is to be done.
; CHECK-LABEL: @kept(
; CHECK: load float, float addrspace(2)* %p
; CHECK: load float, float addrspace(2)* %q
define float @kept(i1 %c, float addrspace(2)* %other) {
  %p = select i1 %c, float addrspace(2)* getelementptr ([8 x float], [8 x float] addrspace(2)* @A, i32 0, i32 0), float addrspace(2)* getelementptr ([8 x float], [8 x float] addrspace(2)* @A, i32 0, i32 5)
  %x = load float, float addrspace(2)* %p
  %q = select i1 %c, float addrspace(2)* getelementptr ([8 x float], [8 x float] addrspace(2)* @A, i32 0, i32 0), float addrspace(2)* %other
  %y = load float, float addrspace(2)* %q
  %z = fadd float %x, %y
  ret float %z
}
