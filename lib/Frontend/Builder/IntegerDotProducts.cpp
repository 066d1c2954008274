//===- IntegerDotProducts.cpp - Sums of products of integers -------------------===//
//
// Four integers of 8 bits go into one register, and one instruction multiplies and adds
// them all. Wider ones take a multiplication each.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/BuiltInFunctions.h"
#include "Frontend/Builder/Conversions.h"
#include "Frontend/Builder/Term.h"

using namespace llvm;

namespace zcc {

namespace Intrinsic = zgpu::Intrinsic;

/// Stays at the type's limits. No instruction does so with 64 bits.
static Term addSaturated(Term A, Term B, bool IsSigned) {
  // Narrower types have an instruction that saturates. The steps below are for 64 bits only.
  if (!A.getType()->isIntegerTy(64))
    return A.call(IsSigned ? Intrinsic::zgpu_iadd_sat : Intrinsic::zgpu_uadd_sat, B);
  Term Sum = A + B;
  // An unsigned sum that wrapped is smaller than either addend. In 8 bits, 250 + 10 gives 4, which
  // is less than 250, so the result becomes all ones.
  if (!IsSigned)
    return Sum.compare(CmpInst::ICMP_ULT, A).select(A.number(-1), Sum);
  // Without overflow the sum is less than A exactly when B is negative. In 8 bits, 100 + 100 gives
  // -56, which is less although B is positive, so it overflowed.
  Term IsLess = Sum.compare(CmpInst::ICMP_SLT, A), IsNegative = B.compare(CmpInst::ICMP_SLT, 0);
  // Subtracting one from the smallest number wraps to the largest. It is made this way because a
  // double holds -2^63 exactly, but not 2^63 - 1. The sign of B tells which limit was crossed.
  Term Smallest = A.number(-0x1p63), Limit = IsNegative.select(Smallest, Smallest - 1);
  return IsLess.compare(CmpInst::ICMP_NE, IsNegative).select(Limit, Sum);
}

// Adds one product after the other to a sum of the result's width. The components of A must not be
// 8 bits wide, and B needs at least as many components as A.
Operand *generateIntDotProductMad(CodeGenHelper &Builder, Operand *A, Operand *B,
                                  Operand *Accumulator, bool Saturate, bool IsSigned, int Width) {
  assert(A->getWidth() != E_WIDTH_QUARTER && "i8 vec should go to generateIntDotProduct?");
  LLVMOperand X = Builder.getOperandValue(A), Y = Builder.getOperandValue(B);
  Type *Ty = IntegerType::get(Builder.getContext(), getIntegerBitWidth(Width));
  Term Sum(Builder, Constant::getNullValue(Ty));
  // For (1, 2, 3) and (4, 5, 6) the sum runs 0, 4, 14, 32. With 64 bits a plain multiplication and
  // addition do the step. Otherwise the intrinsic does it, and Saturate concerns only that.
  for (int I = 0; I < X.mSize; ++I)
    Sum = Width == E_WIDTH_DOUBLE
              ? Sum + Term(Builder, X.mValues[I]) * Term(Builder, Y.mValues[I])
              : Term(Builder, Builder.callIntrinsic(IsSigned ? Intrinsic::zgpu_dp_imad
                                                             : Intrinsic::zgpu_dp_umad,
                                                    {Ty, X.mValues[I]->getType()},
                                                    {X.mValues[I], Y.mValues[I], Sum,
                                                     ConstantInt::get(Builder.mInt1Ty, Saturate)}));
  // The accumulator joins after the last product, and this addition stays at the limits.
  if (Accumulator)
    Sum = addSaturated(Sum, {Builder, Builder.getOperandValue(Accumulator).mValues[0]}, IsSigned);
  return Builder.createOperandWithWidth(LLVMOperand(Sum), Width, IsSigned, !IsSigned);
}

/// In the order of memory: what was read as a word stays one.
static Value *packBytes(CodeGenHelper &B, const LLVMOperand &Record) {
  constexpr unsigned Count = 4;
  Value *Bytes = Constant::getNullValue(FixedVectorType::get(B.mInt8Ty, Count));
  // Components that the vector lacks stay zero and add nothing to the sum. A record may have four
  // components at most.
  for (int I = 0; I < Record.mSize; ++I) {
    Value *Byte = Record.mValues[I];
    if (!Byte->getType()->isIntegerTy(8))
      Byte = B.createCast(Instruction::Trunc, Byte, B.mInt8Ty);
    Bytes = B.insertElementAt(Bytes, Byte, I);
  }
  // On a little-endian target the bytes 1, 2, 3, 4 become 0x04030201.
  return B.createCast(Instruction::BitCast, Bytes, B.mInt32Ty);
}

Operand *generateIntDotProduct(CodeGenHelper &Builder, Operand *A, Operand *B, Operand *Accumulator,
                               bool Packed, bool Saturate, int Width) {
  // One signed operand is enough to make the result signed. A signed and an unsigned one give mode
  // 1 + 4 = 5, and 13 with saturation.
  bool IsSigned = !A->isUint() || !B->isUint();
  enum { FirstSigned = 1, SecondSigned = 2, ResultSigned = 4, Saturating = 8 };
  uint32_t Mode = (A->isUint() ? 0 : FirstSigned) | (B->isUint() ? 0 : SecondSigned) |
                  (IsSigned ? ResultSigned : 0) | (Saturate ? Saturating : 0);
  LLVMOperand X = Builder.getOperandValue(A), Y = Builder.getOperandValue(B);
  // Packed operands already hold four bytes in their first value. Others are packed here.
  Value *First = Packed ? X.mValues[0] : packBytes(Builder, X);
  Value *Second = Packed ? Y.mValues[0] : packBytes(Builder, Y);

  bool Is64Bit = Width == E_WIDTH_DOUBLE;
  Value *Start = Builder.mConstI32Zero;
  // The instruction adds a 32-bit accumulator itself, so narrower ones are converted first. A
  // 64-bit one doesn't fit and is added afterwards.
  if (Accumulator && !Is64Bit)
    Start = Builder.getOperandValue(convertOperandWidth(Builder, Accumulator, E_WIDTH_SINGLE))
                .mValues[0];
  Term Sum(Builder,
           Builder.callIntrinsic(Intrinsic::zgpu_dot_product_acc, {},
                                 {ConstantInt::get(Builder.mInt32Ty, Mode), First, Second, Start}));
  if (Is64Bit) {
    // Nothing is lost by widening so late: four products of bytes reach 4 * 255 * 255 = 260100 at
    // most, which fits into 32 bits.
    Sum = Sum.cast(IsSigned ? Instruction::SExt : Instruction::ZExt, Builder.mInt64Ty);
    if (Accumulator) {
      Term Addend(Builder, Builder.getOperandValue(Accumulator).mValues[0]);
      Sum = Saturate ? addSaturated(Sum, Addend, IsSigned) : Sum + Addend;
    }
  } else if (Width != E_WIDTH_SINGLE) {
    // The sum is brought into the narrow range before it is cut. For signed 16 bits Range is 65536
    // and the limits are -32768 and 32767. Without this, 40000 would turn into -25536.
    if (Accumulator && Saturate) {
      unsigned Bits = Width == E_WIDTH_HALF ? 16 : 8;
      double Range = 1u << Bits;
      if (IsSigned)
        Sum = Sum.call(Intrinsic::zgpu_imin, Sum.number(Range / 2 - 1))
                  .call(Intrinsic::zgpu_imax, Sum.number(-Range / 2));
      else
        Sum = Sum.call(Intrinsic::zgpu_umin, Sum.number(Range - 1));
    }
    Sum = Sum.cast(Instruction::Trunc, Builder.mInt16Ty);
  }
  return Builder.createOperandWithWidth(LLVMOperand(Sum), Width, IsSigned, !IsSigned);
}

} // namespace zcc
