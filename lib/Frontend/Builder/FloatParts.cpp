//===- FloatParts.cpp - Numbers taken apart and put together ------------------===//
//
// frexp, ldexp and modf work on the bits of their arguments: sign, exponent, mantissa.
// A function with two results writes the second one to an operand, or both into a
// structure when a SPIR-V type for it is given.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/Assignment.h"
#include "Frontend/Builder/BuiltInFunctions.h"
#include "Frontend/Builder/OperandValues.h"
#include "Frontend/Builder/SPIRVTypes.h"
#include "Frontend/Builder/Term.h"

using namespace llvm;

namespace zcc {

namespace Intrinsic = zgpu::Intrinsic;

// Builds the instructions that split floats into significand and exponent or into fraction and
// whole part, and that scale them by a power of two. Arguments are loaded, worked on one component
// at a time and wrapped in a new operand. The two splitting functions store their second result
// through the operand given for it; when that is null, buildStructResult packs both, which needs a
// type id other than NoTypeId.
constexpr uint32_t NoTypeId = ~0u;

// Members must match the struct's fields in number and order. A component whose type differs from
// its field's scalar type is cast first, since insertvalue accepts no other type.
Operand *buildStructResult(CodeGenHelper &Builder, uint32_t StructTypeId,
                           ArrayRef<LLVMOperand> Members, int Width, bool IsSigned) {
  assert((StructTypeId != NoTypeId) && "struct type return is expected");
  auto *Ty = cast<StructType>(getLLVMTypeForTypeId(Builder, StructTypeId, false));
  assert(Ty->getNumElements() == Members.size() && "missing struct member value");
  Value *Result = UndefValue::get(Ty);
  for (unsigned I = 0; I < Members.size(); ++I) {
    Type *MemberTy = Ty->getElementType(I), *ScalarTy = MemberTy->getScalarType();
    LLVMOperand Member = Members[I];
    for (int K = 0; K < Member.mSize; ++K)
      if (Member.mValues[K]->getType() != ScalarTy) {
        Member.mValues[K] =
            Builder.createImplicitCast(Member.mValues[K], ScalarTy, IsSigned, IsSigned);
        Member.mMap = nullptr; // it holds them as they were
      }
    Result = Builder.createInsertValue(Result, Builder.gatherVector(Member, Member.mSize), I);
  }
  return Builder.createOperandWithWidth(LLVMOperand::atAddress(Result), Width, false, false);
}

// Leaves a significand with a magnitude in [0.5, 1) for finite numbers other than zero. For 8.0,
// 0x41000000, the biased exponent is 130, so 130 - 126 = 4 is removed and 0x3F000000, 0.5,
// remains.
Operand *generateFrexp(CodeGenHelper &Builder, Operand *X, Operand *Exponent,
                       uint32_t StructTypeId) {
  assert(!X->isInt() && "frexp operates on float point only");
  LLVMOperand Source = Builder.getOperandValue(X), Significands, Exponents;
  for (int I = 0; I < Source.mSize; ++I) {
    Term V(Builder, Source.mValues[I]);
    bool IsHalf = V.isHalf();
    uint32_t One = IsHalf ? 0x3C00 : 0x3F800000, MantissaMask = IsHalf ? 0x3FF : 0x7FFFFF;
    uint32_t MantissaBits = IsHalf ? 10 : 23, LargestExponent = IsHalf ? 30 : 254;
    uint32_t Bias = IsHalf ? 14 : 126;
    Term Bits = V.asBits();
    Type *IntTy = Bits.getType();
    auto MakeMask = [&](Term Condition) { return Condition.cast(Instruction::SExt, IntTy); };

    // A denormal becomes the mantissa of a normal number, and the 1 in front of it goes away.
    Term IsDenormal =
        MakeMask((V.call(Intrinsic::fabs).asBits() - 1).compare(CmpInst::ICMP_ULT, MantissaMask));
    // For a 32-bit denormal with mantissa m, adding the bits of 1.0 gives 1 + m / 2^23, and taking
    // 1.0 off leaves m / 2^23, the input times 2^126. Other inputs get an offset of 0.
    Term Offset = IsDenormal & One;
    Term Normal = (Bits + Offset).asFloat() - Offset.asFloat() * V.call(Intrinsic::zgpu_sign);

    // Zeros, infinities and NaNs stay as they are.
    Term Biased = Normal.call(Intrinsic::fabs).asBits().shiftRight(MantissaBits);
    // Subtracting 1 lets one unsigned compare reject both ends: 0 wraps to the largest number, and
    // 255 becomes 254, which is not below the limit.
    Term HasExponent = MakeMask((Biased - 1).compare(CmpInst::ICMP_ULT, LargestExponent));
    Term Removed = HasExponent & (Biased - Bias);
    // Takes the scaling of a denormal back: 2^-149 became 2^-23, of which -22 is removed, and -22
    // - 126 gives -148 with a significand of 0.5.
    Exponents.set(I, Removed - (IsDenormal & Bias));
    Term Significand = (Normal.asBits() - (Removed << MantissaBits)).asFloat();
    if (!Builder.mIREmitter.Policy.RelaxedMath)
      Significand =
          Bits.compare(CmpInst::ICMP_EQ, IsHalf ? 0x8000 : 0x80000000).select(V, Significand);
    Significands.set(I, Significand);
  }
  if (!Exponent)
    return buildStructResult(Builder, StructTypeId, {Significands, Exponents}, X->getWidth(), true);
  generateAssignment(Builder, Exponent,
                     Builder.createOperandWithWidth(Exponents, X->getWidth(), true, false));
  return Builder.createOperandWithWidth(Significands, X->getWidth(), false, false);
}

// Adds the power to the exponent field of a 32-bit float, to which halves are widened. For 3.0,
// 0x40400000, and a power of 2 the field goes from 128 to 130: 0x41400000, 12.0. A 64-bit power is
// multiplied in through exp2 instead.
Operand *generateLdexp(CodeGenHelper &Builder, Operand *X, Operand *Exponent) {
  assert(!X->isInt() && "float type expected for ldexp argument 0");
  assert((Exponent->isInt() || Exponent->isUint()) && "integer type expected for ldexp argument 1");
  LLVMOperand Source = Builder.getOperandValue(X), Exponents = Builder.getOperandValue(Exponent),
              Result;
  bool IsRelaxed = Builder.mIREmitter.Policy.RelaxedMath;
  constexpr uint32_t ExponentMask = 0x7F800000, LargestBiased = 255;
  for (int I = 0; I < Source.mSize; ++I) {
    Type *Ty = Source.mValues[I]->getType();
    Term V = Term(Builder, Source.mValues[I]).toFloat(Builder.mFloat32Ty);
    Term Power(Builder, Exponents.mValues[Exponents.mSize > 1 ? I : 0]);
    Term IsInfinite(Builder, Builder.mIREmitter.createIsInf(V));
    V = V.call(Intrinsic::zgpu_flush_denorm);
    Term Bits = V.asBits();
    Term IsZero = (Bits & 0x7FFFFFFF).compare(CmpInst::ICMP_EQ, 0);
    Term Scaled = V;
    if (Power.getType()->isIntegerTy(64)) {
      Scaled = V * Power.cast(Instruction::SIToFP, Builder.mFloat32Ty).call(Intrinsic::exp2);
      Scaled = IsInfinite.select(V, Scaled);
    } else {
      if (Power.getType()->isIntegerTy(16))
        Power = Power.cast(Instruction::SExt, Builder.mInt32Ty);
      // Saturation keeps a huge power from wrapping to a negative sum, which the clamp would turn
      // into 0 instead of 255.
      Term Sum = (Bits & ExponentMask).shiftRight(23).call(Intrinsic::zgpu_iadd_sat, Power);
      Term Limited = Sum.call(Intrinsic::zgpu_imax, Builder.mConstI32Zero)
                         .call(Intrinsic::zgpu_imin, Sum.number(LargestBiased));
      // A field clamped to 0 leaves the old mantissa as a denormal, so the flush turns an
      // underflow into zero.
      Scaled =
          ((Bits & ~ExponentMask) | (Limited << 23)).asFloat().call(Intrinsic::zgpu_flush_denorm);
      if (!IsRelaxed) {
        // In a field of 255 a leftover mantissa would read as NaN, so an overflow takes V times
        // infinity, which keeps the sign. An infinite V is put back, because a power of -1 would
        // make its field 254, a finite number.
        Term Overflow = Sum.compare(CmpInst::ICMP_SGE, LargestBiased);
        Scaled = Overflow.select(V * HUGE_VAL, Scaled);
        Scaled = IsInfinite.select(V, Scaled);
      }
    }
    // Zero bypasses the scaling: its field is 0, and a power of 127 would make it 1.0.
    Result.set(I, IsZero.select(V, Scaled).toFloat(Ty));
  }
  return Builder.createOperandWithWidth(Result, X->getWidth(), false, false);
}

Operand *generateModf(CodeGenHelper &Builder, Operand *X, Operand *Whole, uint32_t StructTypeId) {
  LLVMOperand Source = Builder.getOperandValue(X), Fractions, Wholes;
  for (int I = 0; I < Source.mSize; ++I) {
    Term V(Builder, Source.mValues[I]);
    Term Trunc = V.call(Intrinsic::zgpu_trunc);
    Wholes.set(I, Trunc);
    Term Fraction = V - Trunc, Bits = V.asBits();
    // The difference of two infinities is no number, and a zero has lost its sign.
    bool IsHalf = V.isHalf();
    auto Is = [&](uint32_t HalfBits, uint32_t FloatBits) {
      return Bits.compare(CmpInst::ICMP_EQ, IsHalf ? HalfBits : FloatBits);
    };
    Term IsNegative = Bits.call(Intrinsic::zgpu_getbit, Bits.number(IsHalf ? 15 : 31));
    Term IsWhole = Fraction.asBits().compare(CmpInst::ICMP_EQ, 0);
    Term IsNegativeZero = Is(0xFC00, 0xFF800000) | Is(0x8000, 0x80000000) | (IsNegative & IsWhole);
    Fraction = Is(0x7C00, 0x7F800000).select(V.number(0), Fraction);
    Fractions.set(I, IsNegativeZero.select(V.number(-0.0), Fraction));
  }
  if (Fractions.mSize > 1)
    createComponentMap(Builder, Fractions);
  if (!Whole)
    return buildStructResult(Builder, StructTypeId, {Fractions, Wholes}, X->getWidth(), true);
  generateAssignment(Builder, Whole,
                     Builder.createOperandWithWidth(Wholes, X->getWidth(), false, false));
  return Builder.createOperandWithWidth(Fractions, X->getWidth(), false, false);
}

} // namespace zcc
