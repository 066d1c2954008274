//===- TranscendentalUnit.cpp - The GPU's unit for exp2 and its like ------===//
//
// Each table covers one octave of its function in segments of equal width. In a
// segment the unit computes c0 +/- c1 * d +/- c2 * d * d in fixed point, d being
// the distance from the segment's start, and rounds the sum to the 24 bits of a
// mantissa.
//
// The tables are computed once. Their coefficients come from the function's Taylor
// series at the start of the segment, with the cubic term spread over the other
// three so that the error stays equally small over the whole segment.
//
// The logarithm, the sines and the operations on halves are computed in double
// precision and rounded to nearest.
//
//===----------------------------------------------------------------------===//

#include "Foundation/TranscendentalUnit.h"
#include "Foundation/MadeOnce.h"
#include "Foundation/MathEmulation.h"
#include "llvm/ADT/bit.h"
#include "llvm/Support/ErrorHandling.h"
#include <cassert>
#include <cmath>
#include <limits>

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Tables
//===----------------------------------------------------------------------===//

namespace {

struct Row {
  uint32_t C0, C1, C2;
};

/// A function on a segment, scaled to the fixed point of the sum: Value + Slope * u + Curve * u^2,
/// with u from 0 to 1.
struct Quadratic {
  double Value, Slope, Curve;
  /// From the first four terms of a Taylor series. On [0, 1] u^3 is closest to
  /// 3/2 u^2 - 9/16 u + 1/32.
  Quadratic(double T0, double T1, double T2, double T3)
      : Value(T0 + T3 / 32), Slope(T1 - 9 * T3 / 16), Curve(T2 + 3 * T3 / 2) {}
};

uint32_t toField(double Value) { return static_cast<uint32_t>(std::lround(std::fabs(Value))); }

/// The Taylor terms of Scale * x^Power at X for a segment of the given width.
Quadratic fitPower(double Scale, double Power, double X, double Width) {
  double W = Width / X, T0 = Scale * std::pow(X, Power);
  return {T0, T0 * Power * W, T0 * Power * (Power - 1) / 2 * W * W,
          T0 * Power * (Power - 1) * (Power - 2) / 6 * W * W * W};
}

struct Tables {
  Row Exp2[128], Reciprocal[128], SquareRoot[128], ReciprocalSquareRoot[128];

