//===- SelectableTypesIntrinsics.cpp - LLVM's intrinsics as instructions --===//
//
//   uadd.sat i24 %x, %y   =>   %s = add %x, %y
//                              select (icmp ult %s, %x), -1, %s
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/Passes.h"
#include "Backend/Preparation/SelectableTypes.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/MathEmulation.h"
#include "llvm/Analysis/TargetTransformInfo.h"
#include "llvm/Analysis/VectorUtils.h"
#include "llvm/Transforms/Utils/LowerMemIntrinsics.h"

using namespace llvm;

namespace zgpu {

Value *TypeRewriter::makePair(Value *Result, Value *Overflow) {
  Value *Pair = UndefValue::get(StructType::get(Result->getType(), Overflow->getType()));
  return B.CreateInsertValue(B.CreateInsertValue(Pair, Result, 0), Overflow, 1);
}

/// Makes a loop of it.
Value *TypeRewriter::expandCopy(MemIntrinsic &I) {
  if (!I.getLength()->getType()->isIntegerTy(32)) {
    // No invocation copies 4 GB, so that the loop can count in words.
    Value *Length = B.CreateZExtOrTrunc(I.getLength(), B.getInt32Ty());
    if (auto *Set = dyn_cast<MemSetInst>(&I))
      B.CreateMemSet(Set->getRawDest(), Set->getValue(), Length, Set->getDestAlign(),
                     Set->isVolatile());
    else
      B.CreateMemTransferInst(I.getIntrinsicID(), I.getRawDest(), I.getDestAlign(),
                              cast<MemTransferInst>(I).getRawSource(),
                              cast<MemTransferInst>(I).getSourceAlign(), Length, I.isVolatile());
    return erase(I);
  }
  if (auto *Set = dyn_cast<MemSetInst>(&I)) {
    expandMemSetAsLoop(Set);
    return erase(I);
  }
  auto *Copy = cast<MemTransferInst>(&I);
  if (auto *Move = dyn_cast<MemMoveInst>(Copy)) {
    // The loop compares the two places, which takes pointers of one type. Only generic pointers
    // can reach what is also in another address space, and nobody writes to constants.
    Type *To = Move->getRawDest()->getType(), *From = Move->getRawSource()->getType();
    if (From != To && From->getPointerAddressSpace() == AddressSpace::Generic)
      Move->setArgOperand(0, B.CreateAddrSpaceCast(Move->getRawDest(), From));
    else if (From != To && To->getPointerAddressSpace() == AddressSpace::Generic &&
             From->getPointerAddressSpace() != AddressSpace::Constant)
      Move->setArgOperand(1, B.CreateAddrSpaceCast(Move->getRawSource(), To));
    if (Move->getRawDest()->getType() == Move->getRawSource()->getType()) {
      expandMemMoveAsLoop(Move);
      return erase(I);
    }
    Copy = cast<MemTransferInst>(B.CreateMemCpy(Move->getRawDest(), Move->getDestAlign(),
                                                Move->getRawSource(), Move->getSourceAlign(),
                                                Move->getLength(), Move->isVolatile()));
  }
  expandMemCpyAsLoop(cast<MemCpyInst>(Copy), TargetTransformInfo(DL));
  if (Copy != &I)
    Copy->eraseFromParent();
  return erase(I);
}

/// Selection fills memory byte by byte.
Value *TypeRewriter::fillByWords(MemSetInst &I) {
  const uint64_t Length = cast<ConstantInt>(I.getLength())->getZExtValue(), Rest = Length % 4;
  const unsigned Space = I.getDestAddressSpace();
  Value *Word = B.CreateMul(B.CreateZExt(I.getValue(), B.getInt32Ty()), B.getInt32(0x01010101));
  Value *To = B.CreateBitCast(I.getRawDest(), B.getInt32Ty()->getPointerTo(Space));
  auto GetPlace = [&](uint64_t N) { return B.CreateGEP(B.getInt32Ty(), To, B.getInt32(N)); };
  for (uint64_t N = 0; N != Length / 4; ++N)
    B.CreateAlignedStore(Word, GetPlace(N), Align(4));
  if (Rest)
    B.CreateMemSet(B.CreateBitCast(GetPlace(Length / 4), B.getInt8PtrTy(Space)), I.getValue(),
                   B.getInt32(Rest), Align(4));
  return erase(I);
}

/// Operations that also say whether the result has lost bits.
Value *TypeRewriter::expandOverflow(IntrinsicInst &I) {
  Value *X = I.getArgOperand(0), *Y = I.getArgOperand(1);
  Type *Ty = X->getType();
  Constant *Zero = ConstantInt::get(Ty, 0);
  auto IsNegative = [&](Value *V) { return B.CreateICmpSLT(V, Zero); };
  switch (I.getIntrinsicID()) {
  case Intrinsic::uadd_with_overflow: {
    Value *Sum = B.CreateAdd(X, Y);
    return makePair(Sum, B.CreateICmpULT(Sum, X));
  }
  case Intrinsic::usub_with_overflow:
    return makePair(B.CreateSub(X, Y), B.CreateICmpULT(X, Y));
  case Intrinsic::sadd_with_overflow: {
    Value *Sum = B.CreateAdd(X, Y);
    return makePair(Sum, IsNegative(B.CreateAnd(B.CreateXor(Sum, X), B.CreateXor(Sum, Y))));
  }
  case Intrinsic::ssub_with_overflow: {
    Value *Difference = B.CreateSub(X, Y);
    return makePair(Difference,
                    IsNegative(B.CreateAnd(B.CreateXor(X, Y), B.CreateXor(Difference, X))));
  }
  default:
    break;
  }

  const bool IsSigned = I.getIntrinsicID() == Intrinsic::smul_with_overflow;
  const unsigned Bits = Ty->getIntegerBitWidth();
  if (2 * Bits <= MaxBits) {
    Type *Wide = B.getIntNTy(2 * Bits);
    Value *Product =
        B.CreateMul(B.CreateIntCast(X, Wide, IsSigned), B.CreateIntCast(Y, Wide, IsSigned));
    Value *Result = B.CreateTrunc(Product, Ty);
    return makePair(Result, B.CreateICmpNE(B.CreateIntCast(Result, Wide, IsSigned), Product));
  }
  // The quotient tells. Nothing overflows with 0, which can't be a divisor.
  Value *Product = B.CreateMul(X, Y);
  Value *IsZero = B.CreateICmpEQ(Y, Zero);
  Value *Divisor = B.CreateSelect(IsZero, ConstantInt::get(Ty, 1), Y);
  Value *Differs =
      B.CreateICmpNE(IsSigned ? B.CreateSDiv(Product, Divisor) : B.CreateUDiv(Product, Divisor), X);
  Value *Overflow = B.CreateAnd(B.CreateNot(IsZero), Differs);
  if (IsSigned) // the smallest number times -1 is itself again
    Overflow = B.CreateOr(
        Overflow,
        B.CreateAnd(B.CreateICmpEQ(Y, Constant::getAllOnesValue(Ty)),
                    B.CreateICmpEQ(X, ConstantInt::get(Ty, APInt::getSignedMinValue(Bits)))));
  return makePair(Product, Overflow);
}

/// Intrinsics about single bits, in the next wider integer that has them.
Value *TypeRewriter::countBits(IntrinsicInst &I) {
  const unsigned ID = I.getIntrinsicID(), Bits = I.getType()->getIntegerBitWidth();
  Value *X = I.getArgOperand(0);
  Type *Ty = I.getType();
  auto Call = [&](Value *V) -> Value * {
    if (ID == Intrinsic::ctlz || ID == Intrinsic::cttz)
      return B.CreateBinaryIntrinsic(ID, V, B.getFalse());
    return B.CreateUnaryIntrinsic(ID, V);
  };
  IntegerType *Wide = Bits > 32 ? B.getInt64Ty() : B.getInt32Ty();
  const unsigned Above = Wide->getBitWidth() - Bits;
  const bool ReversesOrder = ID == Intrinsic::bswap || ID == Intrinsic::bitreverse;
  Value *V = ReversesOrder ? getUntruncated(X, Wide) : nullptr; // what is above goes to the end
  if (!V)
    V = extend(X, Wide, false);
  switch (ID) {
  case Intrinsic::ctlz:
    V = B.CreateSub(Call(V), ConstantInt::get(Wide, Above));
    break;
  case Intrinsic::cttz:
    V = Call(B.CreateOr(V, ConstantInt::get(Wide, uint64_t(1) << Bits)));
    break;
  case Intrinsic::ctpop:
    V = Call(V);
    break;
  default: // the bits end up at the top
    V = B.CreateLShr(Call(V), Above);
  }
  return B.CreateTrunc(V, Ty);
}

/// The same in ordinary operations, for widths that no instruction has.
Value *TypeRewriter::expandIntrinsic(IntrinsicInst &I) {
  Value *X = I.getArgOperand(0), *Y = I.arg_size() > 1 ? I.getArgOperand(1) : nullptr;
  Type *Ty = X->getType();
  const unsigned Bits = Ty->getIntegerBitWidth();
  auto Choose = [&](CmpInst::Predicate Pred) {
    return B.CreateSelect(B.CreateICmp(Pred, X, Y), X, Y);
  };
  auto IsNegative = [&](Value *V) { return B.CreateICmpSLT(V, ConstantInt::get(Ty, 0)); };
  /// The end of the range on the side that a wrapped result has left.
  auto GetLimit = [&](Value *Wrapped) {
    return B.CreateXor(B.CreateAShr(Wrapped, Bits - 1),
                       ConstantInt::get(Ty, APInt::getSignedMinValue(Bits)));
  };
  switch (I.getIntrinsicID()) {
  case Intrinsic::abs:
    return B.CreateSelect(IsNegative(X), B.CreateNeg(X), X);
  case Intrinsic::smax:
    return Choose(CmpInst::ICMP_SGT);
  case Intrinsic::smin:
    return Choose(CmpInst::ICMP_SLT);
  case Intrinsic::umax:
    return Choose(CmpInst::ICMP_UGT);
  case Intrinsic::umin:
    return Choose(CmpInst::ICMP_ULT);
  case Intrinsic::uadd_sat: {
    Value *Sum = B.CreateAdd(X, Y);
    return B.CreateSelect(B.CreateICmpULT(Sum, X), Constant::getAllOnesValue(Ty), Sum);
  }
  case Intrinsic::usub_sat:
    return B.CreateSelect(B.CreateICmpUGT(X, Y), B.CreateSub(X, Y), ConstantInt::get(Ty, 0));
  case Intrinsic::sadd_sat: {
    Value *Sum = B.CreateAdd(X, Y);
    return B.CreateSelect(IsNegative(B.CreateAnd(B.CreateXor(Sum, X), B.CreateXor(Sum, Y))),
                          GetLimit(Sum), Sum);
  }
  case Intrinsic::ssub_sat: {
    Value *Difference = B.CreateSub(X, Y);
    return B.CreateSelect(IsNegative(B.CreateAnd(B.CreateXor(X, Y), B.CreateXor(Difference, X))),
                          GetLimit(Difference), Difference);
  }
  case Intrinsic::fshl:
  case Intrinsic::fshr: {
    const bool Left = I.getIntrinsicID() == Intrinsic::fshl;
    if (Bits == 1)
      return Left ? X : Y;
    if (auto *Known = dyn_cast<ConstantInt>(I.getArgOperand(2))) {
      const uint64_t By = Known->getValue().urem(Bits);
      if (By == 0)
        return Left ? X : Y;
      const uint64_t Up = Left ? By : Bits - By;
      return B.CreateOr(B.CreateShl(X, Up), B.CreateLShr(Y, Bits - Up));
    }
    Value *Amount = I.getArgOperand(2);
    Amount = isPowerOf2_32(Bits) ? B.CreateAnd(Amount, Bits - 1) // no division of 64 bits
                                 : B.CreateURem(Amount, ConstantInt::get(Ty, Bits));
    Value *Rest = B.CreateSub(ConstantInt::get(Ty, Bits - 1), Amount);
    // In two steps, because the other amount may be the whole width.
    Value *High = Left ? B.CreateShl(X, Amount) : B.CreateShl(B.CreateShl(X, 1), Rest);
    Value *Low = Left ? B.CreateLShr(B.CreateLShr(Y, 1), Rest) : B.CreateLShr(Y, Amount);
    return B.CreateOr(High, Low);
  }
  default:
    return nullptr;
  }
}

/// Combines the elements of a vector, one after the other.
Value *TypeRewriter::reduceVector(IntrinsicInst &I) {
  static constexpr struct {
    Intrinsic::ID Reduction;
    Instruction::BinaryOps Operation;
    Intrinsic::ID Call; ///< in place of an operation
  } Operations[] = {{Intrinsic::vector_reduce_add, Instruction::Add, 0},
                    {Intrinsic::vector_reduce_mul, Instruction::Mul, 0},
                    {Intrinsic::vector_reduce_and, Instruction::And, 0},
                    {Intrinsic::vector_reduce_or, Instruction::Or, 0},
                    {Intrinsic::vector_reduce_xor, Instruction::Xor, 0},
                    {Intrinsic::vector_reduce_fadd, Instruction::FAdd, 0},
                    {Intrinsic::vector_reduce_fmul, Instruction::FMul, 0},
                    {Intrinsic::vector_reduce_smax, {}, Intrinsic::smax},
                    {Intrinsic::vector_reduce_smin, {}, Intrinsic::smin},
                    {Intrinsic::vector_reduce_umax, {}, Intrinsic::umax},
                    {Intrinsic::vector_reduce_umin, {}, Intrinsic::umin},
                    {Intrinsic::vector_reduce_fmax, {}, Intrinsic::maxnum},
                    {Intrinsic::vector_reduce_fmin, {}, Intrinsic::minnum}};
  auto *Op = find_if(Operations, [&](auto &O) { return O.Reduction == I.getIntrinsicID(); });
  if (Op == std::end(Operations))
    return nullptr;
  Value *V = I.getArgOperand(I.arg_size() - 1);
  Value *Result = I.arg_size() == 2 ? I.getArgOperand(0) : nullptr;
  for (unsigned E = 0; E != cast<FixedVectorType>(V->getType())->getNumElements(); ++E) {
    Value *Element = getElement(V, E);
    Result = !Result    ? Element
             : Op->Call ? B.CreateBinaryIntrinsic(Op->Call, Result, Element)
                        : B.CreateBinOp(Op->Operation, Result, Element);
  }
  return Result;
}

/// Reductions and scans of bytes and truth values, which waves do in 16 bits.
Value *TypeRewriter::widenSubgroupArithmetic(IntrinsicInst &I) {
  const unsigned ID = zgpu::getIntrinsicID(&I);
  switch (ID) {
  case Intrinsic::zgpu_subgroup_reduce_int:
  case Intrinsic::zgpu_subgroup_inclusive_int:
  case Intrinsic::zgpu_subgroup_exclusive_int:
  case Intrinsic::zgpu_subgroup_clustered_int:
    break;
  default:
    return nullptr;
  }
  if (I.getType()->getScalarSizeInBits() >= 16)
    return nullptr;
  constexpr unsigned Minimum = 2, Maximum = 4; // of numbers with a sign
  auto *Operation = dyn_cast<ConstantInt>(I.getArgOperand(0));
  const bool IsSigned =
      Operation && (Operation->equalsInt(Minimum) || Operation->equalsInt(Maximum));
  SmallVector<Value *, 4> Operands(I.args());
  for (Value *&V : MutableArrayRef<Value *>(Operands).slice(1, 2))
    V = B.CreateIntCast(V, B.getInt16Ty(), IsSigned);
  Function *Wide = Intrinsic::getDeclaration(I.getModule(), ID, B.getInt16Ty());
  return B.CreateTrunc(B.CreateCall(Wide, Operands), I.getType());
}

/// The intrinsic of ours that rounds a float in the same way, or 0.
static unsigned getRounding(Intrinsic::ID ID) {
  switch (ID) {
  case Intrinsic::floor:
    return Intrinsic::zgpu_floor;
  case Intrinsic::ceil:
    return Intrinsic::zgpu_fceil;
  case Intrinsic::trunc:
    return Intrinsic::zgpu_trunc;
  case Intrinsic::round:
    return Intrinsic::zgpu_roundaz;
  case Intrinsic::rint:
  case Intrinsic::nearbyint:
  case Intrinsic::roundeven:
    return Intrinsic::zgpu_roundne;
  default:
    return 0;
  }
}

/// Shifts and conversions whose result stays at the end of its range. Also those of vectors.
Value *TypeRewriter::expandSaturation(IntrinsicInst &I) {
  Value *X = I.getArgOperand(0);
  Type *Ty = I.getType();
  const unsigned Bits = Ty->getScalarSizeInBits();
  const Intrinsic::ID Id = I.getIntrinsicID();
  const bool IsSigned = Id == Intrinsic::sshl_sat || Id == Intrinsic::fptosi_sat;
  const APInt Min = IsSigned ? APInt::getSignedMinValue(Bits) : APInt::getMinValue(Bits);
  const APInt Max = IsSigned ? APInt::getSignedMaxValue(Bits) : APInt::getMaxValue(Bits);
  Constant *Lowest = ConstantInt::get(Ty, Min), *Highest = ConstantInt::get(Ty, Max);

  if (Id == Intrinsic::sshl_sat || Id == Intrinsic::ushl_sat) {
    Value *By = I.getArgOperand(1), *Shifted = B.CreateShl(X, By);
    Value *Back = IsSigned ? B.CreateAShr(Shifted, By) : B.CreateLShr(Shifted, By);
    Value *Limit = Highest;
    if (IsSigned)
      Limit = B.CreateSelect(B.CreateICmpSLT(X, Constant::getNullValue(Ty)), Lowest, Highest);
    return B.CreateSelect(B.CreateICmpEQ(Back, X), Shifted, Limit);
  }

  // The limits as floats, none outside the range.
  auto GetFloat = [&](const APInt &Limit) {
    APFloat Float(X->getType()->getScalarType()->getFltSemantics());
    Float.convertFromAPInt(Limit, IsSigned, APFloat::rmTowardZero);
    return ConstantFP::get(X->getType(), Float);
  };
  Value *Result = IsSigned ? B.CreateFPToSI(X, Ty) : B.CreateFPToUI(X, Ty);
  Result = B.CreateSelect(B.CreateFCmpOLT(X, GetFloat(Min)), Lowest, Result);
  Result = B.CreateSelect(B.CreateFCmpOGT(X, GetFloat(Max)), Highest, Result);
  return B.CreateSelect(B.CreateFCmpUNO(X, X), Constant::getNullValue(Ty), Result);
}

Value *TypeRewriter::visitIntrinsicInst(IntrinsicInst &I) {
  if (I.getType()->isVectorTy() && isTriviallyVectorizable(I.getIntrinsicID()))
    return splitVector(I);
  if (unsigned Rounding = getRounding(I.getIntrinsicID()))
    return B.CreateCall(Intrinsic::getDeclaration(I.getModule(), Rounding, I.getType()),
                        I.getArgOperand(0));
  switch (I.getIntrinsicID()) {
  case Intrinsic::sshl_sat:
  case Intrinsic::ushl_sat:
  case Intrinsic::fptosi_sat:
  case Intrinsic::fptoui_sat:
    return expandSaturation(I);
  case Intrinsic::expect: // what is likely was of use to the optimiser
  case Intrinsic::expect_with_probability:
  case Intrinsic::ssa_copy:
    return I.getArgOperand(0);
  case Intrinsic::is_constant:
    return B.getFalse();
  default:
    break;
  }
  if (I.getIntrinsicID() == Intrinsic::canonicalize) // as any instruction does it
    return B.CreateFMul(I.getArgOperand(0), ConstantFP::get(I.getType(), 1.0));
  if (I.getIntrinsicID() == Intrinsic::fmuladd)
    return B.CreateFAdd(B.CreateFMul(I.getArgOperand(0), I.getArgOperand(1)), I.getArgOperand(2));
  if (I.getIntrinsicID() == Intrinsic::fma && roundsProductsWithSums())
    return B.CreateCall(Intrinsic::getDeclaration(I.getModule(), Intrinsic::zgpu_mad, I.getType()),
                        {I.getArgOperand(0), I.getArgOperand(1), I.getArgOperand(2)});
  if (Value *Result = reduceVector(I))
    return Result;
  if (Value *Result = widenSubgroupArithmetic(I))
    return Result;
  if (auto *Memory = dyn_cast<MemIntrinsic>(&I); Memory && needsCopyLoop(*Memory))
    return expandCopy(*Memory);
  if (auto *Set = dyn_cast<MemSetInst>(&I);
      Set && !Set->isVolatile() && Set->getDestAlign().valueOrOne() >= Align(4) &&
      cast<ConstantInt>(Set->getLength())->getZExtValue() >= 4)
    return fillByWords(*Set);
  if (I.arg_size() == 0 || !I.getArgOperand(0)->getType()->isIntegerTy())
    return nullptr;
  const unsigned Bits = I.getArgOperand(0)->getType()->getIntegerBitWidth();
  const bool HasInstruction = Bits == 16 || Bits == 32;
  switch (I.getIntrinsicID()) {
  case Intrinsic::uadd_with_overflow:
  case Intrinsic::usub_with_overflow:
  case Intrinsic::sadd_with_overflow:
  case Intrinsic::ssub_with_overflow:
  case Intrinsic::smul_with_overflow:
    return expandOverflow(I);
  case Intrinsic::umul_with_overflow:
    return Bits == 32 ? nullptr : expandOverflow(I);
  case Intrinsic::ctlz:
  case Intrinsic::cttz:
  case Intrinsic::ctpop:
  case Intrinsic::bswap:
    return HasInstruction || Bits == 64 ? nullptr : countBits(I);
  case Intrinsic::bitreverse: // of words only
    if (Bits == 16 && isa<TruncInst>(I.getArgOperand(0)))
      return countBits(I);
    return HasInstruction || Bits == 64 ? nullptr : countBits(I);
  default:
    return HasInstruction ? nullptr : expandIntrinsic(I);
  }
}

} // namespace zgpu
