//===- HeldLocks.cpp - Who gets a lock works before the others try again --===//
//
// Many shaders wait in a loop of its own, and work behind it:
//
//   while (atomicCompSwap(lock, 0u, 1u) != 0u);          first:   got = compare and swap
//   work;                                                         br got, %work, %first
//   atomicExchange(lock, 0u);                       =>   work:    ...; release the lock
//                                                                 way out, else %first
//                                                        behind:  ...
//
// Who leaves a loop waits behind it for those who stay (Foundation/Meetings.h). These would wait
// for the lock. So the loop goes on up to the release, and invocations meet behind that.
//
// 1. The loop's rounds only try: each the same, until memory says something else. A round may also
//    poll until the lock looks free, try the next lock of several, or store something elsewhere.
// 2. The loop goes on over all blocks from which the last change of what the rounds ask can still
//    be reached. Wherever these lead elsewhere, they get a way out.
// 3. A way ends in front of what needs all invocations (a barrier, a vote, a derivative) and of
//    another round of a loop around. Who has released the lock also stops in front of loops that
//    wait for anything. Where ways meet, all have released it when some have.
//
// Others may come by the release, too. Then those who have the lock get copies of these blocks
// (OwnWays.h).
//
// `getone` lets one invocation through at a time, like a lock. What it does then ends with the last
// of its changes to memory, or in front of a loop that may wait for others.
//
//===----------------------------------------------------------------------===//

#include "Analysis/GpuPredicates.h"
#include "Analysis/RoundsCheck.h"
#include "Foundation/Meetings.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Pipeline/OwnWays.h"
#include "Optimizer/Pipeline/Passes.h"
#include "Optimizer/Pipeline/WaitingLoops.h"
#include "Optimizer/Support/DecidedBranches.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/Analysis/ConstantFolding.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Pass.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"
#include "llvm/Transforms/Utils/Local.h"
#include <set>
#include <unordered_map>

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

namespace {

class HeldLocks : public FunctionPass {
public:
  static char ID;
  HeldLocks() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Work under locks"; }
  bool runOnFunction(Function &F) override;

private:
  /// What has been changed on a way from the loop: the lock, or something in its variable that may
  /// be the lock. The latter no longer counts once others come by, too, another loop asks the
  /// variable, a loop around has ended, or all have met on another way there. Never is for ways
  /// behind those that go no further.
  enum Change : unsigned { Never, None, OfVariable, OfVariableBefore, OfPlace };
  /// A block behind the loop.
  struct Visit {
    unsigned Changes = 0;                ///< on the ways there, a bit for each
    SmallVector<BasicBlock *, 2> Before; ///< on these ways
    bool Joins = false;                  ///< Is it the first one where others come by?
    bool Leaves = false;                 ///< Is it the first one outside of a loop?
    Instruction *Release = nullptr;      ///< the last change there
  };
  /// What stands in the rounds of a loop.
  struct Rounds {
    Blocks All;
    bool NeedOthers = false;
    SmallVector<AccessedPlace, 2> Asked; ///< Their answers decide where a round goes.
  };

  const SmallVector<Instruction *, 2> &getEvents(BasicBlock &Block);
  const Rounds &getRounds(const Loop &L);
  Change getChange(const Instruction &I, const Wait &W) const;
  bool givesBack(const Instruction &I, const Wait &W);
  Change getChangeBehind(const BasicBlock *Block, const BasicBlock *Next, const Wait &W);
  bool isInRound(const BasicBlock *Block, const Wait &W);
  Change enter(const BasicBlock *Block, const Visit &V, const Wait &W);
  void findHeld(const Wait &W, Lock &Found);
  SmallVector<Lock, 4> findLocks(Function &F);
  bool endBlocks(ArrayRef<Lock> Locks) const;

  DominatorTree Dominators;
  LoopInfo Loops;
  // Who asks for one keeps it while others are added.
  std::unordered_map<const BasicBlock *, SmallVector<Instruction *, 2>> Events;
  std::unordered_map<const Loop *, Rounds> KnownRounds;
  DenseMap<const BasicBlock *, unsigned> Order;
  size_t MostBlocks = 0; ///< in which a loop looks for its release
  Optional<OwnWays> Ways;
};

} // namespace

