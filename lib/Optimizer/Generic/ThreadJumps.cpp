//===- ThreadJumps.cpp - LLVM's jump threading, but not through long rows -===//
//
//   a = a * 3u + 1u;  // a thousand times
//   if (a == 7u)
//
// To find out on which ways into the block the condition is known, LLVM asks for the operands of
// each computation in front of it, one call inside the other. A driver's thread has no stack for a
// thousand of them.
//
//===----------------------------------------------------------------------===//

#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/Analysis/AliasAnalysis.h"
#include "llvm/Analysis/BlockFrequencyInfo.h"
#include "llvm/Analysis/BranchProbabilityInfo.h"
#include "llvm/Analysis/DomTreeUpdater.h"
#include "llvm/Analysis/LazyValueInfo.h"
#include "llvm/Analysis/TargetLibraryInfo.h"
#include "llvm/Analysis/TargetTransformInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Transforms/Scalar/JumpThreading.h"

using namespace llvm;

namespace zgpu {

static constexpr unsigned LongestRow = 500;

/// Does LLVM ask for the operands of I to find out what it is?
static bool isThreadedThrough(const Instruction &I) {
  return isa<CastInst, FreezeInst, SelectInst>(I) || I.getType()->isIntegerTy(1) ||
         (isa<BinaryOperator>(I) && isa<ConstantInt>(I.getOperand(1)));
}

static bool hasLongRow(const BasicBlock &Block) {
  DenseMap<const Value *, unsigned> Levels;
  for (const Instruction &I : Block) {
    if (isa<PHINode>(I) || !isThreadedThrough(I))
      continue;
    unsigned Level = 1;
    for (const Value *Operand : I.operand_values())
      Level = std::max(Level, Levels.lookup(Operand) + 1);
    if (Level > LongestRow)
      return true;
    Levels[&I] = Level;
  }
  return false;
}

namespace {

class ThreadJumps : public FunctionPass {
public:
  static char ID;
  ThreadJumps() : FunctionPass(ID) {}

  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<AAResultsWrapperPass>();
    AU.addRequired<DominatorTreeWrapperPass>();
    AU.addRequired<LazyValueInfoWrapperPass>();
    AU.addRequired<TargetLibraryInfoWrapperPass>();
    AU.addRequired<TargetTransformInfoWrapperPass>();
    AU.addPreserved<DominatorTreeWrapperPass>();
    AU.addPreserved<LazyValueInfoWrapperPass>();
  }

  bool runOnFunction(Function &F) override {
    if (F.size() == 1)
      return false;
    if (any_of(F, [](const BasicBlock &Block) {
          return Block.size() > LongestRow && hasLongRow(Block);
        }))
      return false;
    DomTreeUpdater Dominators(getAnalysis<DominatorTreeWrapperPass>().getDomTree(),
                              DomTreeUpdater::UpdateStrategy::Lazy);
    const bool Changed = JumpThreadingPass().runImpl(
        F, &getAnalysis<TargetLibraryInfoWrapperPass>().getTLI(F),
        &getAnalysis<TargetTransformInfoWrapperPass>().getTTI(F),
        &getAnalysis<LazyValueInfoWrapperPass>().getLVI(),
        &getAnalysis<AAResultsWrapperPass>().getAAResults(), &Dominators,
        /*HasProfileData=*/false, /*BFI=*/nullptr, /*BPI=*/nullptr);
    // What thousands of jumps have changed takes LLVM seconds to sort.
    if (Dominators.hasPendingDomTreeUpdates())
      Dominators.recalculate(F);
    return Changed;
  }
};

} // namespace

char ThreadJumps::ID = 0;
static PassEntry<ThreadJumps> Entry("thread-jumps", "Jumps to a known place don't ask again");

FunctionPass *createThreadJumpsPass() { return new ThreadJumps; }

} // namespace zgpu
