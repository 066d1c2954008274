//===- PointerArithmetic.cpp - Pointers of 64 bits, moved by 32 -------------===//
//
//   getelementptr {i32, [8 x float]}, %p, %i, 1, %k   =>   calc.addr(%p, %i * 36 + %k * 4 + 4)
//   inttoptr (%x + 64)                                =>   calc.addr(inttoptr %x, 64)
//   add i64 (zext %k), %x                             =>   add64(%x, zext %k)
//
// Constants that only loads and stores need stay apart: their instructions have room for them.
// Indices of 64 bits, and all in kernels with large buffers, become sums of 64 bits. Selection does
// the rest: constants backwards, and in graphics all that the shader computes.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/Addresses/BreakComplexExpr.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Optimizer/Support/AddressOffsets.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

/// Base, moved by a distance in bytes.
static Value *emitMove(IRBuilderBase &Builder, Value *Base, Value *Distance) {
  Type *T = Base->getType();
  Module *M = Builder.GetInsertBlock()->getModule();
  return Builder.CreateCall(Intrinsic::getDeclaration(M, Intrinsic::zgpu_calc_addr, {T, T, T}),
                            {Base, Builder.CreateIntToPtr(Distance, T)});
}

static bool isOnlyAccessed(const Value &Address) {
  return all_of(Address.users(), [&](const User *U) {
    return isa<BitCastInst>(U) ? isOnlyAccessed(*U) : getLoadStorePointerOperand(U) == &Address;
  });
}

std::optional<AddressTerms> getDistance(const GetElementPtrInst &I, const DataLayout &DL) {
  const unsigned Width = DL.getIndexTypeSizeInBits(I.getType());
  MapVector<Value *, APInt> Indices;
  APInt Offset(Width, 0);
  if (!I.collectOffset(DL, Width, Indices, Offset) || !Offset.isSignedIntN(32))
    return std::nullopt;
  AddressTerms Terms;
  Terms.Offset = Offset.getSExtValue();
  for (auto &[Index, Bytes] : Indices) {
    Value *V = Index;
    if (V->getType()->getIntegerBitWidth() > 32 && !match(V, m_SExt(m_Value(V))))
      return std::nullopt;
    if (V->getType()->getIntegerBitWidth() > 32)
      return std::nullopt;
    Terms.Terms.push_back({V, uint32_t(Bytes.getSExtValue())});
  }
  return Terms;
}

/// The address as a number, whose distance may need more than 32 bits.
static Value *lowerGEPToIntegerArithmetic(GetElementPtrInst &I, const DataLayout &DL) {
  IRBuilder<> Builder(&I);
  const unsigned Width = DL.getIndexTypeSizeInBits(I.getType());
  MapVector<Value *, APInt> Indices;
  APInt Offset(Width, 0);
  if (!I.collectOffset(DL, Width, Indices, Offset))
    return nullptr;
  Type *Number = Builder.getIntNTy(Width);
  Value *Sum = Builder.CreatePtrToInt(I.getPointerOperand(), Number);
  for (auto &[Index, Bytes] : Indices) {
    Value *Wide = Builder.CreateSExtOrTrunc(Index, Number);
    Sum =
        Builder.CreateAdd(Sum, Bytes.isPowerOf2() ? Builder.CreateShl(Wide, Bytes.logBase2())
                                                  : Builder.CreateMul(Wide, Builder.getInt(Bytes)));
  }
  return Builder.CreateIntToPtr(Builder.CreateAdd(Sum, Builder.getInt(Offset)), I.getType());
}

static Value *lowerElementAddress(GetElementPtrInst &I, const DataLayout &DL) {
  const std::optional<AddressTerms> Distance = getDistance(I, DL);
  if (!Distance || hasLargeBuffers(*I.getModule()))
    return lowerGEPToIntegerArithmetic(I, DL);
  AddressTerms Terms = *Distance;
  // Only kernels have a sign in their distances.
  if (!Terms.isConstant() && !isKernelModule(I.getModule()))
    return nullptr;
  IRBuilder<> Builder(&I);
  Value *Base = Builder.CreateBitCast(I.getPointerOperand(), I.getType());
  const uint32_t Constant = Terms.Offset;
  const bool IsApart = int32_t(Constant) > 0 && (Terms.isConstant() || isOnlyAccessed(I));
  if (Terms.isConstant() && !IsApart)
    return Constant ? nullptr : Base;
  if (IsApart)
    Terms.Offset = 0;
  if (!Terms.isConstant())
    Base = emitMove(Builder, Base, emitAddressOffset(Builder, Terms));
  return IsApart ? emitMove(Builder, Base, Builder.getInt32(Constant)) : Base;
}

static Value *lowerNumberAsAddress(IntToPtrInst &I) {
  Value *X;
  const APInt *K;
  if (!match(I.getOperand(0), m_Add(m_Value(X), m_APInt(K))) || !K->isIntN(31))
    return nullptr;
  IRBuilder<> Builder(&I);
  return emitMove(Builder, Builder.CreateIntToPtr(X, I.getType()),
                  Builder.getInt32(K->getZExtValue()));
}

/// Does V fit into 32 bits, without a sign?
static bool isNarrow(const Value *V) {
  auto *Number = dyn_cast<ConstantInt>(V);
  return isa<ZExtInst>(V) || (Number && Number->getValue().isIntN(32));
}

bool formAdd64(Instruction &I) {
  if (I.getOpcode() != Instruction::Add || !I.getType()->isIntegerTy(64))
    return false;
  Value *Wide = I.getOperand(0), *Narrow = I.getOperand(1);
  if (!isNarrow(Narrow))
    std::swap(Wide, Narrow);
  if (!isNarrow(Narrow))
    return false;
  IRBuilder<> Builder(&I);
  I.replaceAllUsesWith(Builder.CreateCall(
      Intrinsic::getDeclaration(I.getModule(), Intrinsic::zgpu_add64), {Wide, Narrow}));
  I.eraseFromParent();
  return true;
}

/// Memory of a fiber or a group is small: selection has shorter sums for it. Constants may move to
/// registers, where nobody knows such distances.
static bool isWideAddress(const Type *T, const DataLayout &DL) {
  if (!T->isPointerTy() || DL.getPointerTypeSizeInBits(const_cast<Type *>(T)) != 64)
    return false;
  const unsigned Space = T->getPointerAddressSpace();
  return Space == AddressSpace::Global || Space == AddressSpace::Generic;
}

bool lowerPointerArithmetic(Instruction &I) {
  const DataLayout &DL = I.getModule()->getDataLayout();
  if (!isWideAddress(I.getType(), DL) || I.getMetadata(ModuleName::PromoteToBuffer))
    return false;
  Value *New = nullptr;
  if (auto *Element = dyn_cast<GetElementPtrInst>(&I))
    New = lowerElementAddress(*Element, DL);
  else if (auto *Number = dyn_cast<IntToPtrInst>(&I))
    New = lowerNumberAsAddress(*Number);
  if (!New)
    return false;
  I.replaceAllUsesWith(New);
  I.eraseFromParent();
  return true;
}

} // namespace zgpu
