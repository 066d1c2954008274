//===- Bits.cpp - Bit fields of 64 bits, packed bytes, small numbers ------===//

#include "Foundation/Intrinsics.h"
#include "Optimizer/Support/CallBuilder.h"
#include "Optimizer/Unified/Expander.h"

using namespace llvm;

namespace zgpu {

/// Operands: number of bits, first bit, value to insert, value that gets it.
Value *Expander::expandBitfieldInsert64(CallInst &Call) {
  IRBuilder<> Builder(&Call);
  Value *Count = Call.getArgOperand(0), *Offset = Call.getArgOperand(1);
  Value *Ones = ConstantInt::getAllOnesValue(Call.getType());
  Value *One = ConstantInt::get(Call.getType(), 1);
  Value *Field = Builder.CreateShl(Builder.CreateSub(Builder.CreateShl(One, Count), One), Offset);
  Value *Mask = Builder.CreateSelect(
      Builder.CreateICmpEQ(Count, ConstantInt::get(Call.getType(), 64), "count.eq.64"), Ones, Field,
      "bitmask");
  Value *Inserted = Builder.CreateAnd(Builder.CreateShl(Call.getArgOperand(2), Offset), Mask);
  return Builder.CreateOr(
      Inserted, Builder.CreateAnd(Call.getArgOperand(3), Builder.CreateNot(Mask)), "bfi64.result");
}

/// Operands: number of bits, first bit, value.
Value *Expander::expandBitfieldExtract64(CallInst &Call, bool IsUnsigned) {
  IRBuilder<> Builder(&Call);
  Value *Count = Call.getArgOperand(0), *Offset = Call.getArgOperand(1),
        *Source = Call.getArgOperand(2);
  Type *T = Call.getType();
  auto ShiftRight = [&](Value *V, Value *By) {
    return IsUnsigned ? Builder.CreateLShr(V, By) : Builder.CreateAShr(V, By);
  };
  // The field goes to the upper end and then down, which brings the sign with it.
  Value *Rest = Builder.CreateSub(ConstantInt::get(T, 64), Count);
  Value *Above = Builder.CreateSub(Rest, Offset);
  Value *Zero = ConstantInt::get(T, 0);
  Value *Field = Builder.CreateSelect(Builder.CreateICmpUGT(Above, Zero),
                                      ShiftRight(Builder.CreateShl(Source, Above), Rest),
                                      ShiftRight(Source, Offset));
  return Builder.CreateSelect(Builder.CreateICmpEQ(Count, Zero), Zero, Field, "bfe64.result");
}

Value *Expander::expandBitfieldReverse64(CallInst &Call) {
  IRBuilder<> Builder(&Call);
  Type *Word = Builder.getInt32Ty(), *T = Call.getType();
  auto Reverse = [&](Value *Part) {
    return Builder.CreateZExt(
        createCallOrFold(Builder, Intrinsic::zgpu_bfrev, {Word}, {Builder.CreateTrunc(Part, Word)}),
        T);
  };
  Value *Source = Call.getArgOperand(0);
  Value *Upper = Builder.CreateShl(Reverse(Source), 32);
  return Builder.CreateOr(Reverse(Builder.CreateLShr(Source, 32)), Upper, "bfrev64.result");
}

/// Numbers too small for a full mantissa become zeros with their sign. LLVM would fold a
/// multiplication by 1 away, so the bits are cleared.
Value *Expander::expandFlushDenorm(CallInst &Call) {
  IRBuilder<> Builder(&Call);
  Value *X = Call.getArgOperand(0);
  const bool IsHalf = X->getType()->isHalfTy();
  assert((IsHalf || X->getType()->isFloatTy()) && "intrinsic requires f16 or f32!");
  Type *Bits = IsHalf ? Builder.getInt16Ty() : Builder.getInt32Ty();
  Value *Word = Builder.CreateBitCast(X, Bits);
  Value *Exponent = ConstantInt::get(Bits, IsHalf ? 0x7C00 : 0x7F800000);
  Value *Sign = ConstantInt::get(Bits, IsHalf ? 0x8000 : 0x80000000);
  Value *IsSmall =
      Builder.CreateICmpEQ(Builder.CreateAnd(Word, Exponent), ConstantInt::get(Bits, 0));
  Value *Mask = Builder.CreateSelect(IsSmall, Sign, ConstantInt::getAllOnesValue(Bits));
  return Builder.CreateBitCast(Builder.CreateAnd(Word, Mask), X->getType());
}

/// Adds up how far the bytes of two words are apart, but for those that are 0 in the first word.
/// The sum stops at the largest number. Operands: reference, source, accumulator.
Value *Expander::expandMaskedSad(CallInst &Call) {
  constexpr unsigned Distance = 3; // the first operand less the second, without its sign
  IRBuilder<> Builder(&Call);
  Type *Word = Call.getType();
  Value *Sum = Builder.getInt32(0);
  for (unsigned Shift = 0; Shift != 32; Shift += 8) {
    auto GetByte = [&](unsigned Operand, Value *Mask) {
      return createCallOrFold(Builder, Intrinsic::zgpu_shrm, {Word, Word},
                              {Builder.getInt32(Shift), Call.getArgOperand(Operand), Mask});
    };
    Value *Reference = GetByte(0, Builder.getInt32(255));
    Value *IsMasked = Builder.CreateICmpEQ(Reference, Builder.getInt32(0));
    Value *Source =
        GetByte(1, Builder.CreateSelect(IsMasked, Builder.getInt32(0), Builder.getInt32(255)));
    Sum = createCallOrFold(Builder, Intrinsic::zgpu_sad, {Word},
                           {Reference, Source, Sum, Builder.getInt32(Distance)});
  }
  return createCallOrFold(Builder, Intrinsic::zgpu_uadd_sat, {Word}, {Call.getArgOperand(2), Sum});
}

/// Operands: how to clamp (0 not, 2 to signed bytes, else to unsigned ones), four numbers.
Value *Expander::expandPack4x8(CallInst &Call) {
  IRBuilder<> Builder(&Call);
  const uint64_t Mode = cast<ConstantInt>(Call.getArgOperand(0))->getZExtValue();
  const int Lowest = Mode == 2 ? -128 : 0, Highest = Mode == 2 ? 127 : 255;
  Value *Packed = Builder.getInt32(0);
  for (unsigned I = 0; I != 4; ++I) {
    Value *Part = Call.getArgOperand(1 + I);
    Type *T = Part->getType();
    if (Mode) {
      Value *Low = ConstantInt::getSigned(T, Lowest), *High = ConstantInt::getSigned(T, Highest);
      Part = Builder.CreateSelect(Builder.CreateICmpSLT(Part, High), Part, High);
      Part = Builder.CreateSelect(Builder.CreateICmpSGT(Part, Low), Part, Low);
    }
    Part = Builder.CreateAnd(Builder.CreateZExtOrTrunc(Part, Builder.getInt32Ty()), 255);
    Packed = Builder.CreateOr(Packed, Builder.CreateShl(Part, 8 * I));
  }
  return Packed;
}

/// Operands: 1 for signed bytes, the word.
Value *Expander::expandUnpack4x8(CallInst &Call) {
  IRBuilder<> Builder(&Call);
  const bool IsSigned = cast<ConstantInt>(Call.getArgOperand(0))->equalsInt(1);
  Value *Packed = Call.getArgOperand(1), *Result = UndefValue::get(Call.getType());
  for (unsigned I = 0; I != 4; ++I) {
    Value *Part = Builder.CreateShl(Packed, 24 - 8 * I);
    Part = IsSigned ? Builder.CreateAShr(Part, 24) : Builder.CreateLShr(Part, 24);
    Result = Builder.CreateInsertElement(
        Result, Builder.CreateTrunc(Part, Call.getType()->getScalarType()), I);
  }
  return Result;
}

} // namespace zgpu
