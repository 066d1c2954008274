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
// 1. The loop's rounds do nothing but try: each the same, until memory says something else.
//    A round may also poll until the lock looks free.
// 2. The release is the last access behind the loop that changes what the rounds ask, before
//    another loop does so, or waits for anything. On all ways to it, invocations only work for
//    themselves: no barrier, vote or derivative.
// 3. It is in the same round of a loop around. Where some leave that loop, and release the
//    lock first, each way has a last release of its own, and the loop goes on up to all of them.
//
// Where a lock is taken in a branch, others may come by its release, too. Optimisers also let two
// branches share what both end with. Then those who have the lock get a copy of all from there to
// the release.
//
// `getone` lets one invocation through at a time, like a lock. What it does then ends with the last
// of its changes to memory, or in front of a loop that may wait for others.
//
//===----------------------------------------------------------------------===//

#include "Analysis/GpuPredicates.h"
#include "Analysis/RoundsCheck.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Meetings.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Pipeline/Passes.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/Analysis/ConstantFolding.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/PostDominators.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Pass.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"
#include "llvm/Transforms/Utils/Cloning.h"
#include "llvm/Transforms/Utils/Local.h"
#include "llvm/Transforms/Utils/PromoteMemToReg.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Accesses that others see
//===----------------------------------------------------------------------===//

/// The address of an atomic or volatile access; null for any other instruction.
static const Value *getSharedAddress(const Instruction &I) {
  if (isAtomicIntrinsicCall(&I))
    return I.getOperand(0);
  if (auto *Change = dyn_cast<AtomicRMWInst>(&I))
    return Change->getPointerOperand();
  if (auto *Swap = dyn_cast<AtomicCmpXchgInst>(&I))
    return Swap->getPointerOperand();
  return I.isAtomic() || I.isVolatile() ? getLoadStorePointerOperand(&I) : nullptr;
}

/// Is A computed in the same way as B? Nobody has joined equal computations yet. Where branches
/// meet, A may also be computed from what other branches have in B's place.
static bool isSameValue(const Value *A, const Value *B) {
  constexpr unsigned MostSteps = 64;
  SmallSetVector<std::pair<const Value *, const Value *>, 16> Pairs;
  Pairs.insert({A, B});
  for (unsigned N = 0; N != Pairs.size(); ++N) {
    auto [V, W] = Pairs[N];
    auto *Phi = dyn_cast<PHINode>(V);
    if (V == W || (Phi && is_contained(Phi->incoming_values(), W)))
      continue;
    auto *I = dyn_cast<Instruction>(V), *J = dyn_cast<Instruction>(W);
    if (!I || !J || N == MostSteps || Phi || !I->isSameOperationAs(J))
      return false;
    for (auto Operands : zip(I->operands(), J->operands()))
      Pairs.insert({std::get<0>(Operands), std::get<1>(Operands)});
  }
  return true;
}

/// The pointer that an address counts from. Addresses that a shader has as numbers are added up as
/// such.
static const Value *getStart(const Value *Address) {
  const Value *Before;
  const auto Number = m_PtrToInt(m_Value(Before));
  while (match(Address = getUnderlyingObject(Address, /*MaxLookup=*/0),
               m_IntToPtr(m_CombineOr(Number, m_Add(Number, m_Value())))))
    Address = Before;
  return Address;
}

/// Are they in the same variable?
static bool mayMeet(const Value *A, const Value *B) {
  const unsigned Space = A->getType()->getPointerAddressSpace();
  if (Space != B->getType()->getPointerAddressSpace())
    return false;
  return isNamedAddressSpace(Space) || isSameValue(getStart(A), getStart(B));
}

static bool needsOthers(const Instruction &I) {
  if (isWayOut(I))
    return false;
  switch (getIntrinsicID(&I)) {
  case Intrinsic::not_intrinsic:
    return isa<CallBase>(I); // nobody has looked into it
  case Intrinsic::tessaly_barrier:
  case Intrinsic::zgpu_work_group_barrier:
  case Intrinsic::zgpu_sub_group_barrier:
    return true;
  default:
    return isSubgroupIntrinsicCall(&I) || isDerivativeIntrinsicCall(&I);
  }
}

//===----------------------------------------------------------------------===//
// Loops that wait
//===----------------------------------------------------------------------===//

