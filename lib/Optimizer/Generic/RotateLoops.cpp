//===- RotateLoops.cpp - Loops with their condition at the end ------------===//
//
// The dominator tree is made anew behind the last loop. To keep it up to date at each one would
// visit all blocks behind the loop, so that a thousand loops in a row would take a second.
//
// Deep inside of others, one of a single round isn't a loop any more. LLVM finds that out later,
// and then looks at all that stands in the loops around.
//
//===----------------------------------------------------------------------===//

#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/Analysis/AssumptionCache.h"
#include "llvm/Analysis/ConstantFolding.h"
#include "llvm/Analysis/InstructionSimplify.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/TargetTransformInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/Transforms/Utils.h"
#include "llvm/Transforms/Utils/LoopRotationUtils.h"

using namespace llvm;

namespace zgpu {

/// What V is in the first round, when that is an integer or a comparison of some; else null.
static Constant *getFirst(Value *V, const Loop &L, unsigned Depth = 0) {
  constexpr unsigned MostSteps = 4;
  if (isa<ConstantInt>(V))
    return cast<ConstantInt>(V);
  auto *I = dyn_cast<Instruction>(V);
  if (!I || !L.contains(I) || Depth == MostSteps)
    return nullptr;
  if (auto *PHI = dyn_cast<PHINode>(I))
    return PHI->getParent() == L.getHeader()
               ? dyn_cast<ConstantInt>(PHI->getIncomingValueForBlock(L.getLoopPreheader()))
               : nullptr;
  if (!isa<BinaryOperator, ICmpInst>(I))
    return nullptr;
  Constant *A = getFirst(I->getOperand(0), L, Depth + 1);
  Constant *B = A ? getFirst(I->getOperand(1), L, Depth + 1) : nullptr;
  if (!B)
    return nullptr;
  const DataLayout &DL = I->getModule()->getDataLayout();
  auto *Comparison = dyn_cast<ICmpInst>(I);
  return dyn_cast_or_null<ConstantInt>(
      Comparison ? ConstantFoldCompareInstOperands(Comparison->getPredicate(), A, B, DL)
                 : ConstantFoldBinaryOpOperands(I->getOpcode(), A, B, DL));
}

/// Takes the way back from a loop that never goes it. One that also ends the loop around it stays:
/// its blocks would be none of that loop's any more, and read its values without PHIs.
static bool endAfterFirstRound(Loop &L, LoopInfo &Loops) {
  constexpr unsigned FewLoops = 2;
  if (L.getLoopDepth() <= FewLoops)
    return false;
  BasicBlock *Latch = L.getLoopLatch();
  auto *Branch = Latch ? dyn_cast<BranchInst>(Latch->getTerminator()) : nullptr;
  if (!Branch || !Branch->isConditional() || !L.getLoopPreheader() || !L.isLoopExiting(Latch))
    return false;
  auto *Condition = dyn_cast_or_null<ConstantInt>(getFirst(Branch->getCondition(), L));
  BasicBlock *Next = Condition ? Branch->getSuccessor(Condition->isZero()) : nullptr;
  if (!Next || L.contains(Next) || !L.getParentLoop()->contains(Next))
    return false;
  L.getHeader()->removePredecessor(Latch, /*KeepOneInputPHIs=*/true);
  BranchInst::Create(Next, Branch);
  Branch->eraseFromParent();
  Loops.erase(&L);
  return true;
}

/// A counter must come to the end of a round as itself, or nobody counts the loop:
///
///   phi [%i, %left], [%i, %right]     where ways of a round meet again. Behind `if (i == 2)` a
///   later
///                                     pass would write a 2 into it.
///   select (%i == 16), 16, %i         which is what is left of `if (i == 16) done = true`
static void eraseDetours(Function &F, LoopInfo &Loops) {
  const SimplifyQuery Query(F.getParent()->getDataLayout());
  for (BasicBlock &Block : F)
    for (Instruction &I : make_early_inc_range(Block)) {
      auto *Phi = dyn_cast<PHINode>(&I);
      Value *Same = Phi                  ? Phi->hasConstantValue()
                    : isa<SelectInst>(I) ? SimplifyInstruction(&I, Query)
                                         : nullptr;
      if (!Same || isa<UndefValue>(Same) || !Loops.replacementPreservesLCSSAForm(&I, Same))
        continue;
      I.replaceAllUsesWith(Same);
      I.eraseFromParent();
    }
}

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
    for (Loop *L : reverse(OuterFirst)) {
      Changed |= LoopRotation(L, &Loops, &Costs, &Assumptions, /*DT=*/nullptr, /*SE=*/nullptr,
                              /*MSSAU=*/nullptr, Query, /*RotationOnly=*/false, MaxHeaderSize,
                              /*IsUtilMode=*/false);
      Changed |= endAfterFirstRound(*L, Loops);
    }
    if (Changed) {
      eraseDetours(F, Loops);
      Dominators.recalculate(F);
    }
    return Changed;
  }
};

} // namespace

char RotateLoops::ID = 0;

static PassEntry<RotateLoops> Entry("rotate-loops", "Loops with their condition at the end");

FunctionPass *createRotateLoopsPass() { return new RotateLoops(); }

} // namespace zgpu
