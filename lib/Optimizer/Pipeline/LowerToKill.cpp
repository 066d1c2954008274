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
// ever, since nobody sees what it counts. It also leaves in front of a loop that doesn't count its
// rounds: that one may end only for pixels that weren't dropped. Where they ask it behind the loop
// in which it was dropped, it goes there at once.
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
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/Analysis/ScalarEvolutionExpressions.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Transforms/Utils/Local.h"
#include "llvm/Transforms/Utils/LoopUtils.h"

using namespace llvm;

namespace zgpu {

namespace {

class LowerToKill : public FunctionPass {
public:
  static char ID;
  LowerToKill() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Lower To Kill Pass"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<DominatorTreeWrapperPass>();
    AU.addRequired<LoopInfoWrapperPass>();
    AU.addRequired<ScalarEvolutionWrapperPass>();
  }
  bool runOnFunction(Function &F) override;

private:
  void findWaysOut(ArrayRef<CallInst *> Kills, Function &F);

  SmallVector<CallInst *, 4> Leaving; ///< kills behind which nothing needs to run
  /// Kills behind which only this block does, and what it leads to.
  SmallVector<std::pair<CallInst *, BasicBlock *>, 4> Jumping;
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

/// Behind the call it goes on there, with 0 for what the loop hasn't computed.
static void jumpAt(CallInst &Call, BasicBlock &Exit) {
  BasicBlock *Head = Call.getParent();
  Head->splitBasicBlock(Call.getNextNode());
  Head->getTerminator()->setSuccessor(0, &Exit);
  for (PHINode &Phi : Exit.phis())
    Phi.addIncoming(Constant::getNullValue(Phi.getType()), Head);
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

/// Has it the same value in all rounds? Inputs and uniforms are still read from variables.
static bool isSteady(const Value *V, const Loop &L, unsigned Depth = 0) {
  auto *I = dyn_cast<Instruction>(V);
  if (!I || !L.contains(I))
    return true;
  if (Depth == 8 || isa<PHINode>(I) || I->mayHaveSideEffects())
    return false;
  if (auto *Load = dyn_cast<LoadInst>(I)) {
    const Value *Variable = getUnderlyingObject(Load->getPointerOperand());
    for (const BasicBlock *Block : L.blocks())
      for (const Instruction &Other : *Block)
        if (auto *Store = dyn_cast<StoreInst>(&Other))
          if (getUnderlyingObject(Store->getPointerOperand()) == Variable)
            return false;
  }
  return all_of(I->operands(), [&](const Value *Op) { return isSteady(Op, L, Depth + 1); });
}

/// Does a counter end the loop, if nothing else does?
static bool hasCounter(const Loop &L, ScalarEvolution &SE) {
  SmallVector<BasicBlock *, 4> Exiting;
  L.getExitingBlocks(Exiting);
  return any_of(Exiting, [&](const BasicBlock *Block) {
    auto *Branch = dyn_cast<BranchInst>(Block->getTerminator());
    auto *Compare = Branch ? dyn_cast<ICmpInst>(Branch->getCondition()) : nullptr;
    if (!Compare)
      return false;
    auto Counts = [&](unsigned I) {
      auto *Counter = dyn_cast<SCEVAddRecExpr>(SE.getSCEV(Compare->getOperand(I)));
      return Counter && Counter->getLoop() == &L && isSteady(Compare->getOperand(1 - I), L);
    };
    return Compare->getOperand(0)->getType()->isIntegerTy() && (Counts(0) || Counts(1));
  });
}

/// Which kills end the invocation, or the loop that it is in?
void LowerToKill::findWaysOut(ArrayRef<CallInst *> Kills, Function &F) {
  Leaving.clear(), Jumping.clear();
  LoopInfo &Loops = getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
  SmallVector<std::pair<const BasicBlock *, const BasicBlock *>, 8> BackEdges;
  FindFunctionBackedges(F, BackEdges);
  if (Kills.empty() || BackEdges.empty())
    return;
  auto &SE = getAnalysis<ScalarEvolutionWrapperPass>().getSE();
  BlockSet ToQuestions, ToWrites, ToNextRounds, ToOpenRounds;
  for (const BasicBlock &Block : F) {
    if (any_of(Block, asksNeighbours))
      addWaysTo(Block, ToQuestions);
    if (any_of(Block, isMeeting))
      addWaysTo(Block, ToWrites);
  }
  auto HasOpenEnd = [&](const Loop *L) { return !L || !SE.getSmallConstantMaxTripCount(L); };
  for (const auto &Edge : BackEdges) {
    addWaysTo(*Edge.first, ToNextRounds);
    if (HasOpenEnd(Loops.getLoopFor(Edge.second)))
      addWaysTo(*Edge.first, ToOpenRounds);
  }

  // The outermost loop that a pixel in the inner one may leave, and where it goes on, if anywhere.
  // In loops without a counter, the neighbours can't rely on each other either.
  using Way = std::pair<Loop *, BasicBlock *>;
  auto FindWay = [&](Loop *Inner) -> Way {
    Loop *Outermost = nullptr;
    bool IsOpen = false;
    for (Loop *L = Inner; L; L = L->getParentLoop()) {
      if (hasCounter(*L, SE) &&
          any_of(L->blocks(), [](const BasicBlock *B) { return any_of(*B, asksNeighbours); }))
        break;
      Outermost = L;
      IsOpen |= HasOpenEnd(L);
    }
    if (!IsOpen)
      return {};
    SmallVector<BasicBlock *, 4> Exits;
    Outermost->getUniqueExitBlocks(Exits);
    auto Exit = find_if(Exits, [&](const BasicBlock *B) { return ToQuestions.count(B); });
    return {Outermost, Exit == Exits.end() ? nullptr : *Exit};
  };
  DenseMap<Loop *, Way> Ways;
  SmallSetVector<Loop *, 4> Left;

  for (CallInst *Kill : Kills) {
    BasicBlock *Block = Kill->getParent();
    auto Leads = [&](const BlockSet &To) {
      return any_of(successors(Block), [&](const BasicBlock *Next) { return To.count(Next); });
    };
    const bool Waits = Leads(ToWrites) && Leads(ToNextRounds);
    if (!Waits && !Leads(ToOpenRounds))
      continue;
    if (any_of(make_range(Kill->getIterator(), Block->end()), asksNeighbours))
      continue;
    if (!Leads(ToQuestions)) {
      Leaving.push_back(Kill);
      continue;
    }
    Loop *const Inner = Loops.getLoopFor(Block);
    auto Known = Ways.find(Inner);
    if (Known == Ways.end())
      Known = Ways.insert({Inner, FindWay(Inner)}).first;
    const auto [Outermost, Exit] = Known->second;
    if (!Outermost)
      continue;
    if (Exit) {
      Jumping.push_back({Kill, Exit});
      Left.insert(Outermost);
    } else {
      Leaving.push_back(Kill);
    }
  }
  auto &Tree = getAnalysis<DominatorTreeWrapperPass>().getDomTree();
  for (Loop *L : Left) // then the exits have a phi for each value that is read behind the loop
    formLCSSARecursively(*L, Tree, &Loops, &SE);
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
  auto CreateKill = [](CallInst &Call) {
    IRBuilder<> Builder(&Call);
    return createCall(Builder, Intrinsic::zgpu_kill, {}, {Builder.getTrue()});
  };
  for (CallInst *Call : Demotes) {
    Kills.push_back(CreateKill(*Call));
    Call->eraseFromParent();
  }
  findWaysOut(Kills, F);
  for (CallInst *Call : Terminates) {
    CreateKill(*Call);
    returnAt(*Call);
  }
  for (const auto &[Kill, Exit] : Jumping)
    jumpAt(*Kill, *Exit);
  for (CallInst *Kill : Leaving) {
    CreateKill(*Kill);
    returnAt(*Kill);
  }
  const bool Returns = !Terminates.empty() || !Leaving.empty() || !Jumping.empty();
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
