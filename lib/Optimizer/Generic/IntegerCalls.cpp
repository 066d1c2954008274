//===- IntegerCalls.cpp - Narrow products and limits that say nothing -----===//
//
//   umul24(x, 1)           =>  x & 0xFFFFFF
//   umad(x, 0, y)          =>  y
//   umad(x, y, 0)          =>  umull16(x, y)
//   umull16(x & 65535, y)  =>  umull16(x, y)
//   umul16(trunc x, trunc y)  =>  umull16(x, y)
//   umin(x, -1)               =>  x
//   ubfe(4, 8, x)             =>  x >> 8 & 15
//
// New instructions go in front of the call.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Optimizer/Generic/CallSimplification.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

/// The lowest Bits of a constant, behind a shift; nothing for any other value.
static std::optional<uint64_t> getLowBits(const Value *V, unsigned Bits, unsigned Shift = 0) {
  const APInt *Number;
  if (!match(V, m_APInt(Number)) || Number->getBitWidth() > 64)
    return std::nullopt;
  return Number->getZExtValue() >> Shift & maskTrailingOnes<uint64_t>(Bits);
}

/// What a product reads of V, as a number of type To.
static Value *takeFactor(IRBuilder<> &Builder, Value *V, Type *To, unsigned Bits, bool IsSigned) {
  if (IsSigned)
    return Builder.CreateSExtOrTrunc(
        V->getType()->getScalarSizeInBits() > Bits
            ? Builder.CreateTrunc(V, V->getType()->getWithNewBitWidth(Bits))
            : V,
        To);
  V = Builder.CreateZExtOrTrunc(V, To);
  return To->getScalarSizeInBits() > Bits
             ? Builder.CreateAnd(V, ConstantInt::get(To, maskTrailingOnes<uint64_t>(Bits)))
             : V;
}

/// X when V is X without its upper half: a product of 16 bits doesn't look at it.
static Value *lookThroughMask(Value *V) {
  Value *X, *Mask;
  return match(V, m_And(m_Value(X), m_Value(Mask))) && getLowBits(Mask, 16) == 0xFFFF ? X : V;
}

/// Calls of the form product(a, b) or product(a, b) + c, of the lowest Bits of a and b.
static Value *simplifyProduct(CallInst &Call, unsigned Bits, bool IsSigned) {
  IRBuilder<> Builder(&Call);
  Type *Ty = Call.getType();
  Value *A = Call.getArgOperand(0), *B = Call.getArgOperand(1);
  Value *Sum = Call.arg_size() > 2 ? Call.getArgOperand(2) : nullptr;
  if (isa<Constant>(A))
    std::swap(A, B);
  const std::optional<uint64_t> Factor = getLowBits(B, Bits);
  if (Factor == 0)
    return Sum ? Sum : Constant::getNullValue(Ty);
  if (const auto Other = getLowBits(A, Bits); Factor && Other && Sum)
    return Builder.CreateAdd(ConstantInt::get(Ty, *Factor * *Other), Sum);
  if (Factor == 1) {
    Value *Product = takeFactor(Builder, A, Ty, Bits, IsSigned);
    return Sum ? Builder.CreateAdd(Product, Sum) : Product;
  }
  if (Ty->getScalarSizeInBits() == 16 && Factor == 0xFFFF && A->getType() == Ty)
    return Sum ? Builder.CreateSub(Sum, A) : Builder.CreateNeg(A);
  return nullptr;
}

/// The product of two numbers that were only cut to their lower halves: one instruction does both.
static Value *useLowHalves(CallInst &Call) {
  Value *A, *B;
  Type *Word = Call.getType();
  if (!match(Call.getArgOperand(0), m_Trunc(m_Value(A))) || A->getType() != Word ||
      !match(Call.getArgOperand(1), m_Trunc(m_Value(B))) || B->getType() != Word)
    return nullptr;
  return CallInst::Create(
      Intrinsic::getDeclaration(Call.getModule(), Intrinsic::zgpu_umull16, {Word}), {A, B});
}

/// Without a sum a product is enough.
static Value *dropSum(CallInst &Call, unsigned Product) {
  if (!match(Call.getArgOperand(2), m_Zero()) || !Call.getType()->isIntegerTy(32))
    return nullptr;
  Function *Callee = Intrinsic::getDeclaration(Call.getModule(), Product, {Call.getType()});
  return CallInst::Create(Callee, {Call.getArgOperand(0), Call.getArgOperand(1)});
}

