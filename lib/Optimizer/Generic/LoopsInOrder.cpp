//===- LoopsInOrder.cpp - How often loops run, from the first to the last -===//
//
// In front of LLVM's passes that ask how often loops run, from the last one to the first.
//
//===----------------------------------------------------------------------===//

#include "Analysis/LoopRounds.h"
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
    countLoopsInOrder(getAnalysis<LoopInfoWrapperPass>().getLoopInfo(),
                      getAnalysis<ScalarEvolutionWrapperPass>().getSE());
    return false;
  }
};

} // namespace

char LoopsInOrder::ID = 0;
static PassEntry<LoopsInOrder> Entry("loops-in-order", "Count the rounds of loops in order");

FunctionPass *createLoopsInOrderPass() { return new LoopsInOrder; }

} // namespace zgpu
