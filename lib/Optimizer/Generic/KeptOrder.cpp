//===- KeptOrder.cpp - Arithmetic that stays as the shader has it ---------===//
//
// LLVM's combiner and our own passes regroup what has the flag `reassoc`. Sums and products of
// floats may, unless one function knows why not: extreme numbers and quotients of extreme values,
// which only fit together in their order, and blends, where a value that isn't chosen may be much
// larger than the one that is. Halves never have room for another order: bright pixels would be
// infinite before they have their weight, and highlights 0.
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
  constexpr double LargeForHalf = 65504, SmallForHalf = 1.0 / (1 << 14);
  if (LargestSum > LargestTerm || (Largest <= LargeForHalf && Smallest >= SmallForHalf))
    return LargestSum > LargestTerm;
  const fltSemantics &Format = Product.getType()->getScalarType()->getFltSemantics();
  return Largest > APFloat::getLargest(Format).convertToDouble() ||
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

/// `hit ? near : far` is a branch at first.
static bool joinsTwoSides(const Value *V) {
  auto *Phi = dyn_cast<PHINode>(V);
  const BasicBlock *Fork = Phi ? Phi->getIncomingBlock(0)->getSinglePredecessor() : nullptr;
  return Fork && all_of(Phi->blocks(), [&](const BasicBlock *Side) {
           return Side->getSinglePredecessor() == Fork;
         });
}

/// Does V choose among values, or round one, as float(int(x)) does?
static bool choosesOrRounds(const Value *V) {
  switch (getIntrinsicID(V)) {
  case Intrinsic::zgpu_min:
  case Intrinsic::zgpu_max:
  case Intrinsic::zgpu_clamp:
  case Intrinsic::zgpu_absneg:
  case Intrinsic::zgpu_floor:
  case Intrinsic::zgpu_fceil:
  case Intrinsic::zgpu_trunc:
  case Intrinsic::zgpu_roundne:
    return true;
  default: // an integer made of a float is frozen
    return isa<SelectInst, FPToSIInst, FPToUIInst, FreezeInst, SIToFPInst, UIToFPInst>(V) ||
           joinsTwoSides(V);
  }
}

/// Each use of a uniform or a buffer has a load of its own at first.
static bool isSame(const Value *A, const Value *B) {
  auto *First = dyn_cast<LoadInst>(A), *Second = dyn_cast<LoadInst>(B);
  return A == B || (First && Second && First->getPointerOperand() == Second->getPointerOperand());
}

/// Is V chosen or rounded from X, or from a sum with it? Then it is mostly X itself, or near it.
static bool isNear(const Value *V, const Value *X) {
  constexpr unsigned MostValues = 8;
  if (!choosesOrRounds(V))
    return false;
  SmallVector<const Value *, MostValues> Values = {V};
  for (unsigned N = 0; N != Values.size() && N != MostValues; ++N) {
    if (isSame(Values[N], X))
      return true;
    auto *Made = dyn_cast<Instruction>(Values[N]);
    if (Made && (choosesOrRounds(Made) || isAddOrSub(*Made)))
      Values.append(Made->value_op_begin(), Made->value_op_end());
  }
  return false;
}

/// Is it what is left of x: x - x * w, or x - max(x, y), which mostly is 0? It may be negated.
static bool isRest(const Value *V) {
  const Value *X, *Y;
  auto IsOf = [](const Value *Part, const Value *Whole) {
    const Value *A, *B;
    return isNear(Part, Whole) ||
           (match(Part, m_FMul(m_Value(A), m_Value(B))) && (isSame(A, Whole) || isSame(B, Whole)));
  };
  return match(V, m_FSub(m_Value(X), m_Value(Y))) && (IsOf(Y, X) || IsOf(X, Y));
}

/// Is it 1 - w? Translators also write w * -1 + 1, and some authors -(w - 1).
static bool isOneWithout(const Value *V) {
  const Value *W;
  return match(V, m_FSub(m_FPOne(), m_Value())) || match(V, m_FNeg(m_FSub(m_Value(), m_FPOne()))) ||
         (match(V, m_c_FAdd(m_Value(W), m_FPOne())) &&
          (match(W, m_FNeg(m_Value())) || match(W, m_c_FMul(m_Value(), m_SpecificFP(-1)))));
}

