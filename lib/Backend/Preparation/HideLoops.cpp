//===- HideLoops.cpp - No loop pass works for seconds ---------------------===//
//
// Who asks how often a loop runs looks at the ends of all loops in front of it. And loop
// strength reduction tries every three terms of a sum for a register of their own. So the
// loops of a function with very many loops, or with a very long sum, are hidden from the
// passes behind, until ShowLoops lets them be found again.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/Passes.h"
#include "Foundation/PassEntry.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace zgpu {

/// Terms are counted in the order of the code, which is enough for sums that somebody wrote down.
static bool hasLongSum(const Function &F) {
  constexpr unsigned MaxTerms = 32;
  DenseMap<const Value *, unsigned> NumTerms;
  auto Count = [&](const Value *V) { return std::max(NumTerms.lookup(V), 1u); };
  for (const Instruction &I : instructions(F)) {
    if (!I.getType()->isIntegerTy() ||
        (I.getOpcode() != Instruction::Add && I.getOpcode() != Instruction::Sub))
      continue;
    const unsigned Terms = Count(I.getOperand(0)) + Count(I.getOperand(1));
    if (Terms > MaxTerms)
      return true;
    NumTerms[&I] = Terms;
  }
  return false;
}

namespace {

class HideLoops : public FunctionPass {
public:
  static char ID;
  HideLoops() : FunctionPass(ID) {}

  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<LoopInfoWrapperPass>();
    AU.setPreservesAll();
  }

  bool runOnFunction(Function &F) override {
    constexpr unsigned MaxLoops = 256;
    LoopInfo &LI = getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
    if (!LI.empty() && (LI.getLoopsInPreorder().size() > MaxLoops || hasLongSum(F)))
      LI.releaseMemory();
    return false;
  }
};

/// Says that it has changed something, so that loops are looked for anew.
class ShowLoops : public FunctionPass {
public:
  static char ID;
  ShowLoops() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addPreserved<DominatorTreeWrapperPass>();
  }
  bool runOnFunction(Function &) override {
    auto *Loops = getAnalysisIfAvailable<LoopInfoWrapperPass>();
    return Loops && Loops->getLoopInfo().empty();
  }
};

} // namespace

char HideLoops::ID = 0;
char ShowLoops::ID = 0;

static PassEntry<HideLoops> Entry("zgpu-hide-loops", "Hide loops that would take long");

FunctionPass *createHideLoops() { return new HideLoops; }
FunctionPass *createShowLoops() { return new ShowLoops; }

} // namespace zgpu
