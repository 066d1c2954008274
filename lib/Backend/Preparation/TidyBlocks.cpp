//===- TidyBlocks.cpp - As few blocks as the shader needs -----------------===//
//
// Unrolled loops leave branches that always go the same way, and loops that were rewritten leave
// blocks with nothing in them. Selection sees one block at a time, so:
//
//   1. a branch that always goes the same way becomes a jump, and what nobody reaches goes;
//   2. a block joins the only one in front of it when that leads nowhere else;
//   3. a block that only jumps goes, unless it leads into a loop from outside.
//
// Without optimisation only the first. Behind a branch that is never taken lies no code, but the
// fibers would wait for each other there.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/Passes.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "llvm/Analysis/CFG.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/Function.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Pass.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;

namespace zgpu {

namespace {

class TidyBlocks : public FunctionPass {
public:
  static char ID;
  explicit TidyBlocks(bool JoinsBlocks = true) : FunctionPass(ID), JoinsBlocks(JoinsBlocks) {}

  bool runOnFunction(Function &F) override {
    if (F.size() == 1)
      return false;
    bool Changed = foldBranches(F);
    Changed |= removeUnreachableBlocks(F);
    if (!JoinsBlocks)
      return Changed;
    Changed |= joinBlocks(F);
    if (!removeJumps(F))
      return Changed;
    // Now both ways of a branch may lead to one block.
    if (foldBranches(F))
      joinBlocks(F);
    return true;
  }

private:
  static bool foldBranches(Function &F) {
    bool Changed = false;
    for (BasicBlock &BB : F)
      Changed |= ConstantFoldTerminator(&BB, /*DeleteDeadConditions=*/true);
    return Changed;
  }

  static bool joinBlocks(Function &F) {
    bool Changed = false;
    for (BasicBlock &BB : make_early_inc_range(drop_begin(F)))
      Changed |= MergeBlockIntoPredecessor(&BB);
    return Changed;
  }

  static bool removeJumps(Function &F) {
    SmallVector<std::pair<const BasicBlock *, const BasicBlock *>, 32> BackEdges;
    FindFunctionBackedges(F, BackEdges);
    SmallPtrSet<const BasicBlock *, 32> Headers, Latches;
    for (auto [Latch, Header] : BackEdges) {
      Headers.insert(Header);
      Latches.insert(Latch);
    }
    bool Changed = false;
    for (BasicBlock &BB : make_early_inc_range(drop_begin(F))) {
      auto *Jump = dyn_cast<BranchInst>(BB.getFirstNonPHIOrDbg());
      if (Jump && Jump->isUnconditional() && !Jump->getMetadata(ModuleName::PreserveCfg) &&
          (!Headers.count(Jump->getSuccessor(0)) || Latches.count(&BB)))
        Changed |= TryToSimplifyUncondBranchFromEmptyBlock(&BB);
    }
    return Changed;
  }

  const bool JoinsBlocks;
};

} // namespace

char TidyBlocks::ID = 0;

static PassEntry<TidyBlocks> Entry("TidyBlocks", "As few blocks as the shader needs");

FunctionPass *createTidyBlocks(bool JoinsBlocks) { return new TidyBlocks(JoinsBlocks); }

} // namespace zgpu
