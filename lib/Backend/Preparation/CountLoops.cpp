//===- CountLoops.cpp - How often loops run, from the first to the last ---===//
//
// How often a loop runs can depend on the loops in front of it, and LLVM finds that out
// by asking for one of them inside the question for the next. A long row of loops would
// need more stack than a driver's thread has. Asked in the order of the code, each
// question finds the answers to the others.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/Passes.h"
#include "Foundation/PassEntry.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace zgpu {

namespace {

class CountLoops : public FunctionPass {
public:
  static char ID;
  CountLoops() : FunctionPass(ID) {}

  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<LoopInfoWrapperPass>();
    AU.addRequired<ScalarEvolutionWrapperPass>();
    AU.setPreservesAll();
  }

  bool runOnFunction(Function &) override {
    auto &SE = getAnalysis<ScalarEvolutionWrapperPass>().getSE();
    for (Loop *L : getAnalysis<LoopInfoWrapperPass>().getLoopInfo().getLoopsInPreorder())
      SE.getBackedgeTakenCount(L);
    return false;
  }
};

} // namespace

char CountLoops::ID = 0;

static PassEntry<CountLoops> Entry("zgpu-count-loops", "Count the rounds of loops in order");

FunctionPass *createCountLoops() { return new CountLoops; }

} // namespace zgpu
