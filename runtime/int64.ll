; 64-bit operations that take more than a few instructions. All of them end and give some number when the
; divisor is 0.

declare float @llvm.zgpu.rcp.f32(float)
declare float @llvm.zgpu.mad.f32(float, float, float)
declare float @llvm.zgpu.max.f32(float, float)

; The number as a float, with an error in the last two places.
define internal float @toFloat(i64 %x) alwaysinline {
  %up = lshr i64 %x, 32
  %high = trunc i64 %up to i32
  %low = trunc i64 %x to i32
  %high.float = uitofp i32 %high to float
  %low.float = uitofp i32 %low to float
  %f = call float @llvm.zgpu.mad.f32(float %high.float, float 0x41F0000000000000, float %low.float)
  ret float %f
}

; A float from 1 to below 2^64 as a number. A float has 24 bits, so each step is exact.
define internal i64 @toInteger(float %f) alwaysinline {
  %high.float = fmul float %f, 0x3DF0000000000000
  %high = fptoui float %high.float to i32
  %high.whole = uitofp i32 %high to float
  %rest = call float @llvm.zgpu.mad.f32(float %high.whole, float 0xC1F0000000000000, float %f)
  %low = fptoui float %rest to i32
  %high.long = zext i32 %high to i64
  %low.long = zext i32 %low to i64
  %up = shl i64 %high.long, 32
  %x = or i64 %up, %low.long
  ret i64 %x
}

; Quotient and remainder. Each step takes off as many divisors as a float says that there are at least,
; which leaves a remainder 2^17 times smaller. Small quotients need one or two steps, the largest ones five.
define internal { i64, i64 } @divide(i64 %a, i64 %divisor) alwaysinline {
entry:
  %is.zero = icmp eq i64 %divisor, 0
  %b = select i1 %is.zero, i64 -1, i64 %divisor
  %b.float = call float @toFloat(i64 %b)
  %reciprocal = call float @llvm.zgpu.rcp.f32(float %b.float)
  ; 1 - 2^-18 is more than all errors together.
  %at.most = fmul float %reciprocal, 0x3FEFFFF800000000
  br label %test

test:
  %rest = phi i64 [ %a, %entry ], [ %next.rest, %step ]
  %quotient = phi i64 [ 0, %entry ], [ %next.quotient, %step ]
  %is.done = icmp ult i64 %rest, %b
  br i1 %is.done, label %end, label %step

step:
  %rest.float = call float @toFloat(i64 %rest)
  %estimate = fmul float %rest.float, %at.most
  %at.least.one = call float @llvm.zgpu.max.f32(float %estimate, float 1.000000e+00)
  %part = call i64 @toInteger(float %at.least.one)
  %taken = mul i64 %part, %b
  %next.rest = sub i64 %rest, %taken
  %next.quotient = add i64 %quotient, %part
  br label %test

end:
  %first = insertvalue { i64, i64 } undef, i64 %quotient, 0
  %both = insertvalue { i64, i64 } %first, i64 %rest, 1
  ret { i64, i64 } %both
}

define i64 @long_udiv_vk(i64 %a, i64 %b) alwaysinline {
  %both = call { i64, i64 } @divide(i64 %a, i64 %b)
  %quotient = extractvalue { i64, i64 } %both, 0
  ret i64 %quotient
}

define i64 @long_umod_vk(i64 %a, i64 %b) alwaysinline {
  %both = call { i64, i64 } @divide(i64 %a, i64 %b)
  %rest = extractvalue { i64, i64 } %both, 1
  ret i64 %rest
}

; x when the sign is 0, -x when it is -1.
define internal i64 @withSign(i64 %x, i64 %sign) alwaysinline {
  %flipped = xor i64 %x, %sign
  %result = sub i64 %flipped, %sign
  ret i64 %result
}

define i64 @long_sdiv_vk(i64 %a, i64 %b) alwaysinline {
  %a.sign = ashr i64 %a, 63
  %b.sign = ashr i64 %b, 63
  %a.size = call i64 @withSign(i64 %a, i64 %a.sign)
  %b.size = call i64 @withSign(i64 %b, i64 %b.sign)
  %size = call i64 @long_udiv_vk(i64 %a.size, i64 %b.size)
  %sign = xor i64 %a.sign, %b.sign
  %quotient = call i64 @withSign(i64 %size, i64 %sign)
  ret i64 %quotient
}

define i64 @long_smod_vk(i64 %a, i64 %b) alwaysinline {
  %a.sign = ashr i64 %a, 63
  %b.sign = ashr i64 %b, 63
  %a.size = call i64 @withSign(i64 %a, i64 %a.sign)
  %b.size = call i64 @withSign(i64 %b, i64 %b.sign)
  %size = call i64 @long_umod_vk(i64 %a.size, i64 %b.size)
  %rest = call i64 @withSign(i64 %size, i64 %a.sign)
  ret i64 %rest
}

; The upper 64 bits of the product of unsigned numbers, from the products of their halves.
define i64 @long_mulhi_vk(i64 %a, i64 %b) alwaysinline {
  %a.low = and i64 %a, 4294967295
  %a.high = lshr i64 %a, 32
  %b.low = and i64 %b, 4294967295
  %b.high = lshr i64 %b, 32
  %lows = mul i64 %a.low, %b.low
  %carry = lshr i64 %lows, 32
  %first = mul i64 %a.high, %b.low
  %middle = add i64 %first, %carry
  %middle.low = and i64 %middle, 4294967295
  %middle.high = lshr i64 %middle, 32
  %second = mul i64 %a.low, %b.high
  %other = add i64 %second, %middle.low
  %other.high = lshr i64 %other, 32
  %highs = mul i64 %a.high, %b.high
  %sum = add i64 %highs, %middle.high
  %result = add i64 %sum, %other.high
  ret i64 %result
}

; As unsigned numbers, negative ones are larger by 2^64.
define i64 @long_mulshi_vk(i64 %a, i64 %b) alwaysinline {
  %unsigned = call i64 @long_mulhi_vk(i64 %a, i64 %b)
  %a.sign = ashr i64 %a, 63
  %b.sign = ashr i64 %b, 63
  %of.a = and i64 %a.sign, %b
  %of.b = and i64 %b.sign, %a
  %less = sub i64 %unsigned, %of.a
  %result = sub i64 %less, %of.b
  ret i64 %result
}
