//===- CountedWays.cpp - Loops that all leave together --------------------===//
//
//   for (int i = 0; i < 8; ++i)
//     if (n[i] < 16u) atomicAdd(counts[n[i]], 1u);
//
// Invocations meet in this loop, so the front end has given it a way out (Foundation/Meetings.h):
// what the last round does must not end up behind the loop, where others would wait. But all leave
// with the same round, since a constant says how many there are. Without the way out LLVM can count
// them, and write the loop out.
//
//===----------------------------------------------------------------------===//

#include "Analysis/RoundsCheck.h"
#include "Foundation/Meetings.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/Analysis/AssumptionCache.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/Analysis/TargetLibraryInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;

namespace zgpu {

namespace {

class CountedWays : public FunctionPass {
public:
  static char ID;
  CountedWays() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<AssumptionCacheTracker>();
    AU.addRequired<TargetLibraryInfoWrapperPass>();
  }
  bool runOnFunction(Function &F) override;

private:
  SmallPtrSet<const BasicBlock *, 8> findCountedLoops(Function &F);
};

} // namespace

/// The first blocks of loops that end in one place, after a constant number of rounds.
SmallPtrSet<const BasicBlock *, 8> CountedWays::findCountedLoops(Function &F) {
  SmallPtrSet<const BasicBlock *, 8> Counted;
  const OpenedWays Opened(F);
  if (Opened.empty())
    return Counted;
  DominatorTree Tree(F);
  LoopInfo Loops(Tree);
  ScalarEvolution SE(F, getAnalysis<TargetLibraryInfoWrapperPass>().getTLI(F),
                     getAnalysis<AssumptionCacheTracker>().getAssumptionCache(F), Tree, Loops);
  for (const Loop *L : Loops.getLoopsInPreorder())
    if (L->getExitingBlock() && SE.getSmallConstantTripCount(L))
      Counted.insert(L->getHeader());
  return Counted;
}

bool CountedWays::runOnFunction(Function &F) {
  const auto Counted = findCountedLoops(F);
  if (Counted.empty())
    return false;
  bool Changed = false;
  for (BasicBlock &Block : F) {
    if (!isWayOut(Block) || !Counted.count(Block.getTerminator()->getSuccessor(1)))
      continue;
    auto *Way = cast<BranchInst>(Block.getTerminator());
    auto *Question = cast<Instruction>(Way->getCondition());
    Way->setCondition(ConstantInt::getTrue(F.getContext()));
    Question->eraseFromParent();
    ConstantFoldTerminator(&Block);
    Changed = true;
  }
  if (Changed && VerifyRounds)
    forgetRounds(F);
  return Changed;
}

char CountedWays::ID = 0;
static PassEntry<CountedWays> Entry("counted-ways", "Loops that all leave together");

FunctionPass *createCountedWaysPass() { return new CountedWays; }

} // namespace zgpu
