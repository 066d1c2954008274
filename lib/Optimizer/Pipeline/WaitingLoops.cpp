#include "Optimizer/Pipeline/WaitingLoops.h"
#include "Analysis/GpuPredicates.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Meetings.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Accesses that others see
//===----------------------------------------------------------------------===//

AccessedPlace getSharedPlace(const Instruction &I) {
  const bool IsShared =
      I.isAtomic() || I.isVolatile() || isVolatileCall(I) || isAtomicIntrinsicCall(&I);
  return IsShared ? getAccessedPlace(I) : AccessedPlace();
}

bool isSharedRead(const Instruction &I) {
  return isa<LoadInst>(I) || isAtomicRead(I) || (isVolatileCall(I) && !I.getType()->isVoidTy());
}

bool isStore(const Instruction &I) {
  return (isa<StoreInst>(I) || writesGlobalMemory(&I)) && I.use_empty() && !isSharedRead(I);
}

bool counts(const Instruction &I) {
  if (isStore(I))
    return true;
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

bool isSamePlace(const AccessedPlace &A, const AccessedPlace &B) {
  return isSameValue(A.Address, B.Address) &&
         (A.Inside == B.Inside || (A.Inside && B.Inside && isSameValue(A.Inside, B.Inside)));
}

bool isInSameVariable(const AccessedPlace &A, const AccessedPlace &B) {
  const unsigned Space = A.getSpace();
  if (Space != B.getSpace())
    return false;
  return isNamedAddressSpace(Space) || isSameValue(getStart(A.Address), getStart(B.Address));
}

bool needsOthers(const Instruction &I) {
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

iterator_range<succ_iterator> getNext(BasicBlock &Block) {
  return {succ_begin(&Block), isWayOut(Block) ? std::next(succ_begin(&Block)) : succ_end(&Block)};
}

Blocks findRound(const Loop &L) {
  Blocks Round;
  auto AddBefore = [&](BasicBlock *Block) {
    for (BasicBlock *Before : predecessors(Block))
      if (L.contains(Before) && is_contained(getNext(*Before), Block))
        Round.insert(Before);
  };
  AddBefore(L.getHeader());
  for (unsigned N = 0; N != Round.size(); ++N)
    if (Round[N] != L.getHeader())
      AddBefore(Round[N]);
  return Round;
}

/// Is V computed from nothing that a round changes, or only from what memory said there?
static bool isSameInAllRounds(const Value *V, const Loop &L, bool MayAsk) {
  constexpr unsigned MostSteps = 64;
  SmallSetVector<const Value *, 16> Sources;
  Sources.insert(V);
  for (unsigned N = 0; N != Sources.size(); ++N) {
    auto *I = dyn_cast<Instruction>(Sources[N]);
    if (!I || !L.contains(I))
      continue;
    if (N == MostSteps || isa<PHINode>(I) || (!MayAsk && getSharedPlace(*I)))
      return false;
    Sources.insert(I->value_op_begin(), I->value_op_end());
  }
  return true;
}

/// What I is computed from. By a way out nobody brings a PHI anything.
static void addSources(const Instruction &I, SmallSetVector<const Value *, 16> &Sources) {
  auto *Phi = dyn_cast<PHINode>(&I);
  for (const Use &Source : I.operands())
    if (!Phi || !isWayOut(*Phi->getIncomingBlock(Source)))
      Sources.insert(Source);
}

SmallVector<AccessedPlace, 2> findAsked(const Blocks &Tests, const Loop &L) {
  SmallVector<AccessedPlace, 2> Asked;
  SmallSetVector<const Value *, 16> Sources;
  for (const BasicBlock *Block : Tests)
    Sources.insert(Block->getTerminator());
  for (unsigned N = 0; N != Sources.size(); ++N) {
    auto *I = dyn_cast<Instruction>(Sources[N]);
    if (!I || !L.contains(I))
      continue;
    if (const AccessedPlace P = getSharedPlace(*I))
      Asked.push_back(P);
    addSources(*I, Sources);
  }
  return Asked;
}

bool changesWhatItRead(const Loop &L) {
  const Value *Test = nullptr; // the only one
  for (const BasicBlock *Block : findRound(L)) {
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
  const AccessedPlace From = getAccessedPlace(*Read), Changed = getSharedPlace(*Swap);
  return From && Changed && isSamePlace(From, Changed);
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
      return Wait{&L, {Branch->getSuccessor(!Leaves)}, AccessedPlace()};
  }
  return None;
}

/// Does memory tell when to leave? A loop that only counts may ask it for something else. Where
/// rounds change memory, the answer to a change must tell: else they take a lock and give it back.
static bool isEndedByMemory(const Blocks &Round, const Loop &L, bool HasChanges) {
  SmallSetVector<const Value *, 16> Sources;
  for (BasicBlock *Block : Round)
    if (any_of(getNext(*Block), [&](BasicBlock *Next) { return !Round.count(Next); }))
      Sources.insert(Block->getTerminator());
  for (unsigned N = 0; N != Sources.size(); ++N) {
    auto *I = dyn_cast<Instruction>(Sources[N]);
    if (!I || !L.contains(I))
      continue;
    if (getSharedPlace(*I) && !(HasChanges && isSharedRead(*I)))
      return true;
    SmallPtrSet<const Value *, 4> Next;
    if (auto *Phi = dyn_cast<PHINode>(I))
      for (const BasicBlock *Before : Phi->blocks())
        if (L.contains(Before) && !isWayOut(*Before))
          Next.insert(Phi->getIncomingValueForBlock(Before));
    if (Next.size() > 1) // any branch may choose between them
      return !findAsked(Round, L).empty();
    addSources(*I, Sources);
  }
  return false;
}

/// What rounds try to change, and see from the answer whether they could.
static AccessedPlace findTried(const Blocks &Round) {
  for (const BasicBlock *Block : Round)
    for (const Instruction &I : *Block)
      if (const AccessedPlace P = I.use_empty() ? AccessedPlace() : getSharedPlace(I);
          P && !isSharedRead(I))
        return P;
  return {};
}

/// Does a store go to P?
static bool goesTo(const Instruction &Store, const AccessedPlace &P) {
  const AccessedPlace Changed = getAccessedPlace(Store);
  return Changed && isSamePlace(Changed, P);
}

/// Does each round ask the same to see whether it is the last one?
static bool hasSameEnds(const Blocks &Round, const Loop &L) {
  return all_of(Round, [&](BasicBlock *Block) {
    return all_of(getNext(*Block), [&](BasicBlock *Next) { return Round.count(Next); }) ||
           isSameInAllRounds(Block->getTerminator(), L, /*MayAsk=*/true);
  });
}

Optional<Wait> findWait(const Loop &L) {
  if (const Optional<Wait> Turn = findTurn(L))
    return Turn;
  AccessedPlace Changed, Read;
  AccessedPlace Another; // one that isn't the same in all rounds
  bool ReadsOthers = false;
  bool Counts = false; // Does a question change something in each round?
  SmallVector<const Instruction *, 4> Stores;
  const Blocks Round = findRound(L);
  const AccessedPlace Tried = findTried(Round);
  for (const BasicBlock *Block : Round)
    for (const Instruction &I : *Block) {
      if (isWayOut(I))
        continue;
      const AccessedPlace Asked = getSharedPlace(I);
      // `while (atomicAdd(lock, 1) != 0) atomicAdd(lock, -1);` tries in two steps.
      const bool IsTry = Asked && Tried &&
                         (I.use_empty() ? !I.getType()->isVoidTy() && isSamePlace(Asked, Tried)
                                        : isInSameVariable(Asked, Tried));
      if (isStore(I) && !IsTry) {
        Stores.push_back(&I);
        continue;
      }
      const bool MayWrite = I.mayWriteToMemory() && !isa<FenceInst>(I) && !I.isLifetimeStartOrEnd();
      if (needsOthers(I) || (!Asked && MayWrite))
        return {};
      if (!Asked)
        continue;
      for (const Value *V : I.operands()) {
        const bool IsPlace = V == Asked.Address || V == Asked.Inside;
        if (isSameInAllRounds(V, L, /*MayAsk=*/!IsPlace))
          continue;
        if (!IsPlace || (Another && !isSamePlace(Asked, Another)))
          return {};
        Another = Asked;
      }
      // The lock is what they change. What else they read may tell that nobody should wait.
      const bool IsRead = isSharedRead(I);
      if (Changed && !IsRead && !isInSameVariable(Asked, Changed))
        return {};
      ReadsOthers |= IsRead && Read && !isInSameVariable(Asked, Read);
      (IsRead ? Read : Changed) = Asked;
      Counts |= counts(I);
    }
  const AccessedPlace Asked = Changed ? Changed : Read;
  if (!Asked || (!Changed && ReadsOthers) ||
      (Another && !(Changed && isSamePlace(Another, Changed))) ||
      !isEndedByMemory(Round, L, bool(Changed)) || changesWhatItRead(L))
    return {};
  // Who fills a list up to its end, or takes one piece of work after the other, doesn't wait. Nor
  // does who gives back in a round what he has taken there.
  if (!Stores.empty() && ((Changed ? Counts : !hasSameEnds(Round, L)) ||
                          any_of(Stores, [&](auto *Store) { return goesTo(*Store, Asked); })))
    return {};
  Blocks Behind;
  for (BasicBlock *Block : Round)
    for (BasicBlock *Next : getNext(*Block))
      if (!Round.count(Next))
        Behind.insert(Next);
  return Wait{&L, {Behind.begin(), Behind.end()}, Asked, bool(Changed), bool(Another)};
}

} // namespace zgpu
