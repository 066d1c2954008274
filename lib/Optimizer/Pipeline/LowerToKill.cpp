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

/// Could a dropped pixel wait for what it has written itself? Then a loop follows that writes, and
/// nobody behind the kill asks the neighbours.
static bool waitsForNothing(const CallInst &Kill) {
  for (const Instruction *Next = &Kill; Next; Next = Next->getNextNode())
    if (asksNeighbours(*Next))
      return false;
  SmallPtrSet<const BasicBlock *, 32> Seen;
  SmallVector<const BasicBlock *, 32> Blocks(successors(Kill.getParent()));
  bool Writes = false;
  while (!Blocks.empty()) {
    const BasicBlock *Block = Blocks.pop_back_val();
    if (!Seen.insert(Block).second)
      continue;
    if (any_of(*Block, asksNeighbours))
      return false;
    Writes |= any_of(*Block, isMeeting);
    append_range(Blocks, successors(Block));
  }
  if (!Writes)
    return false;
  SmallVector<std::pair<const BasicBlock *, const BasicBlock *>, 8> BackEdges;
  FindFunctionBackedges(*Kill.getFunction(), BackEdges);
  return any_of(BackEdges, [&](const auto &Edge) { return Seen.count(Edge.first); });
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
  erase_if(Kills, [](const CallInst *Kill) { return !waitsForNothing(*Kill); });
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
