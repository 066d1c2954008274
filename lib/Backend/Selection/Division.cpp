//===- Division.cpp - Divisions and remainders ----------------------------===//
//
// The hardware has no integer division. A quotient comes from the reciprocal of the
// divisor as a float, and is then corrected:
//
//   8, 16 bits   a float of 32 bits is exact enough; one step corrects the rounding
//   32 bits      two estimates that are never too large, and a compare for the last unit
//
// -enable-idiv-algo=0 chooses sequences that also correct estimates that are too large.
// Nothing is done about a division by zero: each sequence runs as for any divisor.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Handlers.h"
#include "Backend/Selection/Registers.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/Description/Comparisons.h"
#include "Backend/Target/Description/ConversionCodes.h"
#include "Backend/Target/Description/ModifierWord.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

namespace zgpu {

// The code compares this with 1 only. Any other value chooses the sequences that can also lower an
// estimate.
extern cl::opt<unsigned> EnableIDivAlgo;

/// Modifiers of the sequences. The result of a conversion is rounded up or down.
enum : uint64_t {
  RoundUp = Mod::Output.with(Mod::ComponentX, OutputPositive),
  RoundDown = Mod::Output.with(Mod::ComponentX, OutputNegative),
  AbsoluteSource = Mod::source(0).with(Mod::ComponentX, Absolute),
  NegatedSource = Mod::source(0).with(Mod::ComponentX, Negate),
  NegatedSource2 = Mod::source(2).with(Mod::ComponentX, Negate),
  Saturated = Mod::ComponentX | Mod::Saturate
};

namespace {

/// Short names for the instructions of a sequence. Each writes a new register.
class Sequence {
public:
  // RC is the class of the results. Sources may be of another class, as when a short in a half
  // register becomes a float in a full one.
  Sequence(ZGPUFastISel &S, const TargetRegisterClass *RC) : S(S), RC(RC) {}

