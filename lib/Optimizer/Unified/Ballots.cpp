//===- Ballots.cpp - Questions to a ballot, and masks of lanes ------------===//
//
// A ballot is a <4 x i32> with a bit for each lane of the subgroup, lane 0 lowest. A
// subgroup of 16 lanes uses half a word.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Optimizer/Support/CallBuilder.h"
#include "Optimizer/Unified/Expander.h"

using namespace llvm;

namespace zgpu {

/// Word I of a mask that has the lanes below Lane.
static Value *makeLanesBelow(IRBuilder<> &Builder, Value *Lane, unsigned I) {
  Value *Ones = Builder.getInt32(~0u);
  Value *Bits = Builder.CreateSub(Lane, Builder.getInt32(32 * I));
  Value *Partial = Builder.CreateNot(Builder.CreateShl(Ones, Builder.CreateAnd(Bits, 31)));
  Value *Word =
      Builder.CreateSelect(Builder.CreateICmpSGE(Bits, Builder.getInt32(32)), Ones, Partial);
  return Builder.CreateSelect(Builder.CreateICmpSLE(Bits, Builder.getInt32(0)), Builder.getInt32(0),
                              Word);
}

/// The size of the largest subgroup, which stands for one that only run time knows.
static constexpr unsigned MaxLanes = 128;

namespace {

/// The words of a ballot that a subgroup fills.
struct BallotWords {
  Type *Word;
  unsigned Count, Bits;
  Value *Lanes = nullptr; ///< how many there are, when only run time knows

  BallotWords(IRBuilder<> &Builder, Value *SubgroupSize) {
    auto *Known = dyn_cast<ConstantInt>(SubgroupSize);
    const uint64_t Size = Known ? Known->getZExtValue() : MaxLanes;
    if (!Known)
      Lanes = Builder.CreateZExtOrTrunc(SubgroupSize, Builder.getInt32Ty());
    assert((Size == 16 || Size == 32 || Size == 64 || Size == 128) &&
           "Only Subgroupsizes of 16 32 64 128 are supported");
    Bits = std::min<uint64_t>(Size, 32);
    Count = Size / Bits;
    Word = Builder.getIntNTy(Bits);
  }
  Value *get(IRBuilder<> &Builder, Value *Ballot, unsigned I) const {
    Value *Whole = Builder.CreateExtractElement(Ballot, I);
    return Lanes ? Builder.CreateAnd(Whole, makeLanesBelow(Builder, Lanes, I))
                 : Builder.CreateTrunc(Whole, Word);
  }
};

} // namespace

/// Operands: ballot, size of the subgroup.
Value *Expander::expandBallotLsbMsb(CallInst &Call, bool IsLowest) {
  IRBuilder<> Builder(&Call);
  const BallotWords Words(Builder, Call.getArgOperand(1));
  Value *Zero = ConstantInt::get(Words.Word, 0);
  Value *Result = UndefValue::get(Builder.getInt32Ty());
  for (unsigned N = 0; N != Words.Count; ++N) {
    const unsigned I = IsLowest ? Words.Count - 1 - N : N; // the last word that isn't 0 decides
    Value *Word = Words.get(Builder, Call.getArgOperand(0), I);
    Value *Zeros = createCallOrFold(Builder, IsLowest ? Intrinsic::zgpu_ctz : Intrinsic::zgpu_clz,
                                    {Words.Word}, {Word});
    Zeros = Builder.CreateZExt(Zeros, Builder.getInt32Ty());
    Value *Place = IsLowest ? Builder.CreateAdd(Zeros, Builder.getInt32(32 * I))
                            : Builder.CreateSub(Builder.getInt32(32 * I + Words.Bits - 1), Zeros);
    Result = Builder.CreateSelect(Builder.CreateICmpEQ(Word, Zero), Result, Place);
  }
  return Result;
}

/// Operands: ballot, 0 for all lanes or else only those of the mask, size of the subgroup, mask.
Value *Expander::expandBallotBitCount(CallInst &Call) {
  auto *Operation = dyn_cast<ConstantInt>(Call.getArgOperand(1));
  if (!Operation)
    return nullptr;
  assert(Operation->getValue().ult(3) && "Invalid groupOperation Specified");
  IRBuilder<> Builder(&Call);
  const BallotWords Words(Builder, Call.getArgOperand(2));
  Value *Sum = Builder.getInt32(0);
  for (unsigned I = 0; I != Words.Count; ++I) {
    Value *Word = Words.get(Builder, Call.getArgOperand(0), I);
    if (!Operation->isZero())
      Word = Builder.CreateAnd(Word, Words.get(Builder, Call.getArgOperand(3), I));
    Value *Count = createCallOrFold(Builder, Intrinsic::ctpop, {Words.Word}, {Word});
    Sum = Builder.CreateAdd(Sum, Builder.CreateZExt(Count, Builder.getInt32Ty()));
  }
  return Sum;
}

/// Operands: ballot, lane.
Value *Expander::expandBallotBitTest(CallInst &Call) {
  IRBuilder<> Builder(&Call);
  Value *Lane = Call.getArgOperand(1);
  Value *Word = Builder.CreateExtractElement(Call.getArgOperand(0),
                                             Builder.CreateAnd(Builder.CreateLShr(Lane, 5), 3));
  Value *Bit = Builder.CreateShl(Builder.getInt32(1), Builder.CreateAnd(Lane, 31));
  return Builder.CreateICmpNE(Builder.CreateAnd(Word, Bit), Builder.getInt32(0), "tobool");
}

Value *Expander::expandSubgroupEqMask(CallInst &Call) {
  IRBuilder<> Builder(&Call);
  Value *Lane = Builder.CreateZExtOrTrunc(Call.getArgOperand(0), Builder.getInt32Ty());
  Value *Bit = Builder.CreateShl(Builder.getInt32(1), Builder.CreateAnd(Lane, 31));
  Value *Word = Builder.CreateLShr(Lane, 5), *Mask = Constant::getNullValue(Call.getType());
  for (unsigned I = 0; I != 4; ++I)
    Mask = Builder.CreateInsertElement(
        Mask,
        Builder.CreateSelect(Builder.CreateICmpEQ(Word, Builder.getInt32(I)), Bit,
                             Builder.getInt32(0)),
        I);
  return Mask;
}

/// The lanes below one, or from it on. Operands: lane, size of the subgroup.
Value *Expander::expandSubgroupRelativeMask(CallInst &Call, bool IsGreater, bool IsIncluded) {
  IRBuilder<> Builder(&Call);
  auto *Known = dyn_cast<ConstantInt>(Call.getArgOperand(1));
  const uint64_t Size = Known ? Known->getZExtValue() : MaxLanes;
  Value *Lane = Builder.CreateZExtOrTrunc(Call.getArgOperand(0), Builder.getInt32Ty());
  Value *Lanes = Builder.CreateZExtOrTrunc(Call.getArgOperand(1), Builder.getInt32Ty());
  if (IsGreater != IsIncluded) // the lane itself is one of those below
    Lane = Builder.CreateAdd(Lane, Builder.getInt32(1));
  Value *Mask = Constant::getNullValue(Call.getType());
  for (unsigned I = 0; I * 32 < Size; ++I) {
    Value *Word = makeLanesBelow(Builder, Lane, I);
    if (IsGreater)
      Word = Builder.CreateXor(Word, makeLanesBelow(Builder, Lanes, I));
    Mask = Builder.CreateInsertElement(Mask, Word, I);
  }
  return Mask;
}

} // namespace zgpu
