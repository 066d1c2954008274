//===- Alu.cpp - Arithmetic with up to three sources ----------------------===//
//
// One case says what one instruction computes. Floats are taken and given without
// denormals; integers have the width of their sources, and results of another
// width are cut or extended.
//
//===----------------------------------------------------------------------===//

#include "Foundation/MathEmulation.h"
#include "Machine.h"
#include "llvm/Support/MathExtras.h"
#include <cmath>

using namespace llvm;

namespace zgpu::execution {

// Computes arithmetic instructions for one lane at a time. In executeAlu each case combines a
// reader, which fetches a source as float, signed, unsigned or raw bits, with a writer that
// applies width, saturation or inversion to the result. The width comes from the first source, not
// from the destination. executeElementary handles roots, logarithms and the like in double
// precision. Opcodes without a case end in cannotRun.
template <typename T> static bool compare(ISACondition Condition, T A, T B) {
  switch (Condition) {
  case ISACondition::LT:
    return A < B;
  case ISACondition::LE:
    return A <= B;
  case ISACondition::GT:
    return A > B;
  case ISACondition::GE:
    return A >= B;
  case ISACondition::EQ:
    return A == B;
  case ISACondition::NE:
    return A != B;
  default:
    return false;
  }
}

/// With one NaN the other operand is the result.
static float minimum(float A, float B) { return std::fmin(A, B); }
static float maximum(float A, float B) { return std::fmax(A, B); }

static uint32_t reverseBits32(uint32_t Value) { return reverseBits(Value); }

void Machine::executeAlu(const ISAInstruction &I, Lane &L, unsigned Repeat) {
  const ISADstOperand &D = I.dsts[0];
  const bool IsHalf = !I.srcs.empty() && I.srcs[0].precision == ISAPrecision::Half;
  const unsigned Width = IsHalf ? 16 : 32;
  const uint32_t Mask = IsHalf ? 0xFFFF : 0xFFFFFFFF;

  auto F = [&](unsigned N) { return readFloat(L, I.srcs[N], Repeat); };
  auto Raw = [&](unsigned N) { return readRaw(L, I.srcs[N], Repeat); };
  auto U = [&](unsigned N) { return readInteger(L, I.srcs[N], false, Repeat); };
  auto S = [&](unsigned N) { return int32_t(readInteger(L, I.srcs[N], true, Repeat)); };
  // The flag is a member that the read functions can see, so it is set only around this one read.
  // Left on, it would mark later reads as third sources as well.
  auto Third = [&](auto Read) {
    IsThirdSource = true;
    auto Value = Read(2);
    IsThirdSource = false;
    return Value;
  };
  // Sums and products ask for rounding to nearest; cases that only choose or pass on a value leave
  // it off.
  auto Float = [&](double Value, bool IsNearest = false) {
    writeFloat(L, D, Value, IsHalf, IsNearest);
  };
  auto Bits = [&](uint32_t Value) { write(L, D, Value & Mask); };
  // On a predicate the saturation flags invert: a true comparison then writes 0.
  auto Truth = [&](bool Value) { write(L, D, Value != (D.sat || D.satMasked)); };

  /// A sum or difference, computed with room for its carry.
  auto Sum = [&](int64_t Value, bool IsSigned) {
    // The shift comes before the clamp and brings the carry back into range: 0xFFFFFFFF + 1 is
    // 0x100000000, and half of it is 0x80000000.
    if (D.shr)
      Value >>= 1;
    // The true value is still there in 64 bits, so an unsigned 3 - 5 becomes 0, and a signed half
    // sum of 32768 becomes 32767.
    if (D.sat || D.satMasked)
      Value = IsSigned ? std::clamp<int64_t>(Value, minIntN(Width), maxIntN(Width))
                       : std::clamp<int64_t>(Value, 0, maxUIntN(Width));
    uint32_t Result = uint32_t(Value) & Mask;
    // Signed halves are extended again after the mask, so that a full destination gets -1 as
    // 0xFFFFFFFF and not as 0xFFFF.
    write(L, D, IsSigned && IsHalf ? uint32_t(int16_t(Result)) : Result);
  };
  /// The result of logic can be a predicate.
  auto Logic = [&](uint32_t Value) {
    // A predicate takes whether any bit within the width is set, not the bits themselves.
    const auto File = D.value.reg.file;
    if (File == ISARegisterFile::Predicate || File == ISARegisterFile::UniformPredicate)
      return Truth((Value & Mask) != 0);
    Bits(Value);
  };
  ISACondition Condition = ISACondition::None;
  // The modifiers may hold another kind; the condition then stays None, for which compare gives
  // false.
  if (auto *C = std::get_if<ISACondition>(&I.modifiers))
    Condition = *C;
  // Shift amounts are taken modulo the width, so 17 shifts a half by 1. This also keeps the C++
  // shifts below defined.
  const uint32_t Shift = Width - 1;

  switch (I.opcode) {
  case Opcode::ADD_F:
    return Float(double(F(0)) + F(1), true);
  case Opcode::MUL_F:
    // The product of two floats is exact in double, so only the write rounds.
    return Float(double(F(0)) * F(1), true);
  case Opcode::ADD_F_MUL2:
    // The factor is applied before the write, so that rounding and saturation see the final value.
    return Float((double(F(0)) + F(1)) * 2, true);
  case Opcode::ADD_F_DIV2:
    return Float((double(F(0)) + F(1)) / 2, true);
  case Opcode::MUL_F_MUL2:
    return Float(double(F(0)) * F(1) * 2, true);
  case Opcode::MUL_F_DIV2:
    return Float(double(F(0)) * F(1) / 2, true);
  case Opcode::MIN_F:
    return Float(minimum(F(0), F(1)));
  case Opcode::MAX_F:
    return Float(maximum(F(0), F(1)));
  case Opcode::MIN3_F:
    return Float(minimum(minimum(F(0), F(1)), F(2)));
  case Opcode::MAX3_F:
    return Float(maximum(maximum(F(0), F(1)), F(2)));
  case Opcode::FLOOR_F:
    return Float(std::floor(F(0)));
  case Opcode::CEIL_F:
    return Float(std::ceil(F(0)));
  case Opcode::TRUNC_F:
    return Float(std::trunc(F(0)));
  case Opcode::RNDNE_F:
    // Ties go to the even number here and away from zero in the next case: 2.5 gives 2 and then 3.
    return Float(std::nearbyint(F(0)));
  case Opcode::RNDAZ_F:
    return Float(std::round(F(0)));
  case Opcode::SIGN_F: {
    const float X = F(0);
    // NaN gives 0, and a zero is passed on with its sign.
    return Float(std::isnan(X) ? 0.0f : X > 0 ? 1.0f : X < 0 ? -1.0f : X);
  }
  case Opcode::ABSNEG_F:
    // Reading the source has applied its modifiers already, so only the write is left.
    return Float(F(0));

  case Opcode::ADD_U:
    return Sum(int64_t(U(0)) + U(1), false);
  case Opcode::SUB_U:
    // With the first operand widened, the difference is signed: 3 - 5 is -2 and not 4294967294,
    // which Sum needs for its clamp.
    return Sum(int64_t(U(0)) - U(1), false);
  case Opcode::ADD_S:
    return Sum(int64_t(S(0)) + S(1), true);
  case Opcode::SUB_S:
    return Sum(int64_t(S(0)) - S(1), true);
  case Opcode::MIN_U:
    return Bits(std::min(U(0), U(1)));
  case Opcode::MAX_U:
    return Bits(std::max(U(0), U(1)));
  case Opcode::MIN_S:
    // Nothing can overflow here; Sum is used for its extension of signed halves.
    return Sum(std::min(S(0), S(1)), true);
  case Opcode::MAX_S:
    return Sum(std::max(S(0), S(1)), true);
  case Opcode::ABSNEG_S:
    return Sum(S(0), true);

  case Opcode::CMPS_F:
    return Truth(compare(Condition, F(0), F(1)));
  case Opcode::CMPS_U:
    return Truth(compare(Condition, U(0), U(1)));
  case Opcode::CMPS_S:
    return Truth(compare(Condition, S(0), S(1)));
  case Opcode::CMPV_F:
    // The CMPV forms write a mask of ones or zeros, where CMPS writes a truth value.
    return write(L, D, compare(Condition, F(0), F(1)) ? ~0u : 0);
  case Opcode::CMPV_U:
    return write(L, D, compare(Condition, U(0), U(1)) ? ~0u : 0);
  case Opcode::CMPV_S:
    return write(L, D, compare(Condition, S(0), S(1)) ? ~0u : 0);

  case Opcode::AND_B:
    return Logic(U(0) & U(1));
  case Opcode::OR_B:
    return Logic(U(0) | U(1));
  case Opcode::XOR_B:
    return Logic(U(0) ^ U(1));
  case Opcode::NOT_B: {
    const auto File = I.srcs[0].value.reg.file;
    // A predicate has to be inverted as a truth value: ~1 is 0xFFFFFFFE, which would still count
    // as true.
    const bool IsBit =
        I.srcs[0].value.tag == ISAOperandValue::Register &&
        (File == ISARegisterFile::Predicate || File == ISARegisterFile::UniformPredicate);
    return Logic(IsBit ? !U(0) : ~U(0));
  }
  case Opcode::SHL_B:
    return Bits(U(0) << (U(1) & Shift));
  case Opcode::SHR_B:
    return Bits(U(0) >> (U(1) & Shift));
  case Opcode::ASHR_B:
    // The source is read with its sign, so copies of the sign come in from the left, and Sum keeps
    // them for halves.
    return Sum(S(0) >> (U(1) & Shift), true);
  case Opcode::CLZ_B: {
    const uint32_t X = U(0);
    // A half has 16 more zeros in front when held in 32 bits, and they are taken off: 1 gives 31 -
    // 16 = 15. Zero has no set bit and gives all ones.
    return Bits(X ? countLeadingZeros(X) - (32 - Width) : ~0u);
  }
  case Opcode::CTZ_B: {
    const uint32_t X = U(0);
    return Bits(X ? countTrailingZeros(X) : ~0u);
  }
  case Opcode::CLZ_S: {
    const int32_t X = S(0);
    // Counts the leading bits that equal the sign: -40 is inverted to 39, which has 26 zeros in
    // front. Both 0 and -1 give all ones.
    const uint32_t Other = X < 0 ? ~X : X;
    return Bits(Other ? countLeadingZeros(Other) - (32 - Width) : ~0u);
  }
  case Opcode::CBITS_B:
    // Only the low 16 bits are counted, even of a full source.
    return Bits(countPopulation(U(0) & 0xFFFF));
  case Opcode::BFREV_B:
    // All 32 bits are reversed, which puts those of a half on top, so they are moved down: 1 gives
    // 0x8000.
    return write(L, D, reverseBits32(U(0)) >> (32 - Width));
  case Opcode::GETBIT_B:
    return Logic(U(0) >> (U(1) & Shift) & 1);
  case Opcode::MGEN_B:
    // The first source is the number of ones and the second their position: 4 and 8 give 0xF00. A
    // count of 32 wraps to 0 and gives an empty mask.
    return Bits(((1u << (U(0) & 31)) - 1) << (U(1) & 31));
  case Opcode::ADDH_U32:
    return Bits(U(0) + U(1));
  case Opcode::CAT_U16:
  case Opcode::CAT_U32:
    // The first source becomes the high half.
    return write(L, D, (U(0) & 0xFFFF) << 16 | (U(1) & 0xFFFF));

  case Opcode::MULL_U:
    return write(L, D, (U(0) & 0xFFFF) * (U(1) & 0xFFFF));
  case Opcode::MUL_U:
    // Full sources take part with their low 24 bits only, and the low 32 bits of the product are
    // kept.
    return IsHalf ? write(L, D, U(0) * U(1)) : write(L, D, (U(0) & 0xFFFFFF) * (U(1) & 0xFFFFFF));
  case Opcode::MUL_S:
    // The cast makes the product unsigned, so that it wraps; a signed overflow would be undefined,
    // and the low 32 bits are the same.
    return IsHalf ? write(L, D, S(0) * S(1))
                  : write(L, D, uint32_t(SignExtend32<24>(S(0))) * SignExtend32<24>(S(1)));

  case Opcode::MAD_F16:
  case Opcode::MAD_F32:
  case Opcode::MAD32_F16:
  case Opcode::MAD_M32_F16F16F32: // each source has a precision of its own
  case Opcode::MAD_M32_F32F16F16:
  case Opcode::MAD_M32_F32F16F32:
  case Opcode::MAD_M32_F32F32F16: {
    // The product is rounded to a float before the sum, which is what sets MAD apart from the
    // fused forms below.
    const float Product = float(double(F(0)) * F(1));
    // The sum is a half only if the third source is one as well; a full source among them makes it
    // full.
    const bool IsHalfSum = IsHalf && I.srcs[2].precision == ISAPrecision::Half;
    return writeFloat(L, D, double(Product) + Third(F), IsHalfSum, /*IsRoundedToNearest=*/true);
  }
  case Opcode::MAD_F16_MUL2:
  case Opcode::MAD_F32_MUL2:
  case Opcode::MAD_F16_DIV2:
  case Opcode::MAD_F32_DIV2: {
    const bool IsDoubled = I.opcode == Opcode::MAD_F16_MUL2 || I.opcode == Opcode::MAD_F32_MUL2;
    const float Product = float(double(F(0)) * F(1));
    return Float((double(Product) + Third(F)) * (IsDoubled ? 2 : 0.5), true);
  }
  case Opcode::FMA_F16:
  case Opcode::PFMA_F16:
    return Float(double(F(0)) * F(1) + Third(F), true); // exact in double
  case Opcode::PFMA_F32:
  case Opcode::PFMA_M32_F16F16F32:
  case Opcode::PFMA_M32_F32F16F16:
  case Opcode::PFMA_M32_F32F16F32:
  case Opcode::PFMA_M32_F32F32F16: {
    const float A = F(0), B = F(1);
    // fmaf rounds once. The same sum in double would be rounded there and again on the way to a
    // float.
    return writeFloat(L, D, std::fmaf(A, B, Third(F)), /*IsHalf=*/false,
                      /*IsRoundedToNearest=*/true);
  }
  case Opcode::FMA_F16_MUL2:
  case Opcode::PFMA_F16_MUL2:
    return Float((double(F(0)) * F(1) + Third(F)) * 2, true);
  case Opcode::FMA_F16_DIV2:
  case Opcode::PFMA_F16_DIV2:
    return Float((double(F(0)) * F(1) + Third(F)) / 2, true);
  case Opcode::PFMA_F32_MUL2:
    return Float(double(std::fmaf(F(0), F(1), Third(F))) * 2, true);
  case Opcode::PFMA_F32_DIV2:
    return Float(double(std::fmaf(F(0), F(1), Third(F))) / 2, true);
  case Opcode::MAD_U16:
    return write(L, D, (U(0) & 0xFFFF) * (U(1) & 0xFFFF) + Third(U));
  case Opcode::MAD_S16:
    return write(L, D, int16_t(S(0)) * int16_t(S(1)) + Third(S));
  case Opcode::MAD_U16_LO:
  case Opcode::MAD_S16_LO:
    // The low 16 bits are the same for signed and unsigned sources, so one computation serves
    // both.
    return write(L, D, (U(0) * U(1) + Third(U)) & 0xFFFF);
  case Opcode::MAD_U24:
    return write(L, D, (U(0) & 0xFFFFFF) * (U(1) & 0xFFFFFF) + Third(U));
  case Opcode::MAD_S24:
    return write(L, D,
                 uint32_t(SignExtend32<24>(S(0))) * SignExtend32<24>(S(1)) + uint32_t(Third(S)));
  case Opcode::MAD_U32:
    return write(L, D, U(0) * U(1) + Third(U));
  case Opcode::MAD32_U16:
    return write(L, D, (U(0) & 0xFFFF) * (U(1) & 0xFFFF) + (Third(U) & 0xFFFF));
  case Opcode::MADSH_U16:
  case Opcode::MADSH_M16: {
    // Multiplies the low half of the first source by the high half of the second, a cross term of
    // a 32-bit product: 3 and 0x20005 give 0x60000 before the sum. With 64 bits, saturation can
    // see the overflow; otherwise the low 32 bits remain.
    const uint64_t Value = (uint64_t(U(0) & 0xFFFF) * (U(1) >> 16) << 16) + Third(U);
    return write(L, D, D.sat ? std::min<uint64_t>(Value, ~0u) : Value);
  }
  case Opcode::SEL_B16:
  case Opcode::SEL_B32: {
    // Whatever it is, the chosen value can get the sign of a float.
    const uint32_t A = Raw(0), B = Third(Raw);
    // A condition other than zero takes the first source, and the inverted mark turns this round.
    const bool IsFirst = (readRaw(L, I.srcs[1], Repeat) != 0) != I.srcs[1].inverted;
    const bool IsNegated = I.srcs[IsFirst ? 0 : 2].neg;
    return write(L, D, (IsFirst ? A : B) ^ (IsNegated ? 1u << (Width - 1) : 0));
  }
  case Opcode::SEL_S16:
  case Opcode::SEL_S32: {
    const uint32_t A = U(0), B = Third(U);
    // Zero counts as not negative and takes the first source.
    return write(L, D, S(1) >= 0 ? A : B);
  }
  case Opcode::SEL_F16:
  case Opcode::SEL_F32: {
    // The chosen value passes with its bits, its modifiers applied. It can be an integer.
    const float Sign = F(1);
    // Negative zero takes the first source, while NaN fails the comparison and takes the third.
    const bool IsFirst = Sign >= 0;
    const uint32_t A = Raw(0), B = Third(Raw);
    const ISASrcOperand &Chosen = I.srcs[IsFirst ? 0 : 2];
    // A change of precision or a clamp needs the value as a number. Otherwise the bits are passed
    // on, since reading an integer as a float could lose it as a denormal.
    if (Chosen.precision != D.precision || D.clamp || D.sat)
      return Float(IsFirst ? F(0) : Third(F));
    uint32_t Value = IsFirst ? A : B;
    const uint32_t SignBit = 1u << (Width - 1);
    // The sign is cleared before it can be flipped, so that both modifiers together give -|x|.
    if (Chosen.abs)
      Value &= ~SignBit;
    return write(L, D, Chosen.neg ? Value ^ SignBit : Value);
  }
  case Opcode::SAD_S16:
  case Opcode::SAD_S32: {
    ISASrcOperand First = I.srcs[0];
    const bool IsAbsolute = First.abs;
    // The absolute mark belongs to the sum of the first two sources, so it is taken off for the
    // read: 3 and -5 give |-2| = 2, to which the third is added.
    First.abs = false;
    int64_t Value = int32_t(readInteger(L, First, true, Repeat));
    Value += S(1);
    if (IsAbsolute)
      Value = std::abs(Value);
    return Sum(Value + Third(S), true);
  }
  case Opcode::SHRM_B16:
  case Opcode::SHRM_B32:
    // The first source is the shift amount, and the shift binds before the mask: 4, 0xAB and 0xF
    // give 0xA.
    return Bits(U(1) >> (U(0) & Shift) & Third(U));
  case Opcode::SHLM_B16:
  case Opcode::SHLM_B32:
    return Bits(U(1) << (U(0) & Shift) & Third(U));
  case Opcode::SHRG_B16:
  case Opcode::SHRG_B32:
    return Bits(U(1) >> (U(0) & Shift) | Third(U));
  case Opcode::SHLG_B16:
  case Opcode::SHLG_B32:
    return Bits(U(1) << (U(0) & Shift) | Third(U));
  case Opcode::ANDG_B16:
  case Opcode::ANDG_B32:
    return Bits((U(0) & U(1)) | Third(U));
  case Opcode::DP2ACC:
  case Opcode::DP4ACC: {
    const unsigned Count = I.opcode == Opcode::DP4ACC ? 4 : 2;
    const uint32_t A = readRaw(L, I.srcs[0], Repeat), B = readRaw(L, I.srcs[1], Repeat);
    // Each source has its own sign mark, so 0xFF counts as -1 in one and as 255 in the other.
    // DP2ACC uses the two lowest bytes.
    auto Byte = [](uint32_t Value, unsigned N, bool IsSigned) -> int64_t {
      const uint8_t Result = Value >> 8 * N;
      return IsSigned ? int8_t(Result) : Result;
    };
    const bool IsSigned = I.srcs[0].signed_ || I.srcs[1].signed_;
    // One signed source is enough to make the accumulator and the saturation signed.
    int64_t Value = IsSigned ? int64_t(Third(S)) : int64_t(Third(U));
    for (unsigned N = 0; N < Count; ++N)
      Value += Byte(A, N, I.srcs[0].signed_) * Byte(B, N, I.srcs[1].signed_);
    return Sum(Value, IsSigned);
  }

  case Opcode::BARY_F:
  case Opcode::FLAT_B: {
    if (D.value.reg.file == ISARegisterFile::Dummy)
      return; // it only bears the mark behind the last input
    // The first integer among the sources is the slot. The place is the lane's own pixel unless a
    // register gives another, with x and y in consecutive registers.
    unsigned Slot = ~0u;
    std::array<float, 2> Place = L.Pixel;
    for (const ISASrcOperand &Source : I.srcs) {
      if (Source.value.tag == ISAOperandValue::Integer && Slot == ~0u) {
        Slot = readRaw(L, Source, Repeat);
      } else if (Source.value.tag == ISAOperandValue::Register) {
        ISASrcOperand Coordinate = Source;
        for (unsigned N = 0; N < 2; ++N, ++Coordinate.value.reg.number)
          Place[N] = readFloat(L, Coordinate);
      }
    }
    auto Input = L.Inputs.find(Slot);
    if (Input == L.Inputs.end())
      cannotRun("the test gives no varying in slot " + std::to_string(Slot));
    // The bits are passed on unchanged, so the input can be an integer.
    if (I.opcode == Opcode::FLAT_B)
      return write(L, D, Input->second);
    // The test gives varyings as they are in the middle of the pixel.
    float Value = BitsToFloat(Input->second);
    // Moves the value along its slopes: with a slope of 2, a place 0.25 further on adds 0.5. An
    // axis without an offset is skipped, which leaves the given value exact.
    for (unsigned N = 0; N < 2; ++N)
      if (Place[N] != L.Pixel[N])
        Value += L.Slopes[Slot][N] * (Place[N] - L.Pixel[N]);
    return writeFloat(L, D, Value, D.precision == ISAPrecision::Half, false);
  }
  default:
    cannotRun();
  }
}

// The source is read once and the function computed in double, so the only rounding to the
// target's precision is in the write. The first source decides whether that is a half.
void Machine::executeElementary(const ISAInstruction &I, Lane &L, unsigned Repeat) {
  const double X = readFloat(L, I.srcs[0], Repeat);
  auto Result = [&]() -> double {
    switch (I.opcode) {
    case Opcode::RCP:
    case Opcode::RCPH:
      return 1 / X;
    case Opcode::RSQ:
    case Opcode::RSQH:
      return 1 / std::sqrt(X);
    case Opcode::SQRT:
      return std::sqrt(X);
    case Opcode::LOG2:
    case Opcode::LOG2H:
      return std::log2(X);
    case Opcode::EXP2:
    case Opcode::EXP2H:
      return std::exp2(X);
    case Opcode::SIN:
      return std::sin(X);
    case Opcode::COS:
      return std::cos(X);
    case Opcode::SINPB2:
      // The source counts in quarter turns: 1 is pi / 2 and gives 1.
      return std::sin(X * 1.5707963267948966);
    default:
      cannotRun();
    }
  };
  writeFloat(L, I.dsts[0], Result(), I.srcs[0].precision == ISAPrecision::Half, true);
}

} // namespace zgpu::execution
