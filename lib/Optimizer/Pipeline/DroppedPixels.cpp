//===- DroppedPixels.cpp - Dropped pixels keep no loop running ------------===//
//
// A pixel that was dropped goes on as a helper, for its neighbours' sake. It could stay in a loop
// for ever: nobody sees what it writes, so it may wait for itself there, and the loop may end only
// for pixels that weren't dropped. So behind a `discard` or `demote`:
//
//   1. Where no neighbour asks it any more, by a derivative or a vote, it ends, if such a loop
//      follows, or one of many rounds: the others would wait for a pixel that sees the sky. So do
//      all together that a uniform drops, such as a step of 0, before any loop.
//   2. Where they ask it only behind the loop in which it was discarded, it goes there at once.
//   3. Any other dropped pixel goes on as if nothing had happened, since its neighbours rely on
//      what it computes.
//
// Those of 2 and 3 count their rounds in the loops that may not end for them:
//
//   kill(true)      =>  rounds = max(rounds, 1.0);  kill(true)
//   br label %loop  =>  rounds *= 1 + 1 / 32;  br i1 (rounds > 2^46), label %exit, label %loop
//
// So they leave them after some 1,000 rounds, of each loop and those in it. For the others the
// number stays 0. Who can't leave an inner loop may still be needed in the rounds of the one around
// it. So that one has some 90 more: it ends at 2^50, and the next one at 2^54.
//
// Other loops end unless a number such as a step is 0, and then for nobody. A shader may still do
// well, when all its pixels are dropped before. So it's asked once, in front of them, whether
// anybody is left:
//
//   br i1 ball(rounds > 0.0), label %end, label %loop
//
// Where not all pixels come by, in other loops, and where some are dropped in the loop itself, they
// count their rounds.
//
// The pixels beside a triangle's edge are helpers from the start. Where a loop waits for memory,
// and a neighbour is asked in it or behind it, they count their rounds as well.
//
// What a pixel of 1 or 2 does before it is dropped stays in its round (Foundation/Meetings.h).
//
//===----------------------------------------------------------------------===//

#include "Analysis/GpuPredicates.h"
#include "Analysis/LoopEnding.h"
#include "Analysis/LoopRounds.h"
#include "Analysis/UniformityAnalysis.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/Meetings.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Pipeline/Passes.h"
#include "Optimizer/Support/CallBuilder.h"
#include "llvm/ADT/DepthFirstIterator.h"
#include "llvm/Analysis/AssumptionCache.h"
#include "llvm/Analysis/CFG.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/PostDominators.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/Analysis/TargetLibraryInfo.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"
#include "llvm/Transforms/Utils/Local.h"
#include "llvm/Transforms/Utils/LoopSimplify.h"
#include "llvm/Transforms/Utils/LoopUtils.h"
#include "llvm/Transforms/Utils/PromoteMemToReg.h"
#include <cmath>

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

using BlockSet = df_iterator_default_set<const BasicBlock *>;

namespace {

class DroppedPixels : public FunctionPass {
public:
  static char ID;
  DroppedPixels() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<AssumptionCacheTracker>();
    AU.addRequired<TargetLibraryInfoWrapperPass>();
    AU.addRequired<DominatorTreeWrapperPass>();
    AU.addRequired<LoopInfoWrapperPass>();
    AU.addRequired<ScalarEvolutionWrapperPass>(); // so long rows of values are cut before
    AU.addRequired<LazyUniformityAnalysis>();
  }
  bool runOnFunction(Function &F) override;

private:
  struct LoopAnalyses {
    DominatorTree &Tree;
    LoopInfo &Loops;
    ScalarEvolution &SE;
  };
  using Edge = std::pair<const BasicBlock *, const BasicBlock *>;

  /// The blocks from which there is a way to something.
  struct WaysTo {
    BlockSet Questions, Writes, NextRounds, OpenRounds, Steps, ManyRounds;
  };

