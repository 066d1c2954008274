//===- LoopsInOrder.cpp - How often loops run, from the first to the last -===//
//
// How often a loop runs can depend on the loops in front of it. LLVM begins with the last one, and
// asks for one inside the question for the next, so that a long row of loops would need more stack
// than a driver's thread has. Asked in the order of the code, each question finds the answers to
// the others.
//
//===----------------------------------------------------------------------===//

#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace zgpu {

namespace {

class LoopsInOrder : public FunctionPass {
public:
  static char ID;
  LoopsInOrder() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<LoopInfoWrapperPass>();
    AU.addRequired<ScalarEvolutionWrapperPass>();
    AU.setPreservesAll();
  }
  bool runOnFunction(Function &) override {
    constexpr unsigned ShortRow = 32; // any thread has the stack for it
    const auto Loops = getAnalysis<LoopInfoWrapperPass>().getLoopInfo().getLoopsInPreorder();
    if (Loops.size() <= ShortRow)
      return false;
    ScalarEvolution &SE = getAnalysis<ScalarEvolutionWrapperPass>().getSE();
    for (const Loop *L : Loops)
      SE.getBackedgeTakenCount(L);
    return false;
  }
};

} // namespace

char LoopsInOrder::ID = 0;
static PassEntry<LoopsInOrder> Entry("loops-in-order", "Count the rounds of loops in order");

FunctionPass *createLoopsInOrderPass() { return new LoopsInOrder; }

} // namespace zgpu
