//===- Divisions.cpp - Integers, divided by a known number ----------------===//
//
// Dividing is multiplying by the reciprocal, 2^32 / d, and dropping the low word:
//
//   udiv i32 %x, 10   =>   lshr (mulhi(%x, 0xCCCCCCCD)), 3
//   urem i32 %x, 10   =>   %x - 10 * (%x / 10)
//   sdiv i32 %x, 8    =>   ashr (%x + (%x < 0 ? 7 : 0)), 3
//
// A high word takes five instructions. Ids of fibers and other dividends that fit 16 bits need
// no more than one product.
//
//===----------------------------------------------------------------------===//

#include "Analysis/KnownBits.h"
#include "Backend/Preparation/Arithmetic/ZGPUOptimize.h"
#include "Foundation/Intrinsics.h"
#include "Optimizer/Support/CallBuilder.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Support/DivisionByConstantInfo.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

static constexpr unsigned ShortBits = 16;

/// The product of two numbers of 16 bits, as a word.
static Value *multiplyShorts(IRBuilderBase &B, Value *X, const APInt &Factor, bool IsSigned) {
  Value *Short = ConstantInt::get(B.getContext(), Factor);
  if (IsSigned)
    return createCall(B, Intrinsic::zgpu_mul16, {}, {B.CreateTrunc(X, B.getInt16Ty()), Short});
  if (X->getType()->isIntegerTy(ShortBits))
    return createCall(B, Intrinsic::zgpu_umul16, {}, {X, Short});
  return createCall(B, Intrinsic::zgpu_umull16, B.getInt32Ty(),
                    {X, B.getInt32(Factor.getZExtValue())});
}

Value *expandUDivByConstant(IRBuilderBase &B, Value *X, const APInt &D) {
  Type *Ty = X->getType();
  const unsigned Width = D.getBitWidth();
  assert((Width == 16 || Width == 32) && "unhandled div width");
  if (D.isZero())
    return Constant::getAllOnesValue(Ty);
  if (D.isOne())
    return X;
  if (D.isPowerOf2())
    return B.CreateLShr(X, D.logBase2());

  const DataLayout &DL = B.GetInsertBlock()->getModule()->getDataLayout();
  const bool IsShort = gpuKnownBits(X, DL).countMaxActiveBits() <= ShortBits;
  if (IsShort && !D.isIntN(ShortBits))
    return Constant::getNullValue(Ty);
  const auto Magic = UnsignedDivisonByConstantInfo::get(IsShort ? D.zextOrTrunc(ShortBits) : D);
  unsigned Shift = Magic.ShiftAmount;
  Value *Quotient;
  if (IsShort) {
    const unsigned Joined = Magic.IsAdd ? 0 : std::exchange(Shift, 0);
    Value *Product = multiplyShorts(B, X, Magic.Magic, /*IsSigned=*/false);
    Quotient = B.CreateTrunc(B.CreateLShr(Product, ShortBits + Joined), Ty);
  } else {
    Quotient = createCall(B, Intrinsic::zgpu_mulhi, {}, {X, ConstantInt::get(Ty, Magic.Magic)});
  }
  if (Magic.IsAdd) { // the factor has a bit more than the register
    Quotient = createCall(B, Intrinsic::zgpu_uadd_shr, Ty, {Quotient, X});
    --Shift;
  }
  return Shift ? B.CreateLShr(Quotient, Shift) : Quotient;
}

