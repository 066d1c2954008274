; What LLVM's passes must respect when they run on code for the GPU.
; RUN: zgpu-run -run-pass=simplifycfg,gvn,instcombine %s | FileCheck %s
; RUN: zgpu-run -turn-off=gvn:1,instcombine -run-pass=gvn,gvn,instcombine %s \
; RUN:   | FileCheck %s --check-prefix=OFF

target triple = "o100v1-mobile-win32"

declare i1 @llvm.zgpu.subgroup.bany(i1)
declare <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32, i32, i32, <2 x i32>, i32, <2 x float>, i32)
declare i32 @llvm.zgpu.imad.i32(i32, i32, i32)

; Afterwards the declarations have the attributes of the catalogue again.
; CHECK: declare i1 @llvm.zgpu.subgroup.bany(i1) [[VOTE:#[0-9]+]]
; CHECK: declare <4 x float> @llvm.zgpu.fsample{{.*}} [[SAMPLE:#[0-9]+]]

; Two equal votes in two branches: other fibers take part in each.
; CHECK-LABEL: @votes
; CHECK:       then:
; CHECK-NEXT:    call i1 @llvm.zgpu.subgroup.bany
; CHECK:       else:
; CHECK-NEXT:    call i1 @llvm.zgpu.subgroup.bany
define i1 @votes(i1 %c, i1 %v) {
  br i1 %c, label %then, label %else
then:
  %a = call i1 @llvm.zgpu.subgroup.bany(i1 %v)
  br label %end
else:
  %b = call i1 @llvm.zgpu.subgroup.bany(i1 %v)
  br label %end
end:
  %r = phi i1 [ %a, %then ], [ %b, %else ]
  ret i1 %r
}

; Equal samples are merged when they name their level (3), not when a derivative gives it (0).
; CHECK-LABEL: @samples
; CHECK:         call <4 x float> @llvm.zgpu.fsample{{.*}}, i32 3,
; CHECK-NOT:     , i32 3,
; CHECK-COUNT-2: call <4 x float> @llvm.zgpu.fsample{{.*}}, i32 0,
define <4 x float> @samples(<2 x float> %p) {
  %a = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 0, i32 1, i32 2, <2 x i32> zeroinitializer, i32 3, <2 x float> %p, i32 0)
  %b = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 0, i32 1, i32 2, <2 x i32> zeroinitializer, i32 3, <2 x float> %p, i32 0)
  %c = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 0, i32 1, i32 2, <2 x i32> zeroinitializer, i32 0, <2 x float> %p, i32 0)
  %d = call <4 x float> @llvm.zgpu.fsample.v4f32.v2f32.i32(i32 0, i32 1, i32 2, <2 x i32> zeroinitializer, i32 0, <2 x float> %p, i32 0)
  %ab = fadd <4 x float> %a, %b
  %cd = fadd <4 x float> %c, %d
  %r = fadd <4 x float> %ab, %cd
  ret <4 x float> %r
}

; A store to shared memory doesn't touch global memory. A generic one may.
; CHECK-LABEL: @spaces
; CHECK-COUNT-2: load i32, i32 addrspace(1)*
; CHECK-NOT:     load
; OFF-LABEL: @spaces
; OFF-COUNT-2: load i32, i32 addrspace(1)*
; OFF-NOT:     load
define i32 @spaces(i32 addrspace(1)* %g, i32 addrspace(3)* %l, i32 addrspace(4)* %any) {
  %a = load i32, i32 addrspace(1)* %g
  store i32 7, i32 addrspace(3)* %l
  %b = load i32, i32 addrspace(1)* %g
  store i32 7, i32 addrspace(4)* %any
  %c = load i32, i32 addrspace(1)* %g
  %ab = shl i32 %a, %b
  %r = shl i32 %ab, %c
  ret i32 %r
}

; An image (bit 22) may be written under another name. A texture isn't written while a shader runs.
; CHECK-LABEL: @fetches
; CHECK-COUNT-2: call <4 x float> @llvm.zgpu.isample{{.*}}(i32 4194336,
; CHECK:         call <4 x float> @llvm.zgpu.isample{{.*}}(i32 32,
; CHECK-NOT:     isample
declare <4 x float> @llvm.zgpu.isample.v4f32.i32.v2i32.i32(i32, i32, i32, i32, i32, <2 x i32>, i32)
declare void @llvm.zgpu.store.uav.v2i32.v4i32(i32, i32, i32, <2 x i32>, <4 x i32>)
define <4 x float> @fetches(<2 x i32> %p, <4 x i32> %new) {
  %a = call <4 x float> @llvm.zgpu.isample.v4f32.i32.v2i32.i32(i32 4194336, i32 0, i32 0, i32 0, i32 0, <2 x i32> %p, i32 0)
  call void @llvm.zgpu.store.uav.v2i32.v4i32(i32 0, i32 -1, i32 0, <2 x i32> %p, <4 x i32> %new)
  %b = call <4 x float> @llvm.zgpu.isample.v4f32.i32.v2i32.i32(i32 4194336, i32 0, i32 0, i32 0, i32 0, <2 x i32> %p, i32 0)
  %c = call <4 x float> @llvm.zgpu.isample.v4f32.i32.v2i32.i32(i32 32, i32 0, i32 0, i32 1, i32 0, <2 x i32> %p, i32 0)
  call void @llvm.zgpu.store.uav.v2i32.v4i32(i32 0, i32 -1, i32 0, <2 x i32> %p, <4 x i32> %new)
  %d = call <4 x float> @llvm.zgpu.isample.v4f32.i32.v2i32.i32(i32 32, i32 0, i32 0, i32 1, i32 0, <2 x i32> %p, i32 0)
  %ab = fadd <4 x float> %a, %b
  %cd = fadd <4 x float> %c, %d
  %r = fadd <4 x float> %ab, %cd
  ret <4 x float> %r
}

; The combiner replaces a marked computation, gvn lets a marked call stand in for another one.
; CHECK-LABEL: @marks
; CHECK:         shl i32 %i, 4, !zgpu.named.ptr.addr
; CHECK:         call i32 @llvm.zgpu.imad{{.*}} !resource_usage
; CHECK-NOT:     call
; OFF-LABEL: @marks
; OFF:           mul i32 %i, 16, !zgpu.named.ptr.addr
define i32 @marks(i32 %i) {
  %address = mul i32 %i, 16, !zgpu.named.ptr.addr !0
  %a = call i32 @llvm.zgpu.imad.i32(i32 %i, i32 %address, i32 1), !resource_usage !0
  %b = call i32 @llvm.zgpu.imad.i32(i32 %i, i32 %address, i32 1)
  %r = shl i32 %a, %b
  ret i32 %r
}

; CHECK: attributes [[VOTE]] = { nounwind }
; CHECK: attributes [[SAMPLE]] = { nounwind readonly }

!0 = !{null}