/// The low half of a times the upper one of b, in the upper half, plus c.
static Value *simplifyShiftedProduct(CallInst &Call) {
  Type *Ty = Call.getType();
  if (Ty->getScalarSizeInBits() != 32)
    return nullptr;
  IRBuilder<> Builder(&Call);
  Value *A = Call.getArgOperand(0), *B = Call.getArgOperand(1), *Sum = Call.getArgOperand(2);
  const std::optional<uint64_t> Low = getLowBits(A, 16), High = getLowBits(B, 16, 16);
  if (Low == 0 || High == 0)
    return Sum;
  Value *Product;
  if (Low == 1 || Low == 0xFFFF)
    Product = Builder.CreateAnd(B, ConstantInt::get(Ty, 0xFFFF0000));
  else if (High == 1 || High == 0xFFFF)
    Product = Builder.CreateShl(A, 16);
  else
    return nullptr;
  return Low == 1 || (Low != 0xFFFF && High == 1) ? Builder.CreateAdd(Sum, Product)
                                                  : Builder.CreateSub(Sum, Product);
}

/// The smallest and the largest number limit nothing, or everything.
static Value *simplifyLimit(CallInst &Call, bool IsMin) {
  Value *A = Call.getArgOperand(0), *B = Call.getArgOperand(1);
  if (isa<Constant>(A))
    std::swap(A, B);
  if (match(B, m_Zero()))
    return IsMin ? B : A;
  if (match(B, m_AllOnes()))
    return IsMin ? A : B;
  return nullptr;
}

/// A field of known bits is what LLVM makes of it: masks and shifts that merge with others.
static Value *extractKnownBits(CallInst &Call, bool IsSigned) {
  const APInt *Count, *Offset;
  if (!match(Call.getArgOperand(0), m_APInt(Count)) ||
      !match(Call.getArgOperand(1), m_APInt(Offset)))
    return nullptr;
  Type *Ty = Call.getType();
  const uint64_t Width = Ty->getScalarSizeInBits(), Bits = Count->getLimitedValue(Width),
                 First = Offset->getLimitedValue(Width);
  if (Bits == 0 || Bits == Width || First + Bits > Width)
    return nullptr;
  IRBuilder<> Builder(&Call);
  Value *X = Call.getArgOperand(2);
  if (IsSigned)
    return BinaryOperator::CreateAShr(Builder.CreateShl(X, Width - Bits - First),
                                      ConstantInt::get(Ty, Width - Bits));
  return BinaryOperator::CreateAnd(Builder.CreateLShr(X, First),
                                   ConstantInt::get(Ty, maskTrailingOnes<uint64_t>(Bits)));
}

Value *simplifyIntegerCall(CallInst &Call) {
  const unsigned ID = getIntrinsicID(&Call);
  switch (ID) {
  case Intrinsic::zgpu_mul16:
    return simplifyProduct(Call, 16, /*IsSigned=*/true);
  case Intrinsic::zgpu_umul16:
    if (Value *Product = useLowHalves(Call))
      return Product;
    return simplifyProduct(Call, 16, /*IsSigned=*/false);
  case Intrinsic::zgpu_umul24:
    return simplifyProduct(Call, 24, /*IsSigned=*/false);
  case Intrinsic::zgpu_umad24:
    if (Value *Simpler = simplifyProduct(Call, 24, /*IsSigned=*/false))
      return Simpler;
    return dropSum(Call, Intrinsic::zgpu_umul24);
  case Intrinsic::zgpu_umad:
  case Intrinsic::zgpu_umull16:
    if (Value *Simpler = simplifyProduct(Call, 16, /*IsSigned=*/false))
      return Simpler;
    if (ID == Intrinsic::zgpu_umad)
      return dropSum(Call, Intrinsic::zgpu_umull16);
    for (unsigned I = 0; I != 2; ++I)
      if (Value *Factor = lookThroughMask(Call.getArgOperand(I)); Factor != Call.getArgOperand(I)) {
        auto *New = cast<CallInst>(Call.clone());
        New->setArgOperand(I, Factor);
        return New;
      }
    return nullptr;
  case Intrinsic::zgpu_umadsh:
    return simplifyShiftedProduct(Call);
  case Intrinsic::zgpu_umax:
  case Intrinsic::zgpu_umin:
    return simplifyLimit(Call, ID == Intrinsic::zgpu_umin);
  case Intrinsic::zgpu_ibfe:
  case Intrinsic::zgpu_ubfe:
    return extractKnownBits(Call, ID == Intrinsic::zgpu_ibfe);
  case Intrinsic::zgpu_uadd_shr:
    for (unsigned I = 0; I != 2; ++I)
      if (match(Call.getArgOperand(I), m_Zero()))
        return BinaryOperator::CreateLShr(Call.getArgOperand(1 - I),
                                          ConstantInt::get(Call.getType(), 1));
    return nullptr;
  default:
    return nullptr;
  }
}

} // namespace zgpu
