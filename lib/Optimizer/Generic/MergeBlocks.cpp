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

/// A block that has gone, and the one that has taken it in.
using Merged = std::pair<BasicBlock *, const BasicBlock *>;

/// What merged blocks have dominated goes to those before them. The last of a row comes first, so
/// that all that lies behind the row moves once.
static void updateDominators(DominatorTree &Dominators, ArrayRef<Merged> Blocks) {
  for (const auto &[Block, Before] : reverse(Blocks)) {
    DomTreeNode *Node = Dominators.getNode(Block), *Above = Dominators.getNode(Before);
    if (!Node)
      continue; // nobody entered it
    if (!Above)
      Above = Node->getIDom(); // Before has gone later, and given away Node
    while (!Node->isLeaf())
      Dominators.changeImmediateDominator(Node->back(), Above);
    Dominators.eraseNode(Block);
  }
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
    SmallVector<Merged, 16> Blocks;
    for (BasicBlock &Block : make_early_inc_range(drop_begin(F))) {
      const BasicBlock *Before = Block.getUniquePredecessor(); // by one case or several
      if (MergeBlockIntoPredecessor(&Block))
        Blocks.emplace_back(&Block, Before);
    }
    if (Dominators)
      updateDominators(Dominators->getDomTree(), Blocks);
    return !Blocks.empty();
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
