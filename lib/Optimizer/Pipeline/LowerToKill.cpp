//===- LowerToKill.cpp - Invocations end in one way only ------------------===//
//
// The GPU has one instruction for pixels that are dropped: `kill` makes them helpers, which
// go on for their neighbours' sake. A `terminate` goes no further than that:
//
//   demote.to.helper.invocation()  =>  kill(true)
//   terminate.invocation()         =>  kill(true)
//                                      ret void
//
// A dropped pixel is of use to its neighbours only where they ask it: by a derivative or a vote.
// Where none of these follows, it leaves in front of a loop that writes. It could wait there for
// ever, since nobody sees what it counts.
//
//===----------------------------------------------------------------------===//

#include "Analysis/GpuPredicates.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/Meetings.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Pipeline/Passes.h"
#include "Optimizer/Support/CallBuilder.h"
#include "llvm/ADT/DepthFirstIterator.h"
#include "llvm/Analysis/CFG.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;

namespace zgpu {

namespace {

class LowerToKill : public FunctionPass {
public:
  static char ID;
  LowerToKill() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Lower To Kill Pass"; }
  bool runOnFunction(Function &F) override;
};

} // namespace

/// Nothing behind the call runs any more.
static void returnAt(CallInst &Call) {
  BasicBlock *Head = Call.getParent();
  Head->splitBasicBlock(&Call);
  Head->getTerminator()->eraseFromParent();
  ReturnInst::Create(Call.getContext(), Head);
  Call.eraseFromParent();
}

static bool asksNeighbours(const Instruction &I) {
  return isDerivativeIntrinsicCall(&I) || (isSubgroupIntrinsicCall(&I) && !isWayOut(I));
}

using BlockSet = df_iterator_default_set<const BasicBlock *>;

/// Adds Block, and all from which it can be reached.
static void addWaysTo(const BasicBlock &Block, BlockSet &Ways) {
  for (const BasicBlock *Before : inverse_depth_first_ext(&Block, Ways))
    (void)Before;
}

/// Leaves those behind which a dropped pixel could wait for what it has written itself: a loop
/// follows that writes, and nobody behind the kill asks the neighbours.
static void keepIdleKills(SmallVectorImpl<CallInst *> &Kills, const Function &F) {
  if (Kills.empty())
    return;
  BlockSet ToQuestions, ToWrites, ToNextRounds;
  for (const BasicBlock &Block : F) {
    if (any_of(Block, asksNeighbours))
      addWaysTo(Block, ToQuestions);
    if (any_of(Block, isMeeting))
      addWaysTo(Block, ToWrites);
  }
  SmallVector<std::pair<const BasicBlock *, const BasicBlock *>, 8> BackEdges;
  FindFunctionBackedges(F, BackEdges);
  for (const auto &Edge : BackEdges)
    addWaysTo(*Edge.first, ToNextRounds);
  erase_if(Kills, [&](const CallInst *Kill) {
    const BasicBlock *Block = Kill->getParent();
    auto Leads = [&](const BlockSet &Ways) {
      return any_of(successors(Block), [&](const BasicBlock *Next) { return Ways.count(Next); });
    };
    return !Leads(ToWrites) || !Leads(ToNextRounds) || Leads(ToQuestions) ||
           any_of(make_range(Kill->getIterator(), Block->end()), asksNeighbours);
  });
}

bool LowerToKill::runOnFunction(Function &F) {
  SmallVector<CallInst *, 4> Demotes, Terminates, Kills;
  for (Instruction &I : instructions(F)) {
    const unsigned ID = getIntrinsicID(&I);
    if (ID == Intrinsic::zgpu_demote_to_helper_invocation)
      Demotes.push_back(cast<CallInst>(&I));
    else if (ID == Intrinsic::zgpu_terminate_invocation)
      Terminates.push_back(cast<CallInst>(&I));
    else if (ID == Intrinsic::zgpu_kill && match(I.getOperand(0), PatternMatch::m_One()))
      Kills.push_back(cast<CallInst>(&I));
  }
  keepIdleKills(Kills, F);
  auto CreateKill = [](CallInst &Call) {
    IRBuilder<> Builder(&Call);
    createCall(Builder, Intrinsic::zgpu_kill, {}, {Builder.getTrue()});
  };
  for (CallInst *Call : Demotes) {
    CreateKill(*Call);
    Call->eraseFromParent();
  }
  for (CallInst *Call : Terminates) {
    CreateKill(*Call);
    returnAt(*Call);
  }
  for (CallInst *Kill : Kills) {
    CreateKill(*Kill);
    returnAt(*Kill);
  }
  const bool Returns = !Terminates.empty() || !Kills.empty();
  if (Returns)
    removeUnreachableBlocks(F);
  return Returns || !Demotes.empty();
}

char LowerToKill::ID = 0;
static PassEntry<LowerToKill>
    Entry("LowerToKillpass",
          "Lower demote_to_helper and terminate_invocation to zgpu_kill intrinsic");

FunctionPass *createLowerToKillPass() { return new LowerToKill(); }

} // namespace zgpu