static bool changesMemory(const Instruction &I) {
  auto *Store = dyn_cast<StoreInst>(&I);
  return writesGlobalMemory(&I) ||
         (Store && !isa<AllocaInst>(getUnderlyingObject(Store->getPointerOperand())));
}

/// The instructions that matter on a way.
const SmallVector<Instruction *, 2> &HeldLocks::getEvents(BasicBlock &Block) {
  const auto [Known, IsNew] = Events.try_emplace(&Block);
  if (IsNew)
    for (Instruction &I : Block)
      if (needsOthers(I) || getSharedPlace(I) || changesMemory(I))
        Known->second.push_back(&I);
  return Known->second;
}

const HeldLocks::Rounds &HeldLocks::getRounds(const Loop &L) {
  const auto [Known, IsNew] = KnownRounds.try_emplace(&L);
  Rounds &Found = Known->second;
  if (!IsNew)
    return Found;
  SmallPtrSet<const Loop *, 4> Sums;
  for (const Loop *Inner : L.getLoopsInPreorder())
    if (changesWhatItRead(*Inner))
      Sums.insert(Inner);
  Blocks Tests;
  Found.All = findRound(L);
  for (BasicBlock *Block : Found.All) {
    Found.NeedOthers |= any_of(getEvents(*Block), [](auto *I) { return needsOthers(*I); });
    if (!Sums.count(Loops.getLoopFor(Block)))
      Tests.insert(Block);
  }
  Found.Asked = findAsked(Tests, L);
  return Found;
}

HeldLocks::Change HeldLocks::getChange(const Instruction &I, const Wait &W) const {
  if (!W.Asked)
    return changesMemory(I) ? OfPlace : None;
  AccessedPlace Changed = isSharedRead(I) ? AccessedPlace() : getSharedPlace(I);
  for (const Value **V : {&Changed.Address, &Changed.Inside})
    if (auto *Phi = dyn_cast_or_null<PHINode>(*V)) // who waits comes from the loop
      for (const BasicBlock *Before : Phi->blocks())
        if (Dominators.dominates(W.L->getHeader(), Before))
          *V = Phi->getIncomingValueForBlock(Before);
  if (!Changed || !isInSameVariable(Changed, W.Asked))
    return None;
  return isSamePlace(Changed, W.Asked) ? OfPlace : W.IsAnother ? None : OfVariable;
}

/// Does I change what has been asked for in front of the loop? Then who waits there may have that
/// lock, and others may wait for it in the same loop: `lock(a); lock(b); ... unlock(b); unlock(a)`.
bool HeldLocks::givesBack(const Instruction &I, const Wait &W) {
  const AccessedPlace Changed = getSharedPlace(I);
  auto TakesIt = [&](const Instruction *Before) {
    const AccessedPlace Asked = Before->use_empty() ? AccessedPlace() : getSharedPlace(*Before);
    return Asked && isSamePlace(Changed, Asked);
  };
  const DomTreeNode *Node = Dominators.getNode(W.L->getHeader());
  while (I.use_empty() && (Node = Node->getIDom()))
    if (any_of(getEvents(*Node->getBlock()), TakesIt))
      return true;
  return false;
}

/// The outermost loop around Inner that isn't around the one that waits, too.
static const Loop *getInner(const Loop *Inner, const Wait &W) {
  if (!Inner || Inner->contains(W.L))
    return nullptr;
  while (Inner->getParentLoop() && !Inner->getParentLoop()->contains(W.L))
    Inner = Inner->getParentLoop();
  return Inner;
}

/// Does another round of a loop around the one that waits begin with Next?
static bool beginsRound(const BasicBlock *Next, const Wait &W, const LoopInfo &Loops) {
  const Loop *Around = Loops.getLoopFor(Next);
  return Around && Around->getHeader() == Next && Around->contains(W.L);
}

/// Does a way from Block to Next leave such a loop?
static bool leavesLoopAround(const BasicBlock *Block, const BasicBlock *Next, const Wait &W) {
  const Loop *Around = W.L;
  while (Around && !Around->contains(Block))
    Around = Around->getParentLoop();
  return Around && Around != W.L && !Around->contains(Next);
}

