//===- ZGPUISelPrepareBarriers.cpp - Barriers end their block -------------===//
//
// Vectors made of cheap scalars are made again behind a barrier, so that their registers
// are free while the fibers wait.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/ZGPUISelPrepare.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;

namespace zgpu {

/// Is the vector made of scalars that one instruction computes from what is there anyway?
void ZGPUISelPrepare::noteRematCandidate(CallInst &K) {
  constexpr unsigned ManyUses = 3;
  if (!K.hasNUsesOrMore(2))
    return;
  auto IsThere = [](const Value *V) { return isConstantRead(V) || V->hasNUsesOrMore(ManyUses); };
  bool HasArithmetic = false;
  for (const Value *A : K.args()) {
    if (IsThere(A))
      continue;
    auto *Arithmetic = dyn_cast<BinaryOperator>(A);
    if (!Arithmetic || !all_of(Arithmetic->operands(), IsThere))
      return;
    HasArithmetic = true;
  }
  if (HasArithmetic)
    RematCandidates.push_back(&K);
}

/// Each of them once: some have been visited several times, and others are gone.
static void removeDuplicates(SmallVectorImpl<WeakVH> &Calls) {
  SmallPtrSet<const Value *, 16> Known;
  erase_if(Calls, [&](const WeakVH &K) { return !K || !Known.insert(K).second; });
}

/// From the last one to the first, so that no instruction moves twice. The dominator tree is built
/// again behind all: for each block that it gets, it visits all below.
bool ZGPUISelPrepare::splitAtBarriers(Function &F) {
  const bool IsShader = isForeignModule(F.getParent());
  if (!isCalled(*F.getParent(), {Intrinsic::zgpu_sub_group_sync, Intrinsic::zgpu_work_group_barrier,
                                 Intrinsic::zgpu_sub_group_barrier}))
    return false;
  SmallVector<Instruction *, 8> Barriers;
  for (Instruction &I : instructions(F)) {
    const unsigned ID = getIntrinsicID(&I);
    const bool Splits = ID == Intrinsic::zgpu_sub_group_sync ||
                        ID == Intrinsic::zgpu_work_group_barrier ||
                        (ID == Intrinsic::zgpu_sub_group_barrier && !IsShader);
    if (Splits && !I.getNextNode()->isTerminator())
      Barriers.push_back(&I);
  }
  if (Barriers.empty())
    return false;
  for (Instruction *I : reverse(Barriers))
    splitBehind(*I, /*Tree=*/nullptr);
  DT->recalculate(F);
  return true;
}

BasicBlock &ZGPUISelPrepare::splitBehind(Instruction &Barrier, DominatorTree *Tree) {
  BasicBlock *BB = Barrier.getParent();
  return *SplitBlock(BB, Barrier.getNextNode(), Tree, LI, nullptr, BB->getName() + ".split");
}

/// A shader with one barrier and many vectors behind it.
bool ZGPUISelPrepare::recreatesVectorsAt(CallInst &Barrier) {
  constexpr unsigned MinCandidates = 4;
  const unsigned ID = getIntrinsicID(&Barrier);
  if ((ID != Intrinsic::tessaly_barrier && ID != Intrinsic::zgpu_sub_group_barrier) ||
      !isForeignModule(Barrier.getModule()) || Barrier.getCalledFunction()->hasNUsesOrMore(2))
    return false;
  removeDuplicates(RematCandidates);
  return RematCandidates.size() >= MinCandidates;
}

bool ZGPUISelPrepare::splitAndRecreate(Instruction &I) {
  auto *Barrier = dyn_cast<CallInst>(&I);
  if (!Barrier || !SplitsAtBarriers || I.getNextNode()->isTerminator() ||
      !recreatesVectorsAt(*Barrier))
    return false;
  recreateVectors(I, splitBehind(I, DT));
  return true;
}

/// The argument is computed again, too, if that takes one instruction. All its readers behind the
/// barrier get the new value.
void ZGPUISelPrepare::redirectArgument(CallInst &Copy, unsigned Index, Instruction &Barrier) {
  constexpr unsigned ManyUses = 4;
  auto *A = dyn_cast<BinaryOperator>(Copy.getArgOperand(Index));
  if (!A || A->hasNUsesOrMore(ManyUses) || !DT->dominates(A, &Barrier))
    return;
  SmallVector<Use *, ManyUses> Later;
  for (Use &U : A->uses())
    if (U.getUser() == &Copy || DT->dominates(&Barrier, U))
      Later.push_back(&U);
  Instruction *New = A->clone();
  const bool IsForCopy = all_of(Later, [&](const Use *U) { return U->getUser() == &Copy; });
  New->insertBefore(IsForCopy ? &Copy : &Barrier.getParent()->getSingleSuccessor()->front());
  for (Use *U : Later)
    U->set(New);
}

/// A vector with one reader behind the barrier is made right in front of it.
static Instruction *getPlaceOfCopy(ArrayRef<Use *> Readers, BasicBlock &Behind) {
  if (Readers.size() > 1)
    return &*Behind.getFirstInsertionPt();
  auto *Reader = cast<Instruction>(Readers.front()->getUser());
  auto *P = dyn_cast<PHINode>(Reader);
  return P ? P->getIncomingBlock(*Readers.front())->getTerminator() : Reader;
}

void ZGPUISelPrepare::recreateVectors(Instruction &Barrier, BasicBlock &Behind) {
  for (Value *Candidate : RematCandidates) {
    auto *K = cast<CallInst>(Candidate);
    if (!DT->dominates(K, &Barrier))
      continue;
    SmallVector<Use *, 8> Later;
    for (Use &U : K->uses())
      if (DT->dominates(&Barrier, U))
        Later.push_back(&U);
    if (Later.empty() || (K->hasNUses(Later.size()) && Later.size() > 1))
      continue; // nobody needs it on both sides
    auto *Copy = cast<CallInst>(K->clone());
    Copy->insertBefore(getPlaceOfCopy(Later, Behind));
    for (Use *U : Later)
      U->set(Copy);
    for (unsigned Index = 0; Index != Copy->arg_size(); ++Index)
      redirectArgument(*Copy, Index, Barrier);
  }
}

} // namespace zgpu
