//===- UnreachedBlocks.cpp - Blocks that nobody enters go -----------------===//
//
// So do those behind a branch on a constant, such as a loop of no rounds. Dominators and loops
// never knew the others, and stay as they are for them. LLVM's pass would have all loops computed
// anew.
//
//===----------------------------------------------------------------------===//

#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/Passes.h"
#include "Optimizer/Support/DecidedBranches.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;

namespace zgpu {

namespace {

class UnreachedBlocks : public FunctionPass {
public:
  static char ID;
  UnreachedBlocks() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addPreserved<DominatorTreeWrapperPass>();
    AU.addPreserved<LoopInfoWrapperPass>();
  }
  bool runOnFunction(Function &F) override;
};

} // namespace

bool UnreachedBlocks::runOnFunction(Function &F) {
  if (F.size() == 1)
    return false;
  const bool HasKnownBranch = foldDecidedBranches(F);
  if (!EliminateUnreachableBlocks(F) && !HasKnownBranch)
    return false;
  if (HasKnownBranch)
    recalculateLoops(*this, F);
  return true;
}

char UnreachedBlocks::ID = 0;
static PassEntry<UnreachedBlocks> Entry("unreached-blocks", "Blocks that nobody enters go");

FunctionPass *createUnreachedBlocksPass() { return new UnreachedBlocks; }

} // namespace zgpu