namespace {

struct Wait {
  const Loop *L;
  BasicBlock *Behind;
  const Value *Address; ///< of what the rounds ask; null when they ask for their turn
  /// The innermost loop that goes on behind L: who leaves may leave several at once.
  const Loop *getAround() const {
    const Loop *Around = L->getParentLoop();
    while (Around && !Around->contains(Behind))
      Around = Around->getParentLoop();
    return Around;
  }
};

} // namespace

/// Is V computed from nothing that a round changes, or only from what memory said there?
static bool isSameInAllRounds(const Value *V, const Loop &L, bool MayAsk) {
  constexpr unsigned MostSteps = 64;
  SmallSetVector<const Value *, 16> Sources;
  Sources.insert(V);
  for (unsigned N = 0; N != Sources.size(); ++N) {
    auto *I = dyn_cast<Instruction>(Sources[N]);
    if (!I || !L.contains(I))
      continue;
    if (N == MostSteps || isa<PHINode>(I) || (!MayAsk && getSharedAddress(*I)))
      return false;
    Sources.insert(I->value_op_begin(), I->value_op_end());
  }
  return true;
}

/// Does the answer to one of these decide where a round goes? That may be in front of the way out,
/// or where a flag is set.
static bool decides(const SmallPtrSetImpl<const Value *> &Answers, const Loop &L) {
  SmallSetVector<const Value *, 16> Sources;
  for (const BasicBlock *Block : L.blocks())
    Sources.insert(Block->getTerminator());
  for (unsigned N = 0; N != Sources.size(); ++N) {
    auto *I = dyn_cast<Instruction>(Sources[N]);
    if (!I || !L.contains(I))
      continue;
    if (Answers.count(I))
      return true;
    Sources.insert(I->value_op_begin(), I->value_op_end());
  }
  return false;
}

/// Does a round only fail when somebody else was faster? So sums of floats grow, by a swap that
/// expects what the same round has read. Nobody holds them.
static bool changesWhatItRead(const Loop &L) {
  const Value *Test = nullptr; // the only one
  for (const BasicBlock *Block : L.blocks()) {
    auto *Branch = dyn_cast<BranchInst>(Block->getTerminator());
    if (!Branch || (Branch->isConditional() && !isWayOut(*Block) &&
                    std::exchange(Test, Branch->getCondition())))
      return false;
  }
  ICmpInst::Predicate Predicate;
  const Value *Answer, *Expected;
  if (!Test || !match(Test, m_ICmp(Predicate, m_Value(Answer), m_Value(Expected))))
    return false;
  auto *Read = dyn_cast<Instruction>(Expected);
  auto *Swap = dyn_cast<CallInst>(Answer);
  if (!ICmpInst::isEquality(Predicate) || !Read || !L.contains(Read) || !Swap ||
      !is_contained(Swap->args(), Read))
    return false;
  auto *Load = dyn_cast<LoadInst>(Read);
  const Value *From = Load ? Load->getPointerOperand() : getSharedAddress(*Read);
  const Value *Changed = getSharedAddress(*Swap);
  return From && Changed && isSameValue(From, Changed);
}

/// Is Condition only Answer for the one that `getone` has let through?
static bool isForOne(const Value *Condition, bool Answer) {
  const Value *A, *B;
  if (match(Condition, m_Not(m_Value(A))))
    return isForOne(A, !Answer);
  if (Answer ? match(Condition, m_LogicalAnd(m_Value(A), m_Value(B)))
             : match(Condition, m_LogicalOr(m_Value(A), m_Value(B))))
    return isForOne(A, Answer) || isForOne(B, Answer);
  return Answer && getIntrinsicID(Condition) == Intrinsic::zgpu_getone;
}

static Optional<Wait> findTurn(const Loop &L) {
  SmallVector<BasicBlock *, 4> Exiting;
  L.getExitingBlocks(Exiting);
  for (const BasicBlock *Block : Exiting) {
    auto *Branch = dyn_cast<BranchInst>(Block->getTerminator());
    const bool Leaves = Branch && !L.contains(Branch->getSuccessor(0));
    if (Branch && isForOne(Branch->getCondition(), Leaves) && L.isInnermost())
      return Wait{&L, Branch->getSuccessor(!Leaves), nullptr};
  }
  return None;
}

