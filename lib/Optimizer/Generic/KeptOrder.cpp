//===- KeptOrder.cpp - Arithmetic that stays as the shader has it ---------===//
//
// LLVM's combiner and our own passes regroup what has the flag `reassoc`. Halves have no room for
// that: in nearly each other order, some shader's bright pixels are infinite before they have their
// weight, its highlights are 0, or differences of its positions lose their digits. Few shaders are
// slower for that. Floats have room for all but extreme numbers.
//
//===----------------------------------------------------------------------===//

#include "Optimizer/Generic/KeptOrder.h"
#include "Foundation/Intrinsics.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Operator.h"
#include "llvm/IR/PatternMatch.h"
#include <cmath>

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

/// Is it a half or a number, or may LLVM find out that it is one?
static bool isNarrow(const Value *V) {
  if (auto *Load = dyn_cast<LoadInst>(V))
    return Load->getPointerAddressSpace() == 0; // a variable of the shader
  return isa<FPExtInst, Constant, SelectInst>(V);
}

/// LLVM computes with halves, too, what is made of them and what is only converted into one. Other
/// readers may go before it looks.
static bool isHalf(const Instruction &I) {
  return I.getType()->getScalarType()->isHalfTy() ||
         any_of(I.users(), [](const User *U) { return isa<FPTruncInst>(U); }) ||
         all_of(I.operands(), isNarrow);
}

/// LLVM makes x * (k * l) of x * k * l, and x * l + k * l of (x + k) * l. Are such numbers infinite
/// or 0 for a float?
static bool hasExtremeNumbers(const Instruction &Product) {
  constexpr unsigned MostFactors = 8;
  double Largest = 1, Smallest = 1; // of all products of some of the numbers
  double LargestSum = 0;
  bool IsDivisor = false;
  const Value *V = &Product;
  for (unsigned N = 0; N != MostFactors; ++N) {
    Value *Next;
    const APFloat *K;
    const bool IsInverse = match(V, m_FDiv(m_APFloat(K), m_Value(Next)));
    if (IsInverse || match(V, m_c_FMul(m_Value(Next), m_APFloat(K))) ||
        match(V, m_FDiv(m_Value(Next), m_APFloat(K)))) {
      const bool Divides = !IsInverse && cast<Operator>(V)->getOpcode() == Instruction::FDiv;
      const double Number = std::fabs(K->convertToDouble());
      const double Factor = Divides != IsDivisor ? 1 / Number : Number;
      (Factor > 1 ? Largest : Smallest) *= Factor;
      IsDivisor = IsDivisor != IsInverse;
    } else if (!IsDivisor && (match(V, m_c_FAdd(m_Value(Next), m_APFloat(K))) ||
                              match(V, m_FSub(m_Value(Next), m_APFloat(K))) ||
                              match(V, m_FSub(m_APFloat(K), m_Value(Next))))) {
      LargestSum = std::max(LargestSum, std::fabs(K->convertToDouble()) * Largest);
    } else if (!match(V, m_FNeg(m_Value(Next)))) {
      break;
    }
    V = Next;
  }
  const fltSemantics &Format = Product.getType()->getScalarType()->getFltSemantics();
  return std::max(Largest, LargestSum) > APFloat::getLargest(Format).convertToDouble() ||
         Smallest < APFloat::getSmallestNormalized(Format).convertToDouble();
}

/// LLVM makes (-x) * y of -(x * y), with what the negation allows.
static bool negatesKept(const Instruction &I) {
  Value *V;
  if (!match(&I, m_FNeg(m_Value(V))))
    return false;
  auto *Negated = dyn_cast<BinaryOperator>(V);
  return Negated && !Negated->hasAllowReassoc();
}

/// LLVM makes x + w * (y - x) of x * (1 - w) + y * w. When w is 1 and x is much larger than y, that
/// is 0 in place of y: shaders choose so between a distance and what stands for none. Multiply-adds
/// are as fast: x - x * w + y * w.
static bool keepBlend(Instruction &I) {
  Value *W, *X, *Y;
  Instruction *Rest;
  if (!match(&I, m_c_FAdd(m_CombineAnd(m_c_FMul(m_Value(X), m_FSub(m_FPOne(), m_Value(W))),
                                       m_Instruction(Rest)),
                          m_c_FMul(m_Value(Y), m_Deferred(W)))))
    return false;
  const APFloat *First, *Second;
  if (match(X, m_APFloat(First)) && match(Y, m_APFloat(Second))) {
    const double Ratio = std::fabs(First->convertToDouble() / Second->convertToDouble());
    return Ratio > 1024 || Ratio < 1.0 / 1024;
  }
  if (I.getType()->isFloatTy() && Rest->hasOneUse()) {
    IRBuilder<> B(Rest);
    Rest->setHasAllowReassoc(false);
    B.setFastMathFlags(Rest->getFastMathFlags());
    Function *Mad = Intrinsic::getDeclaration(I.getModule(), Intrinsic::zgpu_mad, I.getType());
    Rest->replaceAllUsesWith(B.CreateCall(Mad, {B.CreateFNeg(X), W, X}));
  }
  return true;
}

void keepOrder(Instruction &I) {
  const bool IsSum = getIntrinsicID(&I) == Intrinsic::zgpu_mad;
  if (!isa<FPMathOperator>(I) || !I.hasAllowReassoc() ||
      (!isa<BinaryOperator, UnaryOperator>(I) && !IsSum))
    return;
  const bool IsProduct = I.getOpcode() == Instruction::FMul || I.getOpcode() == Instruction::FDiv;
  if (isHalf(I) || negatesKept(I) || keepBlend(I) || (IsProduct && hasExtremeNumbers(I)))
    I.setHasAllowReassoc(false);
}

} // namespace zgpu
