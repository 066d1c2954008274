; RUN: awk '/^HUNDRED STORES/ { for (i = 0; i < 100; ++i) print "store volatile i32 0, i32* @g"; next } 1' %s > %t
; RUN: zgpu-run -run-pass=loop-simplify,AdvSink %t | FileCheck %s

declare float @llvm.sin.f32(float)
declare float @llvm.zgpu.dsx.f32(float)

; Two users in one arm. What compares neighbours isn't moved to where only some fibers get; nothing gets into a loop.
; CHECK-LABEL: @arm(
; CHECK: call float @llvm.zgpu.dsx
; CHECK-NEXT: %c = fcmp
; CHECK-NEXT: br i1
; CHECK: then:
; CHECK: call float @llvm.sin
; CHECK-NEXT: br label %loop
; CHECK: loop:
define float @arm(float %x) {
  %s = call float @llvm.sin.f32(float %x)
  %d = call float @llvm.zgpu.dsx.f32(float %x)
  %c = fcmp olt float %x, 1.0
  br i1 %c, label %then, label %end
then:
  br label %loop
loop:
  %t = phi float [ %d, %then ], [ %next, %loop ]
  %a = fadd float %s, %t
  %next = fmul float %a, %s
  %more = fcmp olt float %next, 1.0
  br i1 %more, label %loop, label %end
end:
  %r = phi float [ 0.0, %0 ], [ %next, %loop ]
  ret float %r
}

; The ten additions for the next round are spread over the block, each behind what it adds: they were more than 500
; instructions away from the last one, all together. Nine stay.
@g = global i32 0
; CHECK-LABEL: @sums(
; CHECK: %x0 = load
; CHECK-NEXT: %s0 = add i32 %sum, %x0
; CHECK-NEXT: %x1 = load
; CHECK-NEXT: %s1 = add i32 %s0, %x1
; CHECK: %s9 = add i32 %s8, %x9
; CHECK-NEXT: %y0 = load
; CHECK-NEXT: %y1 = load
define i32 @sums(i32* %p, i32 %n) {
  br label %loop
loop:
  %k = phi i32 [ 0, %0 ], [ %next, %loop ]
  %sum = phi i32 [ 0, %0 ], [ %s9, %loop ]
  %other = phi i32 [ 0, %0 ], [ %t8, %loop ]
  %x0 = load volatile i32, i32* %p
  %x1 = load volatile i32, i32* %p
  %x2 = load volatile i32, i32* %p
  %x3 = load volatile i32, i32* %p
  %x4 = load volatile i32, i32* %p
  %x5 = load volatile i32, i32* %p
  %x6 = load volatile i32, i32* %p
  %x7 = load volatile i32, i32* %p
  %x8 = load volatile i32, i32* %p
  %x9 = load volatile i32, i32* %p
  %y0 = load volatile i32, i32* %p
  %y1 = load volatile i32, i32* %p
  %y2 = load volatile i32, i32* %p
  %y3 = load volatile i32, i32* %p
  %y4 = load volatile i32, i32* %p
  %y5 = load volatile i32, i32* %p
  %y6 = load volatile i32, i32* %p
  %y7 = load volatile i32, i32* %p
  %y8 = load volatile i32, i32* %p
  %s0 = add i32 %sum, %x0
  %s1 = add i32 %s0, %x1
  %s2 = add i32 %s1, %x2
  %s3 = add i32 %s2, %x3
  %s4 = add i32 %s3, %x4
  %s5 = add i32 %s4, %x5
  %s6 = add i32 %s5, %x6
  %s7 = add i32 %s6, %x7
  %s8 = add i32 %s7, %x8
  %t0 = add i32 %other, %y0
  %t1 = add i32 %t0, %y1
  %t2 = add i32 %t1, %y2
  %t3 = add i32 %t2, %y3
  %t4 = add i32 %t3, %y4
  %t5 = add i32 %t4, %y5
  %t6 = add i32 %t5, %y6
  %t7 = add i32 %t6, %y7
HUNDRED STORES
  %s9 = add i32 %s8, %x9
  %t8 = add i32 %t7, %y8
  %next = add i32 %k, 1
  %more = icmp ult i32 %next, %n
  br i1 %more, label %loop, label %end
end:
  %s = phi i32 [ %s9, %loop ]
  %t = phi i32 [ %t8, %loop ]
  %r = xor i32 %s, %t
  ret i32 %r
}
