/*
 * Checks the emulated arithmetic on floats, halves and integers, and the unit that evaluates
 * exponentials, logarithms, roots and sines, against results written down in advance. Most
 * comparisons are exact and many are made on bit patterns, so that signs of zeros, NaNs and
 * flushed denormals count. One test instead sweeps a range of inputs and allows a small relative
 * error against the C++ library.
 */
#include "Foundation/MathEmulation.h"
#include "Foundation/TranscendentalUnit.h"
#include "llvm/ADT/bit.h"
#include <cmath>
#include <gtest/gtest.h>
#include <limits>

using namespace llvm;

namespace zgpu {

static constexpr float NaN = std::numeric_limits<float>::quiet_NaN();
static constexpr float Inf = std::numeric_limits<float>::infinity();
static constexpr float Tiny = std::numeric_limits<float>::denorm_min();

// Tells -0.0 from 0.0 and lets a NaN equal itself, neither of which == does on floats.
static uint32_t bits(float X) { return bit_cast<uint32_t>(X); }

TEST(MathEmulation, FunctionsOnFloats) {
  // With Saturate set, rcpF32 clamps to 0..1: 1 / 0 is infinity and becomes 1, 1 / -0.0 is
  // -infinity and becomes 0. exp2F32 still gives 1024, so the flag has no effect there. The floor
  // of -Tiny is -0.0 and not -1, because a denormal input counts as a zero of its sign. 0.49999997
  // is the float just below 0.5: adding 0.5 and taking the floor would round the sum to 1.
  struct {
    float (*Function)(bool, float);
    bool Saturate;
    float X, Result;
  } Cases[] = {
      {floorF32, false, -Tiny, -0.0f},
      {ceilF32, false, Tiny, 0},
      {floorF32, false, -1.5f, -2},
      {roundEvenF32, false, 2.5f, 2},
      {roundEvenF32, false, 3.5f, 4},
      {roundEvenF32, false, 0.49999997f, 0},
      {roundAwayF32, false, -2.5f, -3},
      {truncF32, false, -2.5f, -2},
      {signF32, false, NaN, 0},
      {signF32, false, -0.0f, -0.0f},
      {signF32, false, -3, -1},
      {rcpF32, false, -0.0f, -Inf},
      {rcpF32, true, 0, 1},
      {rcpF32, true, -0.0f, 0},
      {rsqF32, false, 4, 0.5f},
      {log2F32, false, 0, -Inf},
      {log2F32, false, 8, 3},
      {sqrtF32, true, 9, 1},
      {exp2F32, true, 10, 1024},
  };
  for (auto &Case : Cases)
    EXPECT_EQ(bits(Case.Result), bits(Case.Function(Case.Saturate, Case.X)))
        << "case " << &Case - Cases;
  // Both must be +0 with no bit set; a result of -0.0 would pass a comparison with ==.
  EXPECT_EQ(0u, bits(saturateF32(NaN)));
  EXPECT_EQ(0u, bits(saturateF32(-0.0f)));
}

TEST(MathEmulation, FloatsBecomeHalves) {
  // The largest half is 65504, 0x7BFF. 65520 lies midway between it and 65536, so rounding to even
  // gives infinity, 0x7C00, while 65519 stays at 0x7BFF. Directed roundings stop at the largest
  // half when they lead toward zero: RoundUp takes -65536 to 0xFBFF, and RoundDown takes it to
  // -infinity, 0xFC00.
  struct {
    uint32_t Rounding;
    float X;
    // Flushed has zeros in place of denormal halves, which count units of 2^-24. 2^-20 is 16
    // units, so Kept is 0x0010, and 1.5 units round up to 2. 2047.9 * 2^-25 is 1023.95 units and
    // rounds to 1024, which is the normal half 0x0400 and therefore isn't flushed.
    uint16_t Flushed, Kept;
  } Cases[] = {
      {RoundTowardZero, 65536, 0x7BFF, 0x7BFF},
      {RoundNearestEven, 65519, 0x7BFF, 0x7BFF},
      {RoundNearestEven, 65520, 0x7C00, 0x7C00},
      {RoundUp, -65536, 0xFBFF, 0xFBFF},
      {RoundDown, -65536, 0xFC00, 0xFC00},
      {RoundAway, 2047.5f, 0x6800, 0x6800},
      {7, 65536, 0, 0}, // no such rounding
      {RoundTowardZero, 0.7f, 0x3999, 0x3999},
      {RoundNearestEven, 0.7f, 0x399A, 0x399A},
      {RoundTowardZero, std::ldexp(1.0f, -20), 0, 0x0010},
      {RoundNearestEven, std::ldexp(2047.9f, -25), 0x0400, 0x0400}, // up to the smallest normal one
      {RoundUp, std::ldexp(1.5f, -25), 0, 0},                       // too small for any rounding
      {RoundUp, std::ldexp(1.5f, -24), 0, 0x0002},
      {RoundNearestEven, -NaN, 0x7E00, 0x7E00},
  };
  for (auto &Case : Cases) {
    EXPECT_EQ(Case.Flushed, makeHalf(Case.Rounding, Case.X).Bits) << "case " << &Case - Cases;
    EXPECT_EQ(Case.Kept, makeHalfKeepDenormals(Case.Rounding, Case.X).Bits)
        << "case " << &Case - Cases;
  }
  // 0xFE01 is a NaN with its sign and a low bit set. Neither survives: the float is the plain
  // positive quiet NaN.
  EXPECT_EQ(0x7FC00000u, bits(halfBitsToFloat(0xFE01)));
  // Ends before 0x7C00, infinity, and so covers zero, the denormals and the positive normal
  // halves. ASSERT_EQ leaves at the first mismatch instead of reporting up to 31744 of them.
  for (uint32_t Bits = 0; Bits != 0x7C00; ++Bits) // each half is a float, and comes back
    ASSERT_EQ(Bits, makeHalfKeepDenormals(RoundTowardZero, halfBitsToFloat(Bits)).Bits);

  // 1 / 17 is 1.88235 * 2^-5, with a fraction of 903.53 / 1024. 0x2B87 holds 903, so the quotient
  // is cut off; the nearest half would be 0x2B88.
  EXPECT_EQ(0x2B87, rcpHalf(makeHalf(RoundTowardZero, 17), false).Bits);
  EXPECT_EQ(0x8000, signHalf(EmulatedHalf(0x8000), false).Bits);
}

TEST(MathEmulation, Conversions) {
  EXPECT_EQ(-2, f32ToS32(RoundNearestEven, -2.5f));
  // 2^23 + 1 is odd, and floats are 1 apart here. Rounding by adding 0.5 would meet a tie and give
  // 8388610.
  EXPECT_EQ(8388609, f32ToS32(RoundNearestEven, 8388609.0f));
  // As a float the literal is 2^31, one more than fits, so the result is clamped.
  EXPECT_EQ(INT32_MAX, f32ToS32(RoundNearestEven, 2147483647.0f));
  EXPECT_EQ(INT32_MIN, f32ToS32(RoundTowardZero, -Inf));
  EXPECT_EQ(-3, f32ToS32(RoundDown, -2.5f));
  // A rounding that doesn't exist gives this fixed pattern, where makeHalf gives 0.
  EXPECT_EQ(int32_t(0xCDCDCDCD), f32ToS32(7, 1));
  EXPECT_EQ(0u, f32ToU32(RoundTowardZero, -5));
  EXPECT_EQ(UINT32_MAX, f32ToU32(RoundTowardZero, 5e9f));
  EXPECT_EQ(-32768, halfToS16(RoundTowardZero, EmulatedHalf(0xFBFF)));
  EXPECT_EQ(65504, halfToU16(RoundTowardZero, EmulatedHalf(0x7BFF)));

  EXPECT_EQ(-2147483648.0f, s32ToF32(INT32_MIN, RoundTowardZero));
  // Above 2^24 = 16777216 floats are 2 apart, so 16777217 is a tie. RoundUp goes to 16777218, but
  // for the negative value it goes toward zero, to -16777216.
  EXPECT_EQ(16777218.0f, s32ToF32(16777217, RoundUp));
  EXPECT_EQ(-16777216.0f, s32ToF32(-16777217, RoundUp));
  EXPECT_EQ(16777216.0f, u32ToF32(16777217, RoundNearestEven));
  EXPECT_EQ(4294967296.0f, u32ToF32(UINT32_MAX, RoundNearestEven));

  EXPECT_EQ(0x7BFF, s32ToHalf(65519, RoundNearestEven).Bits);
  EXPECT_EQ(0x7C00, s32ToHalf(65520, RoundNearestEven).Bits);
  EXPECT_EQ(0x7BFF, u32ToHalf(70000, RoundTowardZero).Bits);
  // From 2048 on halves are 2 apart, so -2049 goes down to -2050, 0xE801.
  EXPECT_EQ(0xE801, s16ToHalf(-2049, RoundDown).Bits);

  // The flag clamps to the range of the target, where a negative value becomes 0 if it is
  // unsigned. Without it the low bits stay: 70000 - 65536 = 4464.
  EXPECT_EQ(65535, s32ToU16(70000, true));
  EXPECT_EQ(70000 - 65536, s32ToU16(70000, false));
  EXPECT_EQ(0u, s16ToU32(-1, true));
  EXPECT_EQ(UINT32_MAX, s16ToU32(-1, false));
  EXPECT_EQ(32767, u32ToS16(UINT32_MAX, true));
}

TEST(TranscendentalUnit, HasTheBitsOfTheHardware) {
  struct {
    float X;
    // -126 gives the smallest normal float, 0x00800000; at -126.5 the result would be denormal and
    // is 0. From 128 on it is infinity, and a NaN loses its sign.
    uint32_t Result;
  } Cases[] = {{0.5f, 0x3FB504F3},    {-0.1f, 0x3F6EDB40}, {-126, 0x00800000}, {-126.5f, 0},
               {127.99f, 0x7F7E3B37}, {128, 0x7F800000},   {Tiny, 0x3F800000}, {-NaN, 0x7FC00000},
               {1, 0x40000000},       {-1, 0x3F000000},    {10, 0x44800000},   {-Inf, 0}};
  for (auto &Case : Cases)
    EXPECT_EQ(Case.Result, EfuEmulator::evaluate(EfuEmulator::Exp2, bits(Case.X))) << Case.X;
}

TEST(TranscendentalUnit, ComesCloseToTheFunctions) {
  struct {
    EfuEmulator::Operation Op;
    // Works in double, so that the error of the expected value is far below the tolerance.
    // SineCore takes its angle in units of pi / 4.
    double (*Function)(double);
  } Cases[] = {
      {EfuEmulator::Exp2, [](double X) { return std::exp2(X); }},
      {EfuEmulator::Reciprocal, [](double X) { return 1 / X; }},
      {EfuEmulator::ReciprocalSquareRoot, [](double X) { return 1 / std::sqrt(X); }},
      {EfuEmulator::SquareRoot, [](double X) { return std::sqrt(X); }},
      {EfuEmulator::Log2, [](double X) { return std::log2(X); }},
      {EfuEmulator::Sine, [](double X) { return std::sin(X); }},
      {EfuEmulator::Cosine, [](double X) { return std::cos(X); }},
      {EfuEmulator::SineCore, [](double X) { return std::sin(X * M_PI / 4); }},
  };
  // Steps by a factor rather than a sum, so small and large inputs are covered alike: about 2500
  // points from 0.01 to 100.
  for (auto &Case : Cases)
    for (float X = 0.01f; X < 100; X *= 1.0037f) {
      double Expected = Case.Function(X);
      float Result = bit_cast<float>(EfuEmulator::evaluate(Case.Op, bits(X)));
      // The quotient measures relative error; 3e-7 is about 2.5 * 2^-23.
      ASSERT_NEAR(1, Result / Expected, 3e-7) << Case.Op << " of " << X;
    }

  struct {
    EfuEmulator::Operation Op;
    // Packed operations treat the upper and lower 16 bits as separate halves. 0x44008000 is 4 and
    // -0.0, whose reciprocal square roots are 0.5 (0x3800) and -infinity (0xFC00). For 0xCC00CB00,
    // 2^-16 would be a denormal half and is 0, while 2^-14 is the smallest normal one, 0x0400.
    uint32_t X, Result;
  } Special[] = {
      {EfuEmulator::Reciprocal, 0x80000000, 0xFF800000},
      {EfuEmulator::Reciprocal, bits(0.25f), bits(4)},
      {EfuEmulator::Reciprocal, 0x7F000001, 0}, // the result would be denormal
      {EfuEmulator::Reciprocal, 0xFF800000, 0x80000000},
      {EfuEmulator::ReciprocalSquareRoot, bits(-1), 0x7FC00000},
      {EfuEmulator::ReciprocalSquareRoot, 0x80000000, 0xFF800000},
      {EfuEmulator::ReciprocalSquareRoot, 0x7F800000, 0},
      {EfuEmulator::SquareRoot, 0x80000000, 0x80000000},
      {EfuEmulator::SquareRoot, bits(16), bits(4)},
      {EfuEmulator::Log2, 0x80000000, 0xFF800000},
      {EfuEmulator::Cosine, 0x80000000, bits(1)},
      {EfuEmulator::PackedReciprocalSquareRoot, 0x44008000, 0x3800FC00},
      {EfuEmulator::PackedExp2, 0xCC00CB00, 0x00000400},
      {EfuEmulator::PackedExp2, 0x4C008000, 0x7C003C00},
      {EfuEmulator::PackedLog2, 0x48003C00, 0x42000000},
  };
  for (auto &Case : Special)
    EXPECT_EQ(Case.Result, EfuEmulator::evaluate(Case.Op, Case.X)) << "case " << &Case - Special;
}

} // namespace zgpu
