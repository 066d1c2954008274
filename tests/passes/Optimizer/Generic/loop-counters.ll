; RUN: zgpu-run -run-pass=precompute-loop-expr %s | FileCheck %s --check-prefix=TABLE
; RUN: zgpu-run -run-pass=post-inc %s | FileCheck %s --check-prefix=MOVES
; RUN: zgpu-run -run-pass=loop-simplify,counters-that-meet %s | FileCheck %s --check-prefix=MEET

; TABLE: @tx = private constant [4 x i32] [i32 3, i32 0, i32 5, i32 0]
; TABLE-LABEL: define void @tables
; TABLE: %[[INDEX:.*]] = sub i32 %i, 4
; TABLE: %txgep = getelementptr [4 x i32], [4 x i32]* @tx, i32 0, i32 %[[INDEX]]
; TABLE: %txld = load i32, i32* %txgep
; TABLE: store i32 %txld
; TABLE: %cheap = mul i32 %i, 3
define void @tables(i32 addrspace(1)* %p) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 4, %entry ], [ %next, %loop ]
  %square = mul i32 %i, %i
  %more = mul i32 %square, %i
  %rest = urem i32 %more, 61
  %dear = srem i32 %rest, 7
  store i32 %dear, i32 addrspace(1)* %p
  %cheap = mul i32 %i, 3
  store i32 %cheap, i32 addrspace(1)* %p
  %next = add i32 %i, 2
  %c = icmp slt i32 %next, 8
  br i1 %c, label %loop, label %end
end:
  ret void
}

; MOVES-LABEL: define void @moves
; MOVES: %a.neg = sub i32 0, %k
; MOVES: %a.gep = getelementptr i32, i32 addrspace(1)* %p, i32 %a.neg
; MOVES: %a.phi = phi i32 addrspace(1)* [ %a.gep, %entry ], [ %a.inc, %loop ]
; MOVES: store i32 %i, i32 addrspace(1)* %a.phi
; MOVES: %a.inc = getelementptr i32, i32 addrspace(1)* %a.phi, i32 1
define void @moves(i32 addrspace(1)* %p, i32 %k, i32 %n) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  %x = sub i32 %i, %k
  %a = getelementptr i32, i32 addrspace(1)* %p, i32 %x
  store i32 %i, i32 addrspace(1)* %a
  %next = add i32 %i, 1
  %c = icmp slt i32 %next, %n
  br i1 %c, label %loop, label %end
end:
  ret void
}

; Of a row of eight, four pairs change their places.
; MEET-LABEL: define void @meet
; MEET: icmp ne i32 %i, 3
; MEET-LABEL: define void @meet_by_large_steps
; MEET: icmp slt i32 %sum, 12
define void @meet(i32 addrspace(1)* %p) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %more, %loop ]
  %j = phi i32 [ 7, %entry ], [ %less, %loop ]
  store i32 %j, i32 addrspace(1)* %p
  %more = add i32 %i, 1
  %less = sub i32 %j, 1
  %c = icmp slt i32 %more, %less
  br i1 %c, label %loop, label %end
end:
  ret void
}

; The first counter is 0 again in each second round, and the other one has no fixed step.
define void @meet_by_large_steps(i32 addrspace(1)* %p) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  %j = phi i32 [ 1, %entry ], [ %twice, %loop ]
  store i32 %j, i32 addrspace(1)* %p
  %next = add i32 %i, -2147483648
  %twice = mul i32 %j, 2
  %small = lshr i32 %next, 31
  %sum = add i32 %small, %twice
  %c = icmp slt i32 %sum, 12
  br i1 %c, label %loop, label %end
end:
  ret void
}
