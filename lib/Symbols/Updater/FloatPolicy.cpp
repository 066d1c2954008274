//===- FloatPolicy.cpp - How freely float arithmetic may be changed ---------===//

#include "Symbols/Updater/FloatPolicy.h"
#include "Foundation/ModuleNames.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Operator.h"

using namespace llvm;

namespace zcc {

static void mark(Instruction &I, StringRef Kind) {
  LLVMContext &Context = I.getContext();
  Metadata *Zero = ConstantAsMetadata::get(ConstantInt::get(Type::getInt32Ty(Context), 0));
  I.setMetadata(Kind, MDNode::get(Context, Zero));
}

static bool convertsFloats(const Instruction &I) {
  return isa<CastInst>(I) && !isa<BitCastInst>(I) &&
         (I.getType()->isFPOrFPVectorTy() || I.getOperand(0)->getType()->isFPOrFPVectorTy());
}

static FastMathFlags getFlags(const FloatPolicy &Policy) {
  FastMathFlags Flags;
  if (Policy.Explicit) {
    Flags.setAllowReassoc(Policy.ExplicitFlags & 1);
    Flags.setNoNaNs(Policy.ExplicitFlags & 2);
    Flags.setNoInfs(Policy.ExplicitFlags & 4);
    Flags.setNoSignedZeros(Policy.ExplicitFlags & 8);
    Flags.setAllowReciprocal(Policy.ExplicitFlags & 16);
    Flags.setAllowContract(Policy.ExplicitFlags & 32);
    Flags.setApproxFunc(Policy.ExplicitFlags & 64);
  } else if (Policy.RelaxedMath) {
    Flags.setFast();
    Flags.setApproxFunc(false);
    Flags.setNoInfs(false); // many shaders begin a search for the nearest with `x / 0.0`
  }
  if (Policy.UnsafeAlgebra && !Policy.AsWritten)
    Flags.setFast();
  if (Policy.StrictZero) {
    Flags.setNoSignedZeros(false);
    Flags.setNoNaNs(false);
    Flags.setNoInfs(false);
  }
  return Flags;
}

/// LLVM takes arithmetic for undefined that has one of these flags and a NaN or an infinity as a
/// constant operand, and with a branch on it all that the shader writes. And `isnan(abs(x))` would
/// never be true. So nothing but `nsz` says that NaNs don't matter to a result: it stays only where
/// both are allowed.
static void keepDefined(FastMathFlags &Flags) {
  Flags.setNoSignedZeros(Flags.noSignedZeros() && Flags.noNaNs());
  Flags.setNoNaNs(false);
  Flags.setNoInfs(false);
}

void applyFloatPolicy(Instruction &I, PrecisionKind Precision, const FloatPolicy &Policy) {
  if (Precision == PrecisePrecision)
    return mark(I, zgpu::ModuleName::Precise);
  if (Precision == InvariantPrecision)
    return mark(I, zgpu::ModuleName::Invariant);

  if (isa<FCmpInst>(I)) {
    // A comparison looks at NaNs and infinities, so it only says that its operands may be
    // regrouped.
    FastMathFlags Flags;
    if (Policy.Explicit)
      Flags = getFlags({false, false, false, true, Policy.ExplicitFlags});
    else
      Flags.setAllowReassoc(Policy.RelaxedMath);
    I.setFastMathFlags(Flags);
    return;
  }
  FastMathFlags Flags = getFlags(Policy);
  keepDefined(Flags);
  if (isa<FPMathOperator>(I))
    I.setFastMathFlags(Flags);
  else if (convertsFloats(I) && Flags.allowReassoc())
    mark(I, "reassoc");
}

void clearFloatFlags(Instruction &I) {
  if (isa<FPMathOperator>(I))
    I.copyFastMathFlags(FastMathFlags()); // setFastMathFlags only adds some
  else if (convertsFloats(I))
    I.setMetadata("reassoc", nullptr);
}

} // namespace zcc