/// One for each way out: some may only lead away from a lock that somebody else has.
static SmallVector<Wait, 2> findWaits(const Loop &L) {
  if (const Optional<Wait> Turn = findTurn(L))
    return {*Turn};
  const Value *Changed = nullptr, *Read = nullptr;
  bool ReadsOthers = false;
  SmallPtrSet<const Value *, 2> Answers;
  for (const BasicBlock *Block : L.blocks())
    for (const Instruction &I : *Block) {
      if (isWayOut(I))
        continue;
      const Value *Asked = getSharedAddress(I);
      if (needsOthers(I) || isa<StoreInst>(I) ||
          (!Asked && I.mayWriteToMemory() && !isa<FenceInst>(I)))
        return {};
      if (!Asked)
        continue;
      // The lock is what they change. What else they read may tell that nobody should wait.
      const bool IsRead = isa<LoadInst>(I) || isAtomicRead(I);
      if ((Changed && !IsRead && !mayMeet(Asked, Changed)) ||
          !all_of(I.operands(),
                  [&](const Value *V) { return isSameInAllRounds(V, L, V != Asked); }))
        return {};
      ReadsOthers |= IsRead && Read && !mayMeet(Asked, Read);
      (IsRead ? Read : Changed) = Asked;
      Answers.insert(&I);
    }
  const Value *const Address = Changed ? Changed : Read;
  if (!Address || (!Changed && ReadsOthers) || !decides(Answers, L) || changesWhatItRead(L))
    return {};
  SmallVector<Wait, 2> Waits;
  SmallVector<BasicBlock *, 2> Exits;
  L.getUniqueExitBlocks(Exits);
  for (BasicBlock *Behind : Exits)
    Waits.push_back({&L, Behind, Address});
  return Waits;
}

//===----------------------------------------------------------------------===//
// The release
//===----------------------------------------------------------------------===//

namespace {

struct Release {
  BasicBlock *First = nullptr;  ///< of the loop
  BasicBlock *Block = nullptr;  ///< where all that have the lock come by
  Instruction *After = nullptr; ///< null for the start of the block
  BasicBlock *Shared = nullptr; ///< the first block on the way there that others come by, too
};

class HeldLocks : public FunctionPass {
public:
  static char ID;
  HeldLocks() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Work under locks"; }
  bool runOnFunction(Function &F) override;

private:
  static constexpr unsigned MostBlocks = 200; ///< between a lock and its release
  enum Change { None, OfVariable, OfPlace };  ///< that the rounds ask
  /// What stands in some blocks.
  struct Findings {
    bool NeedsOthers = false;
    bool HasLoop = false; ///< that reads or changes the variable, too
    bool MayWait = false; ///< in a loop, for any variable
    Change Release = None;
    BasicBlock *Shared = nullptr; ///< the first one that others come by, too
  };
  Change getChange(const Instruction &I, const Wait &W) const;
  void collect(const BasicBlock &Block, const Wait &W, Findings &Found) const;
  bool collectUpTo(const BasicBlock *Join, BasicBlock &From, const Wait &W, Findings &Found,
                   unsigned &Blocks) const;
  /// What lies behind who has come to a block with the lock.
  struct Way {
    BasicBlock *Block;
    BasicBlock *Shared = nullptr, *SharedBefore = nullptr; ///< the latter on some ways to Block
    Instruction *Ends[3] = {nullptr, nullptr, nullptr};    ///< behind it, by what is changed there
    bool IsKnown = false;    ///< a loop has come behind the last change
    Change OnSomeWay = None; ///< to Block
    Instruction *getEnd() const { return Ends[OfPlace] ? Ends[OfPlace] : Ends[OfVariable]; }
  };
  struct Search {
    SmallVector<Release, 4> Releases;
    SmallDenseMap<const BasicBlock *, bool> HasRelease; ///< the way that begins there
    unsigned Blocks = 0;                                ///< that have been looked at
  };
  bool findOnEachWay(const Wait &W, const Way &Here, Search &S) const;
  bool findRelease(const Wait &W, Way Here, Search &S) const;
  SmallVector<Release, 4> findReleases(Function &F);
  void endLongNest(SmallVectorImpl<Release> &Releases) const;
  void copyWay(Function &F, const Release &R);
  bool computeBefore(Instruction &Branch, const BasicBlock *First) const;
  bool enterWithLock(Function &F, const Release &R);

