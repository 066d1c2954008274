; Whether a value may be undefined isn't asked for each way that leads to a PHI: behind a few large switches in a row these are
; millions. Else the combiner would freeze %x alone.
; RUN: zgpu-run -run-pass=instcombine %s | FileCheck %s
; CHECK: %sum = phi i32 [ 0, %entry ], [ %x, %a ]
; CHECK: freeze i32 %sum

define i32 @main(i32 %x, i32 %way) {
entry:
  switch i32 %way, label %end [ i32 1, label %a
                                i32 2, label %b
                                i32 3, label %c
                                i32 4, label %d
                                i32 5, label %e
                                i32 6, label %f
                                i32 7, label %g
                                i32 8, label %h ]
a:
  br label %end
b:
  br label %end
c:
  br label %end
d:
  br label %end
e:
  br label %end
f:
  br label %end
g:
  br label %end
h:
  br label %end
end:
  %sum = phi i32 [ 0, %entry ], [ %x, %a ], [ 2, %b ], [ 3, %c ], [ 4, %d ], [ 5, %e ], [ 6, %f ], [ 7, %g ], [ 8, %h ]
  %frozen = freeze i32 %sum
  ret i32 %frozen
}