/// What has been changed when Block leaves a loop for Next, in any of its rounds.
HeldLocks::Change HeldLocks::getChangeBehind(const BasicBlock *Block, const BasicBlock *Next,
                                             const Wait &W) {
  const Loop *Inner = getInner(Loops.getLoopFor(Block), W);
  if (!Inner)
    return Never;
  const Blocks &Round = getRounds(*Inner).All;
  auto Has = [&](const BasicBlock *B) { return Round.count(const_cast<BasicBlock *>(B)); };
  Change Last = Never;
  if (Has(Block) && !Has(Next))
    for (BasicBlock *Each : Round)
      for (const Instruction *I : getEvents(*Each))
        Last = std::max(Last, getChange(*I, W));
  return Last;
}

/// Does a loop around the one that begins with Block lead back from there? Then it has been looked
/// at with that one, and not when one can only leave from there.
bool HeldLocks::isInRound(const BasicBlock *Block, const Wait &W) {
  const Loop *Around = Loops.getLoopFor(Block)->getParentLoop();
  for (; Around && !Around->contains(W.L); Around = Around->getParentLoop())
    if (getRounds(*Around).All.count(const_cast<BasicBlock *>(Block)))
      return true;
  return false;
}

/// What has been changed by who comes to a block. Never when no way goes on there.
HeldLocks::Change HeldLocks::enter(const BasicBlock *Block, const Visit &V, const Wait &W) {
  Change Last = Change(Log2_32(V.Changes));
  if ((Last == OfPlace && (V.Changes & 1 << Never || V.Joins || V.Leaves)) ||
      (V.Joins && Ways->has(W.L->getHeader())))
    return Never;
  if (V.Joins || (Last == None && V.Changes & 1 << Never))
    Last = OfVariableBefore;
  const Loop *Inner = Loops.getLoopFor(Block);
  if (!Inner || Inner->getHeader() != Block || Inner->contains(W.L) || isInRound(Block, W))
    return Last;
  const Rounds &Found = getRounds(*Inner);
  if (Found.NeedOthers || (!Found.Asked.empty() && (Last == OfPlace || !W.Asked)))
    return Never;
  for (const AccessedPlace &Asked : Found.Asked)
    if (isInSameVariable(Asked, W.Asked)) {
      if (isSamePlace(Asked, W.Asked))
        return Never; // who has the lock can't wait for it
      if (Last == OfVariable)
        Last = OfVariableBefore;
    }
  return Last;
}

/// Follows all ways from the loop, each block behind those that lead there, and then goes back from
/// the changes.
void HeldLocks::findHeld(const Wait &W, Lock &Found) {
  MapVector<BasicBlock *, Visit> Visits;
  std::set<std::pair<unsigned, BasicBlock *>> Open; // in their order
  unsigned Ways = 0;                                // of them that may have the lock
  auto GoOn = [&](BasicBlock *Block, Change Last, BasicBlock *Next) {
    const bool IsNextRound = Order[Next] <= Order[Block]; // of a loop on the way
    const bool IsOutside = leavesLoopAround(Block, Next, W);
    if (beginsRound(Next, W, Loops) || (IsOutside && !W.Takes) ||
        (IsNextRound && !Visits.count(Next)))
      return;
    if (IsOutside && Last != Never)
      Last = std::max(Last, OfVariableBefore);
    Visit &There = Visits[Next];
    if (!IsNextRound) {
      Open.insert({Order[Next], Next});
      There.Changes |= 1 << Last;
    }
    if (Last == Never)
      return;
    Ways += !IsNextRound && There.Before.empty();
    There.Before.push_back(Block);
    There.Joins |=
        !Dominators.dominates(Found.First, Next) && Dominators.dominates(Found.First, Block);
    There.Leaves |= IsOutside || (W.L->contains(Block) && !W.L->contains(Next));
  };
  for (BasicBlock *Behind : W.Behind)
    GoOn(Found.First, None, Behind);
  while (Ways && Visits.size() < MostBlocks) {
    BasicBlock *Block = Open.begin()->second;
    Open.erase(Open.begin());
    Visit &Here = Visits[Block];
    Ways -= !Here.Before.empty();
    Change Last = enter(Block, Here, W);
    for (Instruction *I : getEvents(*Block)) {
      if (needsOthers(*I))
        Last = Never;
      if (Last == Never)
        break;
      const Change New = getChange(*I, W);
      if (New == OfPlace || (New == OfVariable && (Last <= OfVariable || givesBack(*I, W)))) {
        Last = std::max(Last, New);
        Here.Release = I;
      }
    }
    for (BasicBlock *Next : getNext(*Block))
      GoOn(Block, Last == Never ? Never : std::max(Last, getChangeBehind(Block, Next, W)), Next);
  }

  Blocks Held;
  for (const auto &[Block, Here] : Visits)
    if (Here.Release) {
      Held.insert(Block);
      Found.Changes[Block] = Here.Release;
    }
  for (unsigned N = 0; N != Held.size(); ++N)
    for (BasicBlock *Before : Visits[Held[N]].Before)
      if (Before != Found.First) {
        Found.GoOn.insert(Before);
        Held.insert(Before);
      }
  Found.Held.insert(Held.begin(), Held.end());
}