  Tables() {
    constexpr double Unit = 2147483648.0; // the sum has 31 bits behind the point
    // How much of it a coefficient counts follows from the shifts in the functions below.
    for (unsigned I = 0; I != 128; ++I) {
      double A = Unit * std::exp2(I / 128.0), K = std::log(2.0) / 128;
      // The first row starts at the exact value 1.
      Quadratic E(A, A * K, A * K * K / 2, A * K * K * K / 6);
      Exp2[I] = I ? Row{toField(E.Value / 32), toField(E.Slope / 128), toField(E.Curve / 128)}
                  : Row{0x4000000, 0x162E4, 0xF5};

      Quadratic R = fitPower(2 * Unit, -1, 1 + I / 128.0, 1 / 128.0);
      Reciprocal[I] = {toField(R.Value / 32), toField(R.Slope / 128), toField(R.Curve / 128)};

      // The second half of the rows is for odd exponents, where the mantissa counts twice.
      bool Odd = I >= 64;
      double Start = (1 + I % 64 / 64.0) * (Odd ? 2 : 1), Width = Odd ? 1 / 32.0 : 1 / 64.0;
      Quadratic S = fitPower(Unit, 0.5, Start, Width);
      SquareRoot[I] = {toField(S.Value / 32), toField(S.Slope / (Odd ? 128 : 64)),
                       toField(S.Curve / (Odd ? 128 : 32))};
      Quadratic Q = fitPower(2 * Unit, -0.5, Start, Width);
      ReciprocalSquareRoot[I] = {toField(Q.Value / 32), toField(Q.Slope / (Odd ? 64 : 32)),
                                 toField(Q.Curve / 256)};
    }
  }
};

const Tables &getTables() {
  return madeOnce([] { return Tables(); });
}

//===----------------------------------------------------------------------===//
// Parts of a float
//===----------------------------------------------------------------------===//

constexpr uint32_t SignBit = 0x80000000, Infinity = 0x7F800000, QuietNaN = 0x7FC00000,
                   One = 0x3F800000, ImplicitBit = 0x800000, MantissaMask = 0x7FFFFF;

int getExponent(uint32_t Bits) { return int(Bits >> 23 & 0xFF) - 127; }
uint32_t getSignificand(uint32_t Bits) { return ImplicitBit | (Bits & MantissaMask); }

uint32_t compose(uint32_t Sign, int Exponent, uint32_t Mantissa) {
  return Sign | ((One + (uint32_t(Exponent) << 23)) & Infinity) | (Mantissa & MantissaMask);
}

/// The sum as a 24-bit mantissa. Exactly half a unit isn't rounded up.
uint32_t roundSum(uint32_t Sum) {
  uint32_t Mantissa = Sum >> 8;
  return Mantissa + ((Sum & 0xFF) > 0x80 && Mantissa != 0xFFFFFF);
}

//===----------------------------------------------------------------------===//
// Operations. NaNs and denormals are out of the way already.
//===----------------------------------------------------------------------===//

uint32_t exp2(uint32_t Bits) {
  float X = bit_cast<float>(Bits);
  if (X == 0)
    return One;
  if (X < -126.0f)
    return 0;
  int Exponent = getExponent(Bits);
  if (Exponent > 6)
    return Infinity;

  // |x| with 24 bits behind the point.
  uint32_t Fixed = Exponent >= 0 ? getSignificand(Bits) << (Exponent + 1)
                                 : getSignificand(Bits) >> (-std::max(Exponent, -25) - 1);
  int Whole = Fixed >> 24;
  uint32_t Fraction = Fixed & 0xFFFFFF;
  if (X < 0) {
    Whole = Fraction ? -Whole - 1 : -Whole;
    Fraction = Fraction ? Fraction ^ 0xFFFFFF : 0;
  }

  const Row &R = getTables().Exp2[Fraction >> 17];
  uint32_t D = Fraction & 0x1FFFF, H = Fraction >> 4 & 0x1FFF;
  uint32_t Curve = (((R.C2 & 0x3FF) << 4) * (H * H >> 13)) >> 10;
  uint32_t Slope = (uint64_t((R.C1 & 0x3FFFF) << 2) * D) >> 12;
  return compose(0, Whole, roundSum(Curve + (R.C0 << 5) + Slope));
}

uint32_t reciprocal(uint32_t Bits) {
  uint32_t Sign = Bits & SignBit, Mantissa = getSignificand(Bits);
  if ((Bits & ~SignBit) == 0)
    return Sign | Infinity;
  int Biased = getExponent(Bits) + 127;
  if (Biased == 255 || Biased == 254 || (Biased == 253 && Mantissa > ImplicitBit))
    return Sign; // the result would be denormal
  if (Mantissa == ImplicitBit)
    return Sign | uint32_t(254 - Biased) << 23;

  const Row &R = getTables().Reciprocal[Mantissa >> 16 & 0x7F];
  uint32_t D = Mantissa & 0xFFFF, Q = (D >> 3) * (D >> 3) >> 9;
  uint32_t Sum =
      uint32_t(uint64_t(R.C2 & 0x7FF) * Q >> 10) - uint32_t(uint64_t(R.C1) * D >> 9) + (R.C0 << 5);
  uint32_t Result = (Sum >> 8) + ((Sum & 0xFF) > 0x80);
  return Sign | (uint32_t(253 - Biased) & 0xFF) << 23 | (Result & MantissaMask);
}

/// What both roots have in common: rows by the top bits of the mantissa and the exponent's last
/// bit.
struct RootOperand {
  int Exponent;
  bool Odd;
  uint32_t Distance, Row;
  explicit RootOperand(uint32_t Bits)
      : Exponent(getExponent(Bits)), Odd(Exponent & 1), Distance((Bits & 0x1FFFF) << Odd),
        Row((Bits >> 17 & 63) + 64 * Odd) {}
  uint32_t getSquare() const { return (Distance >> 3) * (Distance >> 3) >> 13; }
};

uint32_t reciprocalSquareRoot(uint32_t Bits) {
  if ((Bits & ~SignBit) == 0)
    return Bits | Infinity;
  if (Bits & SignBit)
    return QuietNaN;
  if (Bits == Infinity)
    return 0;
  RootOperand X(Bits);
  if (!(Bits & MantissaMask) && !X.Odd)
    return compose(0, -X.Exponent / 2, 0);
  const Row &R = getTables().ReciprocalSquareRoot[X.Row];
  uint32_t Curve = ((R.C2 << (X.Odd ? 1 : 3)) & 0x3FFE) * X.getSquare() >> 10;
  uint32_t Slope = uint64_t(R.C1 & 0xFFFFF) * X.Distance >> 12;
  uint32_t Sum = Curve - Slope + (R.C0 << 5);
  return compose(0, -(X.Exponent >> 1) - 1, (Sum >> 8) + ((Sum & 0xFF) > 0x80));
}

uint32_t squareRoot(uint32_t Bits) {
  if ((Bits & ~SignBit) == 0 || Bits == Infinity)
    return Bits;
  if (Bits & SignBit)
    return QuietNaN;
  RootOperand X(Bits);
  if (!(Bits & MantissaMask) && !X.Odd)
    return compose(0, X.Exponent / 2, 0);
  const Row &R = getTables().SquareRoot[X.Row];
  uint32_t Slope = uint64_t((R.C1 & 0x7FFFF) << 1) * X.Distance >> 12;
  uint32_t Curve = uint64_t(R.C2 & 0x3FFF) * X.getSquare() >> 10;
  return compose(0, X.Exponent >> 1, roundSum(Slope - Curve + (R.C0 << 5)));
}

/// A result from the host: NaNs lose their sign, denormals become zero.
uint32_t fromDouble(double Value) {
  if (std::isnan(Value))
    return QuietNaN;
  uint32_t Bits = bit_cast<uint32_t>(static_cast<float>(Value));
  return Bits & Infinity ? Bits : Bits & SignBit;
}

uint32_t sineOfEighths(double Eighths) { return fromDouble(std::sin(Eighths * (M_PI / 4))); }

/// Both halves of the word, each by itself. The results are rounded to nearest.
uint32_t evaluatePacked(double (*Function)(double), uint32_t Word) {
  uint32_t Result = 0;
  for (unsigned Shift : {0, 16}) {
    EmulatedHalf X(Word >> Shift);
    if (X.isDenormal())
      X.Bits &= 0x8000;
    float Value = Function(X.toFloat());
    Result |= uint32_t(makeHalf(RoundNearestEven, Value).Bits) << Shift;
  }
  return Result;
}

double hostExp2OfHalf(double X) {
  return X < -14 ? 0 : X >= 16 ? std::numeric_limits<double>::infinity() : std::exp2(X);
}

} // namespace