  void findOpenLoops(Function &F, LoopAnalyses &Analyses);
  void addNextRounds(ArrayRef<Edge> BackEdges, const LoopAnalyses &Analyses, WaysTo &To) const;
  void findWaysOut(ArrayRef<CallInst *> Kills, ArrayRef<Edge> BackEdges, Function &F,
                   LoopAnalyses &Analyses);
  void findBeforeSteps(ArrayRef<CallInst *> Kills, const PostDominatorTree &Joins,
                       const LoopAnalyses &Analyses);
  void countFromStart(AllocaInst &Rounds) const;
  void findRoundsToKeep(const LoopAnalyses &Analyses);
  void endWave(BasicBlock &Before, AllocaInst &Rounds, LoopAnalyses &Analyses) const;
  AllocaInst *limitRounds(Function &F, LoopAnalyses &Analyses);
  BasicBlock *getWayOut(const Loop *L, BasicBlock *Exit);
  void drop(CallInst &Kill, BasicBlock *Exit, const LoopInfo &Loops);

  SmallVector<CallInst *, 4> Leaving; ///< kills behind which nothing needs to run
  /// Kills behind which only this block does, and what it leads to.
  SmallVector<std::pair<CallInst *, BasicBlock *>, 4> Jumping;
  DenseMap<const CallInst *, DenseMap<const PHINode *, Value *>> LastValues; ///< of Jumping
  SmallVector<CallInst *, 4> Staying;          ///< kills behind which all goes on
  SmallSetVector<Loop *, 4> Open;              ///< loops that may not end for dropped pixels
  SmallPtrSet<const Loop *, 4> Uncounted;      ///< those of them that nothing counts
  SmallSetVector<Loop *, 4> Stepping;          ///< others, which end for nobody when a step is 0
  SmallSetVector<BasicBlock *, 4> BeforeSteps; ///< in front of them, where all pixels come by
  SmallPtrSet<const Loop *, 4> Waiting;        ///< those in which helpers may wait for memory
  SmallPtrSet<const BasicBlock *, 8> Meetings; ///< blocks in which pixels meet
  SmallPtrSet<const Loop *, 4> KeptRounds;     ///< loops that pixels leave by a way out
  /// Where pixels that are dropped in a loop begin to leave it and those around, by where they go
  /// on, if anywhere. Null when they need no way out.
  DenseMap<std::pair<const Loop *, BasicBlock *>, BasicBlock *> WaysOut;
};

} // namespace

/// From the end of Block it goes on there, with 0 for what isn't in Values.
static void jumpTo(BasicBlock &Exit, BasicBlock &Block,
                   const DenseMap<const PHINode *, Value *> &Values) {
  Block.getTerminator()->setSuccessor(0, &Exit);
  for (PHINode &Phi : Exit.phis()) {
    Value *const Known = Values.lookup(&Phi);
    Phi.addIncoming(Known ? Known : Constant::getNullValue(Phi.getType()), &Block);
  }
}

/// What pixels bring to Exit that are dropped by Kill in a loop in front of it: what the loop has
/// computed so far. Where a neighbour takes the difference to it, that is hardly wrong.
static DenseMap<const PHINode *, Value *>
findLastValues(const BasicBlock &Exit, const CallInst &Kill, const DominatorTree &Tree) {
  DenseMap<const PHINode *, Value *> Values;
  for (const PHINode &Phi : Exit.phis())
    for (Value *V : Phi.incoming_values())
      if (auto *I = dyn_cast<Instruction>(V); I && Tree.dominates(I, &Kill))
        Values[&Phi] = I;
  return Values;
}

static bool asksNeighbours(const Instruction &I) {
  return isDerivativeIntrinsicCall(&I) || (isSubgroupIntrinsicCall(&I) && !isWayOut(I));
}

/// Says whether the pixel is a helper. Null in shaders in which none can wait.
static GlobalVariable *findHelperFlag(Function &F) {
  GlobalVariable *Flag = F.getParent()->getNamedGlobal(ModuleName::IsHelperInvocation);
  const auto IsNote = [&](const User *U) { // a `demote` stores a constant
    auto *Store = dyn_cast<StoreInst>(U);
    return Store && !isa<Constant>(Store->getValueOperand()) &&
           Store->getParent() == &F.getEntryBlock();
  };
  return Flag && any_of(Flag->users(), IsNote) ? Flag : nullptr;
}

/// Adds Block, and all from which it can be reached.
static void addWaysTo(const BasicBlock &Block, BlockSet &Ways) {
  for (const BasicBlock *Before : inverse_depth_first_ext(&Block, Ways))
    (void)Before;
}

