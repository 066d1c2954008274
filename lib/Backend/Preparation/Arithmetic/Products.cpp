//===- Products.cpp - Products, masks, multiply-adds and limits of integers ===//
//
//   mul (and %x, 65535), 300     =>   umull16(%x, 300)    it reads low halves only
//   mul (sext i16 %a), -5        =>   mul16(%a, -5)
//   mul %x, %y                   =>   smul24(%x, %y)      when 24 bits hold both, with their signs
//   (1 << %n) - 1                =>   mgen(%n, 0)         a mask
//   shl (mgen(%n, 3)), 4         =>   mgen(%n, 7)
//   add (mul i16 %a, %b), 3      =>   imad(%a, %b, 3)
//   %x < 9 ? %x : 9              =>   imin(%x, 9)
//
// A full product takes three instructions.
//
//===----------------------------------------------------------------------===//

#include "Analysis/KnownBits.h"
#include "Backend/Preparation/Arithmetic/ZGPUOptimize.h"
#include "Foundation/Intrinsics.h"
#include "Optimizer/Support/CallBuilder.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Module.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

static constexpr unsigned ShortBits = 16;

//===----------------------------------------------------------------------===//
// Products
//===----------------------------------------------------------------------===//

/// The value of 16 bits that V extends, or the number that fits; null for others.
static Value *narrowTo16Bit(Value *V, bool IsSigned) {
  Type *Short = Type::getInt16Ty(V->getContext());
  Value *Narrow;
  if (auto *Number = dyn_cast<ConstantInt>(V)) {
    const APInt &Bits = Number->getValue();
    const bool Fits = IsSigned ? Bits.isSignedIntN(ShortBits) : Bits.isIntN(ShortBits);
    return Fits ? ConstantInt::get(Short, Bits.trunc(ShortBits)) : nullptr;
  }
  const unsigned Extension = IsSigned ? Intrinsic::tessaly_s162s32 : Intrinsic::tessaly_u162u32;
  if (getIntrinsicID(V) == Extension)
    Narrow = cast<CallInst>(V)->getArgOperand(0);
  else if (IsSigned ? !match(V, m_SExt(m_Value(Narrow))) : !match(V, m_ZExt(m_Value(Narrow))))
    return nullptr;
  return Narrow->getType() == Short ? Narrow : nullptr;
}

/// What holds V, which has so many Bits, in its low half; null when V has more than that.
static Value *getLowHalf(Value *V, unsigned Bits) {
  Value *Whole;
  if (match(V, m_c_And(m_Value(Whole), m_SpecificInt(0xFFFF))))
    return Whole;
  return Bits <= ShortBits ? V : nullptr;
}

Value *ZGPUOptimize::optimizeMul(Instruction &I, Builder &B) {
  Value *X = I.getOperand(0), *Y = I.getOperand(1);
  if (!I.getType()->isIntegerTy(32) || match(Y, m_Power2()) || match(Y, m_AllOnes()))
    return nullptr; // shifts and negations are cheaper
  const DataLayout &DL = I.getModule()->getDataLayout();
  for (bool IsSigned : {false, true}) {
    Value *A = narrowTo16Bit(X, IsSigned), *C = narrowTo16Bit(Y, IsSigned);
    if (A && C)
      return createCall(B, IsSigned ? Intrinsic::zgpu_mul16 : Intrinsic::zgpu_umul16, {}, {A, C});
  }
  auto CountBits = [&](Value *V) { return gpuKnownBits(V, DL).countMaxActiveBits(); };
  const unsigned Bits = CountBits(X);
  if (Value *A = getLowHalf(X, Bits))
    if (Value *C = getLowHalf(Y, CountBits(Y)))
      return createCall(B, Intrinsic::zgpu_umull16, I.getType(), {A, C});
  if (Bits <= 24 && CountBits(Y) <= 24)
    return createCall(B, Intrinsic::zgpu_umul24, I.getType(), {X, Y});
  auto HasSignBits = [&](Value *V) { return ComputeNumSignBits(V, DL) > 8; };
  if (HasSignBits(X) && HasSignBits(Y))
    return createCall(B, Intrinsic::zgpu_smul24, I.getType(), {X, Y});
  return nullptr;
}