uint32_t EfuEmulator::evaluate(Operation Op, uint32_t Operand) {
  switch (Op) {
  case PackedReciprocalSquareRoot:
    return evaluatePacked([](double X) { return 1 / std::sqrt(X); }, Operand);
  case PackedLog2:
    return evaluatePacked([](double X) { return std::log2(X); }, Operand);
  case PackedExp2:
    return evaluatePacked(hostExp2OfHalf, Operand);
  default:
    break;
  }

  if ((Operand & ~SignBit) > Infinity)
    return QuietNaN;
  if (!(Operand & Infinity))
    Operand &= SignBit; // a denormal counts as zero
  double X = bit_cast<float>(Operand);
  switch (Op) {
  case Reciprocal:
    return reciprocal(Operand);
  case ReciprocalSquareRoot:
    return reciprocalSquareRoot(Operand);
  case Log2:
    return fromDouble(std::log2(X));
  case Exp2:
    return exp2(Operand);
  case Sine:
    return fromDouble(std::sin(X));
  case Cosine:
    return fromDouble(std::cos(X));
  case SquareRoot:
    return squareRoot(Operand);
  case SineCore:
    return sineOfEighths(X);
  default:
    llvm_unreachable("the transcendental unit has no such operation");
  }
}

} // namespace zgpu