/// Do all pixels get to Block, or none, as far as that is easy to see? Keeps the blocks ForAll.
static bool isForAll(const BasicBlock *Block, const DominatorTree &Tree,
                     const PostDominatorTree &Joins, const LoopInfo &Loops,
                     LazyUniformityAnalysis &Known, SmallPtrSetImpl<const BasicBlock *> &ForAll) {
  SmallVector<const BasicBlock *, 8> Passed = {Block};
  const DomTreeNode *Node = Tree.getNode(Block);
  while (!ForAll.count(Block) && Node && (Node = Node->getIDom())) {
    const BasicBlock *Before = Node->getBlock();
    if (!Joins.dominates(Block, Before)) {
      auto *Branch = dyn_cast<BranchInst>(Before->getTerminator());
      if (!Branch || Block->getSinglePredecessor() != Before || Loops.getLoopFor(Block) ||
          Known.isNotUniform(Branch->getCondition()))
        return false;
    }
    Passed.push_back(Block = Before);
  }
  ForAll.insert(Passed.begin(), Passed.end());
  return true;
}

void DroppedPixels::findOpenLoops(Function &F, LoopAnalyses &Analyses) {
  Open.clear(), Uncounted.clear(), Stepping.clear();
  auto &Uniformity = getAnalysis<LazyUniformityAnalysis>();
  auto Ask = [&](const DominatorTree &Tree, const LoopInfo &Loops, ScalarEvolution &SE) {
    const bool AreMany = hasManyLoops(Loops);
    for (Loop *L : Analyses.Loops.getLoopsInPreorder()) {
      const Loop *Asked = Loops.getLoopFor(L->getHeader());
      if (!Asked || Asked->getHeader() != L->getHeader())
        continue; // it only led back by a way out
      const LoopEnding Ending = getEnding(*Asked, SE, Tree, Uniformity, AreMany);
      if (Ending == LoopEnding::EndsForAllOrNobody)
        Stepping.insert(L);
      else if (Ending != LoopEnding::Ends)
        Open.insert(L);
      if (Ending == LoopEnding::MayNotEnd)
        Uncounted.insert(L);
    }
  };
  const OpenedWays Opened(F);
  if (Opened.empty())
    return Ask(Analyses.Tree, Analyses.Loops, Analyses.SE);
  DominatorTree Tree(F);
  LoopInfo Loops(Tree);
  ScalarEvolution SE(F, getAnalysis<TargetLibraryInfoWrapperPass>().getTLI(F),
                     getAnalysis<AssumptionCacheTracker>().getAssumptionCache(F), Tree, Loops);
  Ask(Tree, Loops, SE);
}

/// The exits of loops get a phi for each value that is read behind the loop. Dropped pixels may
/// have 0 there, so it isn't the same for all.
static void addExitPhis(Function &F, const DominatorTree &Tree, const LoopInfo &Loops) {
  SmallVector<Instruction *, 64> Values; // all at once, or each loop looks at the one around it
  for (BasicBlock &Block : F)
    if (Loops.getLoopFor(&Block))
      for (Instruction &I : Block)
        if (I.isUsedOutsideOfBlock(&Block))
          Values.push_back(&I);
  IRBuilder<> Builder(F.getContext());
  formLCSSAForInstructions(Values, Tree, Loops, nullptr, Builder);
}

/// From where does another round follow, and of which loops?
void DroppedPixels::addNextRounds(ArrayRef<Edge> BackEdges, const LoopAnalyses &Analyses,
                                  WaysTo &To) const {
  constexpr unsigned FewRounds = 8; // A branch would cost as much.
  for (const auto &[Last, First] : BackEdges) {
    Loop *const L = Analyses.Loops.getLoopFor(First);
    addWaysTo(*Last, To.NextRounds);
    if (!L || Open.count(L))
      addWaysTo(*Last, To.OpenRounds);
    else if (Stepping.count(L))
      addWaysTo(*Last, To.Steps);
    if (!L || Analyses.SE.getSmallConstantMaxTripCount(L) - 1 >= FewRounds) // 0: nobody knows
      addWaysTo(*Last, To.ManyRounds);
  }
}

