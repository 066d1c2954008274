//===- MathEmulation.h - Arithmetic with the GPU's results ----------------===//
//
// When operands are constants, the compiler computes the result itself, and it must
// have the bits that the GPU would have produced: with its rounding, its NaNs, its
// denormals and its half precision. Everything here is a function of its arguments.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_FOUNDATION_MATHEMULATION_H
#define ZGPU_FOUNDATION_MATHEMULATION_H

#include <cstdint>

namespace zgpu {

/// The numbering of the conversion instructions. Functions take it as a number, because a shader
/// can hold any; what they do with others is said with them.
enum RoundingCode : uint32_t {
  RoundTowardZero = 0,
  RoundNearestEven = 1,
  RoundUp = 2,
  RoundDown = 3,
  RoundAway = 4 // conversions from float to half only
};

/// A half-precision value that remembers how floats are rounded when they are stored into it.
class EmulatedHalf {
public:
  EmulatedHalf() = default;
  explicit EmulatedHalf(uint16_t Bits, uint32_t Rounding = RoundTowardZero)
      : Bits(Bits), Rounding(Rounding) {}

  /// An unknown rounding code truncates, and makes zero of a value that is too large.
  void setFromFloat(bool KeepDenormals, float Value);
  float toFloat() const;
  bool isDenormal() const { return !(Bits & 0x7C00) && (Bits & 0x3FF); }

  uint16_t Bits = 0;
  uint32_t Rounding = RoundTowardZero;
};

EmulatedHalf makeHalf(uint32_t Rounding, float Value); // half denormals become zero
EmulatedHalf makeHalfKeepDenormals(uint32_t Rounding, float Value);
inline float halfBitsToFloat(uint16_t Bits) { return EmulatedHalf(Bits).toFloat(); }

/// The clamp modifier of an instruction: to [0, 1], and +0 for a NaN and for -0.
float saturateF32(float Value);

// Saturate clamps the result. Results in half precision are rounded toward zero, and denormal ones
// become zero.
float addF32(bool Saturate, float A, float B);
/// To a zero with its sign, as all arithmetic does before and afterwards.
float flushDenormal(float X);
/// Does the chip round A * B + C once? Others round the product, too.
bool roundsProductsWithSums();
float multiplyAddF32(float A, float B, float C);
EmulatedHalf addHalf(EmulatedHalf A, EmulatedHalf B, bool Saturate);

float signF32(bool Saturate, float X); // +0 for a NaN
float truncF32(bool Saturate, float X);
float floorF32(bool Saturate, float X);
float ceilF32(bool Saturate, float X);
float roundAwayF32(bool Saturate, float X); // to nearest, halves away from zero
float roundEvenF32(bool Saturate, float X); // to nearest, halves to even
float rcpF32(bool Saturate, float X);
float rsqF32(bool Saturate, float X);
float sinF32(bool Saturate, float X);
float cosF32(bool Saturate, float X);
float log2F32(bool Saturate, float X);
float exp2F32(bool Saturate, float X); // never clamped
float sqrtF32(bool Saturate, float X);

EmulatedHalf signHalf(EmulatedHalf X, bool Saturate);
EmulatedHalf truncHalf(EmulatedHalf X, bool Saturate);
EmulatedHalf floorHalf(EmulatedHalf X, bool Saturate);
EmulatedHalf ceilHalf(EmulatedHalf X, bool Saturate);
EmulatedHalf roundAwayHalf(EmulatedHalf X, bool Saturate);
EmulatedHalf roundEvenHalf(EmulatedHalf X, bool Saturate);
EmulatedHalf rcpHalf(EmulatedHalf X, bool Saturate);
EmulatedHalf rsqHalf(EmulatedHalf X, bool Saturate);
EmulatedHalf sinHalf(EmulatedHalf X, bool Saturate);
EmulatedHalf cosHalf(EmulatedHalf X, bool Saturate);
EmulatedHalf log2Half(EmulatedHalf X, bool Saturate);
EmulatedHalf exp2Half(EmulatedHalf X, bool Saturate);
EmulatedHalf sqrtHalf(EmulatedHalf X, bool Saturate);

// From float to integer. Values that don't fit give the nearest one that does; a NaN gives 0.
int32_t f32ToS32(uint32_t Rounding, float X);
uint32_t f32ToU32(uint32_t Rounding, float X);
int16_t halfToS16(uint32_t Rounding, EmulatedHalf X);
uint16_t halfToU16(uint32_t Rounding, EmulatedHalf X);

// From integer to float.
float s32ToF32(int32_t X, uint32_t Rounding);
float u32ToF32(uint32_t X, uint32_t Rounding); // RoundDown truncates
float s16ToF32(int16_t X);
float u16ToF32(uint16_t X);
EmulatedHalf s32ToHalf(int32_t X, uint32_t Rounding);
EmulatedHalf u32ToHalf(uint32_t X, uint32_t Rounding);
EmulatedHalf s16ToHalf(int16_t X, uint32_t Rounding);
EmulatedHalf u16ToHalf(uint16_t X, uint32_t Rounding);

// From integer to integer. Without Saturate the low bits are kept, or the value is extended by its
// own sign.
uint16_t s16ToU16(int16_t X, bool Saturate);
uint16_t s32ToU16(int32_t X, bool Saturate);
uint16_t u32ToU16(uint32_t X, bool Saturate);
uint32_t u16ToU32(uint16_t X, bool Saturate); // also to s32
uint32_t s16ToU32(int16_t X, bool Saturate);
uint32_t s32ToU32(int32_t X, bool Saturate);
int16_t s32ToS16(int32_t X, bool Saturate);
int16_t u16ToS16(uint16_t X, bool Saturate);
int16_t u32ToS16(uint32_t X, bool Saturate);
int32_t u32ToS32(uint32_t X, bool Saturate);
int32_t s16ToS32(int16_t X, bool Saturate);

} // namespace zgpu

#endif
