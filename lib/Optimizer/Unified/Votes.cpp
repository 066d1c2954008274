//===- Votes.cpp - What the lanes of a subgroup say together --------------===//
//
// The GPU's votes answer by a branch. Where the shader wants a value, two ways lead to a
// PHI:
//
//   %all = subgroup.ball(%p)   =>   br (ball %p), %ifTrue, %merge
//                                   %merge: %all = phi [ true, %ifTrue ], [ false, ... ]
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Optimizer/Support/CallBuilder.h"
#include "Optimizer/Unified/Expander.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;

namespace zgpu {

/// True behind the branch on Condition, false for those who didn't take it.
static PHINode *createBranchValue(Value *Condition, Instruction &Before, bool KeepsShape) {
  LLVMContext &Context = Before.getContext();
  BasicBlock *Head = Before.getParent();
  Instruction *End = SplitBlockAndInsertIfThen(Condition, &Before, /*Unreachable=*/false);
  End->getParent()->setName("ifTrue");
  if (KeepsShape) {
    MDNode *Mark = MDNode::get(
        Context, ConstantAsMetadata::get(ConstantInt::get(Type::getInt32Ty(Context), 1)));
    Head->getTerminator()->setMetadata(ModuleName::PreserveCfg, Mark);
    End->setMetadata(ModuleName::PreserveCfg, Mark);
  }
  auto *Result = PHINode::Create(Type::getInt1Ty(Context), 2, "", &Before.getParent()->front());
  Result->addIncoming(ConstantInt::getTrue(Context), End->getParent());
  Result->addIncoming(ConstantInt::getFalse(Context), Head);
  return Result;
}

/// The lanes that vote say the same when it's a constant.
Value *Expander::expandSubgroupVote(Value *Predicate, unsigned ID, Instruction &Before) {
  if (isa<ConstantInt>(Predicate))
    return Predicate;
  IRBuilder<> Builder(&Before);
  Value *Word = Builder.CreateZExt(Predicate, Builder.getInt32Ty());
  return createBranchValue(createCall(Builder, ID, {}, {Word}), Before, /*KeepsShape=*/false);
}

Value *Expander::expandSubgroupGetOne(CallInst &Call) {
  IRBuilder<> Builder(&Call);
  return createBranchValue(createCall(Builder, Intrinsic::zgpu_getone, {}, {}), Call,
                           /*KeepsShape=*/true);
}

/// Do all lanes have the same value as the first one? Of booleans, all or none must be true.
Value *Expander::expandSubgroupAllEqual(CallInst &Call) {
  IRBuilder<> Builder(&Call);
  Value *Operand = Call.getArgOperand(0);
  auto *Vector = dyn_cast<FixedVectorType>(Operand->getType());
  const bool IsBoolean = Operand->getType()->isIntOrIntVectorTy(1);
  Value *IsEqual = Builder.getTrue();
  for (unsigned I = 0, E = Vector ? Vector->getNumElements() : 1; I != E; ++I) {
    Builder.SetInsertPoint(&Call);
    Value *Mine = Vector ? Builder.CreateExtractElement(Operand, I) : Operand;
    Type *T = Mine->getType();
    if (IsBoolean) {
      Value *All = expandSubgroupVote(Mine, Intrinsic::zgpu_ball, Call);
      Value *Any = expandSubgroupVote(Mine, Intrinsic::zgpu_bany, Call);
      Builder.SetInsertPoint(&Call);
      IsEqual = Builder.CreateAnd(IsEqual, Builder.CreateOr(All, Builder.CreateNot(Any)));
      continue;
    }
    auto CompareWord = [&](Value *Word) {
      const unsigned ID = Word->getType()->isFloatingPointTy()
                              ? Intrinsic::zgpu_sub_group_broadcast_first_float
                              : Intrinsic::zgpu_sub_group_broadcast_first_int;
      Value *First = createCall(Builder, ID, {Word->getType()}, {Word});
      Value *IsSame = Word->getType()->isFloatingPointTy() ? Builder.CreateFCmpOEQ(Word, First)
                                                           : Builder.CreateICmpEQ(Word, First);
      IsEqual = Builder.CreateAnd(IsEqual, IsSame);
    };
    if (T->isIntegerTy(64)) {
      CompareWord(Builder.CreateTrunc(Mine, Builder.getInt32Ty()));
      Mine = Builder.CreateTrunc(Builder.CreateLShr(Mine, 32), Builder.getInt32Ty());
    } else if (T->isIntegerTy(8)) {
      Mine = Builder.CreateZExt(Mine, Builder.getInt16Ty());
    }
    CompareWord(Mine);
  }
  return IsBoolean ? IsEqual : expandSubgroupVote(IsEqual, Intrinsic::zgpu_ball, Call);
}

/// How many words of a ballot its users look at.
static unsigned countWords(const CallInst &Ballot) {
  unsigned Count = 1;
  for (const User *U : Ballot.users()) {
    auto *Extract = dyn_cast<ExtractElementInst>(U);
    auto *Index = Extract ? dyn_cast<ConstantInt>(Extract->getIndexOperand()) : nullptr;
    if (!Index)
      return 4;
    if (!Extract->use_empty())
      Count = std::max<unsigned>(Count, Index->getValue().getLimitedValue(3) + 1);
  }
  return Count;
}

/// Those who vote true go another way, and there the mask of active lanes is the ballot. It comes
/// back to all lanes in uniform registers.
Value *Expander::expandSubgroupBallot(CallInst &Call) {
  Value *Predicate = Call.getArgOperand(0);
  if (auto *Fixed = dyn_cast<ConstantInt>(Predicate); Fixed && Fixed->isZero())
    return Constant::getNullValue(Call.getType());

  constexpr unsigned UniformRegisterSpace = 5, FullUniformRegister = 2;
  IRBuilder<> Builder(&Call);
  Type *Word = Builder.getInt32Ty(), *Register = Word->getPointerTo(UniformRegisterSpace);
  Value *Zero = Builder.getInt32(0), *One = Builder.getInt32(1);
  const unsigned Count = countWords(Call);
  SmallVector<Value *, 4> Registers;
  for (unsigned I = 0; I != Count; ++I) {
    Registers.push_back(
        createCall(Builder, Intrinsic::zgpu_alloc_temp_regs, {Register},
                   {Builder.getInt32(FullUniformRegister), One, Builder.getInt64(0)}));
    // What remains when nobody votes true.
    createCall(Builder, Intrinsic::zgpu_iwrite_temp_regs, {Register, Word},
               {Registers[I], Zero, Zero, One});
  }

  Instruction *End = SplitBlockAndInsertIfThen(Predicate, &Call, /*Unreachable=*/false);
  Builder.SetInsertPoint(End);
  Value *Mask = createCall(Builder, Intrinsic::zgpu_subgroup_get_active_mask,
                           {FixedVectorType::get(Word, Count)}, {});
  for (unsigned I = 0; I != Count; ++I)
    createCall(Builder, Intrinsic::zgpu_iwrite_temp_regs, {Register, Word},
               {Registers[I], Builder.CreateExtractElement(Mask, I), Zero, One});

  Builder.SetInsertPoint(&Call);
  createCall(Builder, Intrinsic::zgpu_sub_group_barrier, {}, {One, Builder.getInt32(5)});
  Value *Ballot = Constant::getNullValue(Call.getType());
  for (unsigned I = 0; I != Count; ++I)
    Ballot = Builder.CreateInsertElement(Ballot,
                                         createCall(Builder, Intrinsic::zgpu_iread_temp_regs,
                                                    {Word, Register}, {Registers[I], Zero, One}),
                                         I);
  return Ballot;
}

} // namespace zgpu