/// Which kills end the invocation, or the loop that it is in?
void DroppedPixels::findWaysOut(ArrayRef<CallInst *> Kills, ArrayRef<Edge> BackEdges, Function &F,
                                LoopAnalyses &Analyses) {
  Leaving.clear(), Jumping.clear(), LastValues.clear(), Staying.clear(), Meetings.clear();
  DominatorTree &Tree = Analyses.Tree;
  LoopInfo &Loops = Analyses.Loops;
  for (Loop *L : Loops.getLoopsInPreorder()) // a way out mustn't begin an outer loop anew
    formDedicatedExitBlocks(L, &Tree, &Loops, nullptr, /*PreserveLCSSA=*/false);
  addExitPhis(F, Tree, Loops);
  Analyses.SE.forgetAllLoops(); // at once: one by one takes seconds in a row of thousands
  WaysTo To;
  for (const BasicBlock &Block : F) {
    if (any_of(Block, asksNeighbours))
      addWaysTo(Block, To.Questions);
    if (any_of(Block, isMeeting)) {
      addWaysTo(Block, To.Writes);
      Meetings.insert(&Block);
    }
  }
  findOpenLoops(F, Analyses);
  Waiting.clear();
  auto Asks = [](const Instruction &I) { return asksMemory(I) && !asksNeighbours(I); };
  if (findHelperFlag(F))
    for (const Loop *L : Open)
      if (To.Questions.count(L->getHeader()) &&
          any_of(L->blocks(), [&](const BasicBlock *B) { return any_of(*B, Asks); }))
        Waiting.insert(L);
  const PostDominatorTree Joins(F);
  findBeforeSteps(Kills, Joins, Analyses);
  addNextRounds(BackEdges, Analyses, To);

  // The outermost loop that a pixel in the inner one may leave, and where it goes on, if anywhere.
  // In loops without a counter, the neighbours can't rely on each other either.
  using Way = std::pair<Loop *, BasicBlock *>;
  auto FindWay = [&](Loop *Inner) -> Way {
    Loop *Outermost = nullptr;
    bool IsOpen = false;
    for (Loop *L = Inner; L; L = L->getParentLoop()) {
      if (!Uncounted.count(L) &&
          any_of(L->blocks(), [](const BasicBlock *B) { return any_of(*B, asksNeighbours); }))
        break;
      Outermost = L;
      IsOpen |= Open.count(L) != 0;
    }
    if (!IsOpen)
      return {};
    SmallVector<BasicBlock *, 4> Exits;
    Outermost->getUniqueExitBlocks(Exits);
    auto Exit = find_if(Exits, [&](const BasicBlock *B) { return To.Questions.count(B); });
    return {Outermost, Exit == Exits.end() ? nullptr : *Exit};
  };
  DenseMap<Loop *, Way> Ways;
  SmallPtrSet<const BasicBlock *, 8> ForAll;
  auto &Uniformity = getAnalysis<LazyUniformityAnalysis>();

  for (CallInst *Kill : Kills) {
    BasicBlock *Block = Kill->getParent();
    auto Leads = [&](const BlockSet &There) {
      return any_of(successors(Block), [&](const BasicBlock *Next) { return There.count(Next); });
    };
    if (!Loops.getLoopFor(Block) && Leads(To.NextRounds) &&
        isForAll(Block, Tree, Joins, Loops, Uniformity, ForAll)) {
      Leaving.push_back(Kill);
      continue;
    }
    const bool IsAskedHere = any_of(make_range(Kill->getIterator(), Block->end()), asksNeighbours);
    const bool Waits = Leads(To.Writes) && Leads(To.NextRounds);
    const bool MayStay = Waits || Leads(To.OpenRounds);
    const bool IsAsked = IsAskedHere || Leads(To.Questions);
    if (!IsAsked && (MayStay || Leads(To.Steps) || Leads(To.ManyRounds))) {
      Leaving.push_back(Kill);
      continue;
    }
    if (!MayStay && !Leads(To.Steps))
      continue;
    if (!MayStay || IsAskedHere ||
        getIntrinsicID(Kill) == Intrinsic::zgpu_demote_to_helper_invocation) {
      Staying.push_back(Kill);
      continue;
    }
    Loop *const Inner = Loops.getLoopFor(Block);
    auto Known = Ways.find(Inner);
    if (Known == Ways.end())
      Known = Ways.insert({Inner, FindWay(Inner)}).first;
    const auto [Outermost, Exit] = Known->second;
    if (!Outermost) {
      Staying.push_back(Kill);
    } else if (Exit) {
      Jumping.push_back({Kill, Exit});
      LastValues[Kill] = findLastValues(*Exit, *Kill, Tree);
    } else {
      Leaving.push_back(Kill);
    }
  }
}

