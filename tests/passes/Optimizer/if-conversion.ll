; RUN: zgpu-run -run-pass=gpu-if-convert -bb-spec-threshold=30 %s | FileCheck %s
; RUN: zgpu-run -run-pass=gpu-if-convert -zgpu-print-traces %s 2>&1 | FileCheck %s --check-prefix=TRACE

; A loose uniform, in the buffer that is always there, and one of a block that may not be.
@loose = external global float
@block = external global float
!zgpu.named_addrspace.bases = !{!0, !1}
!0 = !{float* @loose}
!1 = !{float* @block}
!zrodeza_cb_locations = !{!2, !3}
!2 = !{float* @loose, <13 x i32> <i32 15, i32 0, i32 0, i32 0, i32 48, i32 -1, i32 0, i32 -1, i32 0, i32 0, i32 0, i32 -1, i32 -1>}
!3 = !{float* @block, <13 x i32> <i32 2, i32 0, i32 0, i32 0, i32 4, i32 -1, i32 0, i32 -1, i32 0, i32 0, i32 0, i32 -1, i32 -1>}
!llvm.module.flags = !{!4}
!4 = !{i32 1, !"zgpu.not.all.resources.bound", i32 1}

; The inner branch goes first, and then the outer one has a single block on its way.
; CHECK-LABEL: define float @nested
; CHECK-NOT: br
; CHECK: select i1 %d
; CHECK: select i1 %c
; CHECK-NOT: br
define float @nested(float %x, i1 %c, i1 %d) {
  br i1 %c, label %then, label %else
then:
  %a = fadd float %x, 1.0
  br i1 %d, label %deep, label %end
deep:
  %u = load float, float addrspace(8388608)* null
  %b = fmul float %a, %u
  br label %end
else:
  br label %join
end:
  %e = phi float [ %a, %then ], [ %b, %deep ]
  br label %join
join:
  %r = phi float [ %x, %else ], [ %e, %end ]
  ret float %r
}

; In the buffer there is more room than in the variable's type, but not behind the buffer's end.
; CHECK-LABEL: define float @apart
; CHECK-NOT: br i1 %c
; CHECK: br i1 %d
define float @apart(i1 %c, i1 %d) {
  br i1 %c, label %then, label %end
then:
  %u = load float, float addrspace(8388608)* inttoptr (i32 32 to float addrspace(8388608)*)
  br label %end
end:
  %x = phi float [ 0.0, %0 ], [ %u, %then ]
  br i1 %d, label %beyond, label %join
beyond:
  %v = load float, float addrspace(8388608)* inttoptr (i32 48 to float addrspace(8388608)*)
  br label %join
join:
  %r = phi float [ %x, %end ], [ %v, %beyond ]
  ret float %r
}

; CHECK-LABEL: define float @unbound
; CHECK: br i1 %c
define float @unbound(i1 %c) {
  br i1 %c, label %then, label %end
then:
  %u = load float, float addrspace(8388609)* null
  br label %end
end:
  %r = phi float [ 0.0, %0 ], [ %u, %then ]
  ret float %r
}

; CHECK-LABEL: define float @marked
; CHECK: br i1 %c
define float @marked(float %x, i1 %c) {
  br i1 %c, label %then, label %end, !preserve_cfg !5
then:
  %a = fadd float %x, 1.0
  br label %end
end:
  %r = phi float [ %x, %0 ], [ %a, %then ]
  ret float %r
}

; An element goes where it is smaller than the next. Each element is chosen where the row changes it,
; and the branches would cost more than that.
; CHECK-LABEL: define <3 x float> @row
; CHECK: %[[A:.*]] = fcmp olt float %x, %v2
; CHECK-NOT: br
; CHECK: %[[B:.*]] = fcmp olt float %x, %v1
; CHECK: %[[AB:.*]] = select i1 %[[A]], i1 %[[B]], i1 false
; CHECK: %[[C:.*]] = fcmp olt float %x, %v0
; CHECK: %[[ABC:.*]] = select i1 %[[AB]], i1 %[[C]], i1 false
; CHECK-COUNT-5: = select i1
; CHECK-NOT: select
; CHECK: ret
define <3 x float> @row(<3 x float> %v, float %x) {
  %v0 = extractelement <3 x float> %v, i32 0
  %v1 = extractelement <3 x float> %v, i32 1
  %v2 = extractelement <3 x float> %v, i32 2
  %a = fcmp olt float %x, %v2
  br i1 %a, label %third, label %end
third:
  %x2 = insertelement <3 x float> %v, float %x, i32 2
  %b = fcmp uge float %x, %v1
  br i1 %b, label %end, label %second
second:
  %m2 = insertelement <3 x float> %v, float %v1, i32 2
  %x1 = insertelement <3 x float> %m2, float %x, i32 1
  %c = fcmp olt float %x, %v0
  br i1 %c, label %first, label %end
first:
  %m1 = insertelement <3 x float> %m2, float %v0, i32 1
  %x0 = insertelement <3 x float> %m1, float %x, i32 0
  br label %end
end:
  %r = phi <3 x float> [ %v, %0 ], [ %x2, %third ], [ %x1, %second ], [ %x0, %first ]
  ret <3 x float> %r
}

; Each condition waits for the step before it, so a wave gains nothing when it takes all steps.
; CHECK-LABEL: define float @march
; CHECK: br i1 %a, label %first, label %end
define float @march(float %x, float %y) {
  %a = fcmp olt float %x, %y
  br i1 %a, label %first, label %end
first:
  %x1 = fmul float %x, %x
  %b = fcmp olt float %x1, %y
  br i1 %b, label %second, label %end
second:
  %x2 = fmul float %x1, %x1
  %c = fcmp olt float %x2, %y
  br i1 %c, label %third, label %end
third:
  %x3 = fmul float %x2, %x2
  %d = fcmp olt float %x3, %y
  br i1 %d, label %fourth, label %end
fourth:
  %x4 = fmul float %x3, %x3
  %e = fcmp olt float %x4, %y
  br i1 %e, label %fifth, label %end
fifth:
  %x5 = fmul float %x4, %x4
  br label %end
end:
  %r = phi float [ %x, %0 ], [ %x1, %first ], [ %x2, %second ], [ %x3, %third ], [ %x4, %fourth ], [ %x5, %fifth ]
  ret float %r
}

; Who votes depends on the branch, so it stays.
; CHECK-LABEL: define i32 @votes
; CHECK: br i1 %c
; TRACE: >>> Compute Speculation Cost
; TRACE-NEXT: %v = call <4 x i32> @llvm.zgpu.subgroup.ballot(i1 %d)
define i32 @votes(i32 %x, i1 %c, i1 %d) {
  br i1 %c, label %then, label %end
then:
  %v = call <4 x i32> @llvm.zgpu.subgroup.ballot(i1 %d)
  %a = extractelement <4 x i32> %v, i32 0
  br label %end
end:
  %r = phi i32 [ %x, %0 ], [ %a, %then ]
  ret i32 %r
}
declare <4 x i32> @llvm.zgpu.subgroup.ballot(i1)

!5 = !{i32 1}
