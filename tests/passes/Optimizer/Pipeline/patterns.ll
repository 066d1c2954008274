; RUN: zgpu-run -run-pass=InstPatternMatch %s | FileCheck %s

declare float @llvm.zgpu.max.f32(float, float)
declare float @llvm.zgpu.min.f32(float, float)
declare void @llvm.zgpu.kill(i1)
declare float @llvm.zgpu.dsx.f32(float)
declare i32 @llvm.zgpu.subgroup.ishuffle.i32.i32.i32.i32(i32, i32, i32, i32, i32, i32)
@__tessaly_gShaderLang = constant <4 x i32> <i32 1, i32 15, i32 0, i32 0>

; CHECK-LABEL: define void @clamps
; CHECK: [[A:%.*]] = call float @llvm.zgpu.clamp.f32(float %x)
; CHECK: store float [[A]]
; CHECK: [[M:%.*]] = call float @llvm.zgpu.max.f32(float %x, float 2.500000e-01)
; CHECK-NEXT: [[B:%.*]] = call float @llvm.zgpu.clamp.f32(float [[M]])
; CHECK: store float [[B]]
; max(min(x, 1), 2) is 2, whatever x is.
; CHECK: store float %f
define void @clamps(float %x, float* %to) {
  %a = call float @llvm.zgpu.max.f32(float %x, float -0.0)
  %b = call float @llvm.zgpu.min.f32(float %a, float 1.0)
  store float %b, float* %to
  %c = call float @llvm.zgpu.min.f32(float 1.0, float %x)
  %d = call float @llvm.zgpu.max.f32(float %c, float 0.25)
  store float %d, float* %to
  %e = call float @llvm.zgpu.min.f32(float %x, float 1.0)
  %f = call float @llvm.zgpu.max.f32(float %e, float 2.0)
  store float %f, float* %to
  ret void
}

; The first kill stays behind the derivative, which needs the fragment.
; CHECK-LABEL: define float @kills
; CHECK: call float @llvm.zgpu.dsx.f32
; CHECK-NEXT: [[B:%.*]] = icmp eq i32 %n, 0
; CHECK-NEXT: call void @llvm.zgpu.kill(i1 [[B]])
; CHECK: call void @llvm.zgpu.kill(i1 %a)
; CHECK-NOT: call void @llvm.zgpu.kill
define float @kills(float %x, i32 %n) {
  %a = fcmp olt float %x, 0.5
  %d = call float @llvm.zgpu.dsx.f32(float %x)
  %b = icmp eq i32 %n, 0
  %c = select i1 %a, i1 true, i1 %b
  call void @llvm.zgpu.kill(i1 %c)
  ret float %d
}

; A product is 0 when a factor is, unless it must be computed as it stands.
; CHECK-LABEL: define void @products
; CHECK: [[X:%.*]] = fcmp oeq float %x, 0.000000e+00
; CHECK-NEXT: call void @llvm.zgpu.kill(i1 [[X]])
; CHECK-NEXT: [[Y:%.*]] = fcmp oeq float %y, 0.000000e+00
; CHECK-NEXT: call void @llvm.zgpu.kill(i1 [[Y]])
; CHECK: call void @llvm.zgpu.kill(i1 %exact)
define void @products(float %x, float %y) {
  %xy = fmul reassoc float %x, %y
  %twice = fmul reassoc float %xy, 2.0
  %c = fcmp oeq float %twice, 0.0
  call void @llvm.zgpu.kill(i1 %c)
  %p = fmul float %x, %y
  %exact = fcmp oeq float %p, 0.0
  call void @llvm.zgpu.kill(i1 %exact)
  ret void
}

; Index 5 of a lane is a distance only when all lanes have the same.
; CHECK-LABEL: define i32 @shuffles
; CHECK: ishuffle{{.*}}(i32 %v, i32 8, i32 0, i32 %v, i32 4, i32 %lane)
; CHECK: ishuffle{{.*}}(i32 %v, i32 3, i32 0, i32 %v, i32 0, i32 %lane)
; CHECK: ishuffle{{.*}}(i32 %v, i32 %far, i32 0, i32 %v, i32 5, i32 %lane)
define i32 @shuffles(i32 %v, i32 %lane, i32 %d) {
  %x = xor i32 %lane, 8
  %a = call i32 @llvm.zgpu.subgroup.ishuffle.i32.i32.i32.i32(i32 %v, i32 %x, i32 0, i32 %v, i32 5, i32 %lane)
  %y = add i32 %lane, -3
  %b = call i32 @llvm.zgpu.subgroup.ishuffle.i32.i32.i32.i32(i32 %v, i32 %y, i32 0, i32 %v, i32 5, i32 %lane)
  %odd = mul i32 %lane, %d
  %far = add i32 %lane, %odd
  %c = call i32 @llvm.zgpu.subgroup.ishuffle.i32.i32.i32.i32(i32 %v, i32 %far, i32 0, i32 %v, i32 5, i32 %lane)
  %s = add i32 %a, %b
  %r = add i32 %s, %c
  ret i32 %r
}

