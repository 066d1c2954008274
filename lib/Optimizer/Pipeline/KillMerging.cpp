//===- KillMerging.cpp - One discard for several --------------------------===//
//
//   kill(%a)                  %c = or %b, %a
//   kill(%b)            =>    kill(%c)
//
// Acts when all of these hold:
//   1. the kills stand in one block;
//   2. nothing between them tells dropped fragments from others. In graphics and kernels that are
//      writes to memory, samples and questions to the subgroup; elsewhere it is everything;
//   3. something behind them does, or the block goes on to another one.
//
// No pipeline has this pass: kills follow each other without a gap, and an `or` takes as long as
// one.
//
//===----------------------------------------------------------------------===//

#include "Analysis/GpuPredicates.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

/// Must fragments that a kill has dropped before I be dropped when it runs?
static bool isBarrier(const Instruction &I, bool IsRelaxed) {
  if (!IsRelaxed)
    return true;
  switch (getIntrinsicID(&I)) {
  case Intrinsic::zgpu_fsample:
  case Intrinsic::zgpu_isample:
  case Intrinsic::zgpu_load_uav:
    return true;
  }
  return isa<BranchInst>(I) || writesGlobalMemory(&I) || isSubgroupIntrinsicCall(&I);
}

/// Puts one kill in the place of the last one.
static void mergeKillGroup(ArrayRef<CallInst *> Kills) {
  IRBuilder<> Builder(Kills.back());
  Value *Condition = Kills.back()->getArgOperand(0);
  for (CallInst *Kill : reverse(Kills.drop_back()))
    if (!match(Kill->getArgOperand(0), m_Zero()))
      Condition = Builder.CreateOr(Condition, Kill->getArgOperand(0));
  Kills.back()->setArgOperand(0, Condition);
  for (CallInst *Kill : Kills.drop_back())
    Kill->eraseFromParent();
}

static bool mergeKillsInBlock(BasicBlock &Block, bool IsRelaxed) {
  bool Changed = false;
  SmallVector<CallInst *, 4> Group;
  for (Instruction &I : Block) {
    if (getIntrinsicID(&I) == Intrinsic::zgpu_kill) {
      Group.push_back(cast<CallInst>(&I));
    } else if (isBarrier(I, IsRelaxed)) {
      if (Group.size() > 1) {
        mergeKillGroup(Group);
        Changed = true;
      }
      Group.clear();
    }
  }
  return Changed;
}

namespace {

class KillMerging : public FunctionPass {
public:
  static char ID;
  KillMerging() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Merge kills of a block"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override {
    const Module &M = *F.getParent();
    const bool IsRelaxed = isGraphicsModule(&M) || M.getNamedMetadata(ModuleName::OpenclKernels);
    bool Changed = false;
    for (BasicBlock &Block : F)
      Changed |= mergeKillsInBlock(Block, IsRelaxed);
    return Changed;
  }
};

} // namespace

char KillMerging::ID = 0;
static PassEntry<KillMerging> Entry("merge-kills", "Merge kills of a block");

} // namespace zgpu
