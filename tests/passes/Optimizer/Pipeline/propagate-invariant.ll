; RUN: zgpu-run -run-pass=PropagateInvariant %s | FileCheck %s --check-prefix=INVARIANT
; RUN: zgpu-run -run-pass=PropagatePrecise %s | FileCheck %s --check-prefix=PRECISE

declare void @llvm.zgpu.global.fset.reg(float*, float)
@position = external global float
@size = external global float

define void @main(float %x, float %y, float %z) {
  %slot = alloca float
; INVARIANT: %a = fmul nnan ninf nsz float %x, %y
; PRECISE: %a = fmul fast float %x, %y
  %a = fmul fast float %x, %y
  store float %a, float* %slot
; INVARIANT: %c = fcmp nnan ninf nsz olt float %z, %y
; PRECISE: %c = fcmp fast olt float %z, %y
  %c = fcmp fast olt float %z, %y
  br i1 %c, label %then, label %end

then:
  %b = load float, float* %slot
; INVARIANT: %p = fadd nnan ninf nsz float %b, %z
  %p = fadd fast float %b, %z, !invariant !0
  call void @llvm.zgpu.global.fset.reg(float* @position, float %p), !invariant !0
; What no such value depends on keeps its flags.
; INVARIANT: %q = fadd fast float %x, %z
; PRECISE: %q = fadd float %x, %z
  %q = fadd fast float %x, %z
; INVARIANT: %r = fmul fast float %q, %z
; PRECISE: %r = fmul float %q, %z
  %r = fmul fast float %q, %z, !precise !0
  call void @llvm.zgpu.global.fset.reg(float* @size, float %r)
  br label %end

end:
  ret void
}

!0 = !{}
