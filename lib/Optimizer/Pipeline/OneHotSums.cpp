//===- OneHotSums.cpp - Sums that pick one of their values ----------------===//
//
// Shaders that can't index what they have, such as inputs or samples, multiply with unit vectors:
//
//     x * E0[i] + y * E1[i] + z * E2[i] + w * E3[i]
//         =>  i == 3 ? w : i == 2 ? z : i == 1 ? y : x     when fibers differ in i
//         =>  {x, y, z, w}[i]                              otherwise
//
// Acts when all of these hold:
//   1. all unit vectors have the same length, 4 to 31, the same index, and their 1 in places of
//      their own;
//   2. more than half of the places have a value; the others give 0;
//   3. the sum may forget what infinity times 0 is, and the sign of 0.
//
//===----------------------------------------------------------------------===//

#include "Optimizer/Pipeline/OneHotSums.h"
#include "Analysis/UniformityAnalysis.h"
#include "Foundation/Intrinsics.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

static constexpr unsigned FewestPlaces = 4, MostPlaces = 31;

namespace {

/// Candidate * UnitVector[Index] + Rest
struct Term {
  Value *Candidate = nullptr, *Index = nullptr;
  Value *Rest = nullptr; ///< null in the innermost term
  unsigned Place = 0;    ///< of the 1 in the unit vector
  unsigned Places = 0;
};

struct OneHotSum {
  Value *Index = nullptr;
  SmallVector<Value *, MostPlaces> Candidates; ///< null where no term has its 1
  SmallVector<Value *, MostPlaces> Terms;      ///< from the outermost one inwards
};

} // namespace

static bool matchUnitVector(Value *Factor, Term &T) {
  auto *Extract = dyn_cast<ExtractElementInst>(Factor);
  auto *Vector = Extract ? dyn_cast<ConstantDataVector>(Extract->getVectorOperand()) : nullptr;
  if (!Vector || !Vector->getElementType()->isFloatTy() ||
      Vector->getNumElements() < FewestPlaces || Vector->getNumElements() > MostPlaces)
    return false;
  T.Index = Extract->getIndexOperand();
  T.Places = T.Place = Vector->getNumElements();
  for (unsigned I = 0; I < T.Places; ++I) {
    APFloat Element = Vector->getElementAsAPFloat(I);
    if (Element.isZero())
      continue;
    if (T.Place != T.Places || !Element.isExactlyValue(1.0))
      return false;
    T.Place = I;
  }
  return T.Place != T.Places;
}

static bool ignoresSpecialValues(const Value *V) {
  auto *Operation = dyn_cast<FPMathOperator>(V);
  return Operation && Operation->hasNoSignedZeros(); // which products get only with "no NaNs"
}

static bool matchProduct(Value *V, Term &T) {
  Value *A, *B;
  if (!match(V, m_FMul(m_Value(A), m_Value(B))) || !ignoresSpecialValues(V))
    return false;
  T.Candidate = matchUnitVector(B, T) ? A : matchUnitVector(A, T) ? B : nullptr;
  return T.Candidate;
}

static bool matchTerm(Value *V, Term &T) {
  Value *A, *B;
  T.Rest = nullptr;
  if (getIntrinsicID(V) == Intrinsic::zgpu_mad) {
    auto *Mad = cast<CallInst>(V);
    T.Candidate = Mad->getArgOperand(0);
    T.Rest = Mad->getArgOperand(2);
    return ignoresSpecialValues(V) && matchUnitVector(Mad->getArgOperand(1), T);
  }
  if (!match(V, m_FAdd(m_Value(A), m_Value(B))))
    return matchProduct(V, T);
  if (!ignoresSpecialValues(V))
    return false;
  T.Rest = matchProduct(B, T) ? A : matchProduct(A, T) ? B : nullptr;
  return T.Rest;
}

/// Follows the sum from its outermost term. Ends after MostPlaces terms, since each needs a place.
static bool matchSum(Value *Head, OneHotSum &Sum) {
  Term T;
  for (Value *V = Head; V; V = T.Rest) {
    if (!matchTerm(V, T))
      return false;
    if (V == Head) {
      Sum.Index = T.Index;
      Sum.Candidates.assign(T.Places, nullptr);
    }
    if (T.Index != Sum.Index || T.Places != Sum.Candidates.size() || Sum.Candidates[T.Place])
      return false;
    Sum.Candidates[T.Place] = T.Candidate;
    Sum.Terms.push_back(V);
  }
  return Sum.Terms.size() > Sum.Candidates.size() / 2;
}

static Value *compareWithEachPlace(IRBuilder<> &Builder, const OneHotSum &Sum) {
  const bool IsFull = !is_contained(Sum.Candidates, nullptr);
  Value *Result = IsFull ? Sum.Candidates[0] : ConstantFP::get(Builder.getFloatTy(), 0);
  for (unsigned I = IsFull; I < Sum.Candidates.size(); ++I)
    if (Value *Candidate = Sum.Candidates[I]) {
      Value *IsHere = Builder.CreateICmpEQ(Sum.Index, ConstantInt::get(Sum.Index->getType(), I));
      Result = Builder.CreateSelect(IsHere, Candidate, Result);
    }
  return Result;
}

static Value *indexVector(IRBuilder<> &Builder, const OneHotSum &Sum) {
  Value *Vector =
      UndefValue::get(FixedVectorType::get(Builder.getFloatTy(), Sum.Candidates.size()));
  for (unsigned I = 0; I < Sum.Candidates.size(); ++I) {
    Value *Candidate = Sum.Candidates[I];
    Vector = Builder.CreateInsertElement(
        Vector, Candidate ? Candidate : ConstantFP::get(Builder.getFloatTy(), 0), I);
  }
  return Builder.CreateExtractElement(Vector, Sum.Index);
}

bool selectOneHotSums(Function &F, LazyUniformityAnalysis &Uniformity) {
  SmallVector<Instruction *, 16> Heads;
  Term T;
  for (Instruction &I : instructions(F))
    if (I.getType()->isFloatTy() && matchTerm(&I, T) && T.Rest)
      Heads.push_back(&I);

  // Nothing is deleted before the last question about uniformity, whose answers go by address.
  SmallVector<WeakTrackingVH, 16> Idle;
  SmallPtrSet<Value *, 16> Done;
  for (Instruction *Head : reverse(Heads)) { // whole sums come before their parts
    OneHotSum Sum;
    if (Done.contains(Head) || !matchSum(Head, Sum))
      continue;
    IRBuilder<> Builder(Head);
    Head->replaceAllUsesWith(Uniformity.isNotUniform(Sum.Index) ? compareWithEachPlace(Builder, Sum)
                                                                : indexVector(Builder, Sum));
    Done.insert(Sum.Terms.begin(), Sum.Terms.end());
    Idle.push_back(Head);
  }
  const bool Changed = !Idle.empty();
  RecursivelyDeleteTriviallyDeadInstructionsPermissive(Idle);
  return Changed;
}

} // namespace zgpu
