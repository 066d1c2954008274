//===- ConstantPropagation.cpp - The pass gpu-constprop -------------------===//
//
// LLVM's passes fold constants as they meet them, floats by the rules of IEEE and
// `llvm.sin` with the host's arithmetic. This pass comes before them and leaves them
// nothing to fold that the GPU would compute in another way.
//
//===----------------------------------------------------------------------===//

#include "Foundation/GpuFolder.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/ConstantFolding.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/Analysis/ConstantFolding.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"
#include <cmath>

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

/// What comes out of arithmetic with a NaN, of a product with 0 and of `x - x`.
static Constant *foldSpecialValues(const Instruction &I) {
  if (!isa<BinaryOperator, UnaryOperator>(I) || !I.getType()->isFPOrFPVectorTy())
    return nullptr;
  if (any_of(I.operands(), [](const Use &U) { return match(U.get(), m_NaN()); }))
    return ConstantFP::getNaN(I.getType());
  Value *X;
  const bool IsZero =
      match(&I, m_c_FMul(m_Value(), m_AnyZeroFP())) || match(&I, m_FSub(m_Value(X), m_Deferred(X)));
  return IsZero && I.hasNoSignedZeros() ? Constant::getNullValue(I.getType()) : nullptr;
}

/// LLVM takes arithmetic for undefined that has one of these flags and such a constant, and with a
/// branch on it all that the shader writes.
static void allowSpecialValues(Instruction &I) {
  if (!isa<BinaryOperator>(I) || !isa<FPMathOperator>(I))
    return;
  I.setHasNoNaNs(false);
  I.setHasNoInfs(false);
}

namespace {

/// What a product, quotient or row of these is made of.
struct Factors {
  double Largest = 1, Smallest = 1; // of all products of some of the numbers
  unsigned NumVariables = 0;
};

} // namespace

/// Behind the first variable only halves are looked for: floats have room for the other numbers.
static Factors getFactors(Instruction &Product, bool OfHalves) {
  constexpr unsigned MostFactors = 8;
  Factors All;
  double LargestSum = 0;
  SmallVector<std::pair<Value *, bool>, 2 *MostFactors> Parts = {{&Product, /*IsDivisor=*/false}};
  for (unsigned N = 0; N != Parts.size() && N != MostFactors; ++N) {
    const auto [V, IsDivisor] = Parts[N];
    Value *Next, *Other;
    const APFloat *K;
    const bool IsInverse = match(V, m_FDiv(m_APFloat(K), m_Value(Next)));
    if (IsInverse || match(V, m_c_FMul(m_Value(Next), m_APFloat(K))) ||
        match(V, m_FDiv(m_Value(Next), m_APFloat(K)))) {
      const bool Divides = !IsInverse && cast<Instruction>(V)->getOpcode() == Instruction::FDiv;
      const double Number = std::fabs(K->convertToDouble());
      const double Factor = Divides != IsDivisor ? 1 / Number : Number;
      (Factor > 1 ? All.Largest : All.Smallest) *= Factor;
      Parts.push_back({Next, IsDivisor != IsInverse});
    } else if (!IsDivisor && (match(V, m_c_FAdd(m_Value(Next), m_APFloat(K))) ||
                              match(V, m_FSub(m_Value(Next), m_APFloat(K))) ||
                              match(V, m_FSub(m_APFloat(K), m_Value(Next))))) {
      LargestSum = std::max(LargestSum, std::fabs(K->convertToDouble()) * All.Largest);
      Parts.push_back({Next, false});
    } else if (match(V, m_FPExt(m_Value(Next)))) {
      Parts.push_back({Next, IsDivisor});
    } else if (OfHalves && match(V, m_FMul(m_Value(Next), m_Value(Other)))) {
      Parts.append({{Next, IsDivisor}, {Other, IsDivisor}});
    } else if (OfHalves && match(V, m_FDiv(m_Value(Next), m_Value(Other)))) {
      Parts.append({{Next, IsDivisor}, {Other, !IsDivisor}});
    } else {
      ++All.NumVariables;
    }
  }
  All.Largest = std::max(All.Largest, LargestSum);
  return All;
}

/// LLVM makes x * k + l * k of (x + l) * k, and x * (k * l) of x * k * l, also with variables
/// between the numbers. The order of the shader must stay when such numbers may become infinite or
/// 0 together, as halves above all: what it computes may be as small or large as it likes.
static void keepOrderOfFactors(Instruction &I) {
  constexpr double SmallWeight = 1.0 / 64;
  if ((I.getOpcode() != Instruction::FMul && I.getOpcode() != Instruction::FDiv) ||
      !I.hasAllowReassoc())
    return;
  // LLVM computes with halves, too, what is only converted into one.
  const auto *Reader = I.hasOneUse() ? dyn_cast<FPTruncInst>(I.user_back()) : nullptr;
  const fltSemantics &Format =
      (Reader ? Reader : &I)->getType()->getScalarType()->getFltSemantics();
  const bool IsHalf = I.getType()->getScalarType()->isHalfTy();
  if (!IsHalf && none_of(I.operands(), [](const Value *V) { return isa<Constant>(V); }))
    return;
  const Factors All = getFactors(I, IsHalf);
  // 500 / 1000 * 800 isn't 400000 / 1000. Weights such as 0.25 may move.
  const bool HasOnlyWeights = All.Largest == 1 && All.Smallest >= SmallWeight;
  const bool MayLeaveHalves = IsHalf && All.NumVariables > (HasOnlyWeights ? 2 : 1);
  if (MayLeaveHalves || All.Largest > APFloat::getLargest(Format).convertToDouble() ||
      All.Smallest < APFloat::getSmallestNormalized(Format).convertToDouble())
    I.setHasAllowReassoc(false);
}

