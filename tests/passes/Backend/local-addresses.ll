; RUN: zgpu-run -run-pass=LocalAddresses %s | FileCheck %s

target datalayout = "e-p:32:32-f16:16:16-f32:32:32-i32:32:32-i8:8:8-i16:16:16-n8:16:32-v96:32:32-v64:64:64"

; Neighbours have one address behind the first 4 KB, and the sum that `or` hides joins them.
; CHECK-LABEL: define float @far
; CHECK: %row = and i32 %i, 60
; CHECK-NEXT: %[[SCALED:.*]] = shl i32 %row, 2
; CHECK-NEXT: %[[FAR:.*]] = add i32 %[[SCALED]], 4992
; CHECK: add i32 %[[FAR]], 8
; CHECK: add i32 %[[FAR]], 2944
; CHECK: ret float
define float @far(i32 %x) {
  %i = and i32 %x, 252
  %hidden = or i32 %i, 1984
  %row = and i32 %i, 60
  %bytes = shl i32 %row, 2
  %a = add i32 %bytes, 5000
  %b = shl i32 %hidden, 2
  %p = inttoptr i32 %a to float addrspace(3)*
  %q = inttoptr i32 %b to float addrspace(3)*
  %v = load float, float addrspace(3)* %p
  %w = load float, float addrspace(3)* %q
  %sum = fadd float %v, %w
  ret float %sum
}

; Those around one address stay.
; CHECK-LABEL: define float @near
; CHECK: %a = add i32 %x, -4
; CHECK-NEXT: %b = add i32 %x, 4
; CHECK-NEXT: inttoptr i32 %a
; CHECK-NEXT: inttoptr i32 %b
define float @near(i32 %x) {
  %a = add i32 %x, -4
  %b = add i32 %x, 4
  %p = inttoptr i32 %a to float addrspace(3)*
  %q = inttoptr i32 %b to float addrspace(3)*
  %v = load float, float addrspace(3)* %p
  %w = load float, float addrspace(3)* %q
  %sum = fadd float %v, %w
  ret float %sum
}