  DominatorTree Dominators;
  LoopInfo Loops;
  PostDominatorTree PostDominators;
};

} // namespace

static bool changesMemory(const Instruction &I) {
  auto *Store = dyn_cast<StoreInst>(&I);
  return writesGlobalMemory(&I) ||
         (Store && !isa<AllocaInst>(getUnderlyingObject(Store->getPointerOperand())));
}

HeldLocks::Change HeldLocks::getChange(const Instruction &I, const Wait &W) const {
  if (!W.Address)
    return changesMemory(I) ? OfPlace : None;
  const Value *Address = isa<LoadInst>(I) ? nullptr : getSharedAddress(I);
  if (auto *Phi = dyn_cast_or_null<PHINode>(Address)) // who waits comes from the loop
    for (const BasicBlock *Before : Phi->blocks())
      if (Dominators.dominates(W.L->getHeader(), Before))
        Address = Phi->getIncomingValueForBlock(Before);
  if (!Address || !mayMeet(Address, W.Address))
    return None;
  return isSameValue(Address, W.Address) ? OfPlace : OfVariable;
}

void HeldLocks::collect(const BasicBlock &Block, const Wait &W, Findings &Found) const {
  const Loop *const Around = W.getAround(), *const Inner = Loops.getLoopFor(&Block);
  bool Asks = false;
  SmallPtrSet<const Value *, 2> Answers;
  for (const Instruction &I : Block) {
    Found.NeedsOthers |= needsOthers(I);
    Found.Release = std::max(Found.Release, getChange(I, W));
    const Value *Address = getSharedAddress(I);
    Asks |= Address && W.Address && mayMeet(Address, W.Address);
    if (Address)
      Answers.insert(&I);
  }
  Found.HasLoop |= Asks && Inner != Around;
  if (!Answers.empty())
    for (const Loop *L = Inner; L != Around; L = L->getParentLoop())
      Found.MayWait |= decides(Answers, *L) && !changesWhatItRead(*L);
}

/// The blocks that come next. Nobody takes the way back of a way out.
static iterator_range<succ_iterator> getNext(BasicBlock &Block) {
  return {succ_begin(&Block), isWayOut(Block) ? std::next(succ_begin(&Block)) : succ_end(&Block)};
}

/// The blocks between From and the one where all its ways meet. False when some lead elsewhere.
bool HeldLocks::collectUpTo(const BasicBlock *Join, BasicBlock &From, const Wait &W,
                            Findings &Found, unsigned &Blocks) const {
  const Loop *Around = W.getAround();
  SmallSetVector<BasicBlock *, 16> Between;
  Between.insert(getNext(From).begin(), getNext(From).end());
  for (unsigned N = 0; N != Between.size(); ++N) {
    BasicBlock *Block = Between[N];
    if (++Blocks == MostBlocks)
      return false;
    if (Around && (!Around->contains(Block) || Block == Around->getHeader()))
      return false;
    if (Block == Join || Block == &From)
      continue;
    collect(*Block, W, Found);
    if (!Found.Shared && !Dominators.dominates(W.L->getHeader(), Block))
      Found.Shared = Block;
    Between.insert(getNext(*Block).begin(), getNext(*Block).end());
  }
  return true;
}

/// The ways from a block don't all meet in this round of the loop around. Does each have a release
/// of its own?
bool HeldLocks::findOnEachWay(const Wait &W, const Way &Here, Search &S) const {
  const Loop *Around = W.getAround();
  const Search Before = S;
  auto HasRelease = [&](BasicBlock *Next) {
    if (Around && (!Around->contains(Next) || Next == Around->getHeader()))
      return false;
    const auto [Known, IsNew] = S.HasRelease.try_emplace(Next, true);
    if (!IsNew)
      return Known->second;
    Way Side = Here;
    Side.Block = Next;
    return S.HasRelease[Next] = findRelease(W, Side, S);
  };
  if (!Here.Shared && !succ_empty(Here.Block) && all_of(getNext(*Here.Block), HasRelease))
    return true;
  S.Releases = Before.Releases;
  S.HasRelease = Before.HasRelease;
  return false;
}

