; RUN: zgpu-run -run-pass=uniform-choices %s | FileCheck %s

@flag = external global i1
!zgpu.named_addrspace.bases = !{!0}
!zgpu.symbols.const = !{!0}
!0 = !{i1* @flag}

declare float @f(float)

; Two questions in a row, with something between them that both ways need.
; CHECK-LABEL: define float @row
; CHECK: br i1 %c
; CHECK-NOT: br i1
; CHECK: ret float
define float @row(float %x) {
  %c = load i1, i1 addrspace(8388608)* null
  br i1 %c, label %a, label %b
a:
  %fa = call float @f(float %x)
  %ga = fadd float %fa, 1.0
  br label %b
b:
  %y = phi float [ %x, %0 ], [ %ga, %a ]
  %between = call float @f(float %y)
  br i1 %c, label %d, label %e
d:
  %fd = call float @f(float %between)
  %gd = fadd float %fd, %y
  br label %e
e:
  %z = phi float [ %between, %b ], [ %gd, %d ]
  ret float %z
}

; Each way has a loop of its own. Its way back would lead between both questions, so the first one stays apart.
; CHECK-LABEL: define float @loop
; CHECK: br i1 %c
; CHECK: br i1 %c
; CHECK-NOT: br i1 %c
; CHECK: ret float
define float @loop(float %x, i32 %n) {
  %c = load i1, i1 addrspace(8388608)* null
  br i1 %c, label %a, label %loop
a:
  %fa = call float @f(float %x)
  %ga = fadd float %fa, 1.0
  br label %loop
loop:
  %i = phi i32 [ 0, %0 ], [ 0, %a ], [ %next, %end ]
  %y = phi float [ %x, %0 ], [ %ga, %a ], [ %z, %end ]
  %between = call float @f(float %y)
  br i1 %c, label %d, label %end
d:
  %fd = call float @f(float %between)
  %gd = fadd float %fd, %y
  br label %end
end:
  %z = phi float [ %between, %loop ], [ %gd, %d ]
  %next = add i32 %i, 1
  %more = icmp slt i32 %next, %n
  br i1 %more, label %loop, label %out
out:
  ret float %z
}
