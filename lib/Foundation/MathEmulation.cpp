/*
 * Folds arithmetic on constant floats, halves and integers. shiftAndRound rounds what is stored
 * into a half and 32-bit integers that become floats; getHalfOverflow chooses what a half becomes
 * when the value is too large. As a rule, functions of halves widen their operands to float, which
 * is exact, compute there and narrow the result through storeHalf. Conversions to integer settle
 * NaNs and the range first and look at the rounding code afterwards. Nothing is kept between
 * calls, but multiplyAddF32 also depends on the chip that is compiled for.
 */
#include "Foundation/MathEmulation.h"
#include "Foundation/Chips.h"
#include "Foundation/TranscendentalUnit.h"
#include "llvm/ADT/bit.h"
#include "llvm/Support/MathExtras.h"
#include <algorithm>
#include <cmath>
#include <limits>

using namespace llvm;

namespace zgpu {

static constexpr float Infinity = std::numeric_limits<float>::infinity();
static constexpr uint16_t HalfSign = 0x8000, HalfInfinity = 0x7C00, HalfNaN = 0x7E00,
                          LargestHalf = 0x7BFF;

//===----------------------------------------------------------------------===//
// Rounding
//===----------------------------------------------------------------------===//

/// Value without its low Dropped bits, rounded. Value is the magnitude of a number.
static uint32_t shiftAndRound(uint64_t Value, unsigned Dropped, uint32_t Rounding,
                              bool IsNegative) {
  // The result can be one bit wider than Kept, as when 0x7FF rounds to 0x800. Callers must let
  // that carry through.
  uint64_t Kept = Value >> Dropped, Rest = Value & ((1ull << Dropped) - 1);
  uint64_t Half = Dropped ? 1ull << (Dropped - 1) : 0;
  switch (Rounding) {
  case RoundNearestEven:
    // 10 with two bits dropped leaves Kept 2 and Rest 2, a tie, and stays at the even 2; 14 leaves
    // Kept 3 and becomes 4. When nothing is dropped, Rest and Half are both 0, and the test of
    // Rest keeps an odd value from being raised.
    return Kept + (Rest > Half || (Rest && Rest == Half && Kept & 1));
  case RoundUp:
    // Up is toward positive infinity, so a negative magnitude is only cut off: 2.5 becomes 3, but
    // -2.5 becomes -2.
    return Kept + (Rest && !IsNegative);
  case RoundDown:
    return Kept + (Rest && IsNegative);
  case RoundAway:
    return Kept + (Rest != 0);
  default:
    return Kept;
  }
}

/// What a value beyond the largest half becomes.
static uint16_t getHalfOverflow(uint32_t Rounding, bool IsNegative) {
  uint16_t Sign = IsNegative ? HalfSign : 0;
  switch (Rounding) {
  case RoundTowardZero:
    return Sign | LargestHalf;
  case RoundNearestEven:
  case RoundAway:
    return Sign | HalfInfinity;
  case RoundUp:
    // -70000 stops at -65504, the next half above it, while 70000 goes on to infinity.
    return Sign | (IsNegative ? LargestHalf : HalfInfinity);
  case RoundDown:
    return Sign | (IsNegative ? HalfInfinity : LargestHalf);
  default:
    return Sign;
  }
}

//===----------------------------------------------------------------------===//
// Half precision
//===----------------------------------------------------------------------===//

void EmulatedHalf::setFromFloat(bool KeepDenormals, float Value) {
  uint32_t Word = bit_cast<uint32_t>(Value);
  bool IsNegative = Word >> 31;
  uint32_t Exponent = Word >> 23 & 0xFF, Significand = 0x800000 | (Word & 0x7FFFFF);
  uint16_t Sign = IsNegative ? HalfSign : 0;

  // Exponents as a float stores them, with a bias of 127: 127 - 14 = 113. Whatever is below
  // FirstDenormal becomes a signed zero under each rounding code, RoundUp and RoundAway included.
  constexpr uint32_t FirstNormal = 113;        // 2^-14
  constexpr uint32_t FirstDenormal = 103;      // 2^-24
  constexpr uint32_t FirstTooLarge = 127 + 16; // 2^16
  // In the normal case the leading bit of the significand counts as one step of the exponent: 1.0
  // gives 0x400 + (14 << 10) = 0x3C00. The carry also works at the top: 65520 to nearest even
  // gives 0x800 + 0x7400, which is infinity.
  if (std::isnan(Value))
    Bits = HalfNaN;
  else if (std::isinf(Value))
    Bits = Sign | HalfInfinity;
  else if (Exponent < FirstDenormal)
    Bits = Sign;
  else if (Exponent >= FirstTooLarge)
    Bits = getHalfOverflow(Rounding, IsNegative);
  else if (Exponent >= FirstNormal) // a carry out of the fraction raises the exponent by itself
    Bits = Sign | (shiftAndRound(Significand, 13, Rounding, IsNegative) +
                   ((Exponent - FirstNormal) << 10));
  else {
    // The fraction counts units of 2^-24: 2^-15 has exponent 112, loses 14 bits and leaves 0x200.
    // At most 23 of the 24 bits are dropped.
    uint16_t Fraction =
        shiftAndRound(Significand, 13 + FirstNormal - Exponent, Rounding, IsNegative);
    bool IsNormal = Fraction == 0x400; // it was rounded up to the smallest one
    Bits = Sign | (KeepDenormals || IsNormal ? Fraction : 0);
  }
}

float EmulatedHalf::toFloat() const {
  float Sign = Bits & HalfSign ? -1.0f : 1.0f;
  int Exponent = Bits >> 10 & 0x1F, Fraction = Bits & 0x3FF;
  if (Exponent == 0x1F)
    return Fraction ? std::numeric_limits<float>::quiet_NaN() : Sign * Infinity;
  if (!Exponent)
    return Sign * std::ldexp(float(Fraction), -24);
  // 25 is the bias of 15 and the 10 bits of the fraction: 0x3C00 gives 1024 * 2^-10 = 1.
  return Sign * std::ldexp(float(0x400 | Fraction), Exponent - 25);
}

EmulatedHalf makeHalf(uint32_t Rounding, float Value) {
  EmulatedHalf Half(0, Rounding);
  Half.setFromFloat(false, Value);
  return Half;
}

EmulatedHalf makeHalfKeepDenormals(uint32_t Rounding, float Value) {
  EmulatedHalf Half(0, Rounding);
  Half.setFromFloat(true, Value);
  return Half;
}

//===----------------------------------------------------------------------===//
// Functions of single floats
//===----------------------------------------------------------------------===//

float flushDenormal(float X) {
  return std::fpclassify(X) == FP_SUBNORMAL ? std::copysign(0.0f, X) : X;
}

// A NaN and -0 fail both comparisons and so end at +0. std::clamp would let both of them through.
float saturateF32(float X) { return X > 1 ? 1.0f : X > 0 ? X : 0.0f; }

static float clampIf(bool Saturate, float X) { return Saturate ? saturateF32(X) : X; }

float addF32(bool Saturate, float A, float B) { return clampIf(Saturate, A + B); }

bool roundsProductsWithSums() {
  return getTargetFeatureFlag(ChipFlag::ZF_HAS_QUAIL_ENCODING) ||
         getTargetFeatureFlag(ChipFlag::ZF_HAS_ORIOLE1_ENCODING);
}

float multiplyAddF32(float A, float B, float C) {
  if (roundsProductsWithSums())
    return std::fma(A, B, C);
  // With A = B = 1 + 2^-12 and C = -(1 + 2^-11), the product loses its last 2^-24 here and the sum
  // is 0, while std::fma gives 2^-24. The product has its own statement because a compiler may
  // fuse the two steps of one expression.
  const float Product = A * B;
  return Product + C;
}

float signF32(bool Saturate, float X) {
  return clampIf(Saturate, X > 0 ? 1.0f : X < 0 ? -1.0f : X == 0 ? X : 0.0f);
}
float truncF32(bool Saturate, float X) { return clampIf(Saturate, std::trunc(X)); }
// Without the flush a negative denormal would have the floor -1, and in ceilF32 a positive one the
// ceiling 1. truncF32 and the functions that round to nearest make a signed zero of denormals
// anyway.
float floorF32(bool Saturate, float X) { return clampIf(Saturate, std::floor(flushDenormal(X))); }
float ceilF32(bool Saturate, float X) { return clampIf(Saturate, std::ceil(flushDenormal(X))); }
float roundAwayF32(bool Saturate, float X) { return clampIf(Saturate, std::round(X)); }

float roundEvenF32(bool Saturate, float X) {
  // std::round takes halves away from zero, so only these are handled by hand: 2.5 has the even
  // Floor 2 and stays there, 3.5 has Floor 3 and becomes 4. An infinity gives a NaN as the
  // difference and goes on to std::round, which returns it.
  float Magnitude = std::fabs(X), Floor = std::floor(Magnitude);
  if (Magnitude - Floor == 0.5f) // so it is small enough for an integer
    return clampIf(Saturate, std::copysign(Floor + (int64_t(Floor) & 1), X));
  return clampIf(Saturate, std::round(X));
}

// 1 / 0 is an infinity with the sign of the zero, which Saturate turns into 1 or 0.
float rcpF32(bool Saturate, float X) { return clampIf(Saturate, 1.0f / X); }
float rsqF32(bool Saturate, float X) { return clampIf(Saturate, 1.0f / std::sqrt(X)); }
float sinF32(bool Saturate, float X) { return clampIf(Saturate, std::sin(X)); }
float cosF32(bool Saturate, float X) { return clampIf(Saturate, std::cos(X)); }
float log2F32(bool Saturate, float X) { return clampIf(Saturate, std::log2(X)); }
float sqrtF32(bool Saturate, float X) { return clampIf(Saturate, std::sqrt(X)); }

float exp2F32(bool, float X) {
  return bit_cast<float>(EfuEmulator::evaluate(EfuEmulator::Exp2, bit_cast<uint32_t>(X)));
}

/// A function in half precision computes in single precision and stores the result.
static EmulatedHalf storeHalf(float Result) { return makeHalf(RoundTowardZero, Result); }

// 60000 + 60000 gives 65504 and not infinity, because storeHalf rounds toward zero. Only a result
// that is infinite as a float stays infinite.
EmulatedHalf addHalf(EmulatedHalf A, EmulatedHalf B, bool Saturate) {
  return storeHalf(addF32(Saturate, A.toFloat(), B.toFloat()));
}
EmulatedHalf signHalf(EmulatedHalf X, bool Saturate) {
  // A zero comes back as it is, with its sign and its own rounding code, and never reaches the
  // clamp.
  return X.toFloat() == 0 ? X : storeHalf(signF32(Saturate, X.toFloat()));
}
EmulatedHalf truncHalf(EmulatedHalf X, bool Saturate) {
  return storeHalf(truncF32(Saturate, X.toFloat()));
}
EmulatedHalf floorHalf(EmulatedHalf X, bool Saturate) {
  return storeHalf(floorF32(Saturate, X.toFloat()));
}
EmulatedHalf ceilHalf(EmulatedHalf X, bool Saturate) {
  return storeHalf(ceilF32(Saturate, X.toFloat()));
}
EmulatedHalf roundAwayHalf(EmulatedHalf X, bool Saturate) {
  return storeHalf(roundAwayF32(Saturate, X.toFloat()));
}
EmulatedHalf roundEvenHalf(EmulatedHalf X, bool Saturate) {
  return storeHalf(roundEvenF32(Saturate, X.toFloat()));
}
EmulatedHalf rcpHalf(EmulatedHalf X, bool Saturate) {
  return storeHalf(rcpF32(Saturate, X.toFloat()));
}
EmulatedHalf rsqHalf(EmulatedHalf X, bool Saturate) {
  return storeHalf(rsqF32(Saturate, X.toFloat()));
}
EmulatedHalf sinHalf(EmulatedHalf X, bool Saturate) {
  return storeHalf(sinF32(Saturate, X.toFloat()));
}
EmulatedHalf cosHalf(EmulatedHalf X, bool Saturate) {
  return storeHalf(cosF32(Saturate, X.toFloat()));
}
EmulatedHalf log2Half(EmulatedHalf X, bool Saturate) {
  return storeHalf(log2F32(Saturate, X.toFloat()));
}
EmulatedHalf exp2Half(EmulatedHalf X, bool Saturate) {
  // Unlike exp2F32, this clamps, and it takes the host's function.
  return storeHalf(clampIf(Saturate, std::exp2(X.toFloat())));
}
EmulatedHalf sqrtHalf(EmulatedHalf X, bool Saturate) {
  return storeHalf(sqrtF32(Saturate, X.toFloat()));
}

//===----------------------------------------------------------------------===//
// From float to integer
//===----------------------------------------------------------------------===//

/// What the conversions give for a rounding code that they don't know.
static constexpr uint32_t UnknownRounding = 0xCDCDCDCD;

/// X as an integer in a double, which holds all 32-bit ones. Known is false for an unknown code.
static double roundToInteger(uint32_t Rounding, float X, bool &Known) {
  Known = true;
  switch (Rounding) {
  case RoundTowardZero:
    return std::trunc(X);
  case RoundNearestEven:
    return roundEvenF32(false, X);
  case RoundUp:
    return std::ceil(X);
  case RoundDown:
    return std::floor(X);
  default:
    // RoundAway ends here, too, so f32ToS32 gives UnknownRounding for it.
    Known = false;
    return 0;
  }
}

int32_t f32ToS32(uint32_t Rounding, float X) {
  if (std::isnan(X))
    return 0;
  // Compared as double, since a float can't hold 2147483647. The largest float that gets past is
  // 2147483520, already an integer, so no rounding leaves the range and the cast below is defined.
  // A value out of range gives its limit even when the code is unknown.
  if (std::fabs(double(X)) >= 2147483647.0)
    return X > 0 ? INT32_MAX : INT32_MIN;
  bool Known;
  double Result = roundToInteger(Rounding, X, Known);
  return Known ? int32_t(Result) : int32_t(UnknownRounding);
}

uint32_t f32ToU32(uint32_t Rounding, float X) {
  // The sign alone decides: -0.5 gives 0 under RoundDown, too, and no negative double reaches the
  // cast.
  if (std::isnan(X) || std::signbit(X))
    return 0;
  if (double(X) >= 4294967295.0)
    return UINT32_MAX;
  bool Known;
  double Result = roundToInteger(Rounding, X, Known);
  return Known ? uint32_t(Result) : UnknownRounding;
}

int16_t halfToS16(uint32_t Rounding, EmulatedHalf X) {
  // UnknownRounding is clamped like any other result: it is negative here and becomes -32768, and
  // in halfToU16 it becomes 65535.
  return std::clamp<int32_t>(f32ToS32(Rounding, X.toFloat()), INT16_MIN, INT16_MAX);
}

uint16_t halfToU16(uint32_t Rounding, EmulatedHalf X) {
  return std::min<uint32_t>(f32ToU32(Rounding, X.toFloat()), UINT16_MAX);
}

//===----------------------------------------------------------------------===//
// From integer to float
//===----------------------------------------------------------------------===//

static float magnitudeToF32(uint32_t Magnitude, bool IsNegative, uint32_t Rounding) {
  if (!Magnitude)
    return 0;
  // A float holds 24 bits. 16777217 needs 25, so one is dropped: nearest even goes back to
  // 16777216, RoundUp goes on to 16777218. At most 2^24 comes out of shiftAndRound, so neither the
  // cast nor ldexp rounds again.
  unsigned Width = 32 - countLeadingZeros(Magnitude), Dropped = Width > 24 ? Width - 24 : 0;
  // shiftAndRound knows this code, but conversions from integers cut off for it, as for unknown
  // ones.
  if (Rounding == RoundAway)
    Rounding = RoundTowardZero;
  float Result =
      std::ldexp(float(shiftAndRound(Magnitude, Dropped, Rounding, IsNegative)), Dropped);
  return IsNegative ? -Result : Result;
}

// The unsigned subtraction gives 2147483648 for INT32_MIN, where negating the int would overflow.
static uint32_t getMagnitude(int32_t X) { return X < 0 ? 0u - uint32_t(X) : uint32_t(X); }

float s32ToF32(int32_t X, uint32_t Rounding) {
  return magnitudeToF32(getMagnitude(X), X < 0, Rounding);
}
float u32ToF32(uint32_t X, uint32_t Rounding) { return magnitudeToF32(X, false, Rounding); }
float s16ToF32(int16_t X) { return X; }
float u16ToF32(uint16_t X) { return X; }

EmulatedHalf s32ToHalf(int32_t X, uint32_t Rounding) {
  uint32_t Magnitude = getMagnitude(X);
  bool IsNegative = X < 0;
  uint16_t Sign = IsNegative ? HalfSign : 0;
  // 65504 is the largest half, and the next step would be 65536. 65520 lies in the middle, where
  // nearest even goes to infinity.
  constexpr uint32_t FirstTooLarge = 65505, FirstRoundedToInfinity = 65520;
  if (!Magnitude)
    return EmulatedHalf(0);
  if (Magnitude >= FirstTooLarge) {
    if (Rounding == RoundNearestEven && Magnitude < FirstRoundedToInfinity)
      return EmulatedHalf(Sign | LargestHalf);
    // RoundAway gives a signed zero, as getHalfOverflow does for unknown codes.
    return EmulatedHalf(Rounding == RoundAway ? Sign : getHalfOverflow(Rounding, IsNegative));
  }
  // A half holds 11 bits. 2049 drops one and ties to 2048, while 2051 goes to 2052. From below
  // 65505, rounding ends at 65504 at most, so no infinity arises here.
  unsigned Width = 32 - countLeadingZeros(Magnitude), Dropped = Width > 11 ? Width - 11 : 0;
  if (Rounding == RoundAway)
    Rounding = RoundTowardZero;
  uint32_t Significand = shiftAndRound(Magnitude, Dropped, Rounding, IsNegative);
  // By now the value is exact in half precision.
  EmulatedHalf Half = makeHalf(RoundTowardZero, float(Significand << Dropped));
  // makeHalf saw only the magnitude; the sign had its say in the rounding before.
  Half.Bits |= Sign;
  return Half;
}

EmulatedHalf u32ToHalf(uint32_t X, uint32_t Rounding) {
  // A larger value would turn negative as an int32_t. The cap doesn't change the result, since
  // everything from 65520 on is treated alike.
  return s32ToHalf(std::min<uint32_t>(X, INT32_MAX), Rounding);
}
EmulatedHalf s16ToHalf(int16_t X, uint32_t Rounding) { return s32ToHalf(X, Rounding); }
EmulatedHalf u16ToHalf(uint16_t X, uint32_t Rounding) { return s32ToHalf(X, Rounding); }

//===----------------------------------------------------------------------===//
// From integer to integer
//===----------------------------------------------------------------------===//

/// X as a To. Saturate takes the nearest value that fits instead of the low bits.
template <typename To, typename From> static To convert(From X, bool Saturate) {
  if (!Saturate)
    return static_cast<To>(X);
  // int64_t holds the ranges of all these types, so signed and unsigned values compare correctly:
  // 40000 as an int16_t gives 32767 here and -25536 without Saturate.
  return std::clamp<int64_t>(X, std::numeric_limits<To>::min(), std::numeric_limits<To>::max());
}

uint16_t s16ToU16(int16_t X, bool Saturate) { return convert<uint16_t>(X, Saturate); }
uint16_t s32ToU16(int32_t X, bool Saturate) { return convert<uint16_t>(X, Saturate); }
uint16_t u32ToU16(uint32_t X, bool Saturate) { return convert<uint16_t>(X, Saturate); }
uint32_t u16ToU32(uint16_t X, bool Saturate) { return convert<uint32_t>(X, Saturate); }
// -1 is extended to 0xFFFFFFFF, and becomes 0 with Saturate.
uint32_t s16ToU32(int16_t X, bool Saturate) { return convert<uint32_t>(X, Saturate); }
uint32_t s32ToU32(int32_t X, bool Saturate) { return convert<uint32_t>(X, Saturate); }
int16_t s32ToS16(int32_t X, bool Saturate) { return convert<int16_t>(X, Saturate); }
int16_t u16ToS16(uint16_t X, bool Saturate) { return convert<int16_t>(X, Saturate); }
int16_t u32ToS16(uint32_t X, bool Saturate) { return convert<int16_t>(X, Saturate); }
int32_t u32ToS32(uint32_t X, bool Saturate) { return convert<int32_t>(X, Saturate); }
int32_t s16ToS32(int16_t X, bool Saturate) { return convert<int32_t>(X, Saturate); }

} // namespace zgpu
