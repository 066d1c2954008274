/*
 * Looks at what a loop's exit conditions are computed from, to tell cheaply whether
 * ScalarEvolution is worth asking, and builds that analysis on demand. The pass only remembers its
 * function when it runs; the first get() freezes values, makes the analysis and, for a long row of
 * loops, fills its cache. releaseMemory() takes both back, so no reference from get() may outlive
 * it.
 */
#include "Analysis/LoopRounds.h"
#include "Foundation/PassEntry.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/Analysis/AssumptionCache.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/TargetLibraryInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;

namespace zgpu {

bool mayHaveConstantRounds(const Loop &L, const BasicBlock &Exit) {
  auto *Branch = dyn_cast<BranchInst>(Exit.getTerminator());
  if (!Branch || !Branch->isConditional())
    return true;
  // Two numbers from outside can have a known distance: from n to n + 4. One has none.
  unsigned FromOutside = 0;
  const bool IsFloat = isa<FCmpInst>(Branch->getCondition());
  constexpr unsigned MostSteps = 64;
  SmallPtrSet<const Value *, 16> Seen;
  SmallVector<const Value *, 16> Work{Branch->getCondition()};
  while (!Work.empty()) {
    const Value *V = Work.pop_back_val();
    if (isa<Constant>(V))
      continue;
    const bool IsNew = Seen.insert(V).second;
    auto *I = dyn_cast<Instruction>(V);
    // Floats aren't counted, but tried out, from numbers in the header on.
    if (IsFloat && isa<PHINode>(V) && L.contains(I) && I->getParent() != L.getHeader())
      return false;
    if (I && L.contains(I)) {
      if (!IsNew)
        continue;
    } else if (!IsNew || !isa_and_nonnull<BinaryOperator, CastInst>(I)) { // may be a constant yet
      // A value from outside that turns up again is counted again: for i from n to n + 4, n counts
      // as the start and once more inside the sum. That makes 2, so a constant distance stays
      // possible, while i from 0 to n leaves 1.
      ++FromOutside;
      continue;
    }
    if (Seen.size() == MostSteps)
      return true;
    append_range(Work, I->operand_values());
  }
  return !FromOutside || (FromOutside > 1 && !IsFloat);
}

bool hasManyLoops(const LoopInfo &Loops) {
  constexpr size_t ManyLoops = 150;
  return Loops.getLoopsInPreorder().size() > ManyLoops;
}

bool isCountedAlone(const Loop &L) {
  constexpr unsigned MostSteps = 64;
  SmallVector<BasicBlock *, 4> Exiting;
  L.getExitingBlocks(Exiting);
  SmallSetVector<const Value *, 16> Seen;
  for (const BasicBlock *Exit : Exiting)
    Seen.insert(Exit->getTerminator()->getOperand(0));
  // Seen is the work list too: it grows while N walks over it, and a PHI's cycle ends because
  // nothing enters twice.
  for (unsigned N = 0; N != Seen.size(); ++N) {
    auto *I = dyn_cast<Instruction>(Seen[N]);
    if (!I || (!L.contains(I) && !isa<PHINode, BinaryOperator, CastInst>(I)))
      continue;
    auto *Phi = dyn_cast<PHINode>(I);
    auto IsKnownFrom = [&](const BasicBlock *From) {
      return L.contains(From) || isa<Constant>(Phi->getIncomingValueForBlock(From));
    };
    // The PHI of a loop in front fails here: its own i + 1 comes from a block outside L and is no
    // constant. Arguments and loads before the loop were skipped above, so they may be limits.
    if (N == MostSteps ||
        (Phi && Phi->getType()->isIntegerTy() && !all_of(Phi->blocks(), IsKnownFrom)))
      return false;
    Seen.insert(I->op_begin(), I->op_end());
  }
  return true;
}

void countLoopsInOrder(const LoopInfo &Loops, ScalarEvolution &Evolution) {
  constexpr unsigned ShortRow = 32; // any thread has the stack for it
  const auto InOrder = Loops.getLoopsInPreorder();
  // The results are dropped here, as ScalarEvolution keeps them in its cache.
  if (InOrder.size() > ShortRow)
    for (const Loop *L : InOrder)
      Evolution.getBackedgeTakenCount(L);
}

void ScalarEvolutionOnDemand::getAnalysisUsage(AnalysisUsage &AU) const {
  AU.setPreservesAll();
  // get() fetches these after runOnFunction() is over, so they must live as long as this pass.
  AU.addRequiredTransitive<AssumptionCacheTracker>();
  AU.addRequiredTransitive<DominatorTreeWrapperPass>();
  AU.addRequiredTransitive<LoopInfoWrapperPass>();
  AU.addRequiredTransitive<TargetLibraryInfoWrapperPass>();
}

bool ScalarEvolutionOnDemand::runOnFunction(Function &Current) {
  F = &Current;
  return false;
}

void ScalarEvolutionOnDemand::releaseMemory() {
  // This goes first, since its handles on values would call back into it at each replacement
  // below.
  Evolution.reset();
  for (Value *V : Frozen)
    if (V) // without readers it may stay: somebody who keeps other analyses may know its address
      V->replaceAllUsesWith(cast<FreezeInst>(V)->getOperand(0));
  Frozen.clear();
}

ScalarEvolution &ScalarEvolutionOnDemand::get() {
  if (!Evolution) {
    LoopInfo &Loops = getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
    // Values are frozen before the analysis exists, so it never holds expressions for their former
    // uses.
    Frozen = freezeLongValues(*F, Loops);
    Evolution.emplace(*F, getAnalysis<TargetLibraryInfoWrapperPass>().getTLI(*F),
                      getAnalysis<AssumptionCacheTracker>().getAssumptionCache(*F),
                      getAnalysis<DominatorTreeWrapperPass>().getDomTree(), Loops);
    countLoopsInOrder(Loops, *Evolution);
  }
  return *Evolution;
}

char ScalarEvolutionOnDemand::ID = 0;

static PassEntry<ScalarEvolutionOnDemand>
    Entry("scalar-evolution-on-demand", "Numbers that change from round to round, when asked for",
          /*CFGOnly=*/false, /*IsAnalysis=*/true);

} // namespace zgpu
