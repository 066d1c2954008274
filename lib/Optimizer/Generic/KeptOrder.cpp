//===- KeptOrder.cpp - Arithmetic that stays as the shader has it ---------===//
//
// LLVM's combiner and our own passes regroup what has the flag `reassoc`. It goes where they would
//   1. join factors: x * 500.0 / 1000.0 * y, x / y * z, -(x * y * z);
//   2. take out a weight: x * 0.1 + y * 0.1;
//   3. move a term into a difference of large numbers: x - 1000.0 + y, (x - 1000.0) * 0.3;
//   4. join the two ends of a blend: x * (1.0 - t) + y * t.
// All else may be regrouped: it makes shaders faster.
//
//===----------------------------------------------------------------------===//

#include "Optimizer/Generic/KeptOrder.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/PatternMatch.h"
#include <cmath>

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

static bool isSum(const Instruction &I) {
  return I.getOpcode() == Instruction::FAdd || I.getOpcode() == Instruction::FSub;
}

static bool isProduct(const Instruction &I) {
  return I.getOpcode() == Instruction::FMul || I.getOpcode() == Instruction::FDiv;
}

namespace {

/// What a product, quotient or row of these is made of.
struct Factors {
  double Largest = 1, Smallest = 1; // of all products of some of the numbers
  unsigned NumVariables = 0;
  unsigned NumDivisors = 0; // among the variables
};

} // namespace

/// Behind the first variable only halves are looked for: floats have room for the other numbers.
static Factors getFactors(Instruction &Product, bool OfHalves) {
  constexpr unsigned MostFactors = 8;
  Factors All;
  double LargestSum = 0;
  SmallVector<std::pair<Value *, bool>, 2 *MostFactors> Parts = {{&Product, /*IsDivisor=*/false}};
  unsigned N = 0;
  for (; N != Parts.size() && N != MostFactors; ++N) {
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
    } else if (match(V, m_FPExt(m_Value(Next))) || match(V, m_FPTrunc(m_Value(Next)))) {
      Parts.push_back({Next, IsDivisor});
    } else if (OfHalves && match(V, m_FMul(m_Value(Next), m_Value(Other)))) {
      Parts.append({{Next, IsDivisor}, {Other, IsDivisor}});
    } else if (OfHalves && match(V, m_FDiv(m_Value(Next), m_Value(Other)))) {
      Parts.append({{Next, IsDivisor}, {Other, !IsDivisor}});
    } else {
      ++All.NumVariables;
      All.NumDivisors += IsDivisor;
    }
  }
  All.NumVariables += Parts.size() - N; // what wasn't looked at
  All.Largest = std::max(All.Largest, LargestSum);
  return All;
}

/// LLVM makes x * k + l * k of (x + l) * k, and x * (k * l) of x * k * l, also with variables
/// between the numbers. The order of the shader must stay when such numbers may become infinite or
/// 0 together, as halves above all: what it computes may be as small or large as it likes.
static bool dependsOnOrderOfFactors(BinaryOperator &I) {
  // Without its weight, a product grows by less than medium precision leaves free above 2^14.
  constexpr double SmallWeight = 1.0 / 64, SmallWeightOfProduct = 1.0 / 4;
  if (!isProduct(I))
    return false;
  // LLVM computes with halves, too, what is only converted into one.
  const Instruction *Reader = I.hasOneUse() ? dyn_cast<FPTruncInst>(I.user_back()) : nullptr;
  const fltSemantics &Format =
      (Reader ? Reader : &I)->getType()->getScalarType()->getFltSemantics();
  const bool IsHalf = &Format == &APFloat::IEEEhalf();
  if (!IsHalf && none_of(I.operands(), [](const Value *V) { return isa<Constant>(V); }))
    return false;
  const Factors All = getFactors(I, IsHalf);
  // 500 / 1000 * 800 isn't 400000 / 1000. Weights such as 0.25 may move.
  const bool IsProduct = All.NumVariables - All.NumDivisors > 1;
  const bool HasOnlyWeights =
      All.Largest == 1 && All.Smallest >= (IsProduct ? SmallWeightOfProduct : SmallWeight);
  // Of a float that becomes a half, nobody knows yet what else it is made of.
  const bool MayLeaveHalves = IsHalf && All.NumVariables > (HasOnlyWeights && !Reader ? 2 : 1);
  return MayLeaveHalves || All.Largest > APFloat::getLargest(Format).convertToDouble() ||
         All.Smallest < APFloat::getSmallestNormalized(Format).convertToDouble();
}

/// LLVM makes (x + y) * k of x * k + y * k. As a half, x + y may be infinite when k is small:
/// bright pixels of which each has its weight. Products that are added cost no more than the sum.
static bool addsWeighted(const BinaryOperator &Sum) {
  auto *First = dyn_cast<BinaryOperator>(Sum.getOperand(0));
  auto *Second = dyn_cast<BinaryOperator>(Sum.getOperand(1));
  if (!First || !Second || First->getOpcode() != Second->getOpcode() || !isProduct(*First))
    return false;
  const bool Divides = First->getOpcode() == Instruction::FDiv;
  return any_of(drop_begin(First->operands(), Divides), [&](Value *Weight) {
    const APFloat *K;
    const bool IsLarge =
        match(Weight, m_APFloat(K)) && (std::fabs(K->convertToDouble()) >= 1) != Divides;
    return !IsLarge && is_contained(drop_begin(Second->operands(), Divides), Weight);
  });
}

