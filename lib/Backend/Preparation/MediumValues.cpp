#include "Backend/Preparation/MediumValues.h"
#include "Foundation/Intrinsics.h"
#include "Optimizer/Support/CallBuilder.h"
#include "Optimizer/Support/FastMath.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;

namespace zgpu {

static bool isHalfExactly(const Value *V) {
  auto *Number = dyn_cast<ConstantFP>(V);
  if (!Number)
    return isa<UndefValue>(V);
  APFloat Half = Number->getValueAPF();
  bool LosesDigits;
  Half.convert(APFloat::IEEEhalf(), APFloat::rmNearestTiesToEven, &LosesDigits);
  return !LosesDigits;
}

/// Has V a mark, or the vector that V is a component of?
static bool isMarked(const Value *V) {
  auto *Component = dyn_cast<ExtractElementInst>(V);
  auto *I = dyn_cast<Instruction>(Component ? Component->getVectorOperand() : V);
  return I && isMedium(*I);
}

SmallPtrSet<const Value *, 16> findMediumChoices(const Function &F) {
  SmallPtrSet<const Value *, 16> Choices;
  SmallVector<const Instruction *, 16> Unmarked;
  for (const Instruction &I : instructions(F))
    if (isa<PHINode, SelectInst>(I) && I.getType()->isFloatTy()) {
      Choices.insert(&I);
      if (!isMedium(I))
        Unmarked.push_back(&I);
    }
  const auto IsMediumOrCondition = [&](const Value *V) {
    return !V->getType()->isFloatTy() || Choices.count(V) || isHalfExactly(V) || isMarked(V);
  };
  for (size_t Before = Unmarked.size() + 1; Unmarked.size() != Before;) {
    Before = Unmarked.size();
    erase_if(Unmarked, [&](const Instruction *I) {
      return !all_of(I->operands(), IsMediumOrCondition) && Choices.erase(I);
    });
  }
  return Choices;
}

CallInst *getMediumSample(Value *V) {
  const auto IsComponent = [](const Value *V) {
    auto *Component = dyn_cast<ExtractElementInst>(V);
    return Component && isa<Constant>(Component->getIndexOperand());
  };
  auto *Call = IsComponent(V) ? dyn_cast<CallInst>(cast<Instruction>(V)->getOperand(0)) : nullptr;
  const unsigned ID = getIntrinsicID(Call);
  const bool IsSample = ID == Intrinsic::zgpu_fsample || ID == Intrinsic::zgpu_gather_4x;
  return IsSample && isMedium(*Call) && all_of(Call->users(), IsComponent) ? Call : nullptr;
}

Value *ShortSamples::createHalf(ExtractElementInst &Component) {
  auto &Sample = *cast<CallInst>(Component.getVectorOperand());
  CallInst *&Short = Samples[&Sample];
  if (!Short) {
    SmallVector<Type *, 4> Types = getOverloadTypes(Sample);
    Types[0] = getHalfType(Types[0]);
    Short =
        createLike(Sample, getIntrinsicID(&Sample), Types, SmallVector<Value *, 8>(Sample.args()));
  }
  return ExtractElementInst::Create(Short, Component.getIndexOperand(), "", &Component);
}

void ShortSamples::finish() {
  for (auto [Wide, Short] : Samples) {
    for (User *U : make_early_inc_range(Wide->users())) {
      auto *Component = cast<ExtractElementInst>(U);
      Component->replaceAllUsesWith(CastInst::Create(
          Instruction::FPExt,
          ExtractElementInst::Create(Short, Component->getIndexOperand(), "", Component),
          Component->getType(), "", Component));
      Component->eraseFromParent();
    }
    Wide->eraseFromParent();
  }
}

} // namespace zgpu
