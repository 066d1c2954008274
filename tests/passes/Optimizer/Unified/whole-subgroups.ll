; RUN: zgpu-run -chip=q100v1 -run-pass=UnifiedExpansion %s | FileCheck %s

@__tessaly_gShaderLang = constant <4 x i32> <i32 7, i32 15, i32 0, i32 0>

declare void @llvm.opencl.reqd.work.group.size(i32, i32, i32)
declare i32 @llvm.opencl.get.local.id(i32)
declare i32 @llvm.zgpu.subgroup.clustered.int.i32(i32, i32, i32, i32)
declare i32 @llvm.zgpu.subgroup.reduce.int.i32(i32, i32, i32)
declare void @use(i32, i32)

; Two sums over clusters of four take their steps together. Where lanes may be missing, the GPU counts.
; CHECK-LABEL: define void @main
; CHECK: %[[X1:.*]] = call i32 @llvm.zgpu.ishuffle.i32.i32.i32(i32 %x, i32 1, i32 0, i32 undef, i32 4)
; CHECK-NEXT: %[[Y1:.*]] = call i32 @llvm.zgpu.ishuffle.i32.i32.i32(i32 %y, i32 1, i32 0, i32 undef, i32 4)
; CHECK-NEXT: %[[X2:.*]] = add i32 %x, %[[X1]]
; CHECK-NEXT: %[[Y2:.*]] = call i32 @llvm.zgpu.umax.i32(i32 %y, i32 %[[Y1]])
; CHECK-NEXT: call i32 @llvm.zgpu.ishuffle.i32.i32.i32(i32 %[[X2]], i32 2, i32 0, i32 undef, i32 4)
; CHECK-NEXT: call i32 @llvm.zgpu.ishuffle.i32.i32.i32(i32 %[[Y2]], i32 2, i32 0, i32 undef, i32 4)
; CHECK-NOT: ishuffle
; CHECK: call i32 @llvm.zgpu.subgroup.reduce.int.i32(i32 0, i32 0, i32 %x)
define void @main() {
  call void @llvm.opencl.reqd.work.group.size(i32 64, i32 2, i32 1)
  %x = call i32 @llvm.opencl.get.local.id(i32 0)
  %y = call i32 @llvm.opencl.get.local.id(i32 1)
  %sum = call i32 @llvm.zgpu.subgroup.clustered.int.i32(i32 0, i32 0, i32 %x, i32 4)
  %max = call i32 @llvm.zgpu.subgroup.clustered.int.i32(i32 5, i32 0, i32 %y, i32 4)
  call void @use(i32 %sum, i32 %max)
  %some = icmp ult i32 %x, 7
  br i1 %some, label %then, label %end
then:
  %rest = call i32 @llvm.zgpu.subgroup.reduce.int.i32(i32 0, i32 0, i32 %x)
  call void @use(i32 %rest, i32 %rest)
  br label %end
end:
  ret void
}