; CHECK-LABEL: define float @quotients
; CHECK: [[Z:%.*]] = fdiv arcp float 1.000000e+00, %z
; CHECK: fmul arcp float %x, [[Z]]
; CHECK: fdiv float %y, %z
define float @quotients(float %x, float %y, float %z) {
  %a = fdiv arcp float %x, %z
  %b = fdiv arcp float %y, %z
  %c = fdiv float %y, %z
  %d = fadd float %a, %b
  %e = fadd float %d, %c
  ret float %e
}

!zgpu.subgroupsize = !{!0}
!0 = !{i32 64}

; CHECK-LABEL: define i32 @narrow_product
; CHECK: [[Y:%.*]] = trunc i32 %y to i16
; CHECK-NEXT: [[P:%.*]] = mul i16 %x, [[Y]]
; CHECK-NEXT: [[R:%.*]] = sext i16 [[P]] to i32
; CHECK: [[F:%.*]] = shl i16 %x, 1
; CHECK-NEXT: [[Q:%.*]] = mul i16 [[F]], %x
; CHECK-NEXT: [[S:%.*]] = sext i16 [[Q]] to i32
; CHECK: add i32 [[R]], [[S]]
define i32 @narrow_product(i16 %x, i32 %y) {
  %a = sext i16 %x to i32
  %b = mul i32 %a, %y
  %c = shl i32 %b, 16
  %d = ashr i32 %c, 16
  %e = shl i32 %a, 17
  %f = mul i32 %e, %a
  %g = ashr i32 %f, 16
  %h = add i32 %d, %g
  ret i32 %h
}

; Powers of up to six products. What must be exact stays, as do broken exponents.
; CHECK-LABEL: define float @powers
; CHECK: [[X2:%.*]] = fmul fast float %x, %x
; CHECK-NEXT: [[X4:%.*]] = fmul fast float [[X2]], [[X2]]
; CHECK-NEXT: [[X6:%.*]] = fmul fast float [[X2]], [[X4]]
; CHECK: exp2
; CHECK: exp2
; CHECK: exp2
define float @powers(float %x) {
  %l = call fast float @llvm.log2.f32(float %x)
  %m = fmul fast float %l, 6.0
  %a = call fast float @llvm.exp2.f32(float %m)
  %b = call float @llvm.exp2.f32(float %m)
  %n = fmul fast float %l, 2.5
  %c = call fast float @llvm.exp2.f32(float %n)
  %o = fmul fast float %l, 63.0
  %d = call fast float @llvm.exp2.f32(float %o)
  %ab = fadd float %a, %b
  %abc = fadd float %ab, %c
  %r = fadd float %abc, %d
  ret float %r
}

declare float @llvm.log2.f32(float)
declare float @llvm.exp2.f32(float)

; Lanes that agree in three values are found at once. A word that somebody else reads keeps its match.
; CHECK-LABEL: define void @matches
; CHECK: [[V:%.*]] = insertelement <3 x i32> {{%.*}}, i32 %z, i64 2
; CHECK-NEXT: [[M:%.*]] = call <4 x i32> @llvm.zgpu.subgroup.wavematch.int.v3i32(<3 x i32> [[V]])
; CHECK-NEXT: [[W0:%.*]] = extractelement <4 x i32> [[M]], i64 0
; CHECK-NEXT: [[W1:%.*]] = extractelement <4 x i32> [[M]], i64 1
; CHECK-NEXT: [[N:%.*]] = call <4 x i32> @llvm.zgpu.subgroup.wavematch.int.i32(i32 %z)
; CHECK: and i32 [[W0]], {{%.*}}
; CHECK: store i32 [[W1]]
define void @matches(<2 x i32> %xy, i32 %z, i32* %to) {
  %a = call <4 x i32> @llvm.zgpu.subgroup.wavematch.int.v2i32(<2 x i32> %xy)
  %a0 = extractelement <4 x i32> %a, i32 0
  %a1 = extractelement <4 x i32> %a, i32 1
  %b = call <4 x i32> @llvm.zgpu.subgroup.wavematch.int.i32(i32 %z)
  %b0 = extractelement <4 x i32> %b, i32 0
  %b1 = extractelement <4 x i32> %b, i32 1
  %c = call <4 x i32> @llvm.zgpu.subgroup.wavematch.int.i32(i32 %z)
  %c0 = extractelement <4 x i32> %c, i32 0
  store i32 %c0, i32* %to
  %ab0 = and i32 %a0, %b0
  %ab1 = and i32 %b1, %a1
  %abc = and i32 %ab0, %c0
  store i32 %abc, i32* %to
  store i32 %ab1, i32* %to
  ret void
}
declare <4 x i32> @llvm.zgpu.subgroup.wavematch.int.v2i32(<2 x i32>)
declare <4 x i32> @llvm.zgpu.subgroup.wavematch.int.i32(i32)
