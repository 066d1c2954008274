//===- MergeBlocks.cpp - Blocks that follow only each other become one ----===//
//
// The front ends give each function a block for its return. A function of one block is inlined in a
// fraction of the time, and leaves its caller's block whole. `main` isn't inlined, and at first
// keeps the block that vertices of a geometry shader leave by.
//
//===----------------------------------------------------------------------===//

#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/Function.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;

namespace zgpu {

/// What the merged block has dominated. The block itself is gone.
static void moveToPredecessor(DominatorTree &Dominators, BasicBlock *Merged,
                              const BasicBlock *Before) {
  DomTreeNode *Node = Dominators.getNode(Merged), *Above = Dominators.getNode(Before);
  if (!Node)
    return; // nobody entered it
  while (!Node->isLeaf())
    Dominators.changeImmediateDominator(Node->back(), Above);
  Dominators.eraseNode(Merged);
}

namespace {

class MergeBlocks : public FunctionPass {
public:
  static char ID;
  explicit MergeBlocks(bool KeepsMain = true) : FunctionPass(ID), KeepsMain(KeepsMain) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addPreserved<DominatorTreeWrapperPass>();
  }
  bool runOnFunction(Function &F) override {
    if (KeepsMain && F.getName() == ModuleName::Main)
      return false;
    auto *Dominators = getAnalysisIfAvailable<DominatorTreeWrapperPass>();
    bool Changed = false;
    for (BasicBlock &Block : make_early_inc_range(drop_begin(F))) {
      const BasicBlock *Before = Block.getUniquePredecessor(); // by one case or several
      if (!MergeBlockIntoPredecessor(&Block))
        continue;
      if (Dominators)
        moveToPredecessor(Dominators->getDomTree(), &Block, Before);
      Changed = true;
    }
    return Changed;
  }

private:
  bool KeepsMain;
};

} // namespace

char MergeBlocks::ID = 0;
static PassEntry<MergeBlocks> Entry("merge-blocks",
                                    "Blocks that follow only each other become one");

FunctionPass *createMergeBlocksPass(bool KeepsMain) { return new MergeBlocks(KeepsMain); }

} // namespace zgpu
