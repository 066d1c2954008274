; RUN: zgpu-run -run-pass=near-variables -near-variables-blocks=1 %s | FileCheck %s
; RUN: zgpu-run -run-pass=near-variables %s | FileCheck %s --check-prefix=SMALL

; The counter is a value. Where nothing was written, a read finds anything.
; CHECK-LABEL: @count
; CHECK-NOT:   alloca i32
; CHECK:     body:
; CHECK-NEXT:  [[I:%.*]] = phi i32 [ [[NEXT:%.*]], %body ], [ 0, %entry ]
; CHECK-NEXT:  [[NEXT]] = add i32 [[I]], 1
; CHECK:     end:
; CHECK-NEXT:  ret i32 undef
; SMALL-LABEL: @count
; SMALL:       alloca i32
define i32 @count(i32 %n) {
entry:
  %i = alloca i32
  %unwritten = alloca i32
  store i32 0, i32* %i
  br label %body
body:
  %old = load i32, i32* %i
  %new = add i32 %old, 1
  store i32 %new, i32* %i
  %more = icmp slt i32 %new, %n
  br i1 %more, label %body, label %end
end:
  %any = load i32, i32* %unwritten
  ret i32 %any
}

; Others keep their memory: one whose address is known elsewhere, and one of another type.
; CHECK-LABEL: @keep
; CHECK:       alloca i32
; CHECK:       alloca float
define i32 @keep(i32** %place) {
  %known = alloca i32
  %float = alloca float
  store i32* %known, i32** %place
  store float 1.0, float* %float
  %bits = bitcast float* %float to i32*
  %value = load i32, i32* %bits
  ret i32 %value
}

; The variable and what stands behind it go together.
; CHECK-LABEL: @first
; CHECK-NEXT:  ret i32 %n
define i32 @first(i32 %n) {
  %only = alloca i32
  store i32 %n, i32* %only
  %value = load i32, i32* %only
  ret i32 %value
}
