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
#include "llvm/IR/Function.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;

namespace zgpu {

namespace {

class MergeBlocks : public FunctionPass {
public:
  static char ID;
  explicit MergeBlocks(bool KeepsMain = true) : FunctionPass(ID), KeepsMain(KeepsMain) {}
  bool runOnFunction(Function &F) override {
    if (KeepsMain && F.getName() == ModuleName::Main)
      return false;
    bool Changed = false;
    for (BasicBlock &Block : make_early_inc_range(drop_begin(F)))
      Changed |= MergeBlockIntoPredecessor(&Block);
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
