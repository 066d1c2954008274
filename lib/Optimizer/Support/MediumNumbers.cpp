//===- MediumNumbers.cpp - Numbers of medium precision keep all their digits =//

#include "Optimizer/Support/MediumNumbers.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/MathEmulation.h"
#include "Optimizer/Support/FastMath.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include <cmath>

using namespace llvm;

namespace zgpu {

/// Returns whether digits were lost.
static bool roundToHalf(APFloat &Number) {
  bool LosesDigits;
  Number.convert(APFloat::IEEEhalf(), APFloat::rmNearestTiesToEven, &LosesDigits);
  return LosesDigits;
}

bool isMoreThanHalf(float Number) {
  constexpr float LargestFactor = 255;
  APFloat Half(Number);
  return Half.isFinite() && (roundToHalf(Half) || std::fabs(Number) > LargestFactor) &&
         Half.isFinite();
}

static std::array<Type *, 2> getTypes(LLVMContext &C) {
  return {Type::getHalfTy(C), Type::getFloatTy(C)};
}

CallInst *createMediumNumber(Module &M, float Number) {
  LLVMContext &C = M.getContext();
  Function *Convert = Intrinsic::getDeclaration(&M, Intrinsic::tessaly_f322f16, getTypes(C));
  Value *Operands[] = {ConstantFP::get(C, APFloat(Number)), ConstantInt::getFalse(C),
                       ConstantInt::get(Type::getInt8Ty(C), RoundNearestEven)};
  CallInst *Call = CallInst::Create(Convert, Operands);
  Call->setDoesNotThrow();
  Call->setMetadata(ConversionMark, MDNode::get(C, {}));
  return Call;
}

ConstantFP *getMediumNumber(const Value *V) {
  auto *Call = dyn_cast_or_null<CallInst>(V);
  return Call && getIntrinsicID(Call) == Intrinsic::tessaly_f322f16 &&
                 Call->getMetadata(ConversionMark)
             ? dyn_cast<ConstantFP>(Call->getArgOperand(0))
             : nullptr;
}

bool roundMediumNumbers(Function &F) {
  const Function *Convert = F.getParent()->getFunction(
      Intrinsic::getName(Intrinsic::tessaly_f322f16, getTypes(F.getContext())));
  if (!Convert || Convert->use_empty())
    return false;
  bool Changed = false;
  for (Instruction &I : make_early_inc_range(instructions(F)))
    if (const ConstantFP *Number = getMediumNumber(&I)) {
      APFloat Half = Number->getValueAPF();
      roundToHalf(Half);
      I.replaceAllUsesWith(ConstantFP::get(F.getContext(), Half));
      I.eraseFromParent();
      Changed = true;
    }
  return Changed;
}

} // namespace zgpu