/// Finds the last place on a way where all that have the lock have released it. False when there is
/// none behind those that the way already has.
bool HeldLocks::findRelease(const Wait &W, Way Here, Search &S) const {
  const Loop *Around = W.getAround();
  const Instruction *Before = Here.getEnd();
  auto SetEnd = [&](Change Release, Instruction *Behind) {
    if (Release == OfPlace || (Release && !Here.IsKnown && !Here.Shared))
      Here.Ends[Release] = Behind;
  };
  while (S.Blocks < MostBlocks) {
    BasicBlock *Block = Here.Block;
    if (!Here.Shared && !Dominators.dominates(W.L->getHeader(), Block)) {
      if (Here.getEnd() || (Around && Block == Around->getHeader()))
        break;
      Here.Shared = Here.SharedBefore ? Here.SharedBefore : Block;
    }
    const bool IsInside = Loops.getLoopFor(Block) != Around; // of a loop behind the first one
    if (!IsInside)
      SetEnd(std::exchange(Here.OnSomeWay, None), Block->getFirstNonPHI());
    const auto NeedsOthers = find_if(*Block, needsOthers);
    if (!IsInside)
      for (Instruction &I : make_range(Block->begin(), NeedsOthers))
        SetEnd(getChange(I, W), I.getNextNode());
    if (NeedsOthers != Block->end())
      break;

    Findings Found;
    if (IsInside)
      collect(*Block, W, Found);
    Here.OnSomeWay = std::max(Here.OnSomeWay, Found.Release);
    auto *Next = PostDominators.getNode(Block)->getIDom();
    BasicBlock *Join = isWayOut(*Block) ? *succ_begin(Block) : Next ? Next->getBlock() : nullptr;
    if (!Join || !collectUpTo(Join, *Block, W, Found, S.Blocks)) {
      if (findOnEachWay(W, Here, S))
        return true;
      break;
    }
    if (Found.NeedsOthers || (Found.HasLoop && Here.Shared) ||
        ((Found.HasLoop || Found.MayWait) && (Here.Ends[OfPlace] || !W.Address)))
      break;
    Here.IsKnown |= Found.HasLoop && Here.Ends[OfVariable];
    Here.OnSomeWay = std::max(Here.OnSomeWay, Found.Release);
    Here.SharedBefore = Found.Shared;
    Here.Block = Join;
  }
  Instruction *End = Here.getEnd();
  if (End == Before)
    return false;
  BasicBlock *Block = End->getParent();
  Instruction *After = End == Block->getFirstNonPHI() ? nullptr : End->getPrevNode();
  if (none_of(S.Releases, [&](const Release &R) { return R.Block == Block && R.After == After; }))
    S.Releases.push_back({W.L->getHeader(), Block, After, Here.Shared});
  return true;
}

SmallVector<Release, 4> HeldLocks::findReleases(Function &F) {
  Dominators.recalculate(F);
  Loops.releaseMemory();
  Loops.analyze(Dominators);
  SmallVector<Release, 4> Releases;
  bool KnowsJoins = false;
  for (const Loop *L : Loops.getLoopsInPreorder()) {
    Search S;
    for (const Wait &W : findWaits(*L)) {
      if (!std::exchange(KnowsJoins, true))
        PostDominators.recalculate(F);
      findRelease(W, Way{W.Behind}, S);
    }
    Releases.append(S.Releases);
  }
  return Releases;
}

/// A loop that goes on behind the next one will lie around it, and thousands in a row would all lie
/// in one another. Nobody holds so many locks at once.
void HeldLocks::endLongNest(SmallVectorImpl<Release> &Releases) const {
  constexpr unsigned MostNested = 50;
  unsigned Nested = 0;
  const BasicBlock *First = nullptr, *End = nullptr; // of the loop before
  erase_if(Releases, [&](const Release &R) {
    if (std::exchange(First, R.First) != R.First) // a loop may have many releases
      Nested = End && Dominators.dominates(R.First, End) ? Nested + 1 : 0;
    if (Nested >= MostNested)
      return true;
    End = R.Block;
    return false;
  });
}

/// `while (true)` has a way out that nobody takes.
static bool foldKnownTests(Function &F) {
  bool Changed = false;
  for (BasicBlock &Block : F) {
    auto *Branch = dyn_cast<BranchInst>(Block.getTerminator());
    if (!Branch || !Branch->isConditional())
      continue;
    if (auto *Test = dyn_cast<Instruction>(Branch->getCondition()))
      if (Constant *Known = ConstantFoldInstruction(Test, F.getParent()->getDataLayout()))
        Branch->setCondition(Known);
    Changed |= ConstantFoldTerminator(&Block);
  }
  if (Changed)
    EliminateUnreachableBlocks(F);
  return Changed;
}

