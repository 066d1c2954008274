//===- UnrollLoops.cpp - Short loops become a row of copies ---------------===//
//
//   for (k = 0; k < 4; ++k)               a = p[0]; b = p[1]; c = p[2]; d = p[3];
//     sum += p[k];                   =>   sum = sum + a + b + c + d;
//
// The copies wait for memory together, and nobody counts or branches. The optimiser has done this
// for shaders that came through it; kernels and modules that others have made get it here.
//
// A loop is unrolled when
//
// 1. it counts its rounds up to a constant; it may end earlier,
// 2. all copies together are short, so that they cost no registers,
// 3. its fibers exchange no values: a copy would exchange them between fewer,
// 4. it has no loops inside. Those come first, and may have gone by then.
//
//===----------------------------------------------------------------------===//

#include "Analysis/GpuPredicates.h"
#include "Backend/Preparation/Passes.h"
#include "Foundation/PassEntry.h"
#include "llvm/Analysis/AssumptionCache.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/OptimizationRemarkEmitter.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/Analysis/TargetTransformInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"
#include "llvm/Transforms/Utils/LoopSimplify.h"
#include "llvm/Transforms/Utils/LoopUtils.h"
#include "llvm/Transforms/Utils/UnrollLoop.h"

using namespace llvm;

namespace zgpu {

/// Instructions of all copies together.
static constexpr unsigned MostInstructions = 100;

namespace {

class UnrollLoops : public FunctionPass {
public:
  static char ID;
  UnrollLoops() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Unroll short loops"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<AssumptionCacheTracker>();
    AU.addRequired<DominatorTreeWrapperPass>();
    AU.addRequired<LoopInfoWrapperPass>();
    AU.addRequired<ScalarEvolutionWrapperPass>();
  }
  bool runOnFunction(Function &F) override;

private:
  unsigned countRounds(const Loop &L) const;

  ScalarEvolution *SE = nullptr;
};

} // namespace

/// What is left of an instruction when its loop is gone: addresses and steps become numbers.
static unsigned getSize(const Instruction &I) {
  return !(isa<PHINode, GetElementPtrInst, CastInst, CmpInst, BranchInst>(I) ||
           I.isDebugOrPseudoInst() || I.isLifetimeStartOrEnd());
}

/// Returns 0 for a loop that stays.
unsigned UnrollLoops::countRounds(const Loop &L) const {
  if (!L.isInnermost() || !L.getLoopLatch())
    return 0;
  const unsigned Rounds = SE->getSmallConstantMaxTripCount(&L);
  if (!Rounds || Rounds > MostInstructions)
    return 0;
  SmallVector<BasicBlock *, 4> Exits;
  L.getExitingBlocks(Exits);
  if (none_of(Exits, [&](const BasicBlock *Exit) {
        return SE->getSmallConstantTripCount(&L, Exit) == Rounds;
      }))
    return 0;
  unsigned Size = 0;
  for (const BasicBlock *BB : L.blocks())
    for (const Instruction &I : *BB) {
      Size += getSize(I) * Rounds;
      if (Size > MostInstructions || isSubgroupIntrinsicCall(&I) || isa<IndirectBrInst>(I))
        return 0;
    }
  return Rounds;
}

bool UnrollLoops::runOnFunction(Function &F) {
  LoopInfo &LI = getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
  if (LI.empty())
    return false;
  constexpr unsigned ManyLoops = 256; // to count their rounds would take long
  SmallVector<Loop *, 4> Loops = LI.getLoopsInPreorder();
  if (Loops.size() > ManyLoops)
    return false;
  SE = &getAnalysis<ScalarEvolutionWrapperPass>().getSE();
  auto &DT = getAnalysis<DominatorTreeWrapperPass>().getDomTree();
  auto &AC = getAnalysis<AssumptionCacheTracker>().getAssumptionCache(F);
  const TargetTransformInfo TTI(F.getParent()->getDataLayout());
  OptimizationRemarkEmitter Remarks(&F);
  bool Changed = false;
  for (Loop *L : reverse(Loops)) { // inner ones first
    const unsigned Rounds = countRounds(*L);
    if (!Rounds)
      continue;
    Changed = true;
    simplifyLoop(L, &DT, &LI, SE, &AC, nullptr, /*PreserveLCSSA=*/false);
    formLCSSARecursively(*L, DT, &LI, SE);
    UnrollLoopOptions Options{/*Count=*/Rounds,
                              /*Force=*/true,
                              /*Runtime=*/false,
                              /*AllowExpensiveTripCount=*/false,
                              /*UnrollRemainder=*/false,
                              /*ForgetAllSCEV=*/false};
    UnrollLoop(L, Options, &LI, SE, &DT, &AC, &TTI, &Remarks, /*PreserveLCSSA=*/false);
  }
  return Changed;
}

char UnrollLoops::ID = 0;

static PassEntry<UnrollLoops> Entry("zgpu-unroll-loops", "Unroll short loops");

FunctionPass *createUnrollLoops() { return new UnrollLoops; }

} // namespace zgpu
