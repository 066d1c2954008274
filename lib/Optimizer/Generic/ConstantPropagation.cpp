//===- ConstantPropagation.cpp - The pass gpu-constprop -------------------===//
//
// LLVM's passes fold constants as they meet them, floats by the rules of IEEE and
// `llvm.sin` with the host's arithmetic. This pass comes before them and leaves them
// nothing to fold that the GPU would compute in another way, nor to reorder that would
// become infinite, 0 or lose its digits (`KeptOrder.h`).
//
//===----------------------------------------------------------------------===//

#include "Foundation/GpuFolder.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/ConstantFolding.h"
#include "Optimizer/Generic/KeptOrder.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/Analysis/ConstantFolding.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"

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

/// What does nothing, or undoes something. LLVM's combiner would find behind it what KeptOrder.h
/// should have seen.
static Value *foldNeutral(const Instruction &I) {
  Value *X;
  auto Is = [&](const auto &Pattern) { return match(&I, Pattern); };
  bool IsNeutral = Is(m_c_FMul(m_Value(X), m_FPOne())) || Is(m_FDiv(m_Value(X), m_FPOne())) ||
                   Is(m_Select(m_Value(), m_Value(X), m_Deferred(X)));
  if (I.getType()->isIntOrIntVectorTy() && I.isBinaryOp() &&
      I.getOperand(1) == ConstantExpr::getBinOpIdentity(I.getOpcode(), I.getType(),
                                                        /*AllowRHSConstant=*/true))
    return I.getOperand(0) != &I ? I.getOperand(0) : nullptr;
  if (!IsNeutral && isa<FPMathOperator>(I) && I.hasNoSignedZeros())
    IsNeutral = Is(m_c_FAdd(m_Value(X), m_AnyZeroFP())) || Is(m_FSub(m_Value(X), m_AnyZeroFP()));
  if (!IsNeutral && isa<FPMathOperator>(I) && I.hasAllowReassoc())
    IsNeutral = Is(m_FSub(m_FPOne(), m_FSub(m_FPOne(), m_Value(X)))) ||
                Is(m_c_FAdd(m_FNeg(m_FSub(m_FPOne(), m_Value(X))), m_FPOne()));
  return IsNeutral && X != &I ? X : nullptr; // it reads itself where nobody comes
}

/// LLVM takes arithmetic for undefined that has one of these flags and such a constant, and with a
/// branch on it all that the shader writes.
static void allowSpecialValues(Instruction &I) {
  if (!isa<BinaryOperator>(I) || !isa<FPMathOperator>(I))
    return;
  I.setHasNoNaNs(false);
  I.setHasNoInfs(false);
}

/// A vector that gets an element which it doesn't have stays as it is, and an element that it
/// doesn't have is 0. LLVM would take both for undefined.
static Value *foldElement(Instruction &I) {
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

/// For each comparison LLVM's combiner, which comes next, visits all readers of the left operand.
static void putMuchReadValueOnTheRight(Instruction &I) {
  constexpr unsigned ManyReaders = 1000;
  auto *Compare = dyn_cast<ICmpInst>(&I);
  if (Compare && !isa<Constant>(Compare->getOperand(0)) && !isa<Constant>(Compare->getOperand(1)) &&
      Compare->getOperand(0)->hasNUsesOrMore(ManyReaders))
    Compare->swapOperands();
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
      Value *Value = foldElement(I);
      if (!Value)
        Value = foldInstruction(I, DL);
      if (!Value)
        Value = foldNeutral(I);
      if (!Value)
        return;
      for (User *U : I.users())
        Readers.push_back(cast<Instruction>(U));
      I.replaceAllUsesWith(Value); // dead-code removal takes the instruction away
      Changed = true;
    };
    for (Instruction &I : instructions(F)) {
      allowSpecialValues(I);
      Fold(I);
    }
    while (!Readers.empty())
      Fold(*Readers.pop_back_val());
    Changed |= defineMissingValues(F); // also those that a loop only hands on
    for (Instruction &I : instructions(F)) {
      keepOrder(I);
      putMuchReadValueOnTheRight(I);
    }
    return Changed;
  }
};

} // namespace

char GpuConstantPropagation::ID = 0;
static PassEntry<GpuConstantPropagation> Entry("gpu-constprop",
                                               "Fold constants as the GPU computes them");

FunctionPass *createGpuConstantPropagationPass() { return new GpuConstantPropagation(); }

} // namespace zgpu