/// Cuts the block behind the release in two.
static BasicBlock &endAtRelease(const Release &R) {
  BasicBlock &Last = R.After ? *R.After->getParent() : *R.Block;
  Last.splitBasicBlock(R.After ? R.After->getNextNode() : Last.getFirstNonPHI());
  return Last;
}

/// What PHIs of Block choose goes through variables.
static void demotePHIs(BasicBlock &Block, SmallVectorImpl<AllocaInst *> &Variables) {
  while (auto *Phi = dyn_cast<PHINode>(&Block.front()))
    if (AllocaInst *Variable = DemotePHIToStack(Phi)) // nobody may read it
      Variables.push_back(Variable);
}

/// Moves what is computed on the way from a branch to First in front of the branch. False when
/// First or a block behind it needs something that can't go there.
bool HeldLocks::computeBefore(Instruction &Branch, const BasicBlock *First) const {
  SmallVector<BasicBlock *, 4> Way;
  for (auto *Node = Dominators.getNode(First)->getIDom(); Node->getBlock() != Branch.getParent();
       Node = Node->getIDom())
    Way.push_back(Node->getBlock());
  auto IsBehind = [&](const User *U) {
    return Dominators.dominates(First, cast<Instruction>(U)->getParent());
  };
  auto IsLater = [&](const Value *V) {
    auto *I = dyn_cast<Instruction>(V);
    return I && !Dominators.dominates(I, &Branch);
  };
  for (BasicBlock *Block : reverse(Way))
    for (Instruction &I : make_early_inc_range(*Block))
      if (!I.mayReadFromMemory() && isSafeToSpeculativelyExecute(&I) &&
          none_of(I.operand_values(), IsLater))
        I.moveBefore(&Branch);
      else if (any_of(I.users(), IsBehind))
        return false;
  return true;
}

/// An optimiser may have taken the first try out of the loop:
///
///   if (!try()) while (!try());  work;      =>      for (got = try(); !got; got = try());  work;
///
/// Who gets the lock there goes through the loop, too. False when others come by for other reasons.
bool HeldLocks::enterWithLock(Function &F, const Release &R) {
  BasicBlock *FirstTry = nullptr;
  for (BasicBlock *Before : predecessors(R.Shared))
    if (!Dominators.dominates(R.First, Before) && std::exchange(FirstTry, Before))
      return false;
  if (!FirstTry || !Dominators.dominates(FirstTry, R.First) ||
      Loops.getLoopFor(R.First)->getUniqueExitBlock() != R.Shared ||
      !computeBefore(*FirstTry->getTerminator(), R.First))
    return false;
  SmallVector<AllocaInst *, 8> Variables;
  demotePHIs(*R.First, Variables);
  demotePHIs(*R.Shared, Variables);

  LLVMContext &Context = F.getContext();
  BasicBlock *Entry = BasicBlock::Create(Context, "", &F, R.First);
  BasicBlock *WithLock = BasicBlock::Create(Context, "", &F, Entry);
  PHINode *Got = PHINode::Create(Type::getInt1Ty(Context), 3, "", Entry);
  for (BasicBlock *Before : SmallVector<BasicBlock *, 4>(predecessors(R.First))) {
    Got->addIncoming(ConstantInt::getFalse(Context), Before);
    Before->getTerminator()->replaceSuccessorWith(R.First, Entry);
  }
  Got->addIncoming(ConstantInt::getTrue(Context), WithLock);
  FirstTry->getTerminator()->replaceSuccessorWith(R.Shared, WithLock);
  BranchInst::Create(Entry, WithLock);
  BranchInst::Create(R.Shared, R.First, Got, Entry);
  Dominators.recalculate(F);
  PromoteMemToReg(Variables, Dominators);
  return true;
}