  // The pair of types is packed into one immediate, which CVTr takes as its second source.
  Register convert(Register A, unsigned From, unsigned To, uint64_t Mods = 0) {
    return S.emitInst_rr(ZGPU::CVTr, RC, A, Source::imm(conversion(From, To)), Mods);
  }
  Register one(unsigned Opcode, Register A, uint64_t Mods = 0) {
    return S.emitInst_r(Opcode, RC, A, Mods);
  }
  Register two(unsigned Opcode, Source A, Source B, uint64_t Mods = 0) {
    return S.emitInst_rr(Opcode, RC, A, B, Mods);
  }
  Register three(unsigned Opcode, Source A, Source B, Source C, uint64_t Mods = 0) {
    return S.emitInst_rrr(Opcode, RC, A, B, C, Mods);
  }
  // The result goes into a register of class RC, not into a predicate. It is 1 or 0, and the
  // sequences rely on this when they add it, subtract it or shift by it.
  Register compare(unsigned Opcode, Register A, Source B, unsigned Condition) {
    return S.emitInst_rrr(Opcode, RC, A, B, Source::imm(Condition), 0);
  }
  /// The low 32 bits of A * B. General is B in a general register.
  Register product(Register A, Register B, Register General) {
    // With A = ah * 2^16 + al and B likewise, this is al * bl plus the two cross products shifted
    // up by 16. The swapped operands of the last step give the second cross product. ah * bh would
    // start at bit 32 and is left out. For 0x10002 * 0x30004 the parts are 8, 4 << 16 and 6 << 16,
    // together 0xA0008.
    Register Low = two(ZGPU::UMULLrr, A, B);
    Register Middle = three(ZGPU::UMADSH16rrr, A, General, Low);
    return three(ZGPU::UMADSH16rrr, B, A, Middle);
  }

private:
  ZGPUFastISel &S;
  const TargetRegisterClass *RC;
};

} // namespace

//===----------------------------------------------------------------------===//
// 16 bits
//===----------------------------------------------------------------------===//

static bool emitDiv16(ZGPUFastISel &S, const Instruction &I, bool Signed) {
  Sequence Q(S, &ZGPU::FullRCRegClass);
  const unsigned Type = Signed ? ZGPU::S16 : ZGPU::U16;
  const Register Dst = S.getRegForValue(&I), N = S.getRegForValue(I.getOperand(0)),
                 D = S.getRegForValue(I.getOperand(1));
  Register FN = Q.convert(N, Type, ZGPU::F32), FD = Q.convert(D, Type, ZGPU::F32);
  // Signed operands are divided by magnitude, and the sign is put back at the end.
  Register Inverse = Q.one(ZGPU::FRCPr, FD, Signed ? AbsoluteSource : 0);
  Register Quotient = Q.two(ZGPU::FMULrr, FN, Inverse, Signed ? AbsoluteSource : 0);
  // Two units in the last place more, so that no whole quotient is cut to the one below.
  Register Raised = Q.two(ZGPU::UADDri, Quotient, Source::imm(2));
  // The raise cannot carry a true fraction over to the next whole number. A quotient below n is at
  // most n - 1/D, a relative gap of about 2^-16 or more with 16-bit operands, while two units of a
  // float are at most 2^-22. For 6 / 3, an estimate just below 2 reaches 2 and is cut to 2.
  const unsigned ToShort = conversion(ZGPU::F32, ZGPU::U16);
  if (!Signed) {
    S.buildInstr(ZGPU::CVTr, Dst, Raised, Source::imm(ToShort), 0);
    return true;
  }
  const TargetRegisterClass *Half = &ZGPU::HalfRCRegClass;
  Register Magnitude = S.emitInst_rr(ZGPU::CVTr, Half, Raised, Source::imm(ToShort), 0);
  // The top bit of the XOR is set when the signs differ.
  Register Sign = S.emitInst_rr(ZGPU::HXORrr, Half, N, D, 0);
  // A Sign that is not negative selects the magnitude, otherwise the negated source 2 is taken.
  // For -7 / 2 the magnitude is 3, and the result -3.
  S.buildInstr_rrr(ZGPU::HISELECTrrr, Dst, Magnitude, Sign, Magnitude, NegatedSource2);
  return true;
}

/// The quotient without what rounding away from zero has added to it. N and D are floats.
static Register correctUnsigned(Sequence &Q, Register N, Register D, Register Rounded,
                                uint64_t Mask) {
  // Clamped to [0, 1]: 1 when the product is larger than the dividend.
  Register TooLarge =
      Q.three(ZGPU::FMAD32rrr, D, Rounded, N, Mask | NegatedSource2 | Mod::Saturate);
  // Product and dividend are whole numbers, so the clamped difference is exactly 0 or 1. For 7 /
  // 2, 3.5 was rounded to 4; 4 * 2 - 7 = 1 gives 3. For 6 / 2, 3 * 2 - 6 = 0 leaves 3.
  return Q.two(ZGPU::FADDrr, Rounded, TooLarge, Mod::source(1).with(Mask, Negate));
}

// The signed form of correctUnsigned. It compares magnitudes and moves the quotient one towards
// zero if it went too far, up for a negative quotient and down for a positive one.
static Register correctSigned(Sequence &Q, Register N, Register D, Register Rounded,
                              uint64_t Mask) {
  Register Product = Q.two(ZGPU::FMULrr, D, Rounded);
  Register Sign = Q.one(ZGPU::FSGNr, Rounded);
  // |product| - |dividend|, clamped to [0, 1].
  Register TooLarge = Q.two(
      ZGPU::FADDrr, Product, N,
      Mod::source(1).with(Mod::source(0).with(Mask, Absolute), NegatedAbsolute) | Mod::Saturate);
  // Computes rounded - tooLarge * sign. For -7 / 2, rounded is -4, |-8| - |7| is 1 and the sign is
  // -1, which gives -4 + 1 = -3.
  return Q.three(ZGPU::FMAD32rrr, TooLarge, Sign, Rounded, Mod::source(0).with(Mask, Negate));
}

// Works on signed floats throughout, without taking magnitudes. The quotient is rounded away from
// zero and then corrected by at most one.
static bool emitCorrectedDiv16(ZGPUFastISel &S, const Instruction &I, bool Signed) {
  Sequence Q(S, &ZGPU::FullRCRegClass);
  const uint64_t Mask = S.getWriteMaskForVT(S.getLegalVT(I.getType()));
  const Register Dst = S.getRegForValue(&I), N = S.getRegForValue(I.getOperand(0)),
                 D = S.getRegForValue(I.getOperand(1));
  const auto Short = Signed ? ZGPU::S16 : ZGPU::U16;
  Register FN = Q.convert(N, Short, ZGPU::F32), FD = Q.convert(D, Short, ZGPU::F32);
  Register Inverse = Q.one(ZGPU::FRCPr, FD);
  // Rounding away from zero turns an estimate just below a whole quotient into that quotient. The
  // error that remains is one too many, which is the one that the correction takes off.
  Register Rounded = Q.one(ZGPU::FRNDAZr, Q.two(ZGPU::FMULrr, Inverse, FN));
  Register Result =
      Signed ? correctSigned(Q, FN, FD, Rounded, Mask) : correctUnsigned(Q, FN, FD, Rounded, Mask);
  // The corrected value is a whole number, so this conversion has nothing to round.
  S.buildInstr(ZGPU::CVTr, Dst, Result, Source::imm(conversion(ZGPU::F32, Short)), 0);
  return true;
}

//===----------------------------------------------------------------------===//
// 32 bits, by estimate and correction
//===----------------------------------------------------------------------===//

static bool emitUDivRem32(ZGPUFastISel &S, const Instruction &I, bool Quotient, bool Saturate) {
  Sequence Q(S, &ZGPU::FullRCRegClass);
  const uint64_t Final =
      S.getWriteMaskForVT(S.getLegalVT(I.getType())) | (Saturate ? Mod::Saturate : 0);
  const Register Dst = S.getRegForValue(&I), N = S.getRegForValue(I.getOperand(0)),
                 D = S.getRegForValue(I.getOperand(1));
  // A copy, because moveToGPR may change the register it is given. D stays in use where a general
  // register is not required.
  Register DG = D;
  S.moveToGPR(DG, S.getLegalVT(I.getOperand(1)->getType()));

  // Rounded up, the divisor never makes an estimate whose product passes 2^32.
  Register FN = Q.convert(N, ZGPU::U32, ZGPU::F32),
           FD = Q.convert(D, ZGPU::U32, ZGPU::F32, RoundUp);
  Register Inverse = Q.one(ZGPU::FRCPr, FD);
  Register Q0 = Q.convert(Q.two(ZGPU::FMULrr, FN, Inverse), ZGPU::F32, ZGPU::U32);
  // The part of N that Q0 does not cover, modulo 2^32. If Q0 is too large, it wraps around.
  Register Rest = Q.two(ZGPU::ISUBrr, N, Q.product(Q0, D, DG));

  // What remains is negative when the estimate was too large.
  Register Positive = Q.compare(ZGPU::UCMP32rr, N, Rest, Comparison::Greater);
  Register AsSigned = Q.convert(Rest, ZGPU::S32, ZGPU::F32),
           AsUnsigned = Q.convert(Rest, ZGPU::U32, ZGPU::F32);
  // A wrapped rest is larger than N, so Positive is 0 and the signed reading is taken. With N =
  // 10, D = 3 and Q0 = 4, the rest is 0xFFFFFFFE and is read as -2.
  Register FRest = Q.three(ZGPU::BSELECTrrr, AsUnsigned, Positive, AsSigned);
  // Converted to a signed number, so that the second estimate can also lower the first.
  Register Q1 = Q.convert(Q.two(ZGPU::FMULrr, FRest, Inverse), ZGPU::F32, ZGPU::S32);
  Register Sum = Q.two(ZGPU::IADDrr, Q0, Q1);

  // The sum may still be off by one in either direction. Over and Under find out which.
  Register Product = Q.product(Sum, D, DG);
  Register Over = Q.compare(ZGPU::UCMP32rr, Product, N, Comparison::Greater);
  Register Lowered = Q.two(ZGPU::ISUBrr, Sum, Over);
  Register Left = Q.two(ZGPU::ISUBrr, N, Product);
  Register Under = Q.compare(ZGPU::UCMP32rr, Left, D, Comparison::GreaterEqual);
  // If the sum was too large, Left has wrapped and Under is 1 by mistake; shifting by Over clears
  // it. For 10 / 3, a sum of 4 gives Over 1, Lowered 3 and Increment 1 >> 1 = 0. A sum of 2 gives
  // Over 0 and Left 4, so the increment is 1. Both end at 3.
  Register Increment = Q.two(ZGPU::ISHRrr, Under, Over);
  if (Quotient) {
    S.buildInstr(ZGPU::IADDrr, Dst, Lowered, Increment, Final);
    return true;
  }
  Register Exact = Q.two(ZGPU::IADDrr, Lowered, Increment, Final);
  // The remainder is computed anew from the corrected quotient: 10 - 3 * 3 = 1.
  S.buildInstr(ZGPU::ISUBrr, Dst, N, Q.product(Exact, D, DG), Final);
  return true;
}

// Takes the magnitudes of both operands, divides them with the two estimates and the final
// correction of emitUDivRem32, and applies the sign last.
static bool emitSDivRem32(ZGPUFastISel &S, const Instruction &I, bool Quotient, bool Saturate) {
  Sequence Q(S, &ZGPU::FullRCRegClass);
  const uint64_t Final =
      S.getWriteMaskForVT(S.getLegalVT(I.getType())) | (Saturate ? Mod::Saturate : 0);
  const Register Dst = S.getRegForValue(&I);
  Register N = S.getRegForValue(I.getOperand(0)), D = S.getRegForValue(I.getOperand(1));
  // Both are needed in general registers, where the magnitudes are selected from them.
  S.moveToGPR(N, S.getLegalVT(I.getOperand(0)->getType()));
  S.moveToGPR(D, S.getLegalVT(I.getOperand(1)->getType()));

  Register NNegative = Q.compare(ZGPU::ICMP32ri, N, Source::imm(0), Comparison::Less);
  Register NInverted = Q.one(ZGPU::IABSNEGr, N, NegatedSource);
  Register DNegative = Q.compare(ZGPU::ICMP32ri, D, Source::imm(0), Comparison::Less);
  Register DInverted = Q.one(ZGPU::IABSNEGr, D, NegatedSource);
  // Negating -2^31 gives the same bits, which are right as the unsigned number 2^31. That is why X
  // and Y are treated as unsigned from here on.
  Register X = Q.three(ZGPU::BSELECTrrr, NInverted, NNegative, N),
           Y = Q.three(ZGPU::BSELECTrrr, DInverted, DNegative, D);
  // The compares give 0 or 1, so the XOR is 1 exactly when one operand is negative.
  Register SignsDiffer = Q.two(ZGPU::XORrr, NNegative, DNegative);

  Register FX = Q.convert(X, ZGPU::U32, ZGPU::F32), FY = Q.convert(Y, ZGPU::U32, ZGPU::F32);
  Register Inverse = Q.one(ZGPU::FRCPr, FY);
  Register Q0 = Q.convert(Q.two(ZGPU::FMULrr, FX, Inverse), ZGPU::F32, ZGPU::U32);
  Register Rest = Q.two(ZGPU::ISUBrr, X, Q.product(Q0, Y, Y));
  // Read as signed, so that a first estimate that was too large leads to a negative second one.
  Register FRest = Q.convert(Rest, ZGPU::S32, ZGPU::F32);
  Register Q1 = Q.convert(Q.two(ZGPU::FMULrr, FRest, Inverse), ZGPU::F32, ZGPU::S32);
  Register Sum = Q.two(ZGPU::IADDrr, Q0, Q1);

  Register Product = Q.product(Sum, Y, Y);
  Register Over = Q.compare(ZGPU::UCMP32rr, Product, X, Comparison::Greater);
  Register Lowered = Q.two(ZGPU::ISUBrr, Sum, Over);
  Register Left = Q.two(ZGPU::ISUBrr, X, Product);
  Register Under = Q.compare(ZGPU::UCMP32rr, Left, Y, Comparison::GreaterEqual);
  // As in emitUDivRem32, the shift drops the increment when the sum was too large.
  Register Increment = Q.two(ZGPU::ISHRrr, Under, Over);
  Register Exact = Q.two(ZGPU::IADDrr, Lowered, Increment, Final);

  // The quotient is negative when the signs differ, the remainder when the dividend is.
  Register Magnitude = Exact, IsNegative = SignsDiffer;
  if (!Quotient) {
    // For -7 and 2 the magnitude of the quotient is 3 and that of the remainder 7 - 6 = 1. The
    // quotient becomes -3 since the signs differ, the remainder -1 since the dividend is negative.
    Magnitude = Q.two(ZGPU::ISUBrr, X, Q.product(Exact, Y, Y), Final);
    IsNegative = NNegative;
  }
  Register Inverted = Q.one(ZGPU::IABSNEGr, Magnitude, NegatedSource);
  S.buildInstr_rrr(ZGPU::BSELECTrrr, Dst, Inverted, IsNegative, Magnitude, 0);
  return true;
}

//===----------------------------------------------------------------------===//
// 32 bits, the default
//===----------------------------------------------------------------------===//

/// Does the function also want the remainder of this division?
static bool hasCompanionRemainder(const Instruction &Division) {
  // The operands must match in the same order. A constant dividend may have users in other
  // functions, hence the comparison of the functions.
  return any_of(Division.getOperand(0)->users(), [&](const User *U) {
    auto *I = dyn_cast<Instruction>(U);
    return I && I->getOpcode() == Instruction::SRem && I->getFunction() == Division.getFunction() &&
           I->getOperand(0) == Division.getOperand(0) && I->getOperand(1) == Division.getOperand(1);
  });
}

// Both estimates are kept from being too large, so the correction has one direction: the sum is
// exact or one too small. Quotient and remainder share the estimates and differ in the last steps.
static bool emitDivRem32(ZGPUFastISel &S, const Instruction &I, bool Quotient, bool Signed,
                         bool Saturate) {
  Sequence Q(S, &ZGPU::FullRCRegClass);
  const uint64_t Final =
      S.getWriteMaskForVT(S.getLegalVT(I.getType())) | (Saturate ? Mod::Saturate : 0);
  const Register Dst = S.getRegForValue(&I);
  Register N = S.getRegForValue(I.getOperand(0)), D = S.getRegForValue(I.getOperand(1));
  enforceEFUArgument(S, D);
  // What makes the estimates certain not to be too large.
  auto GetConstant = [&](float Value) {
    return S.getRegForValue(ConstantFP::get(Type::getFloatTy(S.Context), Value));
  };
  // Just below 2^32 neighbouring floats are 256 apart, so 512 is two steps there. 2^-14 is one
  // step for floats from 512 to 1024. For 100000 / 7 the first estimate is about 13773.7, which
  // gives 13773 and leaves 3589; the second is about 512.7, which gives 512. The sum is 14285.
  const Register K1 = GetConstant(-512.0f), K2 = GetConstant(-0x1p-14f);

  Register Sign, X = N, Y = D;
  if (Signed) {
    // Only the top bit counts here: it is set when the signs differ.
    Sign = Q.two(ZGPU::XORrr, N, D);
    // The magnitude of -2^31 is 2^31 as an unsigned number, and X and Y are read that way below.
    X = Q.one(ZGPU::IABSNEGr, N, AbsoluteSource);
    Y = Q.one(ZGPU::IABSNEGr, D, AbsoluteSource);
  } else {
    // The product needs the divisor in a general register. In the signed case, the new register of
    // IABSNEGr serves for this.
    S.moveToGPR(Y, S.getLegalVT(I.getOperand(1)->getType()));
  }

  // A dividend rounded down and a divisor rounded up both push the quotient down, never up.
  Register FX = Q.convert(X, ZGPU::U32, ZGPU::F32, RoundDown),
           FY = Q.convert(Y, ZGPU::U32, ZGPU::F32, RoundUp);
  Register Inverse = Q.one(ZGPU::FRCPr, FY);
  Register Estimate = Q.three(ZGPU::FMAD32rrr, FX, Inverse, K1);
  Register Q0 = Q.convert(Estimate, ZGPU::F32, ZGPU::U32, RoundDown);
  Register Rest = Q.two(ZGPU::ISUBrr, X, Q.product(Q0, Y, Y));
  // Q0 is not too large, so the rest is not negative and can be read as unsigned, without the
  // choice that emitUDivRem32 has to make.
  Register FRest = Q.convert(Rest, ZGPU::U32, ZGPU::F32);
  Register Second = Q.three(ZGPU::FMAD32rrr, FRest, Inverse, K2);
  Register Q1 = Q.convert(Second, ZGPU::F32, ZGPU::U32, RoundDown);
  Register Sum = Q.two(ZGPU::UADDrr, Q0, Q1, Saturated);

  // At most one is missing.
  Register Magnitude;
  // If just the quotient is wanted, the product of the next quotient is compared with X and no
  // rest is computed. A remainder of the same operands needs the rest, so such a division takes
  // the other path.
  if (Quotient && Signed && !hasCompanionRemainder(I)) {
    // (sum + 1) * y
    Register Low = Q.three(ZGPU::UMAD16rrr, Sum, Y, Y, Saturated);
    Register Middle = Q.three(ZGPU::UMADSH16rrr, Sum, Y, Low, Saturated);
    Register Next = Q.three(ZGPU::UMADSH16rrr, Y, Sum, Middle, Saturated);
    // One is missing if (sum + 1) * y still fits into X. Saturation matters at the top: with a sum
    // of 1 and X = Y = 2^31 the product 2^32 would wrap to 0 and seem to fit.
    Register Missing = Q.compare(ZGPU::UCMP32rr, Next, X, Comparison::LessEqual);
    Magnitude = Q.two(ZGPU::UADDrr, Sum, Missing, Final | Saturated);
  } else {
    // For 99995 / 7 the estimates give 14284, because the subtracted constants push a whole
    // quotient below itself. Left is then 7, not less than Y, so one is missing and the quotient
    // is 14285.
    Register Left = Q.two(ZGPU::USUBrr, X, Q.product(Sum, Y, Y));
    Register Missing = Q.compare(ZGPU::UCMP32rr, Left, Y, Comparison::GreaterEqual);
    // One more in the quotient is one divisor less in the remainder. The 1 is therefore replaced
    // by Y, and a 0 stays 0.
    if (!Quotient)
      Missing = Q.three(ZGPU::BSELECTrrr, Y, Missing, Missing);
    // The quotient is Sum + Missing, the remainder is Left - Missing.
    const unsigned Opcode = Quotient ? ZGPU::UADDrr : ZGPU::USUBrr;
    const Register Start = Quotient ? Sum : Left;
    const uint64_t Mods = Quotient ? Final | Saturated : Final;
    // Unsigned results need no sign and go straight to the destination.
    if (!Signed) {
      S.buildInstr(Opcode, Dst, Start, Missing, Mods);
      return true;
    }
    Magnitude = Q.two(Opcode, Start, Missing, Mods);
  }
  if (!Quotient) {
    // A remainder has the sign of the dividend, so N takes the place of the XOR: -100000 rem 7 is
    // -5.
    Sign = N;
    S.moveToGPR(Sign, S.getLegalVT(I.getOperand(0)->getType()));
  }
  // A Sign of zero or above selects the magnitude, a negative one the negated source 2.
  S.buildInstr_rrr(ZGPU::ISELECTrrr, Dst, Magnitude, Sign, Magnitude, NegatedSource2);
  return true;
}

//===----------------------------------------------------------------------===//
// Divisions
//===----------------------------------------------------------------------===//

/// The divisor, a constant in a register of its own.
static Register getDivisor(ZGPUFastISel &S, const Value *V, EVT VT, uint64_t Mods) {
  const unsigned Move = S.TII.getMoveOpcodeForVT(VT, MoveForm::Immediate);
  Register Reg;
  // A constant gets a new move with the given modifiers here and is not looked up by
  // getRegForValue. The integer is sign-extended, so a byte of 255 arrives as -1, and callers must
  // widen bytes themselves.
  if (auto *Int = dyn_cast<ConstantInt>(V)) {
    Reg = S.MRI.createVirtualRegister(S.getRegClassForScalarVT(VT));
    S.emit(Move, Reg).addImm(Int->getSExtValue()).addImm(Mods);
  } else if (auto *FP = dyn_cast<ConstantFP>(V)) {
    Reg = S.MRI.createVirtualRegister(S.getRegClassForScalarVT(VT));
    S.emit(Move, Reg).addFPImm(FP).addImm(Mods);
  } else {
    Reg = S.getRegForValue(V);
  }
  return Reg;
}

// Chooses the sequence by type. 32 and 16 bits go to the functions above; floats and bytes are
// handled here. Other types give false, as does an operand of these without a register.
bool selectDiv(ZGPUFastISel &S, const Instruction &I, bool Saturate) {
  const EVT VT = S.getLegalVT(I.getType());
  const bool Signed = I.getOpcode() == Instruction::SDiv;
  if (VT == MVT::i32) {
    if (EnableIDivAlgo == 1)
      return emitDivRem32(S, I, /*Quotient=*/true, Signed, Saturate);
    return Signed ? emitSDivRem32(S, I, true, Saturate) : emitUDivRem32(S, I, true, Saturate);
  }
  if (VT == MVT::i16)
    return EnableIDivAlgo == 1 ? emitDiv16(S, I, Signed) : emitCorrectedDiv16(S, I, Signed);
  if (VT != MVT::i8 && VT != MVT::f16 && VT != MVT::f32)
    return false;

  const uint64_t Uniformity = S.addUniformityFlags(I, 0);
  const uint64_t Mods = S.getWriteMaskForVT(VT) | Uniformity | (Saturate ? Mod::Saturate : 0);
  const Register Dst = S.getRegForValue(&I), N = S.getRegForValue(I.getOperand(0));
  Register D = getDivisor(S, I.getOperand(1), VT, S.getUniformityOperandFlags(I));
  if (!N || !D)
    return false;
  if (VT.isFloatingPoint()) {
    enforceEFUArgument(S, D);
    const bool IsFull = VT == MVT::f32;
    // A division of floats is a multiplication by the reciprocal, so it rounds twice.
    Register Inverse = S.emitInst_r(IsFull ? ZGPU::FRCPr : ZGPU::HRCPr,
                                    IsFull ? &ZGPU::FullRCRegClass : &ZGPU::HalfRCRegClass, D, 0);
    S.buildInstr(IsFull ? ZGPU::FMULrr : ZGPU::HFMULrr, Dst, N, Inverse, Mods);
    return true;
  }

  Sequence Q(S, &ZGPU::HalfRCRegClass);
  // The bits above a byte are not defined, so they are filled with the sign or cleared before the
  // conversion to a float.
  auto Widen = [&](Register Reg) {
    return Signed ? Q.two(ZGPU::CVTr, Reg, Source::imm(SignExtendByte), Mods)
                  : Q.two(ZGPU::HANDri, Reg, Source::imm(255), Mods);
  };
  const unsigned Type = Signed ? ZGPU::S16 : ZGPU::U16;
  Register A = Widen(N), B = Widen(D);
  // A half float holds whole numbers up to 2048 exactly, so no byte loses anything here.
  Register FB = Q.convert(B, Type, ZGPU::F16, Mods), FA = Q.convert(A, Type, ZGPU::F16, Mods);
  Register Inverse = Q.one(ZGPU::HRCPr, FB, Mods);
  Register Quotient = Q.two(ZGPU::HFMULrr, Inverse, FA, Mods);
  // The reciprocal's error, applied to the quotient.
  Register One = Q.two(ZGPU::HFMULrr, Inverse, FB, Mods);
  Register Error = Q.three(ZGPU::FMAD16rrr, One, Quotient, Quotient, NegatedSource2 | Uniformity);
  // Inverse * FB would be 1 for an exact reciprocal, so Error is (One - 1) * Quotient. If the
  // reciprocal is 0.1% too large, a quotient of 10 comes out as 10.01, Error is about 0.01, and
  // the difference is about 10 again.
  Register Corrected = Q.two(ZGPU::HFADDrr, Quotient, Error,
                             Mod::source(1).with(Mod::ComponentX | Uniformity, Negate));
  S.buildInstr(ZGPU::CVTr, Dst, Corrected, Source::imm(conversion(ZGPU::F16, Type)), Mods);
  return true;
}

//===----------------------------------------------------------------------===//
// Remainders
//===----------------------------------------------------------------------===//

/// Of 8 and 16 bits: dividend - quotient * divisor, where the quotient may be one too small.
static bool emitShortRemainder(ZGPUFastISel &S, const Instruction &I, EVT VT) {
  const bool Signed = I.getOpcode() == Instruction::SRem, IsByte = VT == MVT::i8;
  const uint64_t Mods = S.getUniformityOperandFlags(I);
  const Register Dst = S.getRegForValue(&I);
  Register N = S.getRegForValue(I.getOperand(0)), D = getDivisor(S, I.getOperand(1), VT, Mods);
  if (!N)
    return false;
  // Integers stay in half registers, while the floats of the estimate have 32 bits, which hold any
  // 16-bit integer exactly.
  Sequence Half(S, &ZGPU::HalfRCRegClass), Full(S, &ZGPU::FullRCRegClass);
  if (IsByte) {
    auto Widen = [&](Register Reg) {
      if (Signed)
        return Half.two(ZGPU::CVTr, Reg, Source::imm(SignExtendByte), Mods);
      S.moveToGPR(Reg, VT);
      return Half.two(ZGPU::HANDri, Reg, Source::imm(255), Mods);
    };
    D = Widen(D);
    N = Widen(N);
  }
  Register SignsDiffer;
  if (Signed) {
    S.moveToGPR(N, VT);
    S.moveToGPR(D, VT);
    Register NNegative = Half.compare(ZGPU::ICMP16ri, N, Source::imm(0), Comparison::Less),
             DNegative = Half.compare(ZGPU::ICMP16ri, D, Source::imm(0), Comparison::Less);
    // 1 when exactly one operand is negative, which means a quotient below zero.
    SignsDiffer = Half.two(ZGPU::HXORrr, NNegative, DNegative);
  }

  const unsigned Type = Signed ? ZGPU::S16 : ZGPU::U16;
  Register FD = Full.convert(D, Type, ZGPU::F32, Mods), FN = Full.convert(N, Type, ZGPU::F32, Mods);
  Register Inverse = Full.one(ZGPU::FRCPr, FD, Mods);
  Register Estimate = Full.two(ZGPU::FMULrr, Inverse, FN, Mods);
  Register Quotient = Half.convert(Estimate, ZGPU::F32, Type, Mods);
  Register Product = Half.two(ZGPU::IMUL16rr, Quotient, D, Mods);
  // What the estimated quotient leaves. If it is as large as the divisor, the quotient was one too
  // small.
  Register Rest = Half.two(ZGPU::HISUBrr, N, Product);

  Register RestSize = Rest, DSize = D;
  if (Signed) {
    // Signs are removed for the compare. It is an unsigned one, so the magnitude 32768 of -32768
    // is read correctly.
    RestSize = Half.one(ZGPU::HIABSNEGr, Rest, AbsoluteSource);
    DSize = Half.one(ZGPU::HIABSNEGr, D, AbsoluteSource);
  }
  Register TooSmall = Half.compare(ZGPU::UCMP16rr, RestSize, DSize, Comparison::GreaterEqual);
  // The product of the next quotient away from zero.
  Register Next = Half.two(ZGPU::HIADDrr, Product, D);
  // A negative quotient moves away from zero by subtracting the divisor once more. For -6 rem 3
  // with an estimate of -1, the product is -3 and the rest -3; the next product is -3 - 3 = -6,
  // and the remainder 0.
  if (Signed)
    Next = Half.three(ZGPU::HBSELECTrrr, Half.two(ZGPU::HISUBrr, Product, D), SignsDiffer, Next);
  Register Exact = Half.three(ZGPU::HBSELECTrrr, Next, TooSmall, Product);
  // Subtracting from the signed dividend gives the remainder its sign: -7 rem 2 is -7 - (-6) = -1.
  S.buildInstr(ZGPU::HISUBrr, Dst, N, Exact, Mods);
  return true;
}

// Chooses the sequence by the type of the divisor. Unlike a division, a remainder has no
// saturating form here.
bool selectRem(ZGPUFastISel &S, const Instruction &I) {
  const EVT VT = S.getLegalVT(I.getOperand(1)->getType());
  if (VT == MVT::f16)
    return emitFRem16(S, I);
  if (VT == MVT::f32)
    return emitFRem32(S, I);
  if (VT == MVT::i8 || VT == MVT::i16)
    return emitShortRemainder(S, I, VT);
  if (VT != MVT::i32)
    assert((VT == MVT::i16) || (VT == MVT::i8) && "Unsupported type in rem");
  const bool Signed = I.getOpcode() == Instruction::SRem;
  // The same option as in selectDiv, so the quotient and the remainder of a pair come from the
  // same kind of sequence.
  if (EnableIDivAlgo == 1)
    return emitDivRem32(S, I, /*Quotient=*/false, Signed, /*Saturate=*/false);
  return Signed ? emitSDivRem32(S, I, false, false) : emitUDivRem32(S, I, false, false);
}

} // namespace zgpu
