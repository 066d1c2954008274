; RUN: zgpu-run -run-pass=gpu-choose-elements,instcombine %s | FileCheck %s

; Where conditions choose the index from constants, they choose the element.
; CHECK-LABEL: define float @nearest
; CHECK: %[[FIRST:.*]] = fcmp olt float %b, %a
; CHECK: %[[SMALLER:.*]] = select i1 %[[FIRST]], float %b, float %a
; CHECK: %[[LAST:.*]] = fcmp ogt float %[[SMALLER]], %c
; CHECK: select i1 %[[LAST]], float %c, float %[[SMALLER]]
define float @nearest(float %a, float %b, float %c) {
  %v0 = insertelement <3 x float> undef, float %a, i32 0
  %v1 = insertelement <3 x float> %v0, float %b, i32 1
  %v = insertelement <3 x float> %v1, float %c, i32 2
  %is.second = fcmp olt float %b, %a
  %i = zext i1 %is.second to i32
  %smaller = extractelement <3 x float> %v, i32 %i
  %is.third = fcmp olt float %c, %smaller
  %j = select i1 %is.third, i32 2, i32 %i
  %smallest = extractelement <3 x float> %v, i32 %j
  ret float %smallest
}

; A comparison decides between halves of the elements.
; CHECK-LABEL: define float @bits
; CHECK-NOT: extractelement <4 x float> %v, i32 %i
; CHECK-COUNT-3: select
; CHECK: ret
define float @bits(<4 x float> %v, i32 %i) {
  %x = extractelement <4 x float> %v, i32 %i
  ret float %x
}

; An element that was written at an index, and one whose index was read from the vector itself.
; CHECK-LABEL: define i32 @written
; CHECK-NOT: element <2 x i32> {{.*}}, i32 %
; CHECK: ret
define i32 @written(<2 x i32> %v, i32 %i, i32 %x) {
  %new = insertelement <2 x i32> %v, i32 %x, i32 %i
  %j = extractelement <2 x i32> %new, i32 %i
  %y = extractelement <2 x i32> %new, i32 %j
  ret i32 %y
}

; Stays: selects would be more work.
; CHECK-LABEL: define float @long
; CHECK: extractelement <16 x float> %v, i32 %i
define float @long(<16 x float> %v, i32 %i) {
  %x = extractelement <16 x float> %v, i32 %i
  ret float %x
}

; Selects end with the last element, so nothing else limits the index.
; CHECK-LABEL: define <3 x float> @limited
; CHECK-NOT: umin
; CHECK: icmp ugt i32 %i, 1
; CHECK: ret
define <3 x float> @limited(<3 x float> %v, i32 %i) {
  %last = call i32 @llvm.umin.i32(i32 %i, i32 2)
  %x = extractelement <3 x float> %v, i32 %last
  %y = fneg float %x
  %new = insertelement <3 x float> %v, float %y, i32 %last
  ret <3 x float> %new
}

; There is no second element.
; CHECK-LABEL: define float @single
; CHECK-NEXT: extractelement <1 x float> %v, i64 0
; CHECK-NEXT: extractelement <1 x float> %v, i64 0
define float @single(<1 x float> %v, i1 %c) {
  %i = zext i1 %c to i32
  %last = call i32 @llvm.umin.i32(i32 %i, i32 0)
  %x = extractelement <1 x float> %v, i32 %last
  ret float %x
}
declare i32 @llvm.umin.i32(i32, i32)

; Each way here knows its index, also one behind the last element.
; CHECK-LABEL: define <4 x float> @found
; CHECK: first:
; CHECK: insertelement <4 x float> %v, float %x, i64 0
; CHECK: last:
; CHECK: insertelement <4 x float> %v, float %x, i64 3
; CHECK: end:
; CHECK-NEXT: phi <4 x float>
; CHECK-NEXT: ret
define <4 x float> @found(<4 x float> %v, float %x, i1 %c) {
  br i1 %c, label %first, label %last
first:
  br label %end
last:
  br label %end
end:
  %i = phi i32 [ 0, %first ], [ 9, %last ]
  %limited = call i32 @llvm.umin.i32(i32 %i, i32 3)
  %new = insertelement <4 x float> %v, float %x, i32 %limited
  ret <4 x float> %new
}

; Two elements that are only read: neither way copies both.
; CHECK-LABEL: define float @read_twice
; CHECK: first:
; CHECK-NEXT: br
; CHECK: last:
; CHECK-NEXT: br
define float @read_twice(<4 x float> %v, <4 x float> %w, i1 %c) {
  br i1 %c, label %first, label %last
first:
  br label %end
last:
  br label %end
end:
  %i = phi i32 [ 0, %first ], [ 3, %last ]
  %x = extractelement <4 x float> %v, i32 %i
  %y = extractelement <4 x float> %w, i32 %i
  %sum = fadd float %x, %y
  ret float %sum
}