SmallVector<Lock, 4> HeldLocks::findLocks(Function &F) {
  Dominators.recalculate(F);
  Loops.releaseMemory();
  Loops.analyze(Dominators);
  Events.clear();
  KnownRounds.clear();
  Order.clear();
  for (const BasicBlock *Block : ReversePostOrderTraversal<Function *>(&F))
    Order.insert({Block, Order.size()});
  SmallVector<Lock, 4> Locks;
  const auto AllLoops = Loops.getLoopsInPreorder();
  MostBlocks = std::max<size_t>(1000, 50'000 / (AllLoops.size() + 1));
  for (const Loop *L : AllLoops) {
    Lock Found;
    Found.First = L->getHeader();
    if (const Optional<Wait> W = findWait(*L))
      findHeld(*W, Found);
    if (!all_of(Found.Held, [&](const BasicBlock *Block) { return L->contains(Block); }))
      Locks.push_back(std::move(Found));
  }
  return Locks;
}

/// Cuts blocks in two behind releases. Returns whether there are any.
bool HeldLocks::endBlocks(ArrayRef<Lock> Locks) const {
  bool Changed = false;
  for (const Lock &L : Locks)
    for (const auto &[Block, Release] : L.Changes) {
      Instruction *Next = Release->getNextNode();
      auto *Branch = dyn_cast<BranchInst>(Next);
      if (L.GoOn.count(Block) || Loops.getLoopFor(L.First)->contains(Block) ||
          (Branch && Branch->isUnconditional()))
        continue;
      Next->getParent()->splitBasicBlock(Next);
      Changed = true;
    }
  return Changed;
}

/// A loop that goes on behind the next one will lie around it, and thousands in a row would all lie
/// in one another. Nobody holds so many locks at once.
static void endLongNest(SmallVectorImpl<Lock> &Locks) {
  constexpr unsigned MostNested = 50;
  DenseMap<const BasicBlock *, unsigned> Nested; // by the first block of loops
  for (const Lock &L : Locks)
    Nested[L.First] = 0;
  erase_if(Locks, [&](const Lock &L) {
    const unsigned Depth = Nested[L.First] + 1;
    if (Depth > MostNested)
      return true;
    for (const BasicBlock *Block : L.Held)
      if (const auto Inner = Nested.find(Block); Inner != Nested.end())
        Inner->second = std::max(Inner->second, Depth);
    return false;
  });
}

/// `while (true)` has a way out that nobody takes.
static bool foldKnownTests(Function &F) {
  for (BasicBlock &Block : F) {
    auto *Branch = dyn_cast<BranchInst>(Block.getTerminator());
    if (!Branch || !Branch->isConditional())
      continue;
    if (auto *Test = dyn_cast<Instruction>(Branch->getCondition()))
      if (Constant *Known = ConstantFoldInstruction(Test, F.getParent()->getDataLayout()))
        Branch->setCondition(Known);
  }
  const bool Changed = foldDecidedBranches(F);
  if (Changed)
    EliminateUnreachableBlocks(F);
  return Changed;
}

/// Who polls would keep the others from their work. He tries again instead:
///
///   while (!try()) while (isTaken());      =>      while (!try()) isTaken();
static void endPolls(const Loop &L) {
  BasicBlock *First = L.getHeader();
  for (const Loop *Poll : L) {
    const BasicBlock *Last = Poll->getExitingBlock(), *Next = Poll->getExitBlock();
    for (; Next && Next != First && Next->size() == 1; Next = Next->getSingleSuccessor())
      Last = Next;
    auto IsFromPoll = [&](const PHINode &Phi) {
      auto *I = dyn_cast<Instruction>(Phi.getIncomingValueForBlock(Last));
      return I && Poll->contains(I);
    };
    auto Counts = [](const BasicBlock *Block) { return any_of(*Block, counts); };
    if (!Last || Next != First || any_of(First->phis(), IsFromPoll) ||
        any_of(Poll->blocks(), Counts))
      continue;
    SmallVector<BasicBlock *, 2> Latches;
    Poll->getLoopLatches(Latches);
    for (BasicBlock *Latch : Latches) {
      Poll->getHeader()->removePredecessor(Latch, /*KeepOneInputPHIs=*/true);
      Latch->getTerminator()->replaceSuccessorWith(Poll->getHeader(), First);
      for (PHINode &Phi : First->phis())
        Phi.addIncoming(Phi.getIncomingValueForBlock(Last), Latch);
    }
  }
}

/// Makes ways out wherever the blocks of a loop lead elsewhere now. NewBlocks have those of loops
/// behind it, which end first.
static void endLoop(Lock &L, const Loop &Waits, SmallPtrSetImpl<const BasicBlock *> &NewBlocks) {
  SmallMapVector<BasicBlock *, SmallSetVector<BasicBlock *, 4>, 4> Ends; // and what leads there
  for (unsigned N = 0; N != L.Held.size(); ++N) {
    BasicBlock *Block = L.Held[N];
    if (Waits.contains(Block))
      continue;
    for (BasicBlock *Next : getNext(*Block))
      if (NewBlocks.count(Next))
        L.Held.insert(Next);
      else if (!L.Held.count(Next))
        Ends[Next].insert(Block);
  }
  if (!Ends.empty())
    keepFirstBlock(*L.First);
  for (const auto &[Next, Before] : Ends) {
    BasicBlock *Last = SplitBlockPredecessors(Next, Before.getArrayRef(), "");
    // Who leaves for another loop has a place of his own to wait for memory.
    BasicBlock *Behind = Last->splitBasicBlock(Last->getTerminator());
    Last->getTerminator()->eraseFromParent();
    createWayOut(*Last, *Behind, *L.First);
    NewBlocks.insert(Behind);
    if (!MergeBlockIntoPredecessor(Last))
      NewBlocks.insert(Last);
  }
}

bool HeldLocks::runOnFunction(Function &F) {
  auto MayWait = [](const Instruction &I) {
    return getSharedPlace(I) || getIntrinsicID(&I) == Intrinsic::zgpu_getone;
  };
  if (F.size() < 2 || none_of(instructions(F), MayWait))
    return false;
  constexpr unsigned MostTimes = 64;
  bool Changed = foldKnownTests(F);
  Ways.emplace(F, Dominators, Loops);
  SmallVector<Lock, 4> Locks = findLocks(F);
  for (unsigned N = 0; N != MostTimes && (endBlocks(Locks) || Ways->separate(Locks)); ++N) {
    Locks = findLocks(F);
    Changed = true;
  }
  erase_if(Locks, [&](const Lock &L) { return isShared(L, Dominators); });
  endLongNest(Locks);
  for (const Lock &L : Locks)
    endPolls(*Loops.getLoopFor(L.First));
  SmallPtrSet<const BasicBlock *, 16> NewBlocks;
  for (Lock &L : reverse(Locks))
    endLoop(L, *Loops.getLoopFor(L.First), NewBlocks);
  if (!Locks.empty() && VerifyRounds)
    forgetRounds(F);
  return Changed || !Locks.empty();
}

char HeldLocks::ID = 0;

static PassEntry<HeldLocks> Entry("held-locks", "Work under locks");

FunctionPass *createHeldLocksPass() { return new HeldLocks; }

} // namespace zgpu
