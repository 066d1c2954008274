//===- HoistInvariants.cpp - What loops compute anew in each round --------===//
//
// LLVM's LICM moves it out. But for each integer that it moves, ScalarEvolution forgets all that is
// computed from that, which took most of the time of shaders with long loops. So the same work is
// done before anybody asks ScalarEvolution, and LICM has nothing left but to keep variables in
// registers.
//
//===----------------------------------------------------------------------===//

#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/Analysis/AliasAnalysis.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/MemorySSA.h"
#include "llvm/Analysis/MemorySSAUpdater.h"
#include "llvm/Analysis/MustExecute.h"
#include "llvm/Analysis/OptimizationRemarkEmitter.h"
#include "llvm/Analysis/TargetLibraryInfo.h"
#include "llvm/Analysis/TargetTransformInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/Transforms/Utils.h"
#include "llvm/Transforms/Utils/LoopUtils.h"

using namespace llvm;

namespace zgpu {

namespace {

class HoistInvariants : public FunctionPass {
public:
  static char ID;
  HoistInvariants() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    preserveLoopForms(AU);
    AU.addRequiredID(LoopSimplifyID);
    AU.addRequiredID(LCSSAID);
    AU.addRequired<DominatorTreeWrapperPass>();
    AU.addRequired<LoopInfoWrapperPass>();
    AU.addRequired<AAResultsWrapperPass>();
    AU.addRequired<TargetLibraryInfoWrapperPass>();
    AU.addRequired<TargetTransformInfoWrapperPass>();
    AU.addRequired<MemorySSAWrapperPass>();
    AU.addPreserved<MemorySSAWrapperPass>();
  }
  bool runOnFunction(Function &F) override;
};

} // namespace

bool HoistInvariants::runOnFunction(Function &F) {
  auto &Loops = getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
  if (Loops.empty())
    return false;
  auto &Tree = getAnalysis<DominatorTreeWrapperPass>().getDomTree();
  auto &AA = getAnalysis<AAResultsWrapperPass>().getAAResults();
  auto &TLI = getAnalysis<TargetLibraryInfoWrapperPass>().getTLI(F);
  auto &TTI = getAnalysis<TargetTransformInfoWrapperPass>().getTTI(F);
  MemorySSA &Memory = getAnalysis<MemorySSAWrapperPass>().getMSSA();
  MemorySSAUpdater Updater(&Memory);
  OptimizationRemarkEmitter Remarks(&F);
  bool Changed = false;
  const SmallVector<Loop *, 4> OuterFirst = Loops.getLoopsInPreorder();
  for (Loop *L : reverse(OuterFirst)) {
    if (hasDisableLICMTransformsHint(L) || !L->getLoopPreheader() || !L->hasDedicatedExits())
      continue;
    ICFLoopSafetyInfo Safety;
    Safety.computeLoopSafetyInfo(L);
    DomTreeNode *Header = Tree.getNode(L->getHeader());
    SinkAndHoistLICMFlags Flags(/*IsSink=*/true, L, &Memory);
    Changed |= sinkRegion(Header, &AA, &Loops, &Tree, /*BFI=*/nullptr, &TLI, &TTI, L, &Updater,
                          &Safety, Flags, &Remarks);
    Flags.setIsSink(false);
    Changed |= hoistRegion(Header, &AA, &Loops, &Tree, /*BFI=*/nullptr, &TLI, L, &Updater,
                           /*SE=*/nullptr, &Safety, Flags, &Remarks, /*LoopNestMode=*/false,
                           /*AllowSpeculation=*/true);
  }
  return Changed;
}

char HoistInvariants::ID = 0;
static PassEntry<HoistInvariants> Entry("hoist-invariants", "What loops compute anew moves out");

FunctionPass *createHoistInvariantsPass() { return new HoistInvariants; }

} // namespace zgpu