/// LLVM makes (x + y) * k of x * k + y * k. As a half, x + y may be infinite when k is small:
/// bright pixels of which each has its weight. Products that are added cost no more than the sum.
static void keepWeights(Instruction &Sum) {
  if ((Sum.getOpcode() != Instruction::FAdd && Sum.getOpcode() != Instruction::FSub) ||
      !Sum.getType()->getScalarType()->isHalfTy() || !Sum.hasAllowReassoc())
    return;
  auto *First = dyn_cast<BinaryOperator>(Sum.getOperand(0));
  auto *Second = dyn_cast<BinaryOperator>(Sum.getOperand(1));
  if (!First || !Second || First->getOpcode() != Second->getOpcode() ||
      (First->getOpcode() != Instruction::FMul && First->getOpcode() != Instruction::FDiv))
    return;
  const bool Divides = First->getOpcode() == Instruction::FDiv;
  for (Value *Weight : drop_begin(First->operands(), Divides)) {
    const APFloat *K;
    const bool IsLarge =
        match(Weight, m_APFloat(K)) && (std::fabs(K->convertToDouble()) >= 1) != Divides;
    if (!IsLarge && is_contained(drop_begin(Second->operands(), Divides), Weight))
      Sum.setHasAllowReassoc(false);
  }
}

/// A vector that gets an element which it doesn't have stays as it is, and an element that it
/// doesn't have is 0. LLVM would take both for undefined.
static Value *foldMissingElement(Instruction &I) {
  if (!isa<ExtractElementInst, InsertElementInst>(I))
    return nullptr;
  Value *Vector = I.getOperand(0);
  auto *Number = dyn_cast<ConstantInt>(I.getOperand(I.getNumOperands() - 1));
  auto *Ty = dyn_cast<FixedVectorType>(Vector->getType());
  if (!Number || !Ty || Number->getValue().ult(Ty->getNumElements()))
    return nullptr;
  return isa<InsertElementInst>(I) ? Vector : Constant::getNullValue(I.getType());
}

/// Null unless the result is known.
static Constant *foldInstruction(Instruction &I, const DataLayout &DL) {
  if (Constant *Special = foldSpecialValues(I))
    return Special;
  auto GetOperand = [&](unsigned Number) { return cast<Constant>(I.getOperand(Number)); };
  if (isa<PHINode>(I) || !all_of(I.operands(), [](const Use &U) { return isa<Constant>(U); }))
    return nullptr;
  Constant *Folded = nullptr;
  if (auto *Call = dyn_cast<CallBase>(&I))
    Folded = foldGpuCall(*Call);
  else if (auto *Binary = dyn_cast<BinaryOperator>(&I))
    Folded = foldFloatBinaryOp(Binary->getOpcode(), GetOperand(0), GetOperand(1));
  else if (auto *Cast = dyn_cast<CastInst>(&I))
    Folded = foldFloatCast(Cast->getOpcode(), GetOperand(0), Cast->getType());
  else if (auto *Compare = dyn_cast<FCmpInst>(&I))
    Folded = foldFloatCompare(Compare->getPredicate(), GetOperand(0), GetOperand(1));
  if (Folded || isa<LoadInst>(I))
    return Folded;
  // The smallest integer divided by -1 is a number. LLVM would lose all that depends on it.
  return cast_or_null<Constant>(defineResult(I, ConstantFoldInstruction(&I, DL)));
}

namespace {

class GpuConstantPropagation : public FunctionPass {
public:
  static char ID;
  GpuConstantPropagation() : FunctionPass(ID) {}

  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }

  bool runOnFunction(Function &F) override {
    const DataLayout &DL = F.getParent()->getDataLayout();
    // What reads a folded value mostly comes behind it. Loops and blocks in another order need a
    // second look.
    SmallVector<Instruction *, 32> Readers;
    bool Changed = defineMissingValues(F);
    auto Fold = [&](Instruction &I) {
      Changed |= defineOperands(I);
      if (I.use_empty())
        return;
      Value *Value = foldMissingElement(I);
      if (!Value)
        Value = foldInstruction(I, DL);
      if (!Value)
        return;
      for (User *U : I.users())
        Readers.push_back(cast<Instruction>(U));
      I.replaceAllUsesWith(Value); // dead-code removal takes the instruction away
      Changed = true;
    };
    for (Instruction &I : instructions(F)) {
      allowSpecialValues(I);
      keepOrderOfFactors(I);
      keepWeights(I);
      Fold(I);
    }
    while (!Readers.empty())
      Fold(*Readers.pop_back_val());
    return Changed;
  }
};

} // namespace

char GpuConstantPropagation::ID = 0;
static PassEntry<GpuConstantPropagation> Entry("gpu-constprop",
                                               "Fold constants as the GPU computes them");

FunctionPass *createGpuConstantPropagationPass() { return new GpuConstantPropagation(); }

} // namespace zgpu
