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
    if (A->hasNUsesOrMore(ManyUses))
      continue;
    auto *Arithmetic = dyn_cast<BinaryOperator>(A);
    if (!Arithmetic || !all_of(Arithmetic->operands(), IsThere))
      return;
    HasArithmetic = true;
  }
  if (HasArithmetic && !is_contained(RematCandidates, &K))
    RematCandidates.push_back(&K);
}

bool ZGPUISelPrepare::splitAtBarrier(Instruction &I) {
  constexpr unsigned MinCandidates = 4;
  auto *Call = dyn_cast<CallInst>(&I);
  Instruction *Next = I.getNextNode();
  if (!Call || !SplitsAtBarriers || Next->isTerminator())
    return false;
  const unsigned ID = getIntrinsicID(Call);
  const bool IsShader = isShaderLangElement1InMask(I.getModule());
  bool Recreates = false;
  if (ID == Intrinsic::tessaly_barrier || (ID == Intrinsic::zgpu_sub_group_barrier && IsShader)) {
    Recreates = IsShader && RematCandidates.size() >= MinCandidates &&
                !Call->getCalledFunction()->hasNUsesOrMore(2);
    if (!Recreates)
      return false;
  } else if (ID != Intrinsic::zgpu_sub_group_sync && ID != Intrinsic::zgpu_work_group_barrier &&
             ID != Intrinsic::zgpu_sub_group_barrier) {
    return false;
  }
  BasicBlock *Behind =
      SplitBlock(I.getParent(), Next, DT, LI, nullptr, I.getParent()->getName() + ".split");
  if (Recreates)
    recreateVectors(I, *Behind);
  return true;
}

/// The argument is computed again, too, if that takes one instruction. All its readers behind the
/// barrier get the new value.
void ZGPUISelPrepare::redirectArgument(CallInst &Copy, unsigned Index, Instruction &Barrier) {
  constexpr unsigned ManyUses = 4;
  auto *A = dyn_cast<BinaryOperator>(Copy.getArgOperand(Index));
  if (!A || A->hasNUsesOrMore(ManyUses) || !DT->dominates(A, &Barrier))
    return;
  Instruction *New = A->clone();
  New->insertBefore(&Barrier.getParent()->getSingleSuccessor()->front());
  A->replaceUsesWithIf(New, [&](const Use &U) {
    return U.getUser() == &Copy || (U.getUser() != New && DT->dominates(&Barrier, U));
  });
}

void ZGPUISelPrepare::recreateVectors(Instruction &Barrier, BasicBlock &Behind) {
  for (WeakVH &Candidate : RematCandidates) {
    auto *K = cast_or_null<CallInst>(static_cast<Value *>(Candidate));
    if (!K || !DT->dominates(K, &Barrier))
      continue;
    SmallVector<Use *, 8> Later;
    for (Use &U : K->uses())
      if (DT->dominates(&Barrier, U))
        Later.push_back(&U);
    if (Later.empty()) {
      Candidate = nullptr;
      continue;
    }
    if (K->hasNUses(Later.size()) && Later.size() > 1)
      continue; // nobody needs it earlier; it can stay until the next barrier
    auto *Copy = cast<CallInst>(K->clone());
    Copy->insertBefore(&*Behind.getFirstInsertionPt());
    for (Use *U : Later)
      U->set(Copy);
    for (unsigned Index = 0; Index != Copy->arg_size(); ++Index)
      redirectArgument(*Copy, Index, Barrier);
  }
}

} // namespace zgpu
