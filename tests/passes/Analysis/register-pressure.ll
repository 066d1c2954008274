; How many registers the values of each block need.
; RUN: zgpu-run -analyse=IRRegisterPressureAnalysis %s | FileCheck %s
; RUN: zgpu-run -irpressure-after=dce,mem2reg -run-pass=dce,dce %s | FileCheck %s --check-prefix=NOTES

; %far goes through the loop. %next comes in at the header, where the PHI takes it.
; CHECK-LABEL: of loop:
; CHECK-NEXT:    %entry: 2 registers; 0 come in, 0 go through, 2 are made for later
; CHECK-NEXT:    %head: 3 registers; 3 come in, 2 go through, 1 are made for later
; CHECK-NEXT:    %latch: 3 registers; 3 come in, 2 go through, 1 are made for later
; CHECK-NEXT:    %exit: 2 registers; 2 come in, 0 go through, 0 are made for later
define i32 @loop(i32 %n) {
entry:
  %far = mul i32 %n, 3
  %near = mul i32 %n, 5
  br label %head
head:
  %i = phi i32 [ 0, %entry ], [ %next, %latch ]
  %done = icmp eq i32 %i, %near
  br i1 %done, label %exit, label %latch
latch:
  %next = add i32 %i, 1
  br label %head
exit:
  %sum = add i32 %far, %near
  ret i32 %sum
}

; Halves share a register. What another exit needs counts, too.
; CHECK-LABEL: of exits:
; CHECK-NEXT:    %entry: 5 registers; 0 come in, 0 go through, 5 are made for later
; CHECK-NEXT:    %first: 4 registers; 4 come in
; CHECK-NEXT:    %second: 1 registers; 1 come in
define float @exits(half %a, <4 x float> %b, i1 %c) {
entry:
  %x = fadd half %a, %a
  %y = fadd half %x, %a
  %v = fadd <4 x float> %b, %b
  br i1 %c, label %first, label %second
first:
  %e = extractelement <4 x float> %v, i32 1
  ret float %e
second:
  %z = fadd half %x, %y
  %w = fpext half %z to float
  ret float %w
}

; One note a function, however often one looks.
; NOTES: !zgpu.ir.register.pressure = !{[[LOOP:![0-9]+]], [[EXITS:![0-9]+]]}
; NOTES: [[LOOP]] = !{i32 (i32)* @loop, [[ENTRY:![0-9]+]],
; NOTES: [[ENTRY]] = !{!"entry", i32 2, i32 0, i32 0, i32 0, i32 2}
