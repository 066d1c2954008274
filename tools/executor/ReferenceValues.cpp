#include "Reference.h"
#include "llvm/IR/Intrinsics.h"
#include <cmath>

using namespace llvm;

namespace zgpu::execution::reference {

// Keeps the sign: -1e-40 becomes -0.
float flush(float X) { return std::fpclassify(X) == FP_SUBNORMAL ? std::copysign(0.f, X) : X; }

double toDouble(uint64_t X, unsigned Bits) {
  return Bits == 16 ? halfBitsToFloat(X) : Bits == 32 ? flush(BitsToFloat(X)) : BitsToDouble(X);
}

// Rounding only matters for halves; floats are rounded by the conversion itself.
uint64_t fromDouble(double X, unsigned Bits, RoundingCode Rounding) {
  if (Bits == 64)
    return DoubleToBits(X);
  if (Bits == 32)
    return FloatToBits(flush(float(X)));
  // A double that isn't a float keeps a last digit that says so: the half is rounded once.
  float Near = float(X);
  if (double(Near) != X && std::isfinite(Near)) {
    // The float is first brought back to the side of zero, so that the set last bit means a bit
    // more than the digits kept. 1 + 2^-11 + 2^-40 turns into the float 1 + 2^-11, a tie that
    // would go to 1 as a half; with the last bit set it goes up to 1 + 2^-10, the nearer one.
    if (std::fabs(double(Near)) > std::fabs(X))
      Near = std::nextafter(Near, 0.f);
    Near = BitsToFloat(FloatToBits(Near) | 1);
  }
  return makeHalf(Rounding, Near).Bits;
}

static bool compareIntegers(unsigned Test, uint64_t A, uint64_t B, unsigned Bits) {
  // Equality and unsigned order work on the words as they are, but signed order needs the sign
  // extended: in 8 bits, 0xFF is above 1 unsigned but is -1 signed.
  const int64_t SA = SignExtend64(A, Bits), SB = SignExtend64(B, Bits);
  switch (Test) {
  case CmpInst::ICMP_EQ:
    return A == B;
  case CmpInst::ICMP_NE:
    return A != B;
  case CmpInst::ICMP_UGT:
    return A > B;
  case CmpInst::ICMP_UGE:
    return A >= B;
  case CmpInst::ICMP_ULT:
    return A < B;
  case CmpInst::ICMP_ULE:
    return A <= B;
  case CmpInst::ICMP_SGT:
    return SA > SB;
  case CmpInst::ICMP_SGE:
    return SA >= SB;
  case CmpInst::ICMP_SLT:
    return SA < SB;
  default:
    return SA <= SB;
  }
}

/// The bits of a comparison of floats stand for equal, greater, less and unordered.
static bool compareFloats(unsigned Test, double A, double B) {
  // LLVM's predicates are sets of these bits: ult is 12, so less (4) and unordered (8) pass, while
  // equal (1) doesn't.
  const unsigned Case = std::isnan(A) || std::isnan(B) ? 8 : A == B ? 1 : A > B ? 2 : 4;
  return Test & Case;
}

static uint64_t convertToInteger(double X, unsigned Bits, bool IsSigned) {
  if (std::isnan(X))
    return 0;
  // End is one past the largest result, because 2^63 - 1 isn't a double while 2^63 is. Signed in 8
  // bits, 200.7 becomes 200, reaches 128 and gives 127.
  const double Least = IsSigned ? -std::ldexp(1, Bits - 1) : 0;
  const double End = std::ldexp(1, IsSigned ? Bits - 1 : Bits);
  X = std::trunc(X);
  if (X <= Least)
    return cut(IsSigned ? uint64_t(1) << (Bits - 1) : 0, Bits);
  if (X >= End)
    return IsSigned ? maskTrailingOnes<uint64_t>(Bits - 1) : maskTrailingOnes<uint64_t>(Bits);
  return cut(IsSigned ? uint64_t(int64_t(X)) : uint64_t(X), Bits);
}

/// An integer as a float or a half.
static uint64_t convertToFloat(uint64_t Magnitude, bool IsNegative, unsigned Bits,
                               RoundingCode Rounding) {
  // A double takes 53 digits. The last one says whether there are more, so that it is rounded once.
  const unsigned Length = 64 - countLeadingZeros(Magnitude), Extra = Length > 53 ? Length - 53 : 0;
  // For 2^60 + 2^36 + 1, Length is 61 and Extra 8. The 1 is lost but sets bit 8, so the float goes
  // up to 2^60 + 2^37; without it, the double would be a tie and go down to 2^60.
  const uint64_t Lost = Magnitude & maskTrailingOnes<uint64_t>(Extra);
  Magnitude = (Magnitude - Lost) | uint64_t(Lost != 0) << Extra;
  return fromDouble(IsNegative ? -double(Magnitude) : double(Magnitude), Bits, Rounding);
}

/// What a function of single numbers gives.
static uint64_t computeCall(const Step &S, uint64_t A, uint64_t B, uint64_t C) {
  const unsigned Bits = S.Bits;
  const int64_t SA = S.SourceBits ? SignExtend64(A, S.SourceBits) : 0;
  const int64_t SB = S.SourceBits ? SignExtend64(B, S.SourceBits) : 0;
  auto FA = [&] { return toDouble(A, S.SourceBits); };
  auto FB = [&] { return toDouble(B, S.SourceBits); };
  const uint64_t Most = maskTrailingOnes<uint64_t>(Bits);
  const int64_t MostSigned = Most >> 1, LeastSigned = -MostSigned - 1;
  // Takes 128 bits so that a sum of two 64-bit numbers can't overflow before it is clamped. In 8
  // bits, 100 + 100 gives 127.
  auto Clamp = [&](__int128 X) {
    return cut(X > MostSigned ? MostSigned : X < LeastSigned ? LeastSigned : int64_t(X), Bits);
  };
  if (S.Integer)
    return cut(S.Integer(A, B, C), Bits);
  if (S.Float)
    return fromDouble(S.Float(FA(), FB(), toDouble(C, Bits)), Bits);
  switch (S.Id) {
  case Intrinsic::smax:
    return SA > SB ? A : B;
  case Intrinsic::smin:
    return SA < SB ? A : B;
  case Intrinsic::umax:
    return std::max(A, B);
  case Intrinsic::umin:
    return std::min(A, B);
  case Intrinsic::abs:
    // Negated as unsigned, since the least number has no positive counterpart: 0x80 in 8 bits
    // stays 0x80.
    return cut(SA < 0 ? -uint64_t(SA) : SA, Bits);
  case Intrinsic::uadd_sat:
    return (unsigned __int128)A + B > Most ? Most : A + B;
  case Intrinsic::usub_sat:
    return A < B ? 0 : A - B;
  case Intrinsic::sadd_sat:
    return Clamp((__int128)SA + SB);
  case Intrinsic::ssub_sat:
    return Clamp((__int128)SA - SB);
  case Intrinsic::ushl_sat:
    return (unsigned __int128)A << B > Most ? Most : A << B;
  case Intrinsic::sshl_sat:
    return Clamp((__int128)SA * ((__int128)1 << B));
  case Intrinsic::fptosi_sat:
  case Intrinsic::fptoui_sat:
    return convertToInteger(FA(), Bits, S.Id == Intrinsic::fptosi_sat);
  case Intrinsic::ctpop:
    return countPopulation(A);
  case Intrinsic::bitreverse:
    return reverseBits(A) >> (64 - Bits);
  case Intrinsic::bswap:
    return ByteSwap_64(A) >> (64 - Bits);
  case Intrinsic::ctlz:
    // The word has 64 - Bits zeros above the number that don't count; for zero this leaves Bits.
    return countLeadingZeros(A) - (64 - Bits);
  case Intrinsic::cttz:
    return std::min<unsigned>(countTrailingZeros(A), Bits);
  case Intrinsic::fshl:
  case Intrinsic::fshr: {
    // A stands above B in one double-width number. In 8 bits, 0x12 and 0x34 shifted left by 4 give
    // 0x23; a distance of 0 gives A for fshl and B for fshr.
    const unsigned Distance = C % Bits;
    const unsigned __int128 Both = (unsigned __int128)A << Bits | B;
    return cut(S.Id == Intrinsic::fshl ? uint64_t(Both >> (Bits - Distance))
                                       : uint64_t(Both >> Distance),
               Bits);
  }
  case Intrinsic::minnum:
    return fromDouble(std::fmin(FA(), FB()), Bits);
  case Intrinsic::maxnum:
    return fromDouble(std::fmax(FA(), FB()), Bits);
  case Intrinsic::fabs:
    return A & Most >> 1;
  case Intrinsic::floor:
    return fromDouble(std::floor(FA()), Bits);
  case Intrinsic::ceil:
    return fromDouble(std::ceil(FA()), Bits);
  case Intrinsic::trunc:
    return fromDouble(std::trunc(FA()), Bits);
  case Intrinsic::rint:
  case Intrinsic::nearbyint:
  case Intrinsic::roundeven:
    return fromDouble(std::nearbyint(FA()), Bits);
  case Intrinsic::sqrt:
    return fromDouble(std::sqrt(FA()), Bits);
  case Intrinsic::copysign:
    return (A & Most >> 1) | (B & ~(Most >> 1) & Most);
  case Intrinsic::fmuladd:
    // The product is rounded, and a float's flushed, before the sum: two roundings, where fma
    // below has one.
    return fromDouble(toDouble(fromDouble(FA() * FB(), Bits), Bits) + toDouble(C, Bits), Bits);
  case Intrinsic::fma:
    // Floats use the float form of std::fma, because a double result would be rounded again on its
    // way to a float.
    return Bits == 32
               ? FloatToBits(flush(std::fma(float(FA()), float(FB()), flush(BitsToFloat(C)))))
               : fromDouble(std::fma(FA(), FB(), toDouble(C, Bits)), Bits);
  default:
    throw Refused{cast<CallInst>(S.I)->getCalledFunction()->getName().str() + " isn't known"};
  }
}

void Interpreter::computeElement(Frame &F, const Step &S, unsigned N) {
  auto Get = [&](unsigned Operand) { return get(F, S.Operands[Operand])[N]; };
  const unsigned Bits = S.Bits;
  uint64_t &Out = F.Values[S.Result + N];
  const uint64_t A = Get(0), B = S.Operands.size() > 1 ? Get(1) : 0;
  const int64_t SA = S.SourceBits ? SignExtend64(A, S.SourceBits) : 0;
  const int64_t SB = S.SourceBits ? SignExtend64(B, S.SourceBits) : 0;
  auto FA = [&] { return toDouble(A, S.SourceBits); };
  auto FB = [&] { return toDouble(B, S.SourceBits); };
  auto Divide = [&](auto X, auto Y, bool IsRest) -> uint64_t {
    if (!Y)
      throw Refused{"a division by zero"};
    // The least signed number divided by -1 overflows and can stop the host, so the quotient is a
    // negation with unsigned wrapping and the rest is 0.
    if (Y == decltype(Y)(-1))
      return IsRest ? (std::is_signed_v<decltype(Y)> ? 0 : X % Y)
                    : (std::is_signed_v<decltype(Y)> ? uint64_t(0) - uint64_t(X) : uint64_t(X / Y));
    return IsRest ? X % Y : X / Y;
  };
  auto Shift = [&](auto Result) {
    // When IsPrepared is set, such a shift goes through, and the callers have already taken the
    // distance modulo the width: 33 on 32 bits shifts by 1.
    if (B >= Bits && !IsPrepared)
      throw Refused{"a shift by more bits than there are"};
    return uint64_t(Result);
  };
  // Outside kernels, words lose bits toward zero when they become halves.
  auto GetRounding = [&] {
    return Bits == 16 && S.SourceBits > 16 && Test.Kernel.empty() ? RoundTowardZero
                                                                  : RoundNearestEven;
  };
  switch (S.Opcode) {
  case Instruction::Add:
    Out = cut(A + B, Bits);
    return;
  case Instruction::Sub:
    Out = cut(A - B, Bits);
    return;
  case Instruction::Mul:
    Out = cut(A * B, Bits);
    return;
  case Instruction::And:
    Out = A & B;
    return;
  case Instruction::Or:
    Out = A | B;
    return;
  case Instruction::Xor:
    Out = A ^ B;
    return;
  case Instruction::Shl:
    Out = cut(Shift(A << B % Bits), Bits);
    return;
  case Instruction::LShr:
    Out = Shift(A >> B % Bits);
    return;
  case Instruction::AShr:
    Out = cut(Shift(SA >> B % Bits), Bits);
    return;
  case Instruction::UDiv:
    Out = Divide(A, B, false);
    return;
  case Instruction::URem:
    Out = Divide(A, B, true);
    return;
  case Instruction::SDiv:
    Out = cut(Divide(SA, SB, false), Bits);
    return;
  case Instruction::SRem:
    Out = cut(Divide(SA, SB, true), Bits);
    return;
  case Instruction::ICmp:
    // The result has one bit, so the width has to come from the operands.
    Out = compareIntegers(cast<CmpInst>(S.I)->getPredicate(), A, B, S.SourceBits);
    return;
  case Instruction::FCmp:
    Out = compareFloats(cast<CmpInst>(S.I)->getPredicate(), FA(), FB());
    return;
  case Instruction::FAdd:
    Out = fromDouble(FA() + FB(), Bits);
    return;
  case Instruction::FSub:
    Out = fromDouble(FA() - FB(), Bits);
    return;
  case Instruction::FMul:
    Out = fromDouble(FA() * FB(), Bits);
    return;
  case Instruction::FDiv:
    // Quotients of halves are rounded toward zero, unlike sums and products.
    Out = fromDouble(FA() / FB(), Bits, Bits == 16 ? RoundTowardZero : RoundNearestEven);
    return;
  case Instruction::FNeg:
    Out = A ^ uint64_t(1) << (Bits - 1);
    return;
  case Instruction::Trunc:
    Out = cut(A, Bits);
    return;
  case Instruction::ZExt:
    Out = A;
    return;
  case Instruction::SExt:
    // An i1 that is 1 has an SA of -1, so it becomes all ones.
    Out = cut(SA, Bits);
    return;
  case Instruction::FPExt:
    Out = fromDouble(FA(), Bits);
    return;
  case Instruction::FPTrunc:
    Out = fromDouble(FA(), Bits, RoundTowardZero);
    return;
  case Instruction::FPToSI:
    Out = convertToInteger(FA(), Bits, true);
    return;
  case Instruction::FPToUI:
    Out = convertToInteger(FA(), Bits, false);
    return;
  case Instruction::UIToFP:
    Out = convertToFloat(A, false, Bits, GetRounding());
    return;
  case Instruction::SIToFP:
    Out = convertToFloat(SA < 0 ? -uint64_t(SA) : SA, SA < 0, Bits, GetRounding());
    return;
  case Instruction::PtrToInt:
  case Instruction::IntToPtr:
    Out = cut(A, Bits);
    return;
  case Instruction::Call:
    Out = computeCall(S, A, B, S.Operands.size() > 2 ? Get(2) : 0);
    return;
  default:
    throw Refused{std::string(S.I->getOpcodeName()) + " isn't known"};
  }
}

} // namespace zgpu::execution::reference
