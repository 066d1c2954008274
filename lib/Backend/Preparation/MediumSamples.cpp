/*
 * Turns texture samples of medium precision into ones that give halves. getMediumSample finds the
 * sample behind a component, createHalf makes its short form at the first request and reads the
 * half from it, and finish removes the wide samples at the end.
 */
#include "Backend/Preparation/MediumSamples.h"
#include "Foundation/Intrinsics.h"
#include "Optimizer/Support/CallBuilder.h"
#include "Optimizer/Support/FastMath.h"

using namespace llvm;

namespace zgpu {

CallInst *getMediumSample(Value *V) {
  const auto IsComponent = [](const Value *V) {
    auto *Component = dyn_cast<ExtractElementInst>(V);
    return Component && isa<Constant>(Component->getIndexOperand());
  };
  auto *Call = IsComponent(V) ? dyn_cast<CallInst>(cast<Instruction>(V)->getOperand(0)) : nullptr;
  const unsigned ID = getIntrinsicID(Call);
  const bool IsSample = ID == Intrinsic::zgpu_fsample || ID == Intrinsic::zgpu_gather_4x;
  // One user of another kind rules the sample out, since finish casts them all to extracts.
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

// Comes once, after the last createHalf: Samples still names the erased calls afterwards.
void ShortSamples::finish() {
  for (auto [Wide, Short] : Samples) {
    // Erasing a component takes it out of the list being walked.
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
