//===- SelectableTypesHugeIntegers.cpp - Integers without registers -------===//
//
// LLVM moves vectors and structures through integers of more than 64 bits. None is ever
// made: whoever reads some of its bits gets them from where they were put in.
//
//   trunc (lshr (bitcast <4 x i32> %v to i128), 32) to i32   =>   %v_1
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/SelectableTypes.h"

using namespace llvm;

namespace zgpu {

/// The bits of V from Offset on. Those outside V are 0.
Value *TypeRewriter::getBits(Value *V, int Offset, IntegerType *To) {
  const int Bits = V->getType()->getPrimitiveSizeInBits(), Count = To->getBitWidth();
  if (Offset >= Bits || Offset + Count <= 0)
    return ConstantInt::get(To, 0);
  if (auto *Int = dyn_cast<ConstantInt>(V)) {
    const APInt Wide = Int->getValue().zext(Bits + 2 * Count);
    return ConstantInt::get(To, (Offset < 0 ? Wide << -Offset : Wide.lshr(Offset)).trunc(Count));
  }
  if (isa<UndefValue>(V))
    return ConstantInt::get(To, 0);
  auto *I = dyn_cast<Instruction>(V);
  if (!I || !V->getType()->isIntegerTy())
    reportHuge(*V);
  if (Bits <= int(MaxBits)) {
    Type *Wide = B.getInt64Ty();
    V = extend(V, Wide, false);
    return B.CreateTrunc(Offset < 0 ? B.CreateShl(V, -Offset) : B.CreateLShr(V, Offset), To);
  }

  Value *X = I->getOperand(0);
  auto GetOperandBits = [&](unsigned O) { return getBits(I->getOperand(O), Offset, To); };
  switch (I->getOpcode()) {
  case Instruction::And:
  case Instruction::Or:
  case Instruction::Xor:
    return B.CreateBinOp(cast<BinaryOperator>(I)->getOpcode(), GetOperandBits(0),
                         GetOperandBits(1));
  case Instruction::Select:
    return B.CreateSelect(X, GetOperandBits(1), GetOperandBits(2));
  case Instruction::Freeze:
  case Instruction::ZExt:
    return GetOperandBits(0);
  case Instruction::Trunc:
    if (Offset + Count > Bits)
      break;
    return GetOperandBits(0);
  case Instruction::Shl:
  case Instruction::LShr:
    if (auto *Amount = dyn_cast<ConstantInt>(I->getOperand(1))) {
      const int By = Amount->getZExtValue();
      return getBits(X, I->getOpcode() == Instruction::Shl ? Offset - By : Offset + By, To);
    }
    break;
  case Instruction::BitCast:
    if (auto *Vector = dyn_cast<FixedVectorType>(X->getType())) {
      const int ElementBits = Vector->getScalarSizeInBits();
      Value *Sum = ConstantInt::get(To, 0);
      for (int E = 0, Begin = -Offset; E != int(Vector->getNumElements());
           ++E, Begin += ElementBits)
        if (Begin + ElementBits > 0 && Begin < Count)
          Sum = B.CreateOr(Sum, getBits(B.CreateBitCast(getElement(X, E), B.getIntNTy(ElementBits)),
                                        -Begin, To));
      return Sum;
    }
    break;
  default:
    break;
  }
  reportHuge(*I);
}

/// Instructions that make a huge integer wait for those that read it. Returns false when I has
/// nothing to do with one.
bool TypeRewriter::rewriteHuge(Instruction &I) {
  if (isHuge(I.getType())) {
    if (auto *Load = dyn_cast<LoadInst>(&I); Load && I.getType()->isIntegerTy()) {
      // As a vector, whose bits can be asked for.
      const unsigned Bytes = DL.getTypeStoreSize(I.getType());
      Type *Words = Bytes % 4 ? FixedVectorType::get(B.getInt8Ty(), Bytes)
                              : FixedVectorType::get(B.getInt32Ty(), Bytes / 4);
      Value *Pointer = B.CreateBitCast(Load->getPointerOperand(),
                                       Words->getPointerTo(Load->getPointerAddressSpace()));
      Value *V = B.CreateAlignedLoad(Words, Pointer, Load->getAlign(), Load->isVolatile());
      replace(I, B.CreateTrunc(B.CreateBitCast(V, B.getIntNTy(8 * Bytes)), I.getType()));
    }
    return true;
  }
  if (none_of(I.operands(), [](const Use &U) { return isHuge(U->getType()); }))
    return false;
  Value *V = I.getOperand(0), *New = nullptr;
  const unsigned Bits = V->getType()->getPrimitiveSizeInBits();
  if (auto *Store = dyn_cast<StoreInst>(&I)) {
    const unsigned Bytes = DL.getTypeStoreSize(V->getType()), Size = Bytes % 4 ? 1 : 4;
    auto *Words = FixedVectorType::get(B.getIntNTy(8 * Size), Bytes / Size);
    New = UndefValue::get(Words);
    for (unsigned E = 0; E != Words->getNumElements(); ++E)
      New = B.CreateInsertElement(
          New, getBits(V, 8 * Size * E, cast<IntegerType>(Words->getElementType())), B.getInt32(E));
    Value *Pointer = B.CreateBitCast(Store->getPointerOperand(),
                                     Words->getPointerTo(Store->getPointerAddressSpace()));
    B.CreateAlignedStore(New, Pointer, Store->getAlign(), Store->isVolatile());
    MayBeDead.push_back(V);
    erase(I);
    return true;
  }
  if (isa<TruncInst>(I) && I.getType()->isIntegerTy()) {
    New = getBits(V, 0, cast<IntegerType>(I.getType()));
  } else if (auto *To = dyn_cast<FixedVectorType>(I.getType()); To && isa<BitCastInst>(I)) {
    IntegerType *Element = B.getIntNTy(To->getScalarSizeInBits());
    New = UndefValue::get(To);
    for (unsigned E = 0; E != To->getNumElements(); ++E)
      New = B.CreateInsertElement(
          New,
          B.CreateBitCast(getBits(V, E * Element->getBitWidth(), Element), To->getElementType()),
          B.getInt32(E));
  } else if (auto *Compare = dyn_cast<ICmpInst>(&I); Compare && Compare->isEquality()) {
    Value *Differences = B.getInt32(0);
    for (unsigned Offset = 0; Offset < Bits; Offset += 32)
      Differences =
          B.CreateOr(Differences, B.CreateXor(getBits(V, Offset, B.getInt32Ty()),
                                              getBits(I.getOperand(1), Offset, B.getInt32Ty())));
    New = B.CreateICmp(Compare->getPredicate(), Differences, B.getInt32(0));
  } else {
    reportHuge(I);
  }
  replace(I, New);
  return true;
}

} // namespace zgpu
