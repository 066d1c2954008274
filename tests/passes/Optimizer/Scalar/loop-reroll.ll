; RUN: zgpu-run -run-pass=loop-unroll,simplifycfg,loop-reroll,mem2reg -reroll-threshold=100 %s | FileCheck %s
; RUN: zgpu-run -run-pass=loop-unroll,simplifycfg,loop-reroll %s | FileCheck %s --check-prefix=SMALL

; Small blocks stay.
; SMALL-NOT: indVar

; Eight rounds with a constant that changes and a sum that goes on. The first store only begins the
; series, so one round stays in front.
; CHECK-LABEL: @rounds
; CHECK:       header:
; CHECK:       icmp slt i32 %{{.*}}, 7
; CHECK:       body:
; CHECK:       %[[PLACE:.*]] = mul i32 %{{.*}}, 3
; CHECK:       %[[INDEX:.*]] = add i32 %[[PLACE]], 4
; CHECK:       getelementptr inbounds [64 x i32], [64 x i32]* %p, i32 0, i32 %[[INDEX]]
; CHECK:       store
; CHECK-NOT:   store
; CHECK:       exit:
; CHECK:       ret i32
define i32 @rounds([64 x i32]* %p, i32 %x, i32 %start) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 1, %entry ], [ %next, %loop ]
  %sum = phi i32 [ %start, %entry ], [ %total, %loop ]
  %place = getelementptr inbounds [64 x i32], [64 x i32]* %p, i32 0, i32 %i
  %v0 = load i32, i32* %place
  %v1 = mul i32 %v0, %x
  %v2 = xor i32 %v1, %v0
  %v3 = mul i32 %v2, %x
  %v4 = xor i32 %v3, %v1
  %v5 = mul i32 %v4, %x
  %v6 = xor i32 %v5, %v2
  %v7 = mul i32 %v6, %x
  %v8 = xor i32 %v7, %v3
  %v9 = mul i32 %v8, %x
  %v10 = xor i32 %v9, %v4
  %v11 = mul i32 %v10, %x
  %v12 = xor i32 %v11, %v5
  %v13 = mul i32 %v12, %x
  %v14 = xor i32 %v13, %v6
  %v15 = mul i32 %v14, %x
  %v16 = xor i32 %v15, %v7
  %total = add i32 %sum, %v16
  store i32 %v16, i32* %place
  %next = add i32 %i, 3
  %more = icmp slt i32 %next, 25
  br i1 %more, label %loop, label %done, !llvm.loop !0
done:
  ret i32 %total
}

; The addresses of a buffer's elements are numbers, too.
; CHECK-LABEL: @addresses
; CHECK:       body:
; CHECK:       %[[PLACE:.*]] = mul i32 %{{.*}}, 4
; CHECK:       %[[INDEX:.*]] = add i32 %[[PLACE]], 8
; CHECK:       inttoptr i32 %[[INDEX]] to i32 addrspace(1)*
; CHECK:       store
; CHECK-NOT:   store
; CHECK:       ret void
define void @addresses(i32 %x) {
entry:
  br label %loop
loop:
  %i = phi i32 [ 4, %entry ], [ %next, %loop ]
  %place = inttoptr i32 %i to i32 addrspace(1)*
  %v0 = load i32, i32 addrspace(1)* %place
  %v1 = mul i32 %v0, %x
  %v2 = xor i32 %v1, %v0
  %v3 = mul i32 %v2, %x
  %v4 = xor i32 %v3, %v1
  %v5 = mul i32 %v4, %x
  %v6 = xor i32 %v5, %v2
  %v7 = mul i32 %v6, %x
  %v8 = xor i32 %v7, %v3
  %v9 = mul i32 %v8, %x
  %v10 = xor i32 %v9, %v4
  %v11 = mul i32 %v10, %x
  %v12 = xor i32 %v11, %v5
  %v13 = mul i32 %v12, %x
  %v14 = xor i32 %v13, %v6
  %v15 = mul i32 %v14, %x
  %v16 = xor i32 %v15, %v7
  %v17 = mul i32 %v16, %x
  %v18 = xor i32 %v17, %v8
  store i32 %v18, i32 addrspace(1)* %place
  %next = add i32 %i, 4
  %more = icmp slt i32 %next, 36
  br i1 %more, label %loop, label %done, !llvm.loop !0
done:
  ret void
}