/// In front of which loops can all pixels be asked, since all go there and none is dropped behind?
/// The others may not end for those that are dropped.
void DroppedPixels::findBeforeSteps(ArrayRef<CallInst *> Kills, const PostDominatorTree &Joins,
                                    const LoopAnalyses &Analyses) {
  BeforeSteps.clear();
  SmallPtrSet<const BasicBlock *, 8> ForAll;
  auto &Uniformity = getAnalysis<LazyUniformityAnalysis>();
  for (Loop *L : Stepping) {
    BasicBlock *const Before = L->getLoopPreheader();
    if (Before && !L->getParentLoop() &&
        none_of(Kills, [&](const CallInst *Kill) { return L->contains(Kill); }) &&
        isForAll(Before, Analyses.Tree, Joins, Analyses.Loops, Uniformity, ForAll))
      BeforeSteps.insert(Before);
    else
      Open.insert(L);
  }
}

/// Only what not all rounds do can end up behind a loop.
void DroppedPixels::findRoundsToKeep(const LoopAnalyses &Analyses) {
  KeptRounds.clear(), WaysOut.clear();
  for (const Loop *L : Analyses.Loops.getLoopsInPreorder()) {
    SmallVector<BasicBlock *, 4> Latches;
    L->getLoopLatches(Latches);
    const BasicBlock *InAll = Latches.front(); // the last block that all rounds come through
    for (const BasicBlock *Latch : Latches)
      InAll = Analyses.Tree.findNearestCommonDominator(InAll, Latch);
    if (any_of(L->blocks(), [&](const BasicBlock *Block) {
          return Meetings.count(Block) && !Analyses.Tree.dominates(Block, InAll);
        }))
      KeptRounds.insert(L);
  }
}

/// At the end of Before, a wave ends when all its pixels have been dropped.
void DroppedPixels::endWave(BasicBlock &Before, AllocaInst &Rounds, LoopAnalyses &Analyses) const {
  Instruction *const Last = Before.getTerminator();
  IRBuilder<> Builder(Last);
  Type *const Float = Rounds.getAllocatedType();
  Value *const IsDropped =
      Builder.CreateFCmpOGT(Builder.CreateLoad(Float, &Rounds), ConstantFP::get(Float, 0));
  Value *const AreAll = createCall(Builder, Intrinsic::zgpu_ball, {},
                                   {Builder.CreateZExt(IsDropped, Builder.getInt32Ty())});
  Instruction *const End = SplitBlockAndInsertIfThen(AreAll, Last, /*Unreachable=*/true, nullptr,
                                                     &Analyses.Tree, &Analyses.Loops);
  Builder.SetInsertPoint(End);
  createCall(Builder, Intrinsic::zgpu_terminate_invocation, {}, {});
  Builder.CreateRetVoid();
  End->eraseFromParent();
}

/// How deep do loops lie in L?
static unsigned countInner(const Loop &L) {
  unsigned Most = 0;
  for (const Loop *Inner : L.getLoopsInPreorder())
    Most = std::max(Most, Inner->getLoopDepth() - L.getLoopDepth());
  return Most;
}