Value *expandSDivByConstant(IRBuilderBase &B, Value *X, const APInt &D) {
  Type *Ty = X->getType();
  const unsigned Width = D.getBitWidth();
  assert((Width == 16 || Width == 32) && "unhandled div width");
  if (D.isZero())
    return Constant::getAllOnesValue(Ty);
  if (D.isOne())
    return X;
  Value *Zero = Constant::getNullValue(Ty);
  if (const APInt Size = D.abs(); Size.isPowerOf2()) { // also the smallest number
    Value *Bias = B.CreateSelect(B.CreateICmpSLT(X, Zero), ConstantInt::get(Ty, Size - 1), Zero);
    Value *Quotient = B.CreateAShr(B.CreateAdd(X, Bias), D.countTrailingZeros());
    return D.isNegative() ? B.CreateNeg(Quotient) : Quotient;
  }

  const DataLayout &DL = B.GetInsertBlock()->getModule()->getDataLayout();
  const bool IsShort = Width - ComputeNumSignBits(X, DL) < ShortBits;
  if (IsShort && !D.isSignedIntN(ShortBits)) // -32768 / 32768 is a power of two
    return Zero;
  const auto Magic = SignedDivisionByConstantInfo::get(IsShort ? D.sextOrTrunc(ShortBits) : D);
  const bool Adds = D.isStrictlyPositive() && Magic.Magic.isNegative();
  const bool Subtracts = D.isNegative() && Magic.Magic.isStrictlyPositive();
  unsigned Shift = Magic.ShiftAmount;
  Value *Quotient;
  if (IsShort) {
    const unsigned Joined = Adds || Subtracts ? 0 : std::exchange(Shift, 0);
    Value *Product = multiplyShorts(B, X, Magic.Magic, /*IsSigned=*/true);
    Quotient = B.CreateTrunc(B.CreateAShr(Product, ShortBits + Joined), Ty);
  } else {
    Quotient = createCall(B, Intrinsic::zgpu_mulshi, {}, {X, ConstantInt::get(Ty, Magic.Magic)});
  }
  if (Adds)
    Quotient = B.CreateAdd(Quotient, X);
  else if (Subtracts)
    Quotient = B.CreateSub(Quotient, X);
  if (Shift)
    Quotient = B.CreateAShr(Quotient, Shift);
  return B.CreateAdd(Quotient, B.CreateZExt(B.CreateICmpSLT(Quotient, Zero), Ty));
}

//===----------------------------------------------------------------------===//
// By instruction
//===----------------------------------------------------------------------===//

/// The number that I divides by; null when run time decides, or selection has another way.
static const APInt *getDivisor(const Instruction &I) {
  auto *Divisor = dyn_cast<ConstantInt>(I.getOperand(1));
  const bool IsKnown = Divisor && (I.getType()->isIntegerTy(16) || I.getType()->isIntegerTy(32));
  return IsKnown ? &Divisor->getValue() : nullptr;
}

Value *ZGPUOptimize::optimizeUDiv(Instruction &I, Builder &B) {
  const APInt *D = getDivisor(I);
  return D ? expandUDivByConstant(B, I.getOperand(0), *D) : nullptr;
}

/// The front end lets nobody divide the smallest number by -1, for LLVM's sake. The GPU may.
static Value *allowOverflow(Instruction &I, IRBuilderBase &B) {
  auto *Choice = dyn_cast<SelectInst>(I.getOperand(1));
  ICmpInst::Predicate P, Q, R;
  Value *Divisor, *IsZero;
  if (!Choice || !match(Choice, m_Select(m_Value(), m_One(), m_Value(Divisor))))
    return nullptr;
  const auto Overflows = m_c_And(m_ICmp(P, m_Specific(Divisor), m_AllOnes()),
                                 m_ICmp(Q, m_Specific(I.getOperand(0)), m_SignMask()));
  if (!match(Choice->getCondition(), m_c_Or(m_Value(IsZero), Overflows)) ||
      !match(IsZero, m_ICmp(R, m_Specific(Divisor), m_Zero())) || P != Q || P != R ||
      P != ICmpInst::ICMP_EQ)
    return nullptr;
  if (auto *Question = dyn_cast<Instruction>(IsZero)) // it may stand in front of a loop
    B.SetInsertPoint(Question->getNextNode());
  I.setOperand(1, B.CreateSelect(IsZero, Choice->getTrueValue(), Divisor));
  return &I;
}

Value *ZGPUOptimize::optimizeSDiv(Instruction &I, Builder &B) {
  const APInt *D = getDivisor(I);
  return D ? expandSDivByConstant(B, I.getOperand(0), *D) : allowOverflow(I, B);
}

Value *ZGPUOptimize::optimizeURem(Instruction &I, Builder &B) {
  const APInt *D = getDivisor(I);
  Value *X = I.getOperand(0);
  if (!D)
    return nullptr;
  if (D->isZero())
    return Constant::getAllOnesValue(I.getType());
  if (D->isPowerOf2())
    return B.CreateAnd(X, *D - 1);
  Value *Product = B.CreateNUWMul(expandUDivByConstant(B, X, *D), I.getOperand(1));
  return B.CreateNUWSub(X, Product);
}

Value *ZGPUOptimize::optimizeSRem(Instruction &I, Builder &B) {
  const APInt *D = getDivisor(I);
  Value *X = I.getOperand(0);
  if (!D)
    return allowOverflow(I, B);
  if (D->isZero())
    return Constant::getAllOnesValue(I.getType());
  if (D->isOne())
    return Constant::getNullValue(I.getType());
  // Without a promise that nothing wraps: the smallest number is 1 * itself.
  Value *Product = B.CreateMul(expandSDivByConstant(B, X, *D), I.getOperand(1));
  return B.CreateSub(X, Product);
}

} // namespace zgpu
