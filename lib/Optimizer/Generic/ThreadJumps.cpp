//===- ThreadJumps.cpp - LLVM's jump threading, but not through long rows -===//
//
//   a = a * 3u + 1u;  // a thousand times
//   if (a == 7u)
//
// To find out on which ways into the block the condition is known, LLVM asks for the operands of
// each computation in front of it, one call inside the other. A driver's thread has no stack for a
// thousand of them.
//
// Where LLVM knows what is loaded on some ways into a block, all others get a block in front of it
// that loads. When a loop begins there, its ways out lead back to the new block, and what was one
// loop would be one in another. So they get their place back (Foundation/Meetings.h).
//
// What is known for each fiber may differ between them, as the state of a machine does in a loop
// that is written out. With a copy of each round for each state, the wave would run one after the
// other. So blocks that read memory and lead fibers apart stay whole.
//
//===----------------------------------------------------------------------===//

#include "Analysis/UniformityAnalysis.h"
#include "Foundation/Meetings.h"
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
#include "llvm/IR/ValueHandle.h"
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

/// Ways out, and the blocks where their loops begin.
class WaysBack {
public:
  explicit WaysBack(Function &F) {
    for (BasicBlock &Block : F)
      if (isWayOut(Block))
        Ways.push_back({&Block, Block.getTerminator()->getSuccessor(1)});
  }

  /// Returns whether any of them had another block in between. The pass may have copied some, which
  /// then lead there, too.
  bool restore() const {
    bool Changed = false;
    for (const auto &[Way, Start] : Ways) {
      auto *Block = cast_or_null<BasicBlock>(Way), *First = cast_or_null<BasicBlock>(Start);
      if (!Block || !First || !isWayOut(*Block))
        continue;
      BasicBlock *Between = Block->getTerminator()->getSuccessor(1);
      if (Between == First || Between->getSingleSuccessor() != First)
        continue;
      const SmallVector<BasicBlock *, 4> Before(predecessors(Between));
      for (BasicBlock *From : Before) {
        if (!isWayOut(*From) || From->getTerminator()->getSuccessor(1) != Between)
          continue;
        Between->removePredecessor(From, /*KeepOneInputPHIs=*/true);
        From->getTerminator()->setSuccessor(1, First);
        for (PHINode &Phi : First->phis())
          Phi.addIncoming(UndefValue::get(Phi.getType()), From);
      }
      Changed = true;
    }
    return Changed;
  }

private:
  SmallVector<std::pair<WeakVH, WeakVH>, 4> Ways;
};

/// Blocks that read memory, and that the fibers of a wave leave by what each has brought there. A
/// copy for each way would read it again, while the others wait.
class WholeBlocks {
public:
  WholeBlocks(Function &F, LazyUniformityAnalysis &Uniformity) {
    for (BasicBlock &Block : F) {
      const Value *Condition = getCondition(*Block.getTerminator());
      if (Condition && isBrought(*Condition, Block) &&
          any_of(Block, [](const Instruction &I) { return I.mayReadFromMemory(); }) &&
          !Uniformity.isPerShaderUniform(Condition))
        Marks.push_back(keepWhole(Block));
    }
  }
  ~WholeBlocks() {
    for (const WeakVH &Mark : Marks)
      if (auto *Call = cast_or_null<Instruction>(Mark))
        Call->eraseFromParent();
  }

private:
  static const Value *getCondition(const Instruction &End) {
    if (auto *Branch = dyn_cast<BranchInst>(&End))
      return Branch->isConditional() ? Branch->getCondition() : nullptr;
    auto *Switch = dyn_cast<SwitchInst>(&End);
    return Switch ? Switch->getCondition() : nullptr;
  }
  /// Does it come from a PHI of the block, or is it a comparison of one?
  static bool isBrought(const Value &Condition, const BasicBlock &Block) {
    auto IsPhi = [&](const Value *V) {
      auto *Phi = dyn_cast<PHINode>(V);
      return Phi && Phi->getParent() == &Block;
    };
    auto *Comparison = dyn_cast<CmpInst>(&Condition);
    return IsPhi(&Condition) || (Comparison && any_of(Comparison->operands(), IsPhi));
  }

  SmallVector<WeakVH, 8> Marks;
};

class ThreadJumps : public FunctionPass {
public:
  static char ID;
  ThreadJumps() : FunctionPass(ID) {}

  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<AAResultsWrapperPass>();
    AU.addRequired<DominatorTreeWrapperPass>();
    AU.addRequired<LazyValueInfoWrapperPass>();
    AU.addRequired<LazyUniformityAnalysis>();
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
    const WaysBack Ways(F);
    const WholeBlocks Whole(F, getAnalysis<LazyUniformityAnalysis>());
    DomTreeUpdater Dominators(getAnalysis<DominatorTreeWrapperPass>().getDomTree(),
                              DomTreeUpdater::UpdateStrategy::Lazy);
    const bool Changed = JumpThreadingPass().runImpl(
        F, &getAnalysis<TargetLibraryInfoWrapperPass>().getTLI(F),
        &getAnalysis<TargetTransformInfoWrapperPass>().getTTI(F),
        &getAnalysis<LazyValueInfoWrapperPass>().getLVI(),
        &getAnalysis<AAResultsWrapperPass>().getAAResults(), &Dominators,
        /*HasProfileData=*/false, /*BFI=*/nullptr, /*BPI=*/nullptr);
    // What thousands of jumps have changed takes LLVM seconds to sort.
    if ((Changed && Ways.restore()) || Dominators.hasPendingDomTreeUpdates())
      Dominators.recalculate(F);
    return Changed;
  }
};

} // namespace

char ThreadJumps::ID = 0;
static PassEntry<ThreadJumps> Entry("thread-jumps", "Jumps to a known place don't ask again");

FunctionPass *createThreadJumpsPass() { return new ThreadJumps; }

} // namespace zgpu