/// Is V such a rest, or a product or quotient with one or with a factor 1 - w?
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

/// What V is divided by last; null when that or what is divided is a number, or nothing is.
static const Value *getDivisor(const Value *V) {
  const Value *X, *Y;
  match(V, m_FNeg(m_Value(V)));
  return match(V, m_FDiv(m_Value(X), m_Value(Y))) && !isa<Constant>(X) && !isa<Constant>(Y)
             ? Y
             : nullptr;
}

/// How often is something divided in a row of products and quotients?
static unsigned countDivisors(const Value *V, unsigned Depth = 0) {
  constexpr unsigned Deepest = 8;
  const Value *A, *B;
  if (Depth == Deepest)
    return 0;
  if (match(V, m_FMul(m_Value(A), m_Value(B))))
    return countDivisors(A, Depth + 1) + countDivisors(B, Depth + 1);
  return getDivisor(V) ? 1 + countDivisors(cast<User>(V)->getOperand(0), Depth + 1) : 0;
}

/// LLVM makes a * c / b of a / b * c, and a / (b * b) of a / b / b. The new product can be infinite
/// or 0 although each step of the shader fits into a float. Where several divisors are joined, each
/// saves a reciprocal: lights are full of them, and theirs aren't extreme.
static bool readsQuotient(const Instruction &Product) {
  const Value *A = Product.getOperand(0), *B = Product.getOperand(1);
  if (Product.getOpcode() == Instruction::FDiv)
    return getDivisor(A) == B;
  if (isa<Constant>(A) || isa<Constant>(B) || !getDivisor(A) == !getDivisor(B))
    return false;
  const Value *Whole = &Product;
  while (Whole->hasOneUse() && (match(Whole->user_back(), m_FMul(m_Value(), m_Value())) ||
                                match(Whole->user_back(), m_FDiv(m_Specific(Whole), m_Value()))))
    Whole = Whole->user_back();
  return countDivisors(Whole) == 1;
}

/// LLVM computes in halves what reads and gives only halves, with what I allows. Other readers may
/// be gone by then, and a row of numbers is one: (x * 0.5) * 640.0 is x * 320.0.
static bool becomesHalf(const Instruction &I) {
  constexpr unsigned MostValues = 8;
  auto IsHalf = [](const Value *V) { return V->getType()->getScalarType()->isHalfTy(); };
  if (none_of(I.users(), [&](const User *U) { return isa<FPTruncInst>(U) && IsHalf(U); }))
    return false;
  SmallVector<const Value *, MostValues> Values(I.value_op_begin(), I.value_op_end());
  for (unsigned N = 0; N != Values.size() && N != MostValues; ++N) {
    auto *Made = dyn_cast<Instruction>(Values[N]);
    if (Made && isa<BinaryOperator, UnaryOperator>(Made))
      Values.append(Made->value_op_begin(), Made->value_op_end());
    else if (Made ? !isa<FPExtInst>(Made) || !IsHalf(Made->getOperand(0))
                  : !isa<Constant>(Values[N]))
      return false;
  }
  return true;
}

/// Does I give the same in each order, but for its last digits? All that isn't known to do so keeps
/// the order that its author has seen the results of.
static bool isSafeInEachOrder(const Instruction &I) {
  if (I.getType()->getScalarType()->isHalfTy() || becomesHalf(I))
    return false; // an infinity or a 0 is never far from a half
  switch (I.getOpcode()) {
  case Instruction::FAdd:
  case Instruction::FSub:
    return !isBlend(I) && !addsToBlend(I) && !readsPreciseSum(I) && !negatesKept(I);
  case Instruction::FMul:
  case Instruction::FDiv:
    return !hasExtremeNumbers(I) && !readsQuotient(I);
  case Instruction::FNeg:
    return !negatesKept(I);
  default:
    return true; // a multiply-add has all it needs
  }
}

void keepOrder(Instruction &I) {
  const bool IsArithmetic =
      isa<BinaryOperator, UnaryOperator>(I) || getIntrinsicID(&I) == Intrinsic::zgpu_mad;
  if (IsArithmetic && isa<FPMathOperator>(I) && I.hasAllowReassoc() && !isSafeInEachOrder(I))
    I.setHasAllowReassoc(false);
}

} // namespace zgpu
