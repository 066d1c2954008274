; RUN: zgpu-run -run-pass=LowerHighLevelIntrinsics %s | FileCheck %s

@picture = external addrspace(1) global i32
@other = external addrspace(1) global i32
declare <4 x float> @llvm.zgpu.image.load.v4f32.p1i32.v2i32(i32 addrspace(1)*, <2 x i32>, i32, <2 x i32>, i32, i32)
declare <2 x i32> @llvm.zgpu.icreate.map2.v2i32.i32(i32, i32)

; The first one that is read is the last of the row. The texel of another image, and a fifth one, stay alone.
; CHECK-LABEL: define float @in_a_block
; CHECK: %[[X:.*]] = sub i32 %x4, 3
; CHECK: %[[FLOAT:.*]] = sitofp i32 %[[X]] to float
; CHECK: insertelement <2 x float> undef, float %[[FLOAT]], i64 0
; CHECK: %[[ROW:.*]] = call <4 x float> @llvm.zgpu.gather.4x{{.*}}(i32 4210721, i32 0, i32 5, <2 x i32> <i32 3, i32 7>, i32 1, <2 x float>
; CHECK-COUNT-4: extractelement <4 x float> %[[ROW]]
; CHECK: call <4 x float> @llvm.zgpu.isample
; CHECK: call <4 x float> @llvm.zgpu.isample
; CHECK-NOT: call
; CHECK: ret
define float @in_a_block(i32 %x, i32 %y) {
  %x4 = add i32 %x, 4
  %at4 = call <2 x i32> @llvm.zgpu.icreate.map2.v2i32.i32(i32 %x4, i32 %y)
  %t4 = call <4 x float> @llvm.zgpu.image.load.v4f32.p1i32.v2i32(i32 addrspace(1)* @picture, <2 x i32> %at4, i32 0, <2 x i32> <i32 6, i32 0>, i32 0, i32 0)
  %x1 = add i32 %x, 1
  %at1 = call <2 x i32> @llvm.zgpu.icreate.map2.v2i32.i32(i32 %x1, i32 %y)
  %t1 = call <4 x float> @llvm.zgpu.image.load.v4f32.p1i32.v2i32(i32 addrspace(1)* @picture, <2 x i32> %at1, i32 0, <2 x i32> <i32 6, i32 0>, i32 0, i32 0)
  %x2 = add i32 %x, 2
  %at2 = call <2 x i32> @llvm.zgpu.icreate.map2.v2i32.i32(i32 %x2, i32 %y)
  %t2 = call <4 x float> @llvm.zgpu.image.load.v4f32.p1i32.v2i32(i32 addrspace(1)* @picture, <2 x i32> %at2, i32 0, <2 x i32> <i32 6, i32 0>, i32 0, i32 0)
  %x3 = add i32 %x1, 2
  %at3 = call <2 x i32> @llvm.zgpu.icreate.map2.v2i32.i32(i32 %x3, i32 %y)
  %t3 = call <4 x float> @llvm.zgpu.image.load.v4f32.p1i32.v2i32(i32 addrspace(1)* @picture, <2 x i32> %at3, i32 0, <2 x i32> <i32 6, i32 0>, i32 0, i32 0)
  %t5 = call <4 x float> @llvm.zgpu.image.load.v4f32.p1i32.v2i32(i32 addrspace(1)* @other, <2 x i32> %at1, i32 0, <2 x i32> <i32 6, i32 0>, i32 0, i32 0)
  %x6 = add i32 %x, 5
  %at6 = call <2 x i32> @llvm.zgpu.icreate.map2.v2i32.i32(i32 %x6, i32 %y)
  %t6 = call <4 x float> @llvm.zgpu.image.load.v4f32.p1i32.v2i32(i32 addrspace(1)* @picture, <2 x i32> %at6, i32 0, <2 x i32> <i32 6, i32 0>, i32 0, i32 0)
  %e1 = extractelement <4 x float> %t1, i32 1
  %e2 = extractelement <4 x float> %t2, i32 1
  %e3 = extractelement <4 x float> %t3, i32 1
  %e4 = extractelement <4 x float> %t4, i32 1
  %e5 = extractelement <4 x float> %t5, i32 1
  %e6 = extractelement <4 x float> %t6, i32 1
  %s1 = fsub float %e1, %e2
  %s2 = fsub float %s1, %e3
  %s3 = fsub float %s2, %e4
  %s4 = fsub float %s3, %e5
  %s5 = fsub float %s4, %e6
  ret float %s5
}

; Two on each way: the row is read in front of the branch.
; CHECK-LABEL: define float @on_two_ways
; CHECK: gather.4x
; CHECK-NEXT: br i1
; CHECK-NOT: isample
; CHECK: }
define float @on_two_ways(i32 %x, i32 %y, i1 %c) {
  %at0 = call <2 x i32> @llvm.zgpu.icreate.map2.v2i32.i32(i32 %x, i32 %y)
  br i1 %c, label %left, label %right
left:
  %x1 = add i32 %x, 1
  %at1 = call <2 x i32> @llvm.zgpu.icreate.map2.v2i32.i32(i32 %x1, i32 %y)
  %t0 = call <4 x float> @llvm.zgpu.image.load.v4f32.p1i32.v2i32(i32 addrspace(1)* @picture, <2 x i32> %at0, i32 0, <2 x i32> <i32 6, i32 0>, i32 0, i32 0)
  %t1 = call <4 x float> @llvm.zgpu.image.load.v4f32.p1i32.v2i32(i32 addrspace(1)* @picture, <2 x i32> %at1, i32 0, <2 x i32> <i32 6, i32 0>, i32 0, i32 0)
  %l = shufflevector <4 x float> %t0, <4 x float> %t1, <2 x i32> <i32 0, i32 4>
  br label %end
right:
  %x2 = add i32 %x, 2
  %at2 = call <2 x i32> @llvm.zgpu.icreate.map2.v2i32.i32(i32 %x2, i32 %y)
  %t2 = call <4 x float> @llvm.zgpu.image.load.v4f32.p1i32.v2i32(i32 addrspace(1)* @picture, <2 x i32> %at2, i32 0, <2 x i32> <i32 6, i32 0>, i32 0, i32 0)
  %x3 = add i32 %x, 3
  %at3 = call <2 x i32> @llvm.zgpu.icreate.map2.v2i32.i32(i32 %x3, i32 %y)
  %t3 = call <4 x float> @llvm.zgpu.image.load.v4f32.p1i32.v2i32(i32 addrspace(1)* @picture, <2 x i32> %at3, i32 0, <2 x i32> <i32 6, i32 0>, i32 0, i32 0)
  %r = shufflevector <4 x float> %t2, <4 x float> %t3, <2 x i32> <i32 0, i32 4>
  br label %end
end:
  %pair = phi <2 x float> [ %l, %left ], [ %r, %right ]
  %a = extractelement <2 x float> %pair, i32 0
  %b = extractelement <2 x float> %pair, i32 1
  %difference = fsub float %a, %b
  ret float %difference
}

; CHECK: !zgpu.has.image.vectorization.via.gather4x = !{}
!zgpu.symbols.const = !{!0, !1}
!zgpu.read.only.image = !{!2, !3}
!zgpu.aux.sampler.info = !{!4, !5}
!0 = !{i32 addrspace(1)* @picture, i32 16, i32 1, i64 3, i32 0, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
!1 = !{i32 addrspace(1)* @other, i32 16, i32 1, i64 4, i32 0, i32 0, i32 undef, i32 0, i32 0, i32 0, i32 0, i32 0}
!2 = !{i32 addrspace(1)* @picture}
!3 = !{i32 addrspace(1)* @other}
!4 = !{i32 5}
!5 = !{i32 7}
