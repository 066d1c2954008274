; RUN: zgpu-run -run-pass=zgpu-step-loops %s | FileCheck %s
target datalayout = "e-p:32:32"

; The product grows by %width, and its `or` is a sum. Values that differ by a constant share a step.
; CHECK-LABEL: @products(
; CHECK:      %[[FIRST:.*]] = mul i32 %y, %width
; CHECK:      %[[BY:.*]] = mul i32 8, %width
; CHECK:      loop:
; CHECK-NEXT: %[[PLACE:.*]] = phi i32 [ %[[FIRST]], %entry ], [ %[[NEXT:.*]], %loop ]
; CHECK-NOT:  mul
; CHECK:      call void @use(i32 %[[PLACE]])
; CHECK-NEXT: %[[NEAR:.*]] = add i32 %[[PLACE]], 3
; CHECK-NEXT: call void @use(i32 %[[NEAR]])
; CHECK:      %[[NEXT]] = add i32 %[[PLACE]], %[[BY]]
define void @products(i32 %x, i32 %width, i32 %n) {
entry:
  %y = and i32 %x, 7
  br label %loop
loop:
  %tile = phi i32 [ 0, %entry ], [ %next, %loop ]
  %row = or i32 %tile, %y
  %place = mul i32 %row, %width
  call void @use(i32 %place)
  %near = add i32 %place, 3
  call void @use(i32 %near)
  %next = add i32 %tile, 8
  %again = icmp ult i32 %next, %n
  br i1 %again, label %loop, label %done
done:
  ret void
}

; CHECK-LABEL: @addresses(
; CHECK:      %[[PLACE:.*]] = phi i8* [ %{{.*}}, %entry ], [ %[[NEXT:.*]], %loop ]
; CHECK:      %[[HERE:.*]] = bitcast i8* %[[PLACE]] to i32*
; CHECK-NEXT: store i32 1, i32* %[[HERE]]
; CHECK:      getelementptr i8, i8* %[[PLACE]], i32 4
; CHECK:      %[[NEXT]] = getelementptr i8, i8* %[[PLACE]], i32 12
define void @addresses(i32* %p, i32 %n) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  %at = mul i32 %i, 3
  %here = getelementptr i32, i32* %p, i32 %at
  store i32 1, i32* %here
  %behind = getelementptr i32, i32* %here, i32 1
  store i32 2, i32* %behind
  %next = add i32 %i, 1
  %again = icmp ult i32 %next, %n
  br i1 %again, label %loop, label %done
done:
  ret void
}

; A switch can come to the loop by two ways. A truth value doesn't step.
; CHECK-LABEL: @switches(
; CHECK:      phi i32 [ 0, %entry ], [ 0, %entry ], [ %{{.*}}, %loop ]
; CHECK-NOT:  phi i1
; CHECK:      trunc i32 %i to i1
define void @switches(i32 %s, i32 %width, i32 %n) {
entry:
  switch i32 %s, label %done [ i32 0, label %loop
                               i32 1, label %loop ]
loop:
  %i = phi i32 [ 0, %entry ], [ 0, %entry ], [ %next, %loop ]
  %place = mul i32 %i, %width
  call void @use(i32 %place)
  %isOdd = trunc i32 %i to i1
  %chosen = select i1 %isOdd, i32 5, i32 %i
  call void @use(i32 %chosen)
  %next = add i32 %i, 1
  %again = icmp ult i32 %next, %n
  br i1 %again, label %loop, label %done
done:
  ret void
}

; An extension may go around at another place. What it widens doesn't step.
; CHECK-LABEL: @extensions(
; CHECK:      %wide = zext i8 %i to i32
; CHECK-NEXT: %place = mul i32 %wide, %width
define void @extensions(i32 %width) {
entry:
  br label %loop
loop:
  %i = phi i8 [ 0, %entry ], [ %next, %loop ]
  %wide = zext i8 %i to i32
  %place = mul i32 %wide, %width
  call void @use(i32 %place)
  %next = add i8 %i, 5
  %again = icmp ne i8 %next, 0
  br i1 %again, label %loop, label %done
done:
  ret void
}

; %i and %j are one counter, which steps by one sum. As only the test reads it, it starts ahead.
; CHECK-LABEL: @counters(
; CHECK:      %[[BY:.*]] = add i32 %n, 1
; CHECK:      loop:
; CHECK-NEXT: %[[I:.*]] = phi i32 [ %{{.*}}, %entry ], [ %[[NEXT:.*]], %loop ]
; CHECK-NEXT: %low = icmp ult i32 %[[I]], %n
; CHECK-NEXT: %high = icmp ugt i32 %[[I]], 9
; CHECK-NEXT: %again = and i1 %low, %high
; CHECK-NEXT: %[[NEXT]] = add i32 %[[I]], %[[BY]]
; CHECK-NEXT: br
define void @counters(i32 %n) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 5, %entry ], [ %i.next, %loop ]
  %j = phi i32 [ 5, %entry ], [ %j.next, %loop ]
  %i.near = add nsw i32 %i, %n
  %i.next = add nsw i32 %i.near, 1
  %j.near = add i32 %j, %n
  %j.next = add i32 %j.near, 1
  %low = icmp ult i32 %i.next, %n
  %high = icmp ugt i32 %j.next, 9
  %again = and i1 %low, %high
  br i1 %again, label %loop, label %done
done:
  ret void
}

; Behind the loop, nobody keeps the old value for %last.
; CHECK-LABEL: @behind(
; CHECK:      %next = add i32 %i, 1
; CHECK:      done:
; CHECK-NEXT: %[[LAST:.*]] = sub i32 %next, 1
; CHECK-NEXT: ret i32 %[[LAST]]
define i32 @behind(i32 %n) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  call void @use(i32 %i)
  %next = add nuw i32 %i, 1
  %again = icmp ult i32 %next, %n
  br i1 %again, label %loop, label %done
done:
  ret i32 %i
}

declare void @use(i32)