//===----------------------------------------------------------------------===//
// Masks and multiply-adds
//===----------------------------------------------------------------------===//

/// The number of ones in a mask that starts at bit 0; null when I is something else.
static Value *getMaskWidth(Instruction &I) {
  Value *Width;
  const bool IsMask = match(&I, m_c_Add(m_Shl(m_One(), m_Value(Width)), m_AllOnes())) ||
                      match(&I, m_Not(m_Shl(m_AllOnes(), m_Value(Width))));
  return IsMask ? Width : nullptr;
}

Value *ZGPUOptimize::optimizeAdd(Instruction &I, Builder &B) {
  if (I.getType()->isIntegerTy(32)) {
    Value *Width = getMaskWidth(I);
    return Width ? createCall(B, Intrinsic::zgpu_mgen, {}, {Width, B.getInt32(0)}) : nullptr;
  }
  Value *X, *Y, *Addend;
  if (!I.getType()->isIntegerTy(16) ||
      !match(&I, m_c_Add(m_Mul(m_Value(X), m_Value(Y)), m_Value(Addend))))
    return nullptr;
  if (!isa<Constant>(X) && !isa<Constant>(Y) && !isa<Constant>(Addend))
    return nullptr;
  return createCall(B, Intrinsic::zgpu_imad, I.getType(), {X, Y, Addend});
}

Value *ZGPUOptimize::optimizeShl(Instruction &I, Builder &B) {
  auto *Mask = dyn_cast<CallInst>(I.getOperand(0));
  Value *Amount = I.getOperand(1);
  if (match(Amount, m_Zero()))
    return I.getOperand(0);
  if (getIntrinsicID(Mask) != Intrinsic::zgpu_mgen || !Mask->hasOneUse())
    return nullptr;
  const APInt *First, *Shift;
  Value *Offset = Mask->getArgOperand(1);
  if (!match(Offset, m_APInt(First)))
    return nullptr;
  if (!First->isZero()) {
    if (!match(Amount, m_APInt(Shift)))
      return nullptr;
    const uint64_t Sum = First->getLimitedValue(32) + Shift->getLimitedValue(32);
    if (Sum >= 32)
      return Constant::getNullValue(I.getType());
    Amount = B.getInt32(Sum);
  }
  return createCall(B, Intrinsic::zgpu_mgen, {}, {Mask->getArgOperand(0), Amount});
}

/// The smaller or the larger one of two numbers is chosen without a compare.
Value *ZGPUOptimize::optimizeSelect(Instruction &I, Builder &B) {
  static constexpr struct {
    SelectPatternFlavor Flavor;
    unsigned OfNumbers;
    llvm::Intrinsic::ID OfVectors; ///< which a later pass takes apart
  } Limits[] = {{SPF_SMIN, Intrinsic::zgpu_imin, llvm::Intrinsic::smin},
                {SPF_SMAX, Intrinsic::zgpu_imax, llvm::Intrinsic::smax},
                {SPF_UMIN, Intrinsic::zgpu_umin, llvm::Intrinsic::umin},
                {SPF_UMAX, Intrinsic::zgpu_umax, llvm::Intrinsic::umax}};
  const unsigned Bits = I.getType()->getScalarSizeInBits();
  if (!I.getType()->isIntOrIntVectorTy() || (Bits != 16 && Bits != 32))
    return nullptr;
  Value *X, *Y;
  const SelectPatternFlavor Flavor = matchSelectPattern(&I, X, Y).Flavor;
  auto *Limit = find_if(Limits, [&](auto &L) { return L.Flavor == Flavor; });
  if (Limit == std::end(Limits))
    return nullptr;
  return I.getType()->isVectorTy() ? B.CreateBinaryIntrinsic(Limit->OfVectors, X, Y)
                                   : createCall(B, Limit->OfNumbers, I.getType(), {X, Y});
}

} // namespace zgpu
