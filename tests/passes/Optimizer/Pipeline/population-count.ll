; RUN: zgpu-run -run-pass=EarlySimplifyInstructions %s | FileCheck %s

; CHECK-LABEL: define i32 @count
; CHECK-NEXT: [[N:%.*]] = call i32 @llvm.ctpop.i32(i32 %x)
; CHECK-NEXT: ret i32 [[N]]
define i32 @count(i32 %x) {
  %a = lshr i32 %x, 1
  %b = and i32 %a, 1431655765
  %c = and i32 %x, 1431655765
  %d = add i32 %b, %c
  %e = lshr i32 %d, 2
  %f = and i32 %e, 858993459
  %g = and i32 %d, 858993459
  %h = add i32 %g, %f
  %i = lshr i32 %h, 4
  %j = and i32 %i, 252645135
  %k = and i32 %h, 252645135
  %l = add i32 %j, %k
  %m = lshr i32 %l, 8
  %n = and i32 %m, 16711935
  %o = and i32 %l, 16711935
  %p = add i32 %n, %o
  %q = lshr i32 %p, 16
  %r = and i32 %q, 65535
  %s = and i32 %p, 65535
  %t = add i32 %r, %s
  ret i32 %t
}

; The two sums add fields of different values.
; CHECK-LABEL: define i8 @other
; CHECK-NOT: ctpop.i8
define i8 @other(i8 %x, i8 %y) {
  %a = lshr i8 %x, 1
  %b = and i8 %a, 85
  %c = and i8 %y, 85
  %d = add i8 %b, %c
  %e = lshr i8 %d, 2
  %f = and i8 %e, 51
  %g = and i8 %d, 51
  %h = add i8 %g, %f
  %i = lshr i8 %h, 4
  %j = and i8 %i, 15
  %k = and i8 %h, 15
  %l = add i8 %j, %k
  ret i8 %l
}
