//===- RotateLoops.cpp - Loops with their condition at the end ------------===//
//
// The dominator tree is made anew behind the last loop. To keep it up to date at each one would
// visit all blocks behind the loop, so that a thousand loops in a row would take a second.
//
//===----------------------------------------------------------------------===//

#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/Analysis/AssumptionCache.h"
#include "llvm/Analysis/InstructionSimplify.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/TargetTransformInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/Transforms/Utils.h"
#include "llvm/Transforms/Utils/LoopRotationUtils.h"

using namespace llvm;

namespace zgpu {

namespace {

class RotateLoops : public FunctionPass {
public:
  static char ID;
  RotateLoops() : FunctionPass(ID) {}

  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<AssumptionCacheTracker>();
    AU.addRequired<TargetTransformInfoWrapperPass>();
    AU.addRequired<DominatorTreeWrapperPass>();
    AU.addRequired<LoopInfoWrapperPass>();
    AU.addRequiredID(LoopSimplifyID);
    AU.addRequiredID(LCSSAID);
    AU.addPreserved<DominatorTreeWrapperPass>();
    AU.addPreserved<LoopInfoWrapperPass>();
    AU.addPreservedID(LoopSimplifyID);
    AU.addPreservedID(LCSSAID);
  }

  bool runOnFunction(Function &F) override {
    constexpr unsigned MaxHeaderSize = 16; // instructions that a rotation may repeat
    LoopInfo &Loops = getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
    DominatorTree &Dominators = getAnalysis<DominatorTreeWrapperPass>().getDomTree();
    AssumptionCache &Assumptions = getAnalysis<AssumptionCacheTracker>().getAssumptionCache(F);
    const TargetTransformInfo &Costs = getAnalysis<TargetTransformInfoWrapperPass>().getTTI(F);
    const SimplifyQuery Query(F.getParent()->getDataLayout(), nullptr, /*DT=*/nullptr,
                              &Assumptions);
    const SmallVector<Loop *, 4> OuterFirst = Loops.getLoopsInPreorder();
    bool Changed = false;
    for (Loop *L : reverse(OuterFirst))
      Changed |= LoopRotation(L, &Loops, &Costs, &Assumptions, /*DT=*/nullptr, /*SE=*/nullptr,
                              /*MSSAU=*/nullptr, Query, /*RotationOnly=*/false, MaxHeaderSize,
                              /*IsUtilMode=*/false);
    if (Changed)
      Dominators.recalculate(F);
    return Changed;
  }
};

} // namespace

char RotateLoops::ID = 0;

static PassEntry<RotateLoops> Entry("rotate-loops", "Loops with their condition at the end");

FunctionPass *createRotateLoopsPass() { return new RotateLoops(); }

} // namespace zgpu
