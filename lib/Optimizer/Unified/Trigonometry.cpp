//===- Trigonometry.cpp - Inverse and hyperbolic functions ----------------===//
//
// The GPU computes sin, cos and 2^x. Inverse functions are short polynomials between 0
// and 1, mirrored for other arguments; hyperbolic ones are sums of two exponentials.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Optimizer/Support/CallBuilder.h"
#include "Optimizer/Unified/Expander.h"

using namespace llvm;

namespace zgpu {

// Calls of inverse and hyperbolic functions become arithmetic that works on scalars and vectors
// alike. The inverse ones take the absolute value, evaluate a polynomial by createPolynomial and
// then use the sign of the argument to mirror the result; asin and acos share their coefficients
// and the root. The hyperbolic ones share one pair of exponentials and differ in how they combine
// it. Selects take the place of branches, so both sides are computed and the special cases are
// picked at the end. The constants are already rounded to single precision.
static constexpr double HalfPi = 1.5707963705062866, Pi = 3.1415927410125732;
static constexpr double Log2E = 1.4426950216293335;
/// asin(x) is pi/2 - sqrt(1 - x) * P(x).
static constexpr double ArcSine[] = {1.5707287788391113, -0.2121143937110901, 0.07426099479198456,
                                     -0.018729299306869507};
/// atan(x) is x * P(x * x).
static constexpr double ArcTangent[] = {0.9999956488609314,  -0.33299461007118225,
                                        0.19563592970371246, -0.121239073574543,
                                        0.05747731402516365, -0.013480469584465027};

/// The first coefficient is that of x^0.
static Value *createPolynomial(IRBuilder<> &Builder, Value *X, ArrayRef<double> Coefficients) {
  // Works from the highest power down, with one multiplication and one addition for each further
  // coefficient: a, b, c gives (c * X + b) * X + a. The list must not be empty.
  Type *T = X->getType();
  Value *Sum = ConstantFP::get(T, Coefficients.back());
  for (double Coefficient : reverse(Coefficients.drop_back()))
    Sum = Builder.CreateFAdd(Builder.CreateFMul(Sum, X), ConstantFP::get(T, Coefficient));
  return Sum;
}

static Value *createAbs(IRBuilder<> &Builder, Value *X) {
  return createCallOrFold(Builder, Intrinsic::zgpu_absneg, {X->getType()},
                          {X, Builder.getInt32(0)});
}

/// sqrt(1 - X)
static Value *createRootOfRest(IRBuilder<> &Builder, Value *X) {
  // X is an absolute value here. Above 1 this is the root of a negative number, so asin and acos
  // give NaN outside of -1 to 1.
  Value *Rest = Builder.CreateFSub(ConstantFP::get(X->getType(), 1.0), X);
  return createCall(Builder, Intrinsic::sqrt, {X->getType()}, {Rest});
}

Value *Expander::expandHyperbolic(CallInst &Call) {
  IRBuilder<> Builder(&Call);
  Value *X = Call.getArgOperand(0);
  Type *T = X->getType();
  auto CreateExp = [&](double Factor) {
    return createCall(Builder, Intrinsic::exp2, {T},
                      {Builder.CreateFMul(X, ConstantFP::get(T, Factor))});
  };
  // e^x is 2^(x * log2(e)), and the negated factor gives e^-x.
  Value *Growing = CreateExp(Log2E), *Falling = CreateExp(-Log2E);
  Value *Sum = Builder.CreateFAdd(Growing, Falling);
  Value *Difference = Builder.CreateFSub(Growing, Falling);
  const unsigned ID = getIntrinsicID(&Call);
  if (ID != Intrinsic::zgpu_htan)
    return Builder.CreateFMul(ID == Intrinsic::zgpu_hsin ? Difference : Sum,
                              ConstantFP::get(T, 0.5));

  // Where the exponentials overflow, the function has long reached 1.
  Value *Reciprocal = createCallOrFold(Builder, Intrinsic::zgpu_rcp, {T}, {Sum});
  Value *Zero = ConstantFP::get(T, 0.0);
  // For a float of 100, Growing is infinite and Reciprocal 0. Their product would be NaN, so the
  // sign of X chooses 1 or -1 instead.
  Value *Limit = Builder.CreateSelect(Builder.CreateFCmpOLT(X, Zero), ConstantFP::get(T, -1.0),
                                      ConstantFP::get(T, 1.0));
  return Builder.CreateSelect(Builder.CreateFCmpOEQ(Reciprocal, Zero), Limit,
                              Builder.CreateFMul(Difference, Reciprocal));
}

Value *Expander::expandAsin(CallInst &Call) {
  IRBuilder<> Builder(&Call);
  Value *Given = Call.getArgOperand(0);
  const bool IsHalf = Given->getType()->getScalarType()->isHalfTy();
  Type *Wide = Given->getType()->getWithNewType(Builder.getFloatTy());
  // Half values are computed as floats and rounded once at the end. For floats both conversions do
  // nothing.
  Value *X = Builder.CreateFPExt(Given, Wide), *Abs = createAbs(Builder, X);
  Value *Polynomial = createPolynomial(Builder, Abs, ArcSine);
  Value *Result =
      Builder.CreateFSub(ConstantFP::get(Wide, HalfPi),
                         Builder.CreateFMul(Polynomial, createRootOfRest(Builder, Abs)));
  // asin(-x) is -asin(x). For -0.5 the polynomial gives about 1.4809 and the root 0.7071, so the
  // result is -(1.5708 - 1.0472), about -0.5236.
  Result = Builder.CreateSelect(Builder.CreateFCmpOGE(X, ConstantFP::get(Wide, 0.0)), Result,
                                Builder.CreateFNeg(Result));
  Result = Builder.CreateFPTrunc(Result, Given->getType());
  // Near 0 the function is its argument, and the difference above has few digits left.
  const double Limit = IsHalf ? 0.039372533559799194 : 0x1p-42;
  // At 0 the formula would leave about 0.00007, the gap between HalfPi and the first coefficient.
  // Returning the argument gives an exact 0 and keeps its sign. NaN fails the comparison and comes
  // through Result.
  return Builder.CreateSelect(Builder.CreateFCmpOLE(Abs, ConstantFP::get(Wide, Limit)), Given,
                              Result);
}

// acos(x) is pi/2 - asin(x), so the two halves of pi cancel and only the product remains; at 1 the
// root makes it exactly 0. Unlike asin, this computes in the argument's own type.
Value *Expander::expandAcos(CallInst &Call) {
  IRBuilder<> Builder(&Call);
  Value *X = Call.getArgOperand(0), *Abs = createAbs(Builder, X);
  Type *T = X->getType();
  Value *Result =
      Builder.CreateFMul(createPolynomial(Builder, Abs, ArcSine), createRootOfRest(Builder, Abs));
  // acos(-x) is pi - acos(x): 0.5 gives about 1.0472, and -0.5 gives 3.1416 - 1.0472 = 2.0944.
  return Builder.CreateSelect(Builder.CreateFCmpOGE(X, ConstantFP::get(T, 0.0)), Result,
                              Builder.CreateFSub(ConstantFP::get(T, Pi), Result));
}

Value *Expander::expandAtan(CallInst &Call) {
  IRBuilder<> Builder(&Call);
  Value *X = Call.getArgOperand(0), *Abs = createAbs(Builder, X);
  Type *T = X->getType();
  Value *One = ConstantFP::get(T, 1.0);
  // Smaller over Larger is |x| up to 1 and 1/|x| beyond, which keeps the polynomial's argument
  // between 0 and 1.
  Value *Smaller = createCallOrFold(Builder, Intrinsic::zgpu_min, {T}, {One, Abs});
  Value *Larger = createCallOrFold(Builder, Intrinsic::zgpu_max, {T}, {One, Abs});
  Value *Ratio =
      Builder.CreateFMul(Smaller, createCallOrFold(Builder, Intrinsic::zgpu_rcp, {T}, {Larger}));
  Value *Result = Builder.CreateFMul(
      Ratio, createPolynomial(Builder, Builder.CreateFMul(Ratio, Ratio), ArcTangent));
  // Undoes the reciprocal, as atan(x) + atan(1/x) is pi/2 for positive x. For 2 the ratio is 0.5
  // and its arctangent about 0.4636, which leaves 1.1072.
  Result = Builder.CreateSelect(Builder.CreateFCmpOGT(Abs, One),
                                Builder.CreateFSub(ConstantFP::get(T, HalfPi), Result), Result);
  Result = Builder.CreateSelect(Builder.CreateFCmpOLT(X, ConstantFP::get(T, 0.0)),
                                Builder.CreateFNeg(Result), Result);
  // Only NaN is unordered with itself. It is handed back as it came, whatever min and max made of
  // it.
  return Builder.CreateSelect(Builder.CreateFCmpUNO(X, X), X, Result);
}

} // namespace zgpu
