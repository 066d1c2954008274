//===- SquaredLengths.cpp - Lengths that nobody needs ---------------------===//
//
// The length of a vector takes a root, for which all that follows must wait. Shaders often want its
// square, or only compare it:
//
//   length(d) * length(d)            =>  dot(d, d)
//   length(d) < radius               =>  dot(d, d) < radius * abs(radius) + min(radius, tiny)
//   distance(p, a) < distance(p, b)  =>  dot(p - a, p - a) < dot(p - b, p - b)
//   normalize(normalize(v))          =>  normalize(v)
//
// Who reads a root that is compared would see one on the wrong side of its limit, so such a root
// has no other reader.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Scalar/Expressions.h"
#include "Optimizer/Scalar/Passes.h"
#include "Optimizer/Support/CallBuilder.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

static bool mayRegroupCall(const Value *V) {
  auto *Call = dyn_cast<CallInst>(V);
  return Call && Call->getType()->isFloatTy() && Call->hasAllowReassoc() &&
         Call->hasNoSignedZeros();
}

/// What V is the root of; null when it is none.
static Value *getSquare(const Value *V) {
  return getIntrinsicID(V) == Intrinsic::sqrt && mayRegroupCall(V)
             ? cast<CallInst>(V)->getArgOperand(0)
             : nullptr;
}

/// r * r, or k * r * r
static Value *multiplyRoots(BinaryOperator &Product) {
  if (!mayRegroup(Product))
    return nullptr;
  Value *Other;
  for (unsigned N : {0, 1}) {
    Value *Root = Product.getOperand(N), *Square = getSquare(Root);
    if (!Square)
      continue;
    if (Product.getOperand(1 - N) == Root)
      return Square;
    if (match(Product.getOperand(1 - N), m_OneUse(m_c_FMul(m_Specific(Root), m_Value(Other)))) &&
        mayRegroup(*cast<Instruction>(Product.getOperand(1 - N))))
      return IRBuilder<>(&Product).CreateFMulFMF(Square, Other, &Product);
  }
  return nullptr;
}

/// The square of Limit, or what is as far below 0 when Limit is. Null when that is too much or too
/// little for a float. In a variable, too, a limit may have no square, and still be more than 0: a
/// vector without any length must be below it.
static Value *squareLimit(Value *Limit, FCmpInst &Comparison) {
  const APFloat *Number;
  if (match(Limit, m_APFloat(Number))) {
    const APFloat Square = *Number * abs(*Number);
    return Number->isZero() || Square.isNormal() ? ConstantFP::get(Limit->getType(), Square)
                                                 : nullptr;
  }
  IRBuilder<> B(&Comparison);
  Type *Ty = Limit->getType();
  Constant *Tiny = ConstantFP::get(Ty, APFloat::getSmallestNormalized(Ty->getFltSemantics()));
  Value *Size = B.CreateUnaryIntrinsic(Intrinsic::fabs, Limit);
  Value *Least = createCall(B, Intrinsic::zgpu_min, {Ty}, {Limit, Tiny});
  return createCall(B, Intrinsic::zgpu_mad, {Ty}, {Limit, Size, Least});
}

/// The components of v when V is dot(v, v).
static SmallVector<Value *, 4> getComponents(Value *V) {
  auto *Sum = dyn_cast<Instruction>(V);
  if (!Sum || !isSum(*Sum) || !mayRegroup(*Sum))
    return {};
  FastMathFlags Flags;
  SmallVector<Value *, 4> Components;
  for (const Part &P : flatten(*Sum, Flags)) {
    Value *Component = P.V;
    if (P.IsNegated || (P.Factor ? P.V != P.Factor
                                 : !match(P.V, m_FMul(m_Value(Component), m_Deferred(Component)))))
      return {};
    Components.push_back(Component);
  }
  return Components;
}

/// A root of something below 0 is less than nothing and greater than nothing, but its square is.
static Value *getComparableSquare(Value *V) {
  Value *Square = V->hasOneUse() ? getSquare(V) : nullptr;
  return Square && (!getComponents(Square).empty() || CannotBeOrderedLessThanZero(Square, nullptr))
             ? Square
             : nullptr;
}

static bool compareSquares(FCmpInst &Comparison) {
  if (Comparison.isEquality())
    return false;
  Value *Squares[2];
  for (unsigned N : {0, 1})
    Squares[N] = getComparableSquare(Comparison.getOperand(N));
  if (!Squares[0] && !Squares[1])
    return false;
  for (unsigned N : {0, 1})
    if (!Squares[N] && !(Squares[N] = squareLimit(Comparison.getOperand(N), Comparison)))
      return false;
  for (unsigned N : {0, 1})
    Comparison.setOperand(N, Squares[N]);
  return true;
}

/// Is Call the inverse length of a vector that was divided by its length?
static bool normalizesTwice(CallInst &Call) {
  if (!mayRegroupCall(&Call))
    return false;
  SmallVector<Value *, 4> Components = getComponents(Call.getArgOperand(0));
  Value *Inverse = nullptr;
  for (Value *&Component : Components) {
    Value *X, *Y;
    if (!match(Component, m_FMul(m_Value(X), m_Value(Y))))
      return false;
    if (getIntrinsicID(X) == Intrinsic::zgpu_rsq)
      std::swap(X, Y);
    if (getIntrinsicID(Y) != Intrinsic::zgpu_rsq || (Inverse && Y != Inverse))
      return false;
    Inverse = Y;
    Component = X;
  }
  return Inverse && mayRegroupCall(Inverse) &&
         getComponents(cast<CallInst>(Inverse)->getArgOperand(0)) == Components;
}

namespace {

class SquaredLengths : public FunctionPass {
public:
  static char ID;
  SquaredLengths() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Squares in place of lengths"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }

  bool runOnFunction(Function &F) override {
    bool Changed = false;
    SmallVector<WeakVH, 8> Unused;
    for (Instruction &I : instructions(F)) {
      Value *Same = nullptr;
      if (auto *Comparison = dyn_cast<FCmpInst>(&I)) {
        WeakVH Roots[] = {Comparison->getOperand(0), Comparison->getOperand(1)};
        if (compareSquares(*Comparison)) {
          Unused.append(std::begin(Roots), std::end(Roots));
          Changed = true;
        }
      } else if (I.getOpcode() == Instruction::FMul) {
        Same = multiplyRoots(cast<BinaryOperator>(I));
      } else if (getIntrinsicID(&I) == Intrinsic::zgpu_rsq && normalizesTwice(cast<CallInst>(I))) {
        Same = ConstantFP::get(I.getType(), 1);
      }
      if (Same) {
        I.replaceAllUsesWith(Same);
        Unused.push_back(&I);
        Changed = true;
      }
    }
    for (WeakVH &I : Unused)
      if (I)
        RecursivelyDeleteTriviallyDeadInstructions(I);
    return Changed;
  }
};

} // namespace

char SquaredLengths::ID = 0;
static PassEntry<SquaredLengths> Entry("squared-lengths", "Squares in place of lengths");

FunctionPass *createSquaredLengthsPass() { return new SquaredLengths; }

} // namespace zgpu
