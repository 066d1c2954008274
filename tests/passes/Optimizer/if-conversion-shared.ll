; RUN: zgpu-run -run-pass=gpu-if-convert -bb-spec-threshold=30 %s | FileCheck %s

; Where nobody writes to shared memory until the next barrier, all fibers may read it.
@tile = external global [64 x float]
!zgpu.named_addrspace.bases = !{!0}
!0 = !{[64 x float]* @tile}
!zgpu.symbols.shared = !{!0}

declare void @llvm.tessaly.barrier(i32)

; Fibers that don't need the element read the first one. An index that is never too large stays.
; CHECK-LABEL: define void @quiet
; CHECK:     %[[I:.*]] = select i1 %c, i32 %i, i32 0
; CHECK:     %[[P:.*]] = getelementptr [64 x float], {{.*}} null, i32 0, i32 %[[I]]
; CHECK:     load float, {{.*}} %[[P]]
; CHECK:     load float, {{.*}} %q
; CHECK-NOT: br i1
; CHECK:     ret void
define void @quiet(i32 %i, float* %out, i1 %c) {
  %s = getelementptr [64 x float], [64 x float] addrspace(8388608)* null, i32 0, i32 1
  store float 1.0, float addrspace(8388608)* %s
  call void @llvm.tessaly.barrier(i32 3)
  br i1 %c, label %then, label %end
then:
  %p = getelementptr [64 x float], [64 x float] addrspace(8388608)* null, i32 0, i32 %i
  %a = load float, float addrspace(8388608)* %p
  %k = and i32 %i, 63
  %q = getelementptr [64 x float], [64 x float] addrspace(8388608)* null, i32 0, i32 %k
  %b = load float, float addrspace(8388608)* %q
  %ab = fadd float %a, %b
  br label %end
end:
  %r = phi float [ 0.0, %0 ], [ %ab, %then ]
  store float %r, float* %out
  call void @llvm.tessaly.barrier(i32 3)
  store float 2.0, float addrspace(8388608)* %s
  ret void
}

; In the second round, others still write what this one reads.
; CHECK-LABEL: define void @written
; CHECK: br i1 %c, label %then, label %end
define void @written(i32 %i, float* %out, i1 %c, i1 %more) {
  br label %loop
loop:
  call void @llvm.tessaly.barrier(i32 3)
  br i1 %c, label %then, label %end
then:
  %p = getelementptr [64 x float], [64 x float] addrspace(8388608)* null, i32 0, i32 %i
  %a = load float, float addrspace(8388608)* %p
  br label %end
end:
  %r = phi float [ 0.0, %loop ], [ %a, %then ]
  %s = getelementptr [64 x float], [64 x float] addrspace(8388608)* null, i32 0, i32 3
  store float %r, float addrspace(8388608)* %s
  br i1 %more, label %loop, label %done
done:
  ret void
}

; Whoever calls this may write in front of it.
; CHECK-LABEL: define float @called
; CHECK: br i1 %c
define float @called(i32 %i, i1 %c) {
  br i1 %c, label %then, label %end
then:
  %p = getelementptr [64 x float], [64 x float] addrspace(8388608)* null, i32 0, i32 %i
  %a = load float, float addrspace(8388608)* %p
  br label %end
end:
  %r = phi float [ 0.0, %0 ], [ %a, %then ]
  ret float %r
}

define float @caller(i32 %i, i1 %c) {
  %r = call float @called(i32 %i, i1 %c)
  ret float %r
}