; Ten rounds that turn a vector: later passes leave one shuffle of them, or none.
; CHECK-LABEL: @moves
; CHECK-NOT:   header:
; CHECK:       ret <4 x i32>
define <4 x i32> @moves(<4 x i32> %v) {
entry:
  %slot = alloca <4 x i32>
  store <4 x i32> %v, <4 x i32>* %slot
  br label %loop
loop:
  %i = phi i32 [ 0, %entry ], [ %next, %loop ]
  %v0 = load <4 x i32>, <4 x i32>* %slot
  %v1 = shufflevector <4 x i32> %v0, <4 x i32> %v, <4 x i32> <i32 1, i32 2, i32 3, i32 0>
  %v2 = shufflevector <4 x i32> %v1, <4 x i32> %v0, <4 x i32> <i32 1, i32 2, i32 3, i32 4>
  %v3 = shufflevector <4 x i32> %v2, <4 x i32> %v1, <4 x i32> <i32 1, i32 2, i32 3, i32 4>
  %v4 = shufflevector <4 x i32> %v3, <4 x i32> %v2, <4 x i32> <i32 1, i32 2, i32 3, i32 4>
  %v5 = shufflevector <4 x i32> %v4, <4 x i32> %v3, <4 x i32> <i32 1, i32 2, i32 3, i32 4>
  %v6 = shufflevector <4 x i32> %v5, <4 x i32> %v4, <4 x i32> <i32 1, i32 2, i32 3, i32 4>
  %v7 = shufflevector <4 x i32> %v6, <4 x i32> %v5, <4 x i32> <i32 1, i32 2, i32 3, i32 4>
  %v8 = shufflevector <4 x i32> %v7, <4 x i32> %v6, <4 x i32> <i32 1, i32 2, i32 3, i32 4>
  %v9 = shufflevector <4 x i32> %v8, <4 x i32> %v7, <4 x i32> <i32 1, i32 2, i32 3, i32 4>
  %v10 = shufflevector <4 x i32> %v9, <4 x i32> %v8, <4 x i32> <i32 1, i32 2, i32 3, i32 4>
  %v11 = shufflevector <4 x i32> %v10, <4 x i32> %v9, <4 x i32> <i32 1, i32 2, i32 3, i32 4>
  %v12 = shufflevector <4 x i32> %v11, <4 x i32> %v10, <4 x i32> <i32 1, i32 2, i32 3, i32 4>
  %v13 = shufflevector <4 x i32> %v12, <4 x i32> %v11, <4 x i32> <i32 1, i32 2, i32 3, i32 4>
  %v14 = shufflevector <4 x i32> %v13, <4 x i32> %v12, <4 x i32> <i32 1, i32 2, i32 3, i32 4>
  %v15 = shufflevector <4 x i32> %v14, <4 x i32> %v13, <4 x i32> <i32 1, i32 2, i32 3, i32 4>
  %v16 = shufflevector <4 x i32> %v15, <4 x i32> %v14, <4 x i32> <i32 1, i32 2, i32 3, i32 4>
  %v17 = shufflevector <4 x i32> %v16, <4 x i32> %v15, <4 x i32> <i32 1, i32 2, i32 3, i32 4>
  %v18 = shufflevector <4 x i32> %v17, <4 x i32> %v16, <4 x i32> <i32 1, i32 2, i32 3, i32 4>
  store <4 x i32> %v18, <4 x i32>* %slot
  %next = add i32 %i, 1
  %more = icmp slt i32 %next, 10
  br i1 %more, label %loop, label %done, !llvm.loop !0
done:
  %result = load <4 x i32>, <4 x i32>* %slot
  ret <4 x i32> %result
}

!0 = distinct !{!0, !1}
!1 = !{!"llvm.loop.unroll.full"}
