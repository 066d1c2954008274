; RUN: zgpu-run -run-pass=loop-reroll -reroll-threshold=80 -reroll-aggregate %s | FileCheck %s
; RUN: zgpu-run -run-pass=loop-reroll -reroll-threshold=80 %s | FileCheck %s --check-prefix=APART

; Four rounds write to a stack slot each. The slots become an array.
; APART-NOT: indVar
; CHECK: %AllocaArray = alloca [4 x i32]
; CHECK: %[[SECOND:.*]] = getelementptr inbounds [4 x i32], [4 x i32]* %AllocaArray, i32 0, i32 1
; CHECK: body:
; CHECK: %[[SLOT:.*]] = getelementptr inbounds [4 x i32], [4 x i32]* %AllocaArray, i32 0, i32 %{{.*}}
; CHECK: store i32 %{{.*}}, i32* %[[SLOT]]
; CHECK: exit:
; CHECK: load i32, i32* %[[SECOND]]
define i32 @slots(i32 %x, i32* %p) {
  %s0 = alloca i32
  %s1 = alloca i32
  %s2 = alloca i32
  %s3 = alloca i32
  store i32 %x, i32* %p
  %r0.0 = xor i32 %x, 7
  %r0.1 = mul i32 %r0.0, 7
  %r0.2 = xor i32 %r0.1, 7
  %r0.3 = mul i32 %r0.2, 7
  %r0.4 = xor i32 %r0.3, 7
  %r0.5 = mul i32 %r0.4, 7
  %r0.6 = xor i32 %r0.5, 7
  %r0.7 = mul i32 %r0.6, 7
  %r0.8 = xor i32 %r0.7, 7
  %r0.9 = mul i32 %r0.8, 7
  %r0.10 = xor i32 %r0.9, 7
  %r0.11 = mul i32 %r0.10, 7
  %r0.12 = xor i32 %r0.11, 7
  %r0.13 = mul i32 %r0.12, 7
  %r0.14 = xor i32 %r0.13, 7
  %r0.15 = mul i32 %r0.14, 7
  %r0.16 = xor i32 %r0.15, 7
  %r0.17 = mul i32 %r0.16, 7
  %r0.18 = xor i32 %r0.17, 7
  store i32 %r0.18, i32* %s0
  %r1.0 = xor i32 %x, 7
  %r1.1 = mul i32 %r1.0, 7
  %r1.2 = xor i32 %r1.1, 7
  %r1.3 = mul i32 %r1.2, 7
  %r1.4 = xor i32 %r1.3, 7
  %r1.5 = mul i32 %r1.4, 7
  %r1.6 = xor i32 %r1.5, 7
  %r1.7 = mul i32 %r1.6, 7
  %r1.8 = xor i32 %r1.7, 7
  %r1.9 = mul i32 %r1.8, 7
  %r1.10 = xor i32 %r1.9, 7
  %r1.11 = mul i32 %r1.10, 7
  %r1.12 = xor i32 %r1.11, 7
  %r1.13 = mul i32 %r1.12, 7
  %r1.14 = xor i32 %r1.13, 7
  %r1.15 = mul i32 %r1.14, 7
  %r1.16 = xor i32 %r1.15, 7
  %r1.17 = mul i32 %r1.16, 7
  %r1.18 = xor i32 %r1.17, 7
  store i32 %r1.18, i32* %s1
  %r2.0 = xor i32 %x, 7
  %r2.1 = mul i32 %r2.0, 7
  %r2.2 = xor i32 %r2.1, 7
  %r2.3 = mul i32 %r2.2, 7
  %r2.4 = xor i32 %r2.3, 7
  %r2.5 = mul i32 %r2.4, 7
  %r2.6 = xor i32 %r2.5, 7
  %r2.7 = mul i32 %r2.6, 7
  %r2.8 = xor i32 %r2.7, 7
  %r2.9 = mul i32 %r2.8, 7
  %r2.10 = xor i32 %r2.9, 7
  %r2.11 = mul i32 %r2.10, 7
  %r2.12 = xor i32 %r2.11, 7
  %r2.13 = mul i32 %r2.12, 7
  %r2.14 = xor i32 %r2.13, 7
  %r2.15 = mul i32 %r2.14, 7
  %r2.16 = xor i32 %r2.15, 7
  %r2.17 = mul i32 %r2.16, 7
  %r2.18 = xor i32 %r2.17, 7
  store i32 %r2.18, i32* %s2
  %r3.0 = xor i32 %x, 7
  %r3.1 = mul i32 %r3.0, 7
  %r3.2 = xor i32 %r3.1, 7
  %r3.3 = mul i32 %r3.2, 7
  %r3.4 = xor i32 %r3.3, 7
  %r3.5 = mul i32 %r3.4, 7
  %r3.6 = xor i32 %r3.5, 7
  %r3.7 = mul i32 %r3.6, 7
  %r3.8 = xor i32 %r3.7, 7
  %r3.9 = mul i32 %r3.8, 7
  %r3.10 = xor i32 %r3.9, 7
  %r3.11 = mul i32 %r3.10, 7
  %r3.12 = xor i32 %r3.11, 7
  %r3.13 = mul i32 %r3.12, 7
  %r3.14 = xor i32 %r3.13, 7
  %r3.15 = mul i32 %r3.14, 7
  %r3.16 = xor i32 %r3.15, 7
  %r3.17 = mul i32 %r3.16, 7
  %r3.18 = xor i32 %r3.17, 7
  store i32 %r3.18, i32* %s3
  %r = load i32, i32* %s1
  ret i32 %r
}
