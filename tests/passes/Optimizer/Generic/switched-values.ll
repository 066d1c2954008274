; RUN: zgpu-run -run-pass=zgpu-switched-values %s | FileCheck %s

; Constants of cases that lie close together stand in a table, with the others' value at its end. -2 comes first.
; CHECK-LABEL: define float @table
; CHECK: %[[PLACE:.*]] = sub i32 %x, -2
; CHECK-NEXT: %[[INDEX:.*]] = call i32 @llvm.zgpu.umin.i32(i32 %[[PLACE]], i32 5)
; CHECK-NEXT: %[[R:.*]] = extractelement <6 x float> <float 1.000000e+00, float 9.000000e+00, float 2.000000e+00, float 9.000000e+00, float 3.000000e+00, float 9.000000e+00>, i32 %[[INDEX]]
; CHECK-NEXT: ret float %[[R]]
define float @table(i32 %x) {
  switch i32 %x, label %end [
    i32 2, label %c
    i32 -2, label %a
    i32 0, label %b
    i32 1, label %end
  ]
a:
  br label %end
b:
  br label %end
c:
  br label %end
end:
  %r = phi float [ 9.0, %0 ], [ 9.0, %0 ], [ 1.0, %a ], [ 2.0, %b ], [ 3.0, %c ]
  ret float %r
}

; What is no case goes elsewhere: the cases are a range, which takes one comparison.
; CHECK-LABEL: define float @range
; CHECK: extractelement <5 x float> <float 0.000000e+00, float 1.000000e+00, float 0.000000e+00, float 1.000000e+00
; CHECK: %[[IN:.*]] = icmp ule i32 %{{.*}}, 3
; CHECK-NEXT: br i1 %[[IN]], label %end, label %rest
define float @range(i32 %x, float* %p) {
  switch i32 %x, label %rest [
    i32 3, label %end
    i32 4, label %a
    i32 5, label %b
    i32 6, label %a
  ]
a:
  br label %end
b:
  br label %end
end:
  %r = phi float [ 0.0, %0 ], [ 1.0, %a ], [ 0.0, %b ]
  ret float %r
rest:
  store float 2.0, float* %p
  ret float 5.0
}

; A row of ifs is a switch whose ways meet one after the other. Here cases lie apart, and one value is no constant.
; CHECK-LABEL: define <2 x float> @row
; CHECK-NOT: br
; CHECK: icmp eq i32 %x, 7
; CHECK: icmp eq i32 %x, 1000
; CHECK-NEXT: %[[R:.*]] = select i1 %{{.*}}, <2 x float> %y
; CHECK-NEXT: ret <2 x float> %[[R]]
define <2 x float> @row(i32 %x, <2 x float> %y) {
  switch i32 %x, label %a [
    i32 7, label %b
    i32 1000, label %end
  ]
a:
  br label %b
b:
  %s = phi <2 x float> [ zeroinitializer, %a ], [ <float 1.0, float 2.0>, %0 ]
  br label %end
end:
  %r = phi <2 x float> [ %s, %b ], [ %y, %0 ]
  ret <2 x float> %r
}

; Little work is done for all.
; CHECK-LABEL: define float @little
; CHECK-NOT: br
; CHECK: fadd float %y, 1.0
; CHECK: fneg float %y
; CHECK-NOT: br
; CHECK: ret float
define float @little(i32 %x, float %y) {
  switch i32 %x, label %end [
    i32 1, label %a
    i32 2, label %b
  ]
a:
  %s = fadd float %y, 1.0
  br label %end
b:
  %t = fneg float %y
  br label %end
end:
  %r = phi float [ 0.0, %0 ], [ %s, %a ], [ %t, %b ]
  ret float %r
}

; A division isn't.
; CHECK-LABEL: define i32 @much
; CHECK: switch i32 %x
define i32 @much(i32 %x, i32 %y) {
  switch i32 %x, label %end [
    i32 1, label %a
    i32 2, label %end
  ]
a:
  %s = udiv i32 %y, 7
  br label %end
end:
  %r = phi i32 [ 0, %0 ], [ 0, %0 ], [ %s, %a ]
  ret i32 %r
}

; A case that can't be, like all others.
; CHECK-LABEL: define i32 @impossible
; CHECK: switch i32 %x
define i32 @impossible(i32 %x) {
  switch i32 %x, label %none [
    i32 0, label %end
    i32 1, label %a
    i32 2, label %none
  ]
a:
  br label %end
none:
  unreachable
end:
  %r = phi i32 [ 5, %0 ], [ 9, %a ]
  ret i32 %r
}

; A wave would take four branches. Twelve selects for each of four values take longer.
; CHECK-LABEL: define <4 x i32> @long
; CHECK: switch i32 %x
define <4 x i32> @long(i32 %x, <4 x i32> %y) {
  switch i32 %x, label %end [
    i32 10, label %a
    i32 20, label %end
    i32 30, label %a
    i32 40, label %end
    i32 50, label %a
    i32 60, label %end
    i32 70, label %a
    i32 80, label %end
    i32 90, label %a
    i32 100, label %end
    i32 110, label %a
    i32 120, label %end
  ]
a:
  br label %end
end:
  %r = phi <4 x i32> [ zeroinitializer, %0 ], [ zeroinitializer, %0 ], [ zeroinitializer, %0 ], [ zeroinitializer, %0 ], [ zeroinitializer, %0 ], [ zeroinitializer, %0 ], [ zeroinitializer, %0 ], [ %y, %a ]
  ret <4 x i32> %r
}
