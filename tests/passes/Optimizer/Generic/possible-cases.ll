; RUN: zgpu-run -run-pass=possible-cases %s | FileCheck %s

; Two rounds of a loop that counts in its switch. Only 1 or 2 comes to the first one.
; CHECK-LABEL: @rounds
; CHECK:       switch i32 %n, label %one [
; CHECK-NEXT:    i32 2, label %two
; CHECK-NEXT:  ]
; CHECK:       one:
; CHECK-NEXT:  call void @f(i32 1)
; CHECK:       two:
; CHECK-NEXT:  call void @f(i32 2)
; CHECK-NOT:   switch
; CHECK:         %m = phi i32 [ 1, %five ], [ 2, %six ]
; CHECK-NEXT:  ret i32 %m
define i32 @rounds(i1 %c) {
  %first = select i1 %c, i32 0, i32 1
  %n = add i32 %first, 1
  switch i32 %n, label %zero [ i32 0, label %zero
                               i32 1, label %one
                               i32 2, label %two
                               i32 70, label %zero ]
zero:
  call void @f(i32 %n)
  ret i32 %n
one:
  call void @f(i32 %n)
  br label %next
two:
  call void @f(i32 %n)
  %next.2 = add i32 %n, 4
  switch i32 %next.2, label %five [ i32 4, label %zero
                                    i32 6, label %six ]
next:
  switch i32 %n, label %zero [ i32 1, label %five
                               i32 2, label %six ]
five:
  br label %end
six:
  br label %end
end:
  %m = phi i32 [ %n, %five ], [ %n, %six ]
  ret i32 %m
}

; A loop that stays may bring any number. One that goes where all others go needs no case.
; CHECK-LABEL: @loop
; CHECK:       switch i32 %n, label %loop [
; CHECK-NEXT:    i32 7, label %end
; CHECK:       ret i32 7
define i32 @loop() {
  br label %loop
loop:
  %n = phi i32 [ 0, %0 ], [ %next, %loop ], [ %next, %loop ]
  %next = add i32 %n, 1
  switch i32 %n, label %loop [ i32 0, label %loop
                               i32 7, label %end ]
end:
  ret i32 %n
}

; Behind the large cases of one switch the next one finds only these.
; CHECK-LABEL: @large
; CHECK:       next:
; CHECK-NEXT:  switch i32 %n, label %a [
; CHECK-NEXT:    i32 -1, label %b
; CHECK-NEXT:  ]
; CHECK:       call void @f(i32 553)
define void @large(i32 %n) {
  switch i32 %n, label %end [ i32 553, label %next
                              i32 -1, label %next ]
next:
  switch i32 %n, label %end [ i32 2, label %end
                              i32 553, label %a
                              i32 -1, label %b ]
a:
  call void @f(i32 %n)
  br label %end
b:
  call void @f(i32 0)
  br label %end
end:
  ret void
}

; Two numbers that have no room in 64 bits aren't the same.
; CHECK-LABEL: @wide
; CHECK:       a:
; CHECK-NEXT:  ret i128 %n
define i128 @wide(i128 %n) {
  switch i128 %n, label %end [ i128 18446744073709551615, label %end
                               i128 18446744073709551616, label %a ]
a:
  ret i128 %n
end:
  ret i128 0
}

declare void @f(i32)
