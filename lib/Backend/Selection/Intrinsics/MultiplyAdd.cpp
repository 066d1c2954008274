//===- MultiplyAdd.cpp - Products and sums of products --------------------===//
//
// The GPU multiplies 16 bits by 16 bits. What is longer, or isn't an instruction on
// every chip, becomes a sequence:
//
//   high word of a 32-bit product   from the four products of halves
//   dot product of four bytes       from products of two bytes at a time
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Handlers.h"
#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Negations.h"
#include "Backend/Selection/Values.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/Description/ConversionCodes.h"
#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"

using namespace llvm;

namespace zgpu {

// Lowers multiply-adds, high words of products, sums of absolute differences, four-byte dot
// products and fractions. The handlers fetch registers for the operands, move constants out of
// sources that can't take them, and then emit either one instruction or a sequence. Modifier bits
// built by takeHighHalves choose the 16-bit halves that the longer sequences multiply. For dot
// products, chip flags decide between one instruction, two steps over pairs of bytes, and two
// fallbacks made of ordinary multiplications; these sequences share a last step that applies the
// accumulator and saturation.
static const TargetRegisterClass *const Full = &ZGPU::FullRCRegClass;

/// Modifiers of the instructions that multiply 16 bits: which halves of the sources they take.
static uint64_t takeHighHalves(uint64_t Mods, bool A, bool B, bool C) {
  // Each flag goes into the modifier field of its own source, and the other bits of Mods are kept.
  // Some opcodes below read the same fields as signedness or subtraction instead of as a choice of
  // half.
  return Mod::source(2).with(Mod::source(1).with(Mod::source(0).with(Mods, A), B), C);
}

//===----------------------------------------------------------------------===//
// Multiply-add
//===----------------------------------------------------------------------===//

static unsigned ZGPUGetMadOpcode(ZGPUFastISel &S, const CallInst &Call, Register Dst) {
  // The integer forms are chosen by the register class of the result, zgpu_mad by the type of the
  // call. The intrinsics without a 16-bit form must have a 32-bit type.
  const bool IsHalf = isHalfPrecisionReg(S, Dst);
  const unsigned ID = getIntrinsicID(&Call), Bits = Call.getType()->getScalarSizeInBits();
  const bool HasHalfForm = ID == Intrinsic::zgpu_mad || ID == Intrinsic::zgpu_imad ||
                           ID == Intrinsic::zgpu_umad || ID == Intrinsic::zgpu_dp_imad ||
                           ID == Intrinsic::zgpu_dp_umad;
  assert((Bits == 32 || (Bits == 16 && HasHalfForm)) && "mad instruction is in a wrong format");
  switch (ID) {
  case Intrinsic::zgpu_mad:
    return Call.getType()->isHalfTy() ? ZGPU::FMAD16rrr : ZGPU::FMAD32rrr;
  case Intrinsic::zgpu_imad:
  case Intrinsic::zgpu_dp_imad:
    return IsHalf ? ZGPU::IMAD16Lrrr : ZGPU::IMAD16rrr;
  case Intrinsic::zgpu_umad:
  case Intrinsic::zgpu_dp_umad:
    return IsHalf ? ZGPU::UMAD16Lrrr : ZGPU::UMAD16rrr;
  case Intrinsic::zgpu_smad24:
    return ZGPU::IMAD24rrr;
  case Intrinsic::zgpu_umad24:
    return ZGPU::UMAD24rrr;
  case Intrinsic::zgpu_umad32:
    return ZGPU::MAD32U16rrr;
  case Intrinsic::zgpu_mmadsh:
    return ZGPU::IMADSH16rrr;
  case Intrinsic::zgpu_umadsh:
    return ZGPU::UMADSH16rrr;
  case Intrinsic::zgpu_mad32_bf16:
    return ZGPU::MAD32BF16rrr;
  default:
    assert(false && "mad instruction is in a wrong format");
  }
}

bool ZGPUHandleMad(ZGPUFastISel &S, const CallInst &Call, bool Saturate, bool Converted) {
  uint64_t Mods = S.addUniformityFlags(Call, Mod::ComponentX | (Saturate ? Mod::Saturate : 0) |
                                                 (Converted ? Mod::SwapPrecision : 0));
  const Value *V0 = Call.getArgOperand(0), *V1 = Call.getArgOperand(1),
              *Addend = Call.getArgOperand(2);
  // Negations are folded for the floating-point intrinsic alone. Both factors share one flag,
  // since what matters is the sign of the product, and source 0 carries it. This has to come
  // before the registers are fetched, so that they belong to the values without their negation.
  if (getIntrinsicID(&Call) == Intrinsic::zgpu_mad) {
    bool NegatesProduct = false, NegatesAddend = false;
    V0 = takeNegation(Call, V0, NegatesProduct);
    V1 = takeNegation(Call, V1, NegatesProduct);
    Addend = takeNegation(Call, Addend, NegatesAddend);
    Mods = Mod::source(0).with(Mods, NegatesProduct ? Negate : 0);
    Mods = Mod::source(2).with(Mods, NegatesAddend ? Negate : 0);
  }
  Register A = S.getRegForValue(V0), B = S.getRegForValue(V1);
  Register C = S.getRegForValue(Addend);
  auto IsConstReg = [&](Register Reg) { return S.TRI.isConstRegisterClass(S.getRegClass(Reg)); };

  // Source 1 can't be a constant register. These two take different halves of their factors.
  const unsigned ID = getIntrinsicID(&Call);
  const bool CanSwap = ID != Intrinsic::zgpu_mmadsh && ID != Intrinsic::zgpu_umadsh;
  // Exchanging the factors avoids a move when just the second is constant. The negation on source
  // 0 stays right, because it applies to the product. If both are constant, nothing is gained and
  // B is moved below.
  if (CanSwap && !IsConstReg(A) && !isa<Constant>(V0) && (isa<Constant>(V1) || IsConstReg(B)))
    std::swap(A, B);
  // After a swap B isn't a constant register, so a move happens just when B still belongs to V1,
  // and the type of V1 is the right one.
  if (IsConstReg(B))
    S.moveToGPR(B, S.getLegalVT(V1->getType()));

  Register Dst = S.getRegForValue(&Call);
  S.buildInstr_rrr(ZGPUGetMadOpcode(S, Call, Dst), Dst, A, B, C, Mods);
  return true;
}

bool ZGPUHandleDPMad(ZGPUFastISel &S, const CallInst &Call, bool, bool Converted) {
  // Saturation comes from the fourth operand of the call; the flag passed by the caller is
  // ignored.
  return ZGPUHandleMad(S, Call, !cast<ConstantInt>(Call.getArgOperand(3))->isZero(), Converted);
}

//===----------------------------------------------------------------------===//
// High word of a product
//===----------------------------------------------------------------------===//

/// Adds up the products of halves, each shifted to its place:
///
///   Low    = lo(A) * lo(B)
///   Middle = hi(A) * lo(B) + (Low >> 16)
///   High   = hi(A) * hi(B) + (Middle >> 16)
///   Cross  = lo(A) * hi(B) + lo(Middle)
///   Dst    = High + (Cross >> 16)
void ZGPUEmitUnsignedMulHi(ZGPUFastISel &S, Register Dst, Register A, Register B, uint64_t Mods) {
  // No step can overflow: the largest product of halves plus the largest half is 0xFFFE0001 +
  // 0xFFFF = 0xFFFF0000. This is why Middle is split, its high half going to High and its low half
  // to Cross, rather than adding the two mixed products directly.
  auto Multiply = [&](Register Addend, bool HighA, bool HighB, bool HighAddend) {
    return S.emitInst_rrr(ZGPU::MAD32U16rrr, Full, A, B, Addend,
                          takeHighHalves(Mods, HighA, HighB, HighAddend));
  };
  Register Low = S.emitInst_rr(ZGPU::UMULLrr, Full, A, B, Mods);
  Register Middle = Multiply(Low, true, false, true);
  Register High = Multiply(Middle, true, true, true);
  Register Cross = Multiply(Middle, false, true, false);
  // With both factors 0xFFFFFFFF, Low is 0xFFFE0001, Middle and High are 0xFFFEFFFF, and Cross is
  // 0xFFFF0000. The sum 0xFFFEFFFF + 0xFFFF gives 0xFFFFFFFE, the high word of the full product.
  S.buildInstr(ZGPU::UADDHrr, Dst, High, Cross, takeHighHalves(Mods, false, true, false));
}

namespace {

struct Factors {
  Register Dst, A, B;
  uint64_t Mods;
};

} // namespace

// Fetches what both high-word handlers need. The modifiers hold the write mask of the result and
// are passed to each step of the sequence.
static Factors getFactors(ZGPUFastISel &S, const CallInst &Call) {
  EVT VT = S.getLegalVT(Call.getType());
  Factors F;
  F.Mods = S.addUniformityFlags(Call, S.getWriteMaskForVT(VT));
  F.Dst = S.getRegForValue(&Call);
  F.A = S.getRegForValue(Call.getArgOperand(0));
  F.B = S.getRegForValue(Call.getArgOperand(1));
  // Both factors leave constant registers, since B stands in source 1 of the products and the
  // signed handler puts either factor there when it selects.
  S.moveToGPR(F.A, VT);
  S.moveToGPR(F.B, VT);
  return F;
}

bool ZGPUHandleMulHi(ZGPUFastISel &S, const CallInst &Call) {
  Factors F = getFactors(S, Call);
  ZGPUEmitUnsignedMulHi(S, F.Dst, F.A, F.B, F.Mods);
  return true;
}

/// A negative factor counts 2^32 too much in the unsigned product: the other one is subtracted from
/// the high word.
bool ZGPUHandleMulSHi(ZGPUFastISel &S, const CallInst &Call) {
  Factors F = getFactors(S, Call);
  Register Zero = S.emitInst_r(ZGPU::IMOVri, Full, Source::imm(0), F.Mods);
  // The unsigned high word is an intermediate value here, so it gets a register of its own and the
  // result is written once, by the last instruction.
  Register High = S.MRI.createVirtualRegister(Full);
  ZGPUEmitUnsignedMulHi(S, High, F.A, F.B, F.Mods);
  // Gives zero if Factor isn't negative, and otherwise Other negated. For A = -1 and B = 5 the
  // unsigned high word is 4, the excess for A is -5 and for B is 0; 4 - 5 = -1 is the high word of
  // -5.
  auto GetExcess = [&](Register Factor, Register Other) {
    return S.emitInst_rrr(ZGPU::ISELECTrrr, Full, Zero, Factor, Other,
                          Mod::source(2).with(F.Mods, Negate));
  };
  Register ExcessA = GetExcess(F.A, F.B), ExcessB = GetExcess(F.B, F.A);
  S.buildInstr_rrr(ZGPU::ISAD32rrr, F.Dst, ExcessA, ExcessB, High, F.Mods);
  return true;
}

//===----------------------------------------------------------------------===//
// Sum of absolute differences
//===----------------------------------------------------------------------===//

bool ZGPUHandleSad(ZGPUFastISel &S, const CallInst &Call) {
  const APInt &Bits = cast<ConstantInt>(Call.getArgOperand(3))->getValue();
  assert(Bits.isIntN(64) && "Too many bits for uint64_t");
  // Bits 0, 1 and 2 choose the high half of A, B and C: a value of 5 takes those of A and C.
  const uint64_t SourceBits = Bits.getZExtValue();
  Register A = S.getRegForValue(Call.getArgOperand(0)), B = S.getRegForValue(Call.getArgOperand(1));
  Register C = S.getRegForValue(Call.getArgOperand(2));
  auto IsConstReg = [&](Register Reg) { return S.TRI.isConstRegisterClass(S.getRegClass(Reg)); };
  // The difference is absolute, so A and B may trade places, but not when a half is chosen,
  // because the bits belong to positions and wouldn't move along. In the other cases B is moved
  // out of a constant register.
  if (IsConstReg(B) && !SourceBits && !IsConstReg(A))
    std::swap(A, B);
  else
    S.moveToGPR(B, S.getLegalVT(Call.getType()));

  auto IsShort = [&](Register Reg) {
    return isHalfPrecisionReg(S, Reg) || S.getRegClass(Reg) == &ZGPU::ByteRCRegClass;
  };
  // A decides the width, and the others must agree, since one opcode reads all three sources. Byte
  // registers count as short.
  const bool IsHalf = IsShort(A);
  assert(IsHalf == IsShort(B) && IsHalf == IsShort(C) && "sad instruction is in a wrong format");
  S.buildInstr_rrr(
      IsHalf ? ZGPU::ISAD16rrr : ZGPU::ISAD32rrr, S.getRegForValue(&Call), A, B, C,
      takeHighHalves(Mod::ComponentX, SourceBits & 1, SourceBits >> 1 & 1, SourceBits >> 2 & 1));
  return true;
}

//===----------------------------------------------------------------------===//
// Dot product of four bytes
//===----------------------------------------------------------------------===//

namespace {

/// A and B hold four bytes each. The accumulator is added to their dot product, or subtracted.
struct DotProduct {
  Register Dst, A, B, Accumulator;
  // SignedA also decides whether the last step of the sequences is signed. SignedB can be set just
  // where the chip has the whole instruction.
  bool SignedA, SignedB, Subtract, Saturate;
};

} // namespace

// Brings two intrinsics with different operand orders into one form. zgpu_dp4acc has its sources
// first and the flags last, and it always saturates; the other one has the flags first and a bit
// for saturation.
static DotProduct getDotProduct(ZGPUFastISel &S, const CallInst &Call) {
  DotProduct P;
  P.Dst = S.getRegForValue(&Call);
  auto GetBits = [&](unsigned Operand) {
    auto *Bits = dyn_cast<ConstantInt>(Call.getArgOperand(Operand));
    // A flags operand that isn't a constant integer counts as no flags.
    return Bits ? Bits->getZExtValue() : 0;
  };
  uint64_t Bits;
  unsigned First;
  // Bits 0 and 1 mean the same in both, but subtraction is 4 here and 16 in the other. A value of
  // 5 here is a signed A with subtraction; there, 9 is a signed A with saturation.
  if (getIntrinsicID(&Call) == Intrinsic::zgpu_dp4acc) {
    First = 0;
    Bits = GetBits(3);
    P.Subtract = Bits & 4;
    P.Saturate = true;
  } else {
    assert(getIntrinsicID(&Call) == Intrinsic::zgpu_dot_product_acc && "Unknow dp4acc intrinsic");
    First = 1;
    Bits = GetBits(0);
    P.Subtract = Bits & 16;
    P.Saturate = Bits & 8;
  }
  P.SignedA = Bits & 1;
  P.SignedB = Bits & 2;

  P.A = S.getRegForValue(Call.getArgOperand(First));
  P.B = S.getRegForValue(Call.getArgOperand(First + 1));
  P.Accumulator = S.getRegForValue(Call.getArgOperand(First + 2));
  // A is left as it is and may still be a constant, so a sequence that needs it elsewhere than in
  // source 0 must move it itself.
  S.moveToGPR(P.B, MVT::i32);
  S.moveToGPR(P.Accumulator, MVT::i32);
  return P;
}

/// The last step of all sequences.
static void emitAccumulation(ZGPUFastISel &S, const DotProduct &P, Register Sum) {
  // Subtraction takes the accumulator away from the sum, not the reverse. The sign of A is enough
  // to choose the opcode, as B is unsigned in the sequences that end here. Saturation belongs to
  // this step alone: four products of bytes reach at most 4 * 255 * 255 = 260100, far from the
  // limits of 32 bits.
  unsigned Opcode = P.SignedA ? (P.Subtract ? ZGPU::ISUBrr : ZGPU::IADDrr)
                              : (P.Subtract ? ZGPU::USUBrr : ZGPU::UADDrr);
  S.buildInstr(Opcode, P.Dst, Sum, P.Accumulator,
               Mod::ComponentX | (P.Saturate ? Mod::Saturate : 0));
}

/// With an instruction for two bytes at a time.
static void emitByPairs(ZGPUFastISel &S, const DotProduct &P) {
  // For this opcode the field of source 0 says that A is signed; it doesn't choose a half.
  uint64_t Mods = takeHighHalves(Mod::ComponentX, P.SignedA, false, false);
  Register Zero = S.emitInst_r(ZGPU::IMOVri, Full, Source::imm(0), 0);
  Register Low = S.emitInst_rrr(ZGPU::DP2ACCrrr, Full, P.A, P.B, Zero, Mods);
  // Differs from the step before in the field of source 1, which selects the other two bytes, and
  // in the addend, which carries the first partial sum along.
  Register Sum = S.emitInst_rrr(ZGPU::DP2ACCrrr, Full, P.A, P.B, Low, Mod::source(1).with(Mods, 1));
  emitAccumulation(S, P, Sum);
}

/// Masks out every other byte: each product of halves is then one of bytes.
static void ZGPUEmitDP4AccUnsignedFallback(ZGPUFastISel &S, const DotProduct &P) {
  constexpr unsigned EvenBytes = 0x00FF00FF;
  Register Mask = S.emitInst_r(ZGPU::IMOVri, Full, Source::imm(EvenBytes), 0);
  Register Zero = S.emitInst_r(ZGPU::IMOVri, Full, Source::imm(0), 0);
  // Multiplies the high halves first, with zero as the addend, and then adds the product of the
  // low halves. The arguments must be masked already, or a half would hold two bytes.
  auto AddProducts = [&](Register A, Register B) {
    Register High = S.emitInst_rrr(ZGPU::MAD32U16rrr, Full, A, B, Zero,
                                   takeHighHalves(Mod::ComponentX, true, true, false));
    return S.emitInst_rrr(ZGPU::UMAD16rrr, Full, A, B, High);
  };
  auto GetOddBytes = [&](Register Reg) {
    S.moveToGPR(Reg, MVT::i32); // a constant can't stand there
    return S.emitInst_rrr(ZGPU::SHRM32irr, Full, Source::imm(8), Reg, Mask, 0);
  };
  Register EvenA = S.emitInst_rr(ZGPU::ANDrr, Full, P.A, Mask, 0);
  Register EvenB = S.emitInst_rr(ZGPU::ANDrr, Full, P.B, Mask, 0);
  Register Even = AddProducts(EvenA, EvenB);
  // For A = 0x04030201 and B = 0x01010101, the even bytes of A are 0x00030001 and the odd ones
  // 0x00040002. The partial sums are 4 and 6, together 10.
  Register OddA = GetOddBytes(P.A), OddB = GetOddBytes(P.B);
  Register Odd = AddProducts(OddA, OddB);
  emitAccumulation(S, P, S.emitInst_rr(ZGPU::UADDrr, Full, Even, Odd));
}

/// Byte by byte: those of A are signed.
static void ZGPUEmitDP4AccSignedFallback(ZGPUFastISel &S, const DotProduct &P) {
  constexpr unsigned SignedByteToInt = conversion(ZGPU::S8_32, ZGPU::S32);
  Register Sum = S.emitInst_r(ZGPU::IMOVri, Full, Source::imm(0));
  Register Mask = S.emitInst_r(ZGPU::IMOVri, Full, Source::imm(255));
  // Adds one product to Sum in each of four rounds. The first needs no shift, so A is used
  // directly and B is just masked.
  for (unsigned Shift = 0; Shift != 32; Shift += 8) {
    Register A = Shift ? S.emitInst_rr(ZGPU::ISHRri, Full, P.A, Source::imm(Shift)) : P.A;
    // The conversion extends the sign of the lowest byte and drops the bits above it, which the
    // shift leaves in place. A byte of 0xFF becomes -1, and with 2 in B it adds -2 to the sum.
    A = S.emitInst_rr(ZGPU::CVTr, Full, A, Source::imm(SignedByteToInt));
    Register B = Shift ? S.emitInst_rrr(ZGPU::SHRM32irr, Full, Source::imm(Shift), P.B, Mask)
                       : S.emitInst_rr(ZGPU::ANDrr, Full, P.B, Mask);
    // Both factors fit signed 16 bits: A lies in -128 to 127 and B in 0 to 255.
    Sum = S.emitInst_rrr(ZGPU::IMAD16rrr, Full, A, B, Sum);
  }
  emitAccumulation(S, P, Sum);
}

bool ZGPUHandleDP4Acc(ZGPUFastISel &S, const CallInst &Call) {
  DotProduct P = getDotProduct(S, Call);
  if (getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_DP4ACC)) {
    // The three fields mean signed A, signed B and subtraction for this opcode. Saturation is a
    // separate bit, and no final addition is needed.
    uint64_t Mods = takeHighHalves(Mod::ComponentX, P.SignedA, P.SignedB, P.Subtract);
    S.buildInstr_rrr(ZGPU::DP4ACCrrr, P.Dst, P.A, P.B, P.Accumulator,
                     Mods | (P.Saturate ? Mod::Saturate : 0));
    return true;
  }
  // The sequences below treat the bytes of B as unsigned, so a signed B can't be expressed by
  // them.
  assert(!P.SignedB && "Don't know how to fallback for DP4ACC S1Mod = signed");
  // The pairwise form handles either sign of A and is taken first. Without it the sign of A
  // decides, because masking out bytes would lose their sign.
  if (getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_DP2ACC))
    emitByPairs(S, P);
  else if (P.SignedA)
    ZGPUEmitDP4AccSignedFallback(S, P);
  else
    ZGPUEmitDP4AccUnsignedFallback(S, P);
  return true;
}

//===----------------------------------------------------------------------===//
// Fraction
//===----------------------------------------------------------------------===//

bool ZGPUHandleFract(ZGPUFastISel &S, const CallInst &Call, bool Saturate) {
  Register Dst = S.getRegForValue(&Call);
  // Without a valid register for the call nothing is emitted, and the result is false.
  if (Dst)
    emitFract(S, S.getLegalVT(Call.getType()), Dst, S.getRegForValue(Call.getArgOperand(0)),
              Saturate);
  return Dst.isValid();
}

} // namespace zgpu
