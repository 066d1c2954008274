//===- Trigonometry.cpp - Arc functions, hyperbolic functions, tangent --------===//
//
// The GPU has sine and cosine, but none of these. They are polynomials and quotients,
// with the values for zeros, infinities and NaNs chosen by hand.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/BuiltInFunctions.h"
#include "Frontend/Builder/Operations.h"
#include "Frontend/Builder/Term.h"

using namespace llvm;

namespace zcc {

namespace Intrinsic = zgpu::Intrinsic;

constexpr float Pi = 3.1415927410125732f, HalfPi = 1.5707963705062866f;

static Term makeNaN(Term Like) { return {Like.getBuilder(), ConstantFP::getNaN(Like.getType())}; }

/// 1 or -1, by the sign bit.
static Term getSignOne(Term X) {
  Term Bits = X.asBits();
  Term IsNegative = Bits.call(Intrinsic::zgpu_getbit, Bits.number(X.isHalf() ? 15 : 31));
  return IsNegative.select(X.number(-1), X.number(1));
}

//===----------------------------------------------------------------------===//
// Arc sine and arc cosine
//===----------------------------------------------------------------------===//

Operand *generateAsinAcos(CodeGenHelper &Builder, Operand *O, unsigned Operator) {
  return mapTerms(Builder, O, [&](Term X) {
    Type *Ty = X.getType();
    Term Size = X.magnitude();
    Term Inside = Size.call(Intrinsic::zgpu_min, X.number(1));
    Term P = Inside * -0.018729299306869507 + 0.07426099479198456;
    P = Inside * P + -0.2121143937110901;
    // The rest needs all bits of a float.
    Term Wide = X.toFloat(Builder.mFloat32Ty);
    Inside = Inside.toFloat(Builder.mFloat32Ty);
    P = Inside * P.toFloat(Builder.mFloat32Ty) + 1.5707287788391113;
    Term Root = (Inside.negate() + 1).squareRoot();
    if (Operator == EOpAcos) {
      Term Arc = P * Root;
      Term Left = Arc.negate() + Pi;
      return Wide.call(Intrinsic::zgpu_selge, Arc, Left).toFloat(Ty);
    }
    Term Arc = P.negate() * Root + HalfPi;
    Term Signed = Wide.call(Intrinsic::zgpu_selge, Arc, Arc.negate());
    // Here the sine is the angle.
    Term IsSmall =
        Size.compare(CmpInst::FCMP_OLE, X.isHalf() ? 0.039372533559799194 : 2.2737367544323206e-13);
    return IsSmall.select(Wide, Signed).toFloat(Ty);
  });
}

Operand *generateAsinAcosByAtan(CodeGenHelper &Builder, Operand *O, unsigned Operator) {
  Operand *Cosine =
      mapTerms(Builder, O, [](Term X) { return ((X * X).negate() + 1).squareRoot(); });
  Operand *Arc = generateAtan(Builder, O, Cosine);
  return Operator == EOpAsin ? Arc : mapTerms(Builder, Arc, [](Term X) { return HalfPi - X; });
}

//===----------------------------------------------------------------------===//
// Arc tangent
//===----------------------------------------------------------------------===//

/// Y / X, also for an X whose reciprocal is too small for a float.
static Term divide(Term Y, Term X) {
  if (Y.isHalf()) {
    Type *Ty = Y.getType(), *FloatTy = Type::getFloatTy(Ty->getContext());
    return (Y.toFloat(FloatTy) * X.toFloat(FloatTy).reciprocal()).toFloat(Ty);
  }
  Term IsLarge = X.magnitude().compare(CmpInst::FCMP_OGT, 0x1p126);
  Term Scale = IsLarge.select(X.number(0.25), X.number(1));
  return Y * (X * Scale).reciprocal() * Scale;
}

/// A polynomial over the smaller of both numbers by the larger one. Without X it is 1.
static Term computeAtan(Term Y, Optional<Term> X) {
  Term SizeY = Y.magnitude(), SizeX = X ? X->magnitude() : Y.number(1);
  Term High = SizeX.call(Intrinsic::zgpu_max, SizeY), Low = SizeX.call(Intrinsic::zgpu_min, SizeY);
  Term Quotient = X || Y.isHalf() ? divide(Low, High) : Low * High.reciprocal();
  Term Square = Quotient * Quotient;
  Term P = Square * -0.013480469584465027 + 0.05747731402516365;
  for (double Coefficient :
       {-0.121239073574543, 0.19563592970371246, -0.33299461007118225, 0.9999956488609314})
    P = P * Square + Coefficient;
  Term Arc = P * Quotient;
  Arc = SizeY.compare(CmpInst::FCMP_OGT, SizeX).select(HalfPi - Arc, Arc);
  if (X)
    Arc = X->compare(CmpInst::FCMP_OLT, 0).select(Pi - Arc, Arc);
  return Y.compare(CmpInst::FCMP_OLT, 0).select(Arc.negate(), Arc);
}

/// The same with the values that the function has at zeros, infinities and NaNs.
static Term computeExactAtan(Term Y, Optional<Term> X) {
  CodeGenHelper &B = Y.getBuilder();
  auto IsInf = [&](Term V) { return Term(B, B.mIREmitter.createIsInf(V)); };
  auto IsNaN = [](Term V) { return V.compare(CmpInst::FCMP_UNO, V); };
  Term SignY = getSignOne(Y), Sign = SignY, Ratio = Y;
  if (X) {
    Sign = SignY * getSignOne(*X);
    Ratio = divide(Y, *X);
    Ratio = IsNaN(Ratio).select(Y.number(Y.isHalf() ? 31744.0 : 133693440.0), Ratio);
    Ratio = (IsInf(Y) & IsInf(*X)).select(Sign, Ratio);
  }

  // Beyond 1 it is a right angle less that of the reciprocal.
  Term Size = Ratio.magnitude();
  Term IsBig = Size.compare(CmpInst::FCMP_OGT, 1);
  Term Factor = IsBig.select(Sign.negate(), Sign);
  Term Offset = IsBig.select(Sign * HalfPi, Y.number(0));
  Term U = IsBig.select(Size.reciprocal(), Size).call(Intrinsic::zgpu_min, Y.number(1));
  Term Square = U * U;
  Term Above = Square * 0.43157973885536194 + 1;
  Term Below = (Square * 0.05831937864422798 + 0.7644394636154175) * Square + 1;
  Term Arc = Factor * (U * Above * Below.reciprocal()) + Offset;

  if (X) {
    Arc = Arc + (SignY - Sign) * HalfPi;
    Term IsStraight = Y.compare(CmpInst::FCMP_OEQ, 0) & X->compare(CmpInst::FCMP_OLT, 0);
    Arc = IsStraight.select(Y.number(Pi), Arc);
    Arc = X->compare(CmpInst::FCMP_OEQ, 0).select(SignY * HalfPi, Arc);
  }
  constexpr unsigned NoSignedZeros = 8;
  const FloatPolicy &Policy = B.mIREmitter.Policy;
  if (Policy.Explicit && !(Policy.ExplicitFlags & NoSignedZeros)) {
    Term IsNegativeZero = Y.asBits().compare(CmpInst::ICMP_EQ, Y.isHalf() ? 0x8000 : 0x80000000);
    Arc = IsNegativeZero.select(Arc.negate(), Arc);
  }
  Term HasNaN = X ? IsNaN(Y) | IsNaN(*X) : IsNaN(Y);
  return HasNaN.select(makeNaN(Y), Arc);
}

Operand *generateAtan(CodeGenHelper &Builder, Operand *Y, Operand *X) {
  LLVMOperand Ys = Builder.getOperandValue(Y), Xs, Result;
  int Width = X ? getBinaryOperandValues(Builder, Y, X, Ys, Xs) : Y->getWidth();
  for (int I = 0; I < Ys.mSize; ++I) {
    Term V(Builder, Ys.mValues[I]);
    Optional<Term> Other;
    if (X)
      Other.emplace(Builder, Xs.mValues[Xs.mSize > 1 ? I : 0]);
    Result.set(I, Builder.mAltMathMode ? computeAtan(V, Other) : computeExactAtan(V, Other));
  }
  return Builder.createOperandWithWidth(Result, Width, false, false);
}

//===----------------------------------------------------------------------===//
// Tangent and hyperbolic functions
//===----------------------------------------------------------------------===//

constexpr float Log2OfE = 1.4426950216293335f, LnOf2 = 0.6931471824645996f;

Operand *generateTan(CodeGenHelper &Builder, Operand *O) {
  return mapTerms(Builder, O, [](Term X) {
    Term Sine = X.call(Intrinsic::sin);
    return Sine * X.call(Intrinsic::cos).reciprocal();
  });
}

Operand *generateHyperbolic(CodeGenHelper &Builder, Operand *O, unsigned Operator) {
  return mapTerms(Builder, O, [&](Term X) {
    // Half of each power: a result can fit into a number where a whole power doesn't.
    Term Growing = (X * Log2OfE - 1).call(Intrinsic::exp2);
    Term Falling = (X * -Log2OfE - 1).call(Intrinsic::exp2);
    if (Operator == EOpSinh)
      return Growing - Falling;
    if (Operator == EOpCosh)
      return Growing + Falling;
    Term Divisor = (Growing + Falling).reciprocal();
    Term Quotient = (Growing - Falling) * Divisor;
    // One of the powers is too large for a float.
    Term Limit = X.compare(CmpInst::FCMP_OLT, 0).select(X.number(-1), X.number(1));
    return Divisor.compare(CmpInst::FCMP_OEQ, 0).select(Limit, Quotient);
  });
}

Operand *generateInverseHyperbolic(CodeGenHelper &Builder, Operand *O, unsigned Operator) {
  auto TakeLogarithm = [](Term A) { return A.call(Intrinsic::log2) * LnOf2; };
  return mapTerms(Builder, O, [&](Term X) {
    if (Operator == EOpAtanh) {
      Term Ratio = (X + 1) * (X.negate() + 1).reciprocal();
      return X.call(Intrinsic::fabs)
          .compare(CmpInst::FCMP_OGE, 1)
          .select(makeNaN(X), TakeLogarithm(Ratio.magnitude()) * 0.5);
    }
    // The square of a half can be too large for one.
    Term Wide = X.toFloat(Builder.mFloat32Ty);
    if (Operator == EOpAcosh) {
      Term Logarithm = TakeLogarithm(Wide + (Wide * Wide - 1).squareRoot()).toFloat(X.getType());
      return X.compare(CmpInst::FCMP_OLT, 1).select(makeNaN(X), Logarithm);
    }
    Term Size = Wide.magnitude(); // with a negative number the sum would cancel out
    Term Logarithm = TakeLogarithm(Size + (Size * Size + 1).squareRoot()).toFloat(X.getType());
    constexpr unsigned NoInfinities = 4;
    const FloatPolicy &Policy = Builder.mIREmitter.Policy;
    bool MayBeInfinite = !Policy.Explicit || !(Policy.ExplicitFlags & NoInfinities);
    Term IsInfinite(Builder, Builder.mIREmitter.createIsInf(X));
    return IsInfinite.select(MayBeInfinite ? X : makeNaN(X), Logarithm * getSignOne(X));
  });
}

} // namespace zcc
