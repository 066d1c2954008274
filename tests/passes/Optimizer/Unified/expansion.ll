; RUN: zgpu-run -run-pass=UnifiedExpansion %s | FileCheck %s

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>
declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare float @llvm.zgpu.asin.f32(float)
declare i64 @llvm.zgpu.bfrev.i64(i64)
declare <4 x i32> @llvm.zgpu.subgroup.ballot(i1)
declare i1 @llvm.zgpu.subgroup.ball(i1)

; CHECK-LABEL: define i1 @main
; A polynomial and a root.
; CHECK: call float @llvm.sqrt.f32
; CHECK-COUNT-2: call i32 @llvm.zgpu.bfrev.i32
; Only those who vote true write the mask of active lanes. One word of it is read.
; CHECK: br i1 %p, label
; CHECK: call <1 x i32> @llvm.zgpu.subgroup.get.active.mask
; CHECK: call i32 @llvm.zgpu.iread.temp.regs
; CHECK-NOT: call i32 @llvm.zgpu.iread.temp.regs
; CHECK: %[[ALL:.*]] = call i1 @llvm.zgpu.ball
; CHECK-NEXT: br i1 %[[ALL]]
; CHECK: phi i1 [ true, %{{.*}} ], [ false, %{{.*}} ]
; CHECK: !zgpu.workgroup.num.threads = !{![[SIZE:[0-9]+]]}
; CHECK: ![[SIZE]] = !{i32 8, i32 4, i32 1}
define i1 @main(float %x, i64 %w, i1 %p) {
  call void @llvm.opencl.reqd.work.group.size(i32 8, i32 4, i32 1)
  %angle = call float @llvm.zgpu.asin.f32(float %x)
  %reversed = call i64 @llvm.zgpu.bfrev.i64(i64 %w)
  %ballot = call <4 x i32> @llvm.zgpu.subgroup.ballot(i1 %p)
  %lanes = extractelement <4 x i32> %ballot, i32 0
  %some = icmp ne i32 %lanes, 0
  %all = call i1 @llvm.zgpu.subgroup.ball(i1 %some)
  ret i1 %all
}
