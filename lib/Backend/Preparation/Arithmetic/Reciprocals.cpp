//===- Reciprocals.cpp - Divisions, signs and conversions of floats -------===//
//
//   fdiv %x, %y           =>   fmul %x, (rcp(%y))
//   fdiv %x, (sqrt %y)    =>   fmul %x, (rsq(%y))         when it may be contracted
//   fdiv 0.5, (a + b)     =>   rcp((a + b) * 2.0)         on chips that double a sum for nothing
//   fsub -0.0, %x         =>   absneg(%x, 1)
//   fadd %x, -0.0         =>   %x
//   float(%n + 2) + 1.0   =>   float(%n) + 3.0            for small numbers
//
// So the product can become part of a sum, and the reciprocal part of the preamble.
//
//===----------------------------------------------------------------------===//

#include "Analysis/KnownBits.h"
#include "Backend/Preparation/Arithmetic/ZGPUOptimize.h"
#include "Backend/Preparation/ZGPUBreakComplexExprUtils.h"
#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

/// What absneg does with its operand
enum SignMode { FlipSign = 1, SetSign = 2 };

static Value *call(IRBuilderBase &B, unsigned ID, ArrayRef<Value *> Arguments) {
  Module *M = B.GetInsertBlock()->getModule();
  return B.CreateCall(Intrinsic::getDeclaration(M, ID, Arguments[0]->getType()), Arguments);
}

/// What the divisor is multiplied with when the numerator goes into it; null for most numbers. Not
/// for 2: half of the smallest divisors is flushed to 0.
static Constant *getScaleOfDivisor(const Instruction &Division) {
  auto *Numerator = dyn_cast<ConstantFP>(Division.getOperand(0));
  if (!Numerator || !Division.getType()->isFloatTy() ||
      !getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_ADD_MUL2))
    return nullptr;
  const APFloat Size = abs(Numerator->getValueAPF());
  APFloat Inverse(0.0f);
  if (!Size.isExactlyValue(0.5))
    return nullptr;
  Numerator->getValueAPF().getExactInverse(&Inverse);
  return ConstantFP::get(Division.getContext(), Inverse);
}

Value *ZGPUOptimize::optimizeFDiv(Instruction &I, Builder &B) {
  Value *X = I.getOperand(0), *Y = I.getOperand(1), *Root;
  if (!I.getType()->isFloatTy() && !I.getType()->isHalfTy())
    return nullptr; // selection divides doubles in steps
  if (Constant *Scale = getScaleOfDivisor(I))
    return B.CreateFDiv(ConstantFP::get(I.getType(), 1.0), B.CreateFMul(Y, Scale));
  if (KeepsFloatDivisions)
    return nullptr;
  if (match(X, m_SpecificFP(-1.0)))
    return call(B, Intrinsic::zgpu_rcp, call(B, Intrinsic::zgpu_absneg, {Y, B.getInt32(FlipSign)}));
  const bool IsByRoot =
      I.hasAllowContract() && match(Y, m_Intrinsic<Intrinsic::sqrt>(m_Value(Root)));
  Value *Inverse = IsByRoot ? call(B, Intrinsic::zgpu_rsq, Root) : call(B, Intrinsic::zgpu_rcp, Y);
  return match(X, m_FPOne()) ? Inverse : B.CreateFMul(X, Inverse);
}

/// Neighbours in a row of numbers share a conversion. Floats know all numbers of 24 bits.
Value *ZGPUOptimize::optimizeIToFP(Instruction &I, Builder &B) {
  constexpr unsigned ExactBits = 24;
  Value *X;
  const APInt *Step;
  if (!I.getType()->isFloatTy() ||
      !match(I.getOperand(0), m_OneUse(m_Add(m_Value(X), m_APInt(Step)))) || isa<Constant>(X))
    return nullptr;
  const DataLayout &DL = I.getModule()->getDataLayout();
  const unsigned Width = Step->getBitWidth();
  auto IsExact = [&](const APInt &Highest) {
    return Highest.getActiveBits() <= std::min(ExactBits, Width - 1);
  };
  bool Overflows = false;
  const APInt Highest = gpuKnownBits(X, DL).getMaxValue().uadd_ov(*Step, Overflows);
  if (Overflows || !IsExact(Highest))
    return nullptr;
  FastMathFlags Flags;
  Flags.setAllowReassoc();
  B.setFastMathFlags(Flags);
  return B.CreateFAdd(B.CreateUIToFP(X, I.getType()),
                      ConstantFP::get(I.getType(), double(Step->getZExtValue())));
}

/// Only denormals see the difference, and arithmetic flushes them.
Value *ZGPUOptimize::optimizeFAdd(Instruction &I, Builder &B) {
  Value *X = I.getOperand(0), *Zero = I.getOperand(1), *Inner;
  const APFloat *First, *Second;
  if (I.hasAllowReassoc() && match(Zero, m_APFloat(Second)) &&
      match(X, m_OneUse(m_FAdd(m_Value(Inner), m_APFloat(First)))) &&
      cast<Instruction>(X)->hasAllowReassoc())
    return B.CreateFAdd(Inner, ConstantFP::get(I.getType(), *First + *Second));
  const bool AddsNothing =
      match(Zero, m_NegZeroFP()) || (match(Zero, m_PosZeroFP()) && I.hasNoSignedZeros());
  return AddsNothing && (isFloatArithmetic(X) || all_of(I.users(), isFloatArithmetic)) ? X
                                                                                       : nullptr;
}

Value *ZGPUOptimize::optimizeFSub(Instruction &I, Builder &B) {
  Value *X = I.getOperand(1), *Inner;
  if (!match(I.getOperand(0), m_NegZeroFP()))
    return nullptr;
  if (match(X, m_FAbs(m_Value(Inner))))
    return call(B, Intrinsic::zgpu_absneg, {Inner, B.getInt32(SetSign)});
  return call(B, Intrinsic::zgpu_absneg, {X, B.getInt32(FlipSign)});
}

} // namespace zgpu
