; RUN: zgpu-run -run-pass=gpu-if-convert %s | FileCheck %s --check-prefixes=CHECK,PLAIN
; RUN: zgpu-run -run-pass=gpu-if-convert -bb-spec-threshold=4 %s | FileCheck %s --check-prefixes=CHECK,WIDE
; RUN: zgpu-run -run-pass=gpu-if-convert -bb-spec-threshold=4 -enableUAInSimplifyCFG=false %s \
; RUN:   | FileCheck %s --check-prefixes=CHECK,BLIND
; RUN: zgpu-run -run-pass=gpu-if-convert -bb-spec-threshold=4 -new-gen-sel=false -simplifycfg-dup-ret %s \
; RUN:   | FileCheck %s --check-prefix=RETURNS

@flags = external global i32
!zgpu.named_addrspace.bases = !{!0}
!0 = !{i32* @flags}
!zrodeza_cb_locations = !{!1}
!1 = !{i32* @flags, <13 x i32> <i32 15, i32 0, i32 0, i32 0, i32 48, i32 -1, i32 0, i32 -1, i32 0, i32 0, i32 0, i32 -1, i32 -1>}
!llvm.module.flags = !{!2}
!2 = !{i32 1, !"simplifycfg.ifconvert.shufflevector.cost", i32 9}

declare i1 @llvm.zgpu.getbit.i32(i32, i32)
declare i32 @llvm.zgpu.get.sym.loc.by.enum.i32.p0i32.i32(i32*, i32, i32)

; Three sums and a select.
; CHECK-LABEL: define float @long
; PLAIN: br i1 %c
; WIDE-NOT: br i1
; BLIND-NOT: br i1
; RETURNS-LABEL: define float @long
; RETURNS: br i1 %c
; RETURNS: %d = fadd float %b, %x
; RETURNS-NEXT: ret float %d
; RETURNS: ret float %x
define float @long(float %x, i1 %c) {
  br i1 %c, label %then, label %end
then:
  %a = fadd float %x, 1.0
  %b = fadd float %a, %x
  %d = fadd float %b, %x
  br label %end
end:
  %r = phi float [ %x, %0 ], [ %d, %then ]
  ret float %r
}

; CHECK-LABEL: define <2 x float> @shuffled
; CHECK: br i1 %c
define <2 x float> @shuffled(<2 x float> %x, i1 %c) {
  br i1 %c, label %then, label %end
then:
  %a = shufflevector <2 x float> %x, <2 x float> undef, <2 x i32> <i32 1, i32 0>
  br label %end
end:
  %r = phi <2 x float> [ %x, %0 ], [ %a, %then ]
  ret <2 x float> %r
}

; All fibers read the same number. Without the analysis that isn't known.
; CHECK-LABEL: define float @same
; WIDE: br i1 %c
; BLIND-NOT: br i1
define float @same(float %x) {
  %word = load i32, i32 addrspace(8388608)* null
  %c = icmp eq i32 %word, 0
  br i1 %c, label %then, label %end
then:
  %a = fadd float %x, 1.0
  br label %end
end:
  %r = phi float [ %x, %0 ], [ %a, %then ]
  ret float %r
}

; A bit that the driver sets for a resource is uniform in any case.
; CHECK-LABEL: define float @bit
; CHECK: br i1 %c
define float @bit(float %x) {
  %word = load i32, i32 addrspace(8388608)* null
  %place = call i32 @llvm.zgpu.get.sym.loc.by.enum.i32.p0i32.i32(i32* @flags, i32 0, i32 0)
  %c = call i1 @llvm.zgpu.getbit.i32(i32 %word, i32 %place)
  br i1 %c, label %then, label %end
then:
  %a = fadd float %x, 1.0
  br label %end
end:
  %r = phi float [ %x, %0 ], [ %a, %then ]
  ret float %r
}

; CHECK-LABEL: define float @marked
; BLIND: br i1 %c
define float @marked(float %x, i32 %word) {
  %c = call i1 @llvm.zgpu.getbit.i32(i32 %word, i32 3), !uniform.value !3
  br i1 %c, label %then, label %end
then:
  %a = fadd float %x, 1.0
  br label %end
end:
  %r = phi float [ %x, %0 ], [ %a, %then ]
  ret float %r
}
!3 = !{i32 1}
