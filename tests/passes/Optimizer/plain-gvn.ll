; RUN: zgpu-run -run-pass=plain-gvn %s | FileCheck %s
; RUN: zgpu-run -run-pass=gvn %s | FileCheck %s --check-prefix=PARTIAL

target triple = "zgpu"

; What is known on one path only is computed where it was. Across a store to other memory, a load is
; redundant.
; CHECK-LABEL: @f
; CHECK-NOT:   phi
; CHECK:       end:
; CHECK-NEXT:    mul i32 %a, %b
; CHECK:         load i32, i32 addrspace(1)*
; CHECK-NOT:     load
; PARTIAL:     phi i32
define i32 @f(i1 %c, i32 %a, i32 %b, i32 addrspace(1)* %g, i32 addrspace(3)* %l) {
  br i1 %c, label %rare, label %end
rare:
  %early = mul i32 %a, %b
  store i32 %early, i32 addrspace(3)* %l
  br label %end
end:
  %late = mul i32 %a, %b
  %x = load i32, i32 addrspace(1)* %g
  store i32 %late, i32 addrspace(3)* %l
  %y = load i32, i32 addrspace(1)* %g
  %r = add i32 %x, %y
  ret i32 %r
}
