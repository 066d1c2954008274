; RUN: zgpu-run -run-pass=ZGPUOptimize %s | FileCheck %s

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 13, i32 0, i32 0>
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.local.id(i32)
declare void @llvm.tessaly.barrier(i32)
declare <1 x i32> @llvm.zgpu.load.uav.v1i32.i32(i32, i32, i32, i32)

; The middle region needs 34 registers. What comes from an argument or an atomic lives through it. A
; buffer that nobody writes is read again.
; CHECK-LABEL: define void @large(
; CHECK: last:
; CHECK-NEXT: %id.remat = call i32 @llvm.opencl.get.local.id(i32 0)
; CHECK-NEXT: %a.remat = add i32 %id.remat, 9
; CHECK-NEXT: %u.remat = call <1 x i32> @llvm.zgpu.load.uav
; CHECK-NEXT: call void @llvm.tessaly.barrier
; CHECK-NEXT: store volatile i32 %a.remat
; CHECK-NEXT: store volatile i32 %a.remat
; CHECK-NEXT: store volatile i32 %b,
; CHECK-NEXT: store volatile i32 %c,
; CHECK-NEXT: %e = extractelement <1 x i32> %u.remat, i32 0
define void @large(i32 %x, i32* %p) {
  call void @llvm.opencl.reqd.work.group.size(i32 512, i32 1, i32 1)
  %id = call i32 @llvm.opencl.get.local.id(i32 0)
  %a = add i32 %id, 9
  %b = sub i32 %x, %id
  %c = atomicrmw add i32* %p, i32 1 seq_cst
  %u = call <1 x i32> @llvm.zgpu.load.uav.v1i32.i32(i32 1, i32 1, i32 5, i32 0), !zgpu.balance.candidate !0
  br label %middle
middle:
  call void @llvm.tessaly.barrier(i32 3)
  %v0 = load volatile i32, i32* %p
  %v1 = load volatile i32, i32* %p
  %v2 = load volatile i32, i32* %p
  %v3 = load volatile i32, i32* %p
  %v4 = load volatile i32, i32* %p
  %v5 = load volatile i32, i32* %p
  %v6 = load volatile i32, i32* %p
  %v7 = load volatile i32, i32* %p
  %v8 = load volatile i32, i32* %p
  %v9 = load volatile i32, i32* %p
  %v10 = load volatile i32, i32* %p
  %v11 = load volatile i32, i32* %p
  %v12 = load volatile i32, i32* %p
  %v13 = load volatile i32, i32* %p
  %v14 = load volatile i32, i32* %p
  %v15 = load volatile i32, i32* %p
  %v16 = load volatile i32, i32* %p
  %v17 = load volatile i32, i32* %p
  %v18 = load volatile i32, i32* %p
  %v19 = load volatile i32, i32* %p
  %v20 = load volatile i32, i32* %p
  %v21 = load volatile i32, i32* %p
  %v22 = load volatile i32, i32* %p
  %v23 = load volatile i32, i32* %p
  %v24 = load volatile i32, i32* %p
  %v25 = load volatile i32, i32* %p
  %v26 = load volatile i32, i32* %p
  %v27 = load volatile i32, i32* %p
  %v28 = load volatile i32, i32* %p
  %v29 = load volatile i32, i32* %p
  %v30 = load volatile i32, i32* %p
  %v31 = load volatile i32, i32* %p
  %v32 = load volatile i32, i32* %p
  %v33 = load volatile i32, i32* %p
  store volatile i32 %v0, i32* %p
  store volatile i32 %v1, i32* %p
  store volatile i32 %v2, i32* %p
  store volatile i32 %v3, i32* %p
  store volatile i32 %v4, i32* %p
  store volatile i32 %v5, i32* %p
  store volatile i32 %v6, i32* %p
  store volatile i32 %v7, i32* %p
  store volatile i32 %v8, i32* %p
  store volatile i32 %v9, i32* %p
  store volatile i32 %v10, i32* %p
  store volatile i32 %v11, i32* %p
  store volatile i32 %v12, i32* %p
  store volatile i32 %v13, i32* %p
  store volatile i32 %v14, i32* %p
  store volatile i32 %v15, i32* %p
  store volatile i32 %v16, i32* %p
  store volatile i32 %v17, i32* %p
  store volatile i32 %v18, i32* %p
  store volatile i32 %v19, i32* %p
  store volatile i32 %v20, i32* %p
  store volatile i32 %v21, i32* %p
  store volatile i32 %v22, i32* %p
  store volatile i32 %v23, i32* %p
  store volatile i32 %v24, i32* %p
  store volatile i32 %v25, i32* %p
  store volatile i32 %v26, i32* %p
  store volatile i32 %v27, i32* %p
  store volatile i32 %v28, i32* %p
  store volatile i32 %v29, i32* %p
  store volatile i32 %v30, i32* %p
  store volatile i32 %v31, i32* %p
  store volatile i32 %v32, i32* %p
  store volatile i32 %v33, i32* %p
  br label %last
last:
  call void @llvm.tessaly.barrier(i32 3)
  store volatile i32 %a, i32* %p
  store volatile i32 %a, i32* %p
  store volatile i32 %b, i32* %p
  store volatile i32 %c, i32* %p
  %e = extractelement <1 x i32> %u, i32 0
  store volatile i32 %e, i32* %p
  ret void
}
!0 = !{i32 2, i32 0}

; Smaller groups leave registers to each other.
; CHECK-LABEL: define void @small(
; CHECK-NOT: remat
define void @small(i32 %x, i32* %p) {
  call void @llvm.opencl.reqd.work.group.size(i32 256, i32 1, i32 1)
  %id = call i32 @llvm.opencl.get.local.id(i32 0)
  %a = add i32 %id, 9
  %b = sub i32 %x, %id
  %c = atomicrmw add i32* %p, i32 1 seq_cst
  br label %middle
middle:
  call void @llvm.tessaly.barrier(i32 3)
  %v0 = load volatile i32, i32* %p
  %v1 = load volatile i32, i32* %p
  %v2 = load volatile i32, i32* %p
  %v3 = load volatile i32, i32* %p
  %v4 = load volatile i32, i32* %p
  %v5 = load volatile i32, i32* %p
  %v6 = load volatile i32, i32* %p
  %v7 = load volatile i32, i32* %p
  %v8 = load volatile i32, i32* %p
  %v9 = load volatile i32, i32* %p
  %v10 = load volatile i32, i32* %p
  %v11 = load volatile i32, i32* %p
  %v12 = load volatile i32, i32* %p
  %v13 = load volatile i32, i32* %p
  %v14 = load volatile i32, i32* %p
  %v15 = load volatile i32, i32* %p
  %v16 = load volatile i32, i32* %p
  %v17 = load volatile i32, i32* %p
  %v18 = load volatile i32, i32* %p
  %v19 = load volatile i32, i32* %p
  %v20 = load volatile i32, i32* %p
  %v21 = load volatile i32, i32* %p
  %v22 = load volatile i32, i32* %p
  %v23 = load volatile i32, i32* %p
  %v24 = load volatile i32, i32* %p
  %v25 = load volatile i32, i32* %p
  %v26 = load volatile i32, i32* %p
  %v27 = load volatile i32, i32* %p
  %v28 = load volatile i32, i32* %p
  %v29 = load volatile i32, i32* %p
  %v30 = load volatile i32, i32* %p
  %v31 = load volatile i32, i32* %p
  %v32 = load volatile i32, i32* %p
  %v33 = load volatile i32, i32* %p
  store volatile i32 %v0, i32* %p
  store volatile i32 %v1, i32* %p
  store volatile i32 %v2, i32* %p
  store volatile i32 %v3, i32* %p
  store volatile i32 %v4, i32* %p
  store volatile i32 %v5, i32* %p
  store volatile i32 %v6, i32* %p
  store volatile i32 %v7, i32* %p
  store volatile i32 %v8, i32* %p
  store volatile i32 %v9, i32* %p
  store volatile i32 %v10, i32* %p
  store volatile i32 %v11, i32* %p
  store volatile i32 %v12, i32* %p
  store volatile i32 %v13, i32* %p
  store volatile i32 %v14, i32* %p
  store volatile i32 %v15, i32* %p
  store volatile i32 %v16, i32* %p
  store volatile i32 %v17, i32* %p
  store volatile i32 %v18, i32* %p
  store volatile i32 %v19, i32* %p
  store volatile i32 %v20, i32* %p
  store volatile i32 %v21, i32* %p
  store volatile i32 %v22, i32* %p
  store volatile i32 %v23, i32* %p
  store volatile i32 %v24, i32* %p
  store volatile i32 %v25, i32* %p
  store volatile i32 %v26, i32* %p
  store volatile i32 %v27, i32* %p
  store volatile i32 %v28, i32* %p
  store volatile i32 %v29, i32* %p
  store volatile i32 %v30, i32* %p
  store volatile i32 %v31, i32* %p
  store volatile i32 %v32, i32* %p
  store volatile i32 %v33, i32* %p
  br label %last
last:
  call void @llvm.tessaly.barrier(i32 3)
  store volatile i32 %a, i32* %p
  store volatile i32 %a, i32* %p
  store volatile i32 %b, i32* %p
  store volatile i32 %c, i32* %p
  ret void
}
