//===- KeptOrder.cpp - Arithmetic that stays as the shader has it ---------===//
//
// LLVM's combiner and our own passes regroup what has the flag `reassoc`. Halves have no room for
// that: in nearly each other order, some shader's bright pixels are infinite before they have their
// weight, its highlights are 0, or differences of its positions lose their digits. Few shaders are
// slower for that. Floats have room for all but extreme numbers and blends, where a value that
// isn't chosen may be much larger than the one that is.
//
//===----------------------------------------------------------------------===//

#include "Optimizer/Generic/KeptOrder.h"
#include "Foundation/Intrinsics.h"
#include "Optimizer/Support/FastMath.h"
#include "llvm/IR/Instructions.h"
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

/// Beside larger numbers, small ones lose more than a few digits.
constexpr double LargestTerm = 1024;

/// LLVM makes x * (k * l) of x * k * l, and x * l + k * l of (x + k) * l. Are such numbers infinite
/// or 0 for a float, or sums so large that what is added is lost?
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
  return LargestSum > LargestTerm || Largest > APFloat::getLargest(Format).convertToDouble() ||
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

/// Is it x - x * w?
static bool isRest(const Value *V) {
  Value *X;
  return match(V, m_FSub(m_Value(X), m_c_FMul(m_Deferred(X), m_Value())));
}

/// Is it 1 - w? Translators also write w * -1 + 1, and some authors -(w - 1).
static bool isOneWithout(const Value *V) {
  const Value *W;
  return match(V, m_FSub(m_FPOne(), m_Value())) || match(V, m_FNeg(m_FSub(m_Value(), m_FPOne()))) ||
         (match(V, m_c_FAdd(m_Value(W), m_FPOne())) &&
          (match(W, m_FNeg(m_Value())) || match(W, m_c_FMul(m_Value(), m_SpecificFP(-1)))));
}

/// Is V x - x * w, or a product or quotient with a factor 1 - w?
static bool hasRest(const Value *V) {
  constexpr unsigned MostFactors = 8;
  SmallVector<const Value *, MostFactors> Factors = {V};
  for (unsigned N = 0; N != Factors.size() && N != MostFactors; ++N) {
    const Value *A, *B;
    if (isRest(Factors[N]) || (N && isOneWithout(Factors[N])))
      return true;
    if (match(Factors[N], m_FMul(m_Value(A), m_Value(B))))
      Factors.append({A, B});
    else if (match(Factors[N], m_FNeg(m_Value(A))) ||
             match(Factors[N], m_FDiv(m_Value(A), m_Value())))
      Factors.push_back(A);
  }
  return false;
}

/// Shaders choose between a distance and what stands for none: far * (1 - hit) + near * hit. LLVM
/// would make far + hit * (near - far) of that, which is 0 when far is much larger.
static bool isBlend(const Instruction &I) {
  if (!isAddOrSub(I))
    return false;
  const APFloat *First, *Second;
  if (match(&I,
            m_FAdd(m_c_FMul(m_APFloat(First), m_Value()), m_c_FMul(m_APFloat(Second), m_Value()))))
    return std::max(std::fabs(First->convertToDouble()), std::fabs(Second->convertToDouble())) >
           LargestTerm;
  return isRest(&I) || any_of(I.operands(), hasRest);
}

/// LLVM makes (x + z) - (y + v) of ((x - y) + z) - v, with what the outer sum allows.
static bool addsToBlend(const Instruction &I) {
  auto IsBlend = [](const Value *V) {
    match(V, m_FNeg(m_Value(V)));
    return isa<Instruction>(V) && isBlend(cast<Instruction>(*V));
  };
  return isAddOrSub(I) && any_of(I.operands(), IsBlend);
}

/// LLVM takes apart what goes into a sum, with what the sum allows. A precise value stays whole.
static bool readsPreciseSum(const Instruction &I) {
  constexpr unsigned MostValues = 8;
  if (!isAddOrSub(I))
    return false;
  SmallVector<const Value *, MostValues> Values = {&I};
  for (unsigned N = 0; N != Values.size() && N != MostValues; ++N) {
    auto *Read = dyn_cast<Instruction>(Values[N]);
    if (!Read || !isa<BinaryOperator, UnaryOperator>(Read) || !isa<FPMathOperator>(Read))
      continue;
    if (isAddOrSub(*Read) && !Read->hasAllowReassoc() && !Read->hasAllowContract())
      return true;
    Values.append(Read->value_op_begin(), Read->value_op_end());
  }
  return false;
}

void keepOrder(Instruction &I) {
  const bool IsSum = getIntrinsicID(&I) == Intrinsic::zgpu_mad;
  if (!isa<FPMathOperator>(I) || !I.hasAllowReassoc() ||
      (!isa<BinaryOperator, UnaryOperator>(I) && !IsSum))
    return;
  const bool IsProduct = I.getOpcode() == Instruction::FMul || I.getOpcode() == Instruction::FDiv;
  if (isHalf(I) || negatesKept(I) || isBlend(I) || addsToBlend(I) || readsPreciseSum(I) ||
      (IsProduct && hasExtremeNumbers(I)))
    I.setHasAllowReassoc(false);
}

} // namespace zgpu
