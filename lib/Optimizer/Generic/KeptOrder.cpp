//===- KeptOrder.cpp - Arithmetic that stays as the shader has it ---------===//
//
// LLVM's combiner and our own passes regroup what has the flag `reassoc`. Halves have no room for
// that: in nearly each other order, some shader's bright pixels are infinite before they have their
// weight, its highlights are 0, or differences of its positions lose their digits. Few shaders are
// slower for that. Floats have room for all but extreme numbers.
//
//===----------------------------------------------------------------------===//

#include "Optimizer/Generic/KeptOrder.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Operator.h"
#include "llvm/IR/PatternMatch.h"
#include <cmath>

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

/// LLVM computes with halves, too, what is made of halves and numbers and what is only converted
/// into one. It looks when it has folded other operands and readers.
static bool isHalf(const Instruction &I) {
  return I.getType()->getScalarType()->isHalfTy() ||
         any_of(I.users(), [](const User *U) { return isa<FPTruncInst>(U); }) ||
         any_of(I.operands(), [](const Value *V) { return isa<FPExtInst>(V); });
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

void keepOrder(Instruction &I) {
  if (!isa<BinaryOperator, UnaryOperator>(I) || !isa<FPMathOperator>(I) || !I.hasAllowReassoc())
    return;
  const bool IsProduct = I.getOpcode() == Instruction::FMul || I.getOpcode() == Instruction::FDiv;
  if (isHalf(I) || negatesKept(I) || (IsProduct && hasExtremeNumbers(I)))
    I.setHasAllowReassoc(false);
}

} // namespace zgpu
