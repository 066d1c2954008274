/*
 * Decides which floats may be read as halves, and replaces medium samples by ones that give them.
 * Precisions settles PHIs and selects without a mark when it is built, raising them until nothing
 * changes; get judges other values on the spot. Samples go from getMediumSample through createHalf
 * to finish, which erases the wide calls.
 */
#include "Backend/Preparation/MediumValues.h"
#include "Backend/Preparation/ZGPUISelPrepare.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Optimizer/Support/CallBuilder.h"
#include "Optimizer/Support/FastMath.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;

namespace zgpu {

// 0.5 passes; 0.1 loses digits and 65536.0 overflows, so they don't. Undef may be any half.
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

bool isInConstantFile(const Value &V) {
  auto *Component = dyn_cast<ExtractElementInst>(&V);
  auto *Row = Component ? dyn_cast<Instruction>(Component->getVectorOperand()) : nullptr;
  return isa<Constant>(V) || isConstantRead(&V) ||
         (Row && (Row->getMetadata(ModuleName::PromoteLdc) ||
                  Row->getMetadata(ModuleName::PromoteLdcScs)));
}

/// All choices begin as medium, and get the highest precision of what they choose from.
Precisions::Precisions(const Function &F) {
  SmallVector<const Instruction *, 16> Unmarked, Raised;
  for (const Instruction &I : instructions(F))
    if (isa<PHINode, SelectInst>(I) && I.getType()->isFloatTy() && !isMedium(I)) {
      // All entries must be there before get is first asked, or choices that read each other
      // around a loop would hold each other at High.
      Choices[&I] = Precision::Medium;
      Unmarked.push_back(&I);
    }
  auto RaiseTo = [&](Precision New, const Instruction *I) {
    // Relies on the order Medium < Given < High. An entry only rises, at most twice, so the
    // worklist runs dry.
    if (Precision &Old = Choices[I]; New > Old) {
      Old = New;
      Raised.push_back(I);
    }
  };
  // The condition of a select is no float, so it counts as Medium and raises nothing.
  for (const Instruction *I : Unmarked)
    for (const Value *V : I->operands())
      RaiseTo(get(*V), I);
  // An operand may have been raised after a choice read it, so each rise is passed on to the
  // choices among its users.
  while (!Raised.empty()) {
    const Instruction *I = Raised.pop_back_val();
    for (const User *U : I->users())
      if (Choices.count(U))
        RaiseTo(Choices[I], cast<Instruction>(U));
  }
}

Precision Precisions::get(const Value &V) const {
  if (auto Choice = Choices.find(&V); Choice != Choices.end())
    return Choice->second;
  if (!V.getType()->isFloatTy() || isHalfExactly(&V) || isMarked(&V))
    return Precision::Medium;
  // 0.1 becomes Given here, as a constant that is no exact half; 0.5 has already left as Medium.
  const bool IsGiven = isInConstantFile(V) || getIntrinsicID(&V) == Intrinsic::zgpu_interpolate;
  return IsGiven ? Precision::Given : Precision::High;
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
  // A reference into the map: once filled in, later components of the sample share the short call.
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
    // Nothing reads the wide call any more: its users were components, and they are gone.
    Wide->eraseFromParent();
  }
}

} // namespace zgpu