/// LLVM makes x + (y - x) * t of x * (1.0 - t) + y * t, which is what mix() means. When x is bright
/// and y dark, the half y - x has no digits of y left, and mix(x, y, 1.0) isn't y.
static bool isBlend(BinaryOperator &Sum) {
  Value *T;
  return match(&Sum, m_c_FAdd(m_c_FMul(m_Value(), m_FSub(m_FPOne(), m_Value(T))),
                              m_c_FMul(m_Value(), m_Deferred(T))));
}

/// LLVM makes (-x) * y of -(x * y), with what the negation allows.
static bool negatesKept(Instruction &I) {
  Value *V;
  if (!match(&I, m_FNeg(m_Value(V))))
    return false;
  auto *Negated = dyn_cast<BinaryOperator>(V);
  return Negated && !Negated->hasAllowReassoc();
}

/// V adds a number to Other or subtracts one of them from the other.
static bool addsNumber(Value *V, Value *&Other, const APFloat *&Number) {
  return match(V, m_c_FAdd(m_Value(Other), m_APFloat(Number))) ||
         match(V, m_FSub(m_Value(Other), m_APFloat(Number))) ||
         match(V, m_FSub(m_APFloat(Number), m_Value(Other)));
}

/// Does a half lose digits of the smaller number when both are joined?
static bool areFarApart(APFloat K, const APFloat &L) {
  constexpr double Far = 32;
  const double A = std::fabs(K.convertToDouble()), B = std::fabs(L.convertToDouble());
  APFloat Difference = K;
  return std::max(A, B) > Far * std::min(A, B) &&
         (K.add(L, APFloat::rmNearestTiesToEven) != APFloat::opOK ||
          Difference.subtract(L, APFloat::rmNearestTiesToEven) != APFloat::opOK);
}

/// Numbers from here on take digits away from halves between them and 1.
static constexpr double LargeNumber = 16;

/// LLVM takes a sum apart when the product or difference that reads it allows that.
static bool isKeptSum(const Value *V) {
  auto *I = dyn_cast<BinaryOperator>(V);
  return I && isSum(*I) && !I->hasAllowReassoc();
}

/// x - y or x - 1000.0, which may be exact: both come from outside, not out of roundings.
static bool isExactDifference(Value *V) {
  auto *I = dyn_cast<BinaryOperator>(V);
  if (!I || !isSum(*I))
    return false;
  Value *Other;
  const APFloat *K;
  if (addsNumber(I, Other, K))
    return std::fabs(K->convertToDouble()) >= LargeNumber && !isa<BinaryOperator>(Other);
  return I->getOpcode() == Instruction::FSub && !isa<BinaryOperator>(I->getOperand(0)) &&
         !isa<BinaryOperator>(I->getOperand(1));
}

/// In y + y + y, LLVM would join the numbers of y with 3: those of x * 0.004 * 0.0005, or a large
/// one.
static bool hasOwnNumbers(const Value *V) {
  constexpr double TooLarge = 4096; // for a sum of 16
  auto *I = dyn_cast<BinaryOperator>(V);
  const APFloat *K, *L;
  Value *X;
  return I && match(I, m_c_FMul(m_Value(X), m_APFloat(K))) &&
         (std::fabs(K->convertToDouble()) >= TooLarge ||
          (!I->hasAllowReassoc() && match(X, m_c_FMul(m_Value(), m_APFloat(L)))));
}

/// Large halves may be near each other. What is left of them is lost when somebody makes
///   x - (y + z) of x - y - z, and (x + z) - (y + w) of x - y + z - w;
///   x - 999.7 of x - 1000.0 + 0.3;
///   x * 0.3 - 300.0 of (x - 1000.0) * 0.3.
static bool losesDigits(BinaryOperator &I) {
  Value *Inner;
  const APFloat *K, *L;
  if (isSum(I))
    return any_of(I.operands(), isExactDifference) || any_of(I.operands(), hasOwnNumbers) ||
           (I.getOpcode() == Instruction::FSub && isKeptSum(I.getOperand(0))) ||
           (addsNumber(&I, Inner, K) && addsNumber(Inner, Inner, L) && areFarApart(*K, *L));
  if (!match(&I, m_c_FMul(m_Value(Inner), m_APFloat(K))) &&
      !match(&I, m_FDiv(m_Value(Inner), m_APFloat(K))))
    return false;
  return isKeptSum(Inner) || (!K->getExactInverse(nullptr) && addsNumber(Inner, Inner, L) &&
                              std::fabs(L->convertToDouble()) >= LargeNumber);
}

void keepOrder(Instruction &I) {
  if (!isa<BinaryOperator, UnaryOperator>(I) || !isa<FPMathOperator>(I) || !I.hasAllowReassoc())
    return;
  auto *Binary = dyn_cast<BinaryOperator>(&I);
  const bool IsHalf = I.getType()->getScalarType()->isHalfTy();
  if (negatesKept(I) || (Binary && dependsOnOrderOfFactors(*Binary)) ||
      (Binary && IsHalf &&
       ((isSum(I) && (addsWeighted(*Binary) || isBlend(*Binary))) || losesDigits(*Binary))))
    I.setHasAllowReassoc(false);
}

} // namespace zgpu
