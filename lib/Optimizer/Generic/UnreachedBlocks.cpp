//===- UnreachedBlocks.cpp - Blocks that nobody enters go -----------------===//
//
// So do those behind a branch on a constant, such as a loop of no rounds. Dominators and loops
// never knew the others, and stay as they are for them. LLVM's pass would have all loops computed
// anew.
//
//===----------------------------------------------------------------------===//

#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"
#include "llvm/Transforms/Utils/Local.h"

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

/// LLVM builds up much before it asks this.
static bool mayBeKnown(const Instruction &Terminator) {
  auto *Branch = dyn_cast<BranchInst>(&Terminator);
  return !Branch ||
         (Branch->isConditional() && (isa<Constant>(Branch->getCondition()) ||
                                      Branch->getSuccessor(0) == Branch->getSuccessor(1)));
}

bool UnreachedBlocks::runOnFunction(Function &F) {
  if (F.size() == 1)
    return false;
  bool HasKnownBranch = false;
  for (BasicBlock &Block : F)
    HasKnownBranch |= mayBeKnown(*Block.getTerminator()) && ConstantFoldTerminator(&Block);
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