/// Ends the loops that may not end for pixels that stay or jump. Gives their number of rounds.
AllocaInst *DroppedPixels::limitRounds(Function &F, LoopAnalyses &Analyses) {
  DominatorTree &Tree = Analyses.Tree;
  LoopInfo &Loops = Analyses.Loops;
  BlockSet Behind;
  auto AddBehind = [&](const BasicBlock *Next) {
    for (const BasicBlock *Block : depth_first_ext(Next, Behind))
      (void)Block;
  };
  for (const CallInst *Kill : Staying)
    for_each(successors(Kill->getParent()), AddBehind);
  for (const auto &[Kill, Exit] : Jumping)
    AddBehind(Exit);
  auto IsBehind = [&](const BasicBlock *Before) { return Behind.count(Before) != 0; };
  SmallVector<std::pair<Loop *, BasicBlock *>, 4> Limited; // and where it goes on
  for (Loop *L : Open) {
    if (!Behind.count(L->getHeader()) && !Waiting.count(L))
      continue;
    SmallVector<BasicBlock *, 4> Exits;
    L->getExitBlocks(Exits);
    if (Exits.empty()) { // the others end by a `discard` there
      Exits.push_back(BasicBlock::Create(F.getContext(), "", &F));
      ReturnInst::Create(F.getContext(), Exits.front());
    }
    Limited.push_back({L, Exits.front()});
  }
  if (Limited.empty() && none_of(BeforeSteps, IsBehind))
    return nullptr;

  IRBuilder<> Builder(&*F.getEntryBlock().getFirstInsertionPt());
  Type *const Float = Builder.getFloatTy();
  AllocaInst *const Rounds = Builder.CreateAlloca(Float);
  Builder.CreateStore(ConstantFP::get(Float, 0), Rounds);
  SmallVector<CallInst *, 8> Counting(Staying.begin(), Staying.end());
  for (const auto &[Kill, Exit] : Jumping)
    Counting.push_back(Kill);
  for (CallInst *Kill : Counting) {
    Builder.SetInsertPoint(Kill);
    Value *const Known = Builder.CreateLoad(Float, Rounds);
    Builder.CreateStore(Builder.CreateMaxNum(Known, ConstantFP::get(Float, 1)), Rounds);
  }
  if (!Waiting.empty())
    countFromStart(*Rounds);
  for (BasicBlock *Before : make_filter_range(BeforeSteps, IsBehind))
    endWave(*Before, *Rounds, Analyses);
  // Loops in a row may have as many rounds together as they like.
  for (const auto &[L, Exit] : drop_begin(Limited, !Limited.empty())) {
    if (L->getParentLoop())
      continue;
    Builder.SetInsertPoint(
        InsertPreheaderForLoop(L, &Tree, &Loops, nullptr, /*PreserveLCSSA=*/true)->getTerminator());
    Value *const Known = Builder.CreateLoad(Float, Rounds);
    Builder.CreateStore(Builder.CreateMinNum(Known, ConstantFP::get(Float, 1)), Rounds);
  }
  for (const auto &[L, Exit] : Limited) {
    SmallVector<BasicBlock *, 4> Latches;
    L->getLoopLatches(Latches);
    BasicBlock *const Header = L->getHeader();
    BasicBlock *const Latch = SplitBlockPredecessors(Header, Latches, ".again", &Tree, &Loops,
                                                     nullptr, /*PreserveLCSSA=*/true);
    Instruction *const Back = Latch->getTerminator();
    Builder.SetInsertPoint(Back);
    Value *const Count =
        Builder.CreateFMul(Builder.CreateLoad(Float, Rounds), ConstantFP::get(Float, 1 + 1. / 32));
    Builder.CreateStore(Count, Rounds);
    BasicBlock *Last = Latch;
    if (KeptRounds.count(L)) {
      Last = BasicBlock::Create(F.getContext(), "", &F, Exit);
      createWayOut(*Last, *Exit, *Header);
    }
    Constant *const Most =
        ConstantFP::get(Float, std::ldexp(1, 46 + std::min(4 * countInner(*L), 80u)));
    Builder.CreateCondBr(Builder.CreateFCmpOGT(Count, Most), Last == Latch ? Exit : Last, Header);
    Back->eraseFromParent();
    for (PHINode &Phi : Exit->phis())
      Phi.addIncoming(Constant::getNullValue(Phi.getType()), Last);
  }
  return Rounds;
}

/// Helpers have begun to count when `main` begins.
void DroppedPixels::countFromStart(AllocaInst &Rounds) const {
  Function &F = *Rounds.getFunction();
  IRBuilder<> Builder(F.getEntryBlock().getTerminator());
  Type *const Float = Rounds.getAllocatedType();
  Value *const IsHelper = Builder.CreateLoad(Builder.getInt1Ty(), findHelperFlag(F));
  Value *const First =
      Builder.CreateSelect(IsHelper, ConstantFP::get(Float, 1), ConstantFP::get(Float, 0));
  Builder.CreateStore(Builder.CreateMaxNum(Builder.CreateLoad(Float, &Rounds), First), &Rounds);
}