/// Who has the lock gets blocks of his own from where others come by up to the release.
void HeldLocks::copyWay(Function &F, const Release &R) {
  const BasicBlock &Last = endAtRelease(R);
  SmallSetVector<BasicBlock *, 16> Way;
  Way.insert(R.Shared);
  for (unsigned N = 0; N != Way.size(); ++N)
    if (Way[N] != &Last)
      Way.insert(succ_begin(Way[N]), succ_end(Way[N]));

  // What comes from one of two ways goes through a variable.
  SmallVector<AllocaInst *, 8> Variables;
  auto IsElsewhere = [&](const BasicBlock *Block) {
    return !Way.count(const_cast<BasicBlock *>(Block));
  };
  for (BasicBlock *Block : Way) {
    if (any_of(predecessors(Block), IsElsewhere))
      demotePHIs(*Block, Variables);
    for (Instruction &I : make_early_inc_range(*Block))
      if (any_of(I.users(),
                 [&](const User *U) { return IsElsewhere(cast<Instruction>(U)->getParent()); }))
        Variables.push_back(DemoteRegToStack(I));
  }

  ValueToValueMapTy Copies;
  SmallVector<BasicBlock *, 16> NewBlocks;
  for (BasicBlock *Block : Way) {
    NewBlocks.push_back(CloneBasicBlock(Block, Copies, ".held", &F));
    Copies[Block] = NewBlocks.back();
  }
  remapInstructionsInBlocks(NewBlocks, Copies);
  for (BasicBlock *Block : Way)
    for (BasicBlock *Before : SmallVector<BasicBlock *, 4>(predecessors(Block)))
      if (IsElsewhere(Before) && Dominators.dominates(R.First, Before))
        Before->getTerminator()->replaceSuccessorWith(Block, cast<BasicBlock>(Copies[Block]));
  Dominators.recalculate(F);
  PromoteMemToReg(Variables, Dominators);
}

/// Does it matter how often I runs? Only sums grow: `atomicOr(lock, 0u)` and `atomicMax(lock, 0)`
/// do nothing more the second time.
static bool counts(const Instruction &I) {
  if (auto *Change = dyn_cast<AtomicRMWInst>(&I);
      Change && Change->getOperation() == AtomicRMWInst::Nand)
    return true;
  switch (getIntrinsicID(&I)) {
  case Intrinsic::zgpu_atomic_dec_oob:
  case Intrinsic::zgpu_atomic_inc_oob:
  case Intrinsic::zgpu_atomic64_dec_oob:
  case Intrinsic::zgpu_atomic64_inc_oob:
    return true;
  default:
    const Value *Addend = getAtomicAddend(I);
    return Addend && !match(Addend, m_Zero());
  }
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

/// Of two locks that are released in one place, the first one's loop ends last.
static void closeLoop(const Release &R) {
  BasicBlock &Last = endAtRelease(R);
  BasicBlock *Behind = Last.getSingleSuccessor();
  Last.getTerminator()->eraseFromParent();
  createWayOut(Last, *Behind, *R.First);
}

bool HeldLocks::runOnFunction(Function &F) {
  auto MayWait = [](const Instruction &I) {
    return getSharedAddress(I) || getIntrinsicID(&I) == Intrinsic::zgpu_getone;
  };
  if (F.size() < 2 || none_of(instructions(F), MayWait))
    return false;
  constexpr unsigned MostCopies = 512;
  auto IsShared = [](const Release &R) { return R.Shared; };
  const bool HasKnownTests = foldKnownTests(F);
  SmallVector<Release, 4> Releases = findReleases(F);
  unsigned Copies = 0;
  for (; Copies != MostCopies && any_of(Releases, IsShared); ++Copies) {
    const Release &R = *find_if(Releases, IsShared);
    // In shaders later passes would take the first try out again.
    if (!isKernel(F) || !enterWithLock(F, R))
      copyWay(F, R);
    Releases = findReleases(F);
  }
  erase_if(Releases, IsShared);
  endLongNest(Releases);
  for (const Release &R : Releases)
    endPolls(*Loops.getLoopFor(R.First));
  for (const Release &R : Releases)
    closeLoop(R);
  if (!Releases.empty() && VerifyRounds)
    forgetRounds(F);
  return HasKnownTests || Copies || !Releases.empty();
}

char HeldLocks::ID = 0;

static PassEntry<HeldLocks> Entry("held-locks", "Work under locks");

FunctionPass *createHeldLocksPass() { return new HeldLocks; }

} // namespace zgpu
