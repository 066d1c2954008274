//===- Exponentials.cpp - Powers, logarithms, angles --------------------------===//
//
// The GPU knows powers and logarithms of base 2. All others are made of them.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/BuiltInFunctions.h"
#include "Frontend/Builder/Operations.h"
#include "Frontend/Builder/Term.h"
#include "llvm/Analysis/ConstantFolding.h"

using namespace llvm;

namespace zcc {

namespace Intrinsic = zgpu::Intrinsic;

// Builds exp, log, pow and the conversion between radians and degrees out of multiplications and
// the intrinsics exp2 and log2. The simple functions hand a formula to mapTerms, which applies it
// to each component. generatePow first looks for constants with getKnownNumber, because many
// powers can then do without either intrinsic.
constexpr float Log2OfE = 1.4426950216293335f, LnOf2 = 0.6931471824645996f;

Operand *mapTerms(CodeGenHelper &Builder, Operand *O, function_ref<Term(Term)> Change) {
  return mapComponents(Builder, O, [&](Value *V) -> Value * { return Change(Term(Builder, V)); });
}

Operand *generateExp(CodeGenHelper &Builder, Operand *O) {
  // e^x is 2^(x * log2(e)).
  return mapTerms(Builder, O, [](Term X) { return (X * Log2OfE).call(Intrinsic::exp2); });
}

Operand *generateLog(CodeGenHelper &Builder, Operand *O) {
  // ln(x) is log2(x) * ln(2).
  return mapTerms(Builder, O, [](Term X) { return X.call(Intrinsic::log2) * LnOf2; });
}

Operand *generateRadiansDegrees(CodeGenHelper &Builder, Operand *O, unsigned Operator) {
  float Factor = Operator == EOpRadians ? 0.01745329238474369f : 57.295780181884766f;
  return mapTerms(Builder, O, [=](Term X) { return X * Factor; });
}

/// Looks through conversions and parts of constants.
static Constant *findConstant(Value *V, const DataLayout &DL) {
  if (auto *C = dyn_cast<Constant>(V))
    return C;
  // A constant may hide behind a cast, such as a widened half. The cast is folded on the constant
  // that lies below it, through as many casts as there are.
  if (auto *Cast = dyn_cast<CastInst>(V)) {
    Constant *Source = findConstant(Cast->getOperand(0), DL);
    return Source ? ConstantFoldCastOperand(Cast->getOpcode(), Source, Cast->getType(), DL)
                  : nullptr;
  }
  if (auto *Extract = dyn_cast<ExtractElementInst>(V))
    if (Constant *Vector = findConstant(Extract->getVectorOperand(), DL))
      if (auto *Index = dyn_cast<Constant>(Extract->getIndexOperand()))
        return Vector->getAggregateElement(Index);
  return nullptr;
}

static Optional<double> getKnownNumber(Value *V, const DataLayout &DL) {
  auto *Float = dyn_cast_or_null<ConstantFP>(findConstant(V, DL));
  if (!Float)
    return None;
  APFloat Number = Float->getValueAPF();
  bool IsInexact;
  // Brings half and float to double, so that one comparison with a literal serves all widths. Both
  // widen without loss.
  Number.convert(APFloat::IEEEdouble(), APFloat::rmNearestTiesToEven, &IsInexact);
  return Number.convertToDouble();
}

Operand *generatePow(CodeGenHelper &Builder, Operand *X, Operand *Y) {
  assert((!Y->isInt() && !X->isInt()) && "Spec only allows FPs for pow()");
  LLVMOperand Bases, Exponents, Result;
  int Width = getBinaryOperandValues(Builder, X, Y, Bases, Exponents);
  assert((Exponents.mSize == 1 || Bases.mSize == Exponents.mSize) &&
         "Pow code generation failure: size not equal.");
  const DataLayout &DL = Builder.getModule()->getDataLayout();
  // The loop below reaches just these: 2, 4 and 8 by squaring, 3, 5 and 9 with one more factor. An
  // added 6 would come out as the fourth power.
  static constexpr double CheapPowers[] = {2, 3, 4, 5, 8, 9};

  auto Raise = [&](Term Base, Term Exponent) {
    Optional<double> Power = getKnownNumber(Exponent, DL);
    if (Power == 1.0)
      return Base;
    // Asked before the base is looked at, so 0 to the power of 0 gives 1.
    if (Power == 0.0)
      return Base.number(1);
    Optional<double> Number = getKnownNumber(Base, DL);
    if (Number == 1.0 || Number == 0.0)
      return Base.number(*Number);
    if (Power && is_contained(CheapPowers, *Power)) {
      unsigned N = unsigned(*Power);
      Term Product = Base * Base;
      // For 9, the square becomes the fourth and then the eighth power, and the odd rest
      // multiplies the base in once more.
      for (unsigned Reached = 4; Reached <= N; Reached *= 2)
        Product = Product * Product;
      return N % 2 ? Product * Base : Product;
    }
    // x^y is 2^(y * log2(x)). The logarithm of base 2 is 1, so it drops out.
    Term Logarithm = Number == 2.0 ? Exponent : Exponent * Base.call(Intrinsic::log2);
    return Logarithm.call(Intrinsic::exp2);
  };
  // A scalar exponent serves all components of the base.
  for (int I = 0; I < Bases.mSize; ++I)
    Result.set(I, Raise(Term(Builder, Bases.mValues[I]),
                        Term(Builder, Exponents.mValues[Exponents.mSize > 1 ? I : 0])));
  return Builder.createOperandWithWidth(Result, Width, false, false);
}

} // namespace zcc