/// All pixels that are dropped in a loop share its way out, and end or go on behind the last one.
BasicBlock *DroppedPixels::getWayOut(const Loop *L, BasicBlock *Exit) {
  if (!L || (Exit && L->contains(Exit)))
    return nullptr;
  const auto Known = WaysOut.find({L, Exit});
  if (Known != WaysOut.end())
    return Known->second;
  BasicBlock *Way = getWayOut(L->getParentLoop(), Exit);
  if (KeptRounds.count(L)) {
    BasicBlock &Header = *L->getHeader();
    BasicBlock *Behind = Way;
    if (!Behind) {
      Behind = BasicBlock::Create(Header.getContext(), "", Header.getParent());
      IRBuilder<> Builder(Behind);
      if (Exit) {
        createCall(Builder, Intrinsic::zgpu_kill, {}, {Builder.getTrue()});
        Builder.CreateBr(Exit);
        jumpTo(*Exit, *Behind, DenseMap<const PHINode *, Value *>());
      } else {
        createCall(Builder, Intrinsic::zgpu_terminate_invocation, {}, {});
        Builder.CreateRetVoid();
      }
    }
    Way = BasicBlock::Create(Header.getContext(), "", Header.getParent(), Behind);
    createWayOut(*Way, *Behind, Header);
  }
  return WaysOut[{L, Exit}] = Way;
}

/// Ends the invocation, or lets it go on at Exit. Where pixels meet in its loops, it is dropped
/// behind them, as by a pass, but nothing of what it did before goes along.
void DroppedPixels::drop(CallInst &Kill, BasicBlock *Exit, const LoopInfo &Loops) {
  BasicBlock *const Last = Kill.getParent();
  if (BasicBlock *const Way = getWayOut(Loops.getLoopFor(Last), Exit)) {
    Last->splitBasicBlock(&Kill);
    Last->getTerminator()->setSuccessor(0, Way);
  } else if (Exit) {
    Last->splitBasicBlock(Kill.getNextNode());
    jumpTo(*Exit, *Last, LastValues[&Kill]);
  } else {
    IRBuilder<> Builder(&Kill);
    createCall(Builder, Intrinsic::zgpu_terminate_invocation, {}, {});
    Kill.eraseFromParent();
  }
}

bool DroppedPixels::runOnFunction(Function &F) {
  SmallVector<CallInst *, 4> Kills;
  for (Instruction &I : instructions(F)) {
    const unsigned ID = getIntrinsicID(&I);
    if (ID == Intrinsic::zgpu_demote_to_helper_invocation ||
        (ID == Intrinsic::zgpu_kill && match(I.getOperand(0), m_One())))
      Kills.push_back(cast<CallInst>(&I));
  }
  if (Kills.empty() && !findHelperFlag(F))
    return false;
  SmallVector<Edge, 8> BackEdges;
  FindFunctionBackedges(F, BackEdges);
  if (BackEdges.empty())
    return false;

  LoopAnalyses Analyses{getAnalysis<DominatorTreeWrapperPass>().getDomTree(),
                        getAnalysis<LoopInfoWrapperPass>().getLoopInfo(),
                        getAnalysis<ScalarEvolutionWrapperPass>().getSE()};
  findWaysOut(Kills, BackEdges, F, Analyses);
  findRoundsToKeep(Analyses);
  AllocaInst *const Rounds =
      Staying.empty() && Jumping.empty() && Waiting.empty() ? nullptr : limitRounds(F, Analyses);
  for (const auto &[Kill, Exit] : Jumping)
    drop(*Kill, Exit, Analyses.Loops);
  for (CallInst *Kill : Leaving)
    drop(*Kill, nullptr, Analyses.Loops);
  if (!Jumping.empty() || !WaysOut.empty())
    removeUnreachableBlocks(F);
  if (Rounds) {
    DominatorTree Tree(F);
    PromoteMemToReg(Rounds, Tree);
  }
  return true;
}

char DroppedPixels::ID = 0;
static PassEntry<DroppedPixels> Entry("dropped-pixels", "Dropped pixels keep no loop running");

FunctionPass *createDroppedPixelsPass() { return new DroppedPixels(); }

} // namespace zgpu
