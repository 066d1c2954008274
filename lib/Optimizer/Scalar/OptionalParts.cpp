//===- OptionalParts.cpp - What is only added sometimes -------------------===//
//
// Shaders count what is lit, and weaken what isn't:
//
//   if (lit) sum += 1.0;      select lit, (sum + 1.0), sum  =>  sum + (select lit, 1.0, 0.0)
//   if (far) light *= 0.5;    select far, (light * 0.5), light  =>  light * (select far, 0.5, 1.0)
//
// In a row of them, each then waits only for the sum before. LLVM's combiner does the same for
// numbers that aren't constant.
//
//===----------------------------------------------------------------------===//

#include "Foundation/PassEntry.h"
#include "Optimizer/Scalar/Passes.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

/// What takes the place of Choice; null when it isn't one of these.
static Value *chooseNumber(SelectInst &Choice) {
  for (unsigned N : {1, 2}) {
    auto *Sum = dyn_cast<BinaryOperator>(Choice.getOperand(N));
    Constant *Number;
    if (!Sum || !Sum->hasOneUse() ||
        !match(Sum, m_BinOp(m_Specific(Choice.getOperand(3 - N)), m_Constant(Number))) ||
        (Sum->getOpcode() != Instruction::FAdd && Sum->getOpcode() != Instruction::FMul))
      continue;
    Constant *None = Sum->getOpcode() == Instruction::FAdd && Sum->hasNoSignedZeros()
                         ? ConstantFP::getNullValue(Sum->getType())
                         : ConstantExpr::getBinOpIdentity(Sum->getOpcode(), Sum->getType());
    Constant *Ways[] = {None, None};
    Ways[N - 1] = Number;
    Sum->moveBefore(&Choice);
    Sum->setOperand(1, IRBuilder<>(Sum).CreateSelect(Choice.getCondition(), Ways[0], Ways[1]));
    Sum->setHasNoNaNs(false); // it was computed, but not always read
    Sum->setHasNoInfs(false);
    return Sum;
  }
  return nullptr;
}

namespace {

class OptionalParts : public FunctionPass {
public:
  static char ID;
  OptionalParts() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Numbers that are only added sometimes"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }

  bool runOnFunction(Function &F) override {
    bool Changed = false;
    for (Instruction &I : make_early_inc_range(instructions(F))) {
      auto *Choice = dyn_cast<SelectInst>(&I);
      Value *New = Choice ? chooseNumber(*Choice) : nullptr;
      if (!New)
        continue;
      Choice->replaceAllUsesWith(New);
      Choice->eraseFromParent();
      Changed = true;
    }
    return Changed;
  }
};

} // namespace

char OptionalParts::ID = 0;
static PassEntry<OptionalParts> Entry("optional-parts", "Numbers that are only added sometimes");

FunctionPass *createOptionalPartsPass() { return new OptionalParts; }

} // namespace zgpu
