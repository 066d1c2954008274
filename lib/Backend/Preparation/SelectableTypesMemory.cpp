//===- SelectableTypesMemory.cpp - Loads, stores and structures -----------===//
//
// What no group of registers takes at once is loaded and stored in parts. A structure is
// only ever its members.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/SelectableTypes.h"
#include "Foundation/ModuleNames.h"
#include "llvm/Analysis/ValueTracking.h"

using namespace llvm;

namespace zgpu {

/// What a load or a store can move at once.
static constexpr unsigned MaxMovedRegs = 4;
/// Selection takes longer stores apart itself, up to so many.
static constexpr unsigned MaxStoreRegs = 64;

static unsigned countRegisters(const FixedVectorType &Vector) {
  return Vector.getNumElements() * divideCeil(Vector.getScalarSizeInBits(), 32);
}

Value *TypeRewriter::visitGetElementPtrInst(GetElementPtrInst &I) {
  bool HasNew = false;
  for (Use &Index : I.indices())
    if (Value *Word = makeWordIndex(Index, true)) {
      Index.set(Word);
      HasNew = true;
    }
  return HasNew ? &I : nullptr;
}

/// A load of a value that no group of registers takes at once, as loads of its parts.
Value *TypeRewriter::loadPieces(LoadInst &I) {
  Type *Ty = I.getType();
  Value *Pointer = I.getPointerOperand();
  auto Load = [&](Type *Part, uint64_t Offset) -> Value * {
    Value *Bytes = B.CreateBitCast(Pointer, B.getInt8PtrTy(I.getPointerAddressSpace()));
    if (Offset)
      Bytes = B.CreateGEP(B.getInt8Ty(), Bytes, B.getInt32(Offset));
    Value *At = B.CreateBitCast(Bytes, Part->getPointerTo(I.getPointerAddressSpace()));
    return B.CreateAlignedLoad(Part, At, commonAlignment(I.getAlign(), Offset), I.isVolatile());
  };
  Value *Result = UndefValue::get(Ty);
  if (auto *Struct = dyn_cast<StructType>(Ty)) {
    for (unsigned E = 0; E != Struct->getNumElements(); ++E)
      Result = B.CreateInsertValue(
          Result, Load(Struct->getElementType(E), DL.getStructLayout(Struct)->getElementOffset(E)),
          E);
  } else if (auto *Array = dyn_cast<ArrayType>(Ty)) {
    for (unsigned E = 0; E != Array->getNumElements(); ++E)
      Result = B.CreateInsertValue(
          Result, Load(Array->getElementType(), E * DL.getTypeAllocSize(Array->getElementType())),
          E);
  } else if (auto *Vector = dyn_cast<FixedVectorType>(Ty)) {
    Type *Element = Vector->getElementType();
    const uint64_t Size = DL.getTypeStoreSize(Element);
    const unsigned Step = isOdd(Element) ? 1 : MaxMovedRegs / divideCeil(Size, 4);
    for (unsigned Begin = 0, Count = Vector->getNumElements(); Begin < Count; Begin += Step) {
      const unsigned Part = std::min(Step, Count - Begin);
      Value *V = Load(Part == 1 ? Element : FixedVectorType::get(Element, Part), Begin * Size);
      for (unsigned E = 0; E != Part; ++E)
        Result =
            B.CreateInsertElement(Result, Part == 1 ? V : getElement(V, E), B.getInt32(Begin + E));
    }
  } else {
    IntegerType *Container = getContainer(Ty);
    Result = ConstantInt::get(Container, 0);
    for (uint64_t Byte = 0; Byte != DL.getTypeStoreSize(Ty); ++Byte)
      Result = B.CreateOr(
          Result, B.CreateShl(B.CreateZExt(Load(B.getInt8Ty(), Byte), Container), 8 * Byte));
    Result = B.CreateTrunc(Result, Ty);
  }
  return Result;
}

/// Vectors whose elements don't fill whole bytes lie in memory as one integer.
static bool isPackedVector(const Type *Ty) {
  return Ty->isVectorTy() && !Ty->isPtrOrPtrVectorTy() && Ty->getScalarSizeInBits() % 8 != 0;
}

Value *TypeRewriter::visitLoadInst(LoadInst &I) {
  Type *Ty = I.getType();
  if (isPackedVector(Ty)) {
    Type *Whole = B.getIntNTy(Ty->getPrimitiveSizeInBits());
    Value *Pointer =
        B.CreateBitCast(I.getPointerOperand(), Whole->getPointerTo(I.getPointerAddressSpace()));
    return B.CreateBitCast(B.CreateAlignedLoad(Whole, Pointer, I.getAlign(), I.isVolatile()), Ty);
  }
  auto *Vector = dyn_cast<FixedVectorType>(Ty);
  const bool IsLong = Vector && countRegisters(*Vector) > MaxMovedRegs;
  if (I.isAtomic() || I.getMetadata(ModuleName::PromoteToBuffer))
    return nullptr;
  return Ty->isAggregateType() || isOdd(Ty->getScalarType()) || IsLong ? loadPieces(I) : nullptr;
}

Value *TypeRewriter::visitStoreInst(StoreInst &I) {
  Value *V = I.getValueOperand(), *Pointer = I.getPointerOperand();
  Type *Ty = V->getType();
  const unsigned Space = I.getPointerAddressSpace();
  auto Store = [&](Value *Part, uint64_t Offset) {
    Value *Bytes = B.CreateBitCast(Pointer, B.getInt8PtrTy(Space));
    if (Offset)
      Bytes = B.CreateGEP(B.getInt8Ty(), Bytes, B.getInt32(Offset));
    Value *At = B.CreateBitCast(Bytes, Part->getType()->getPointerTo(Space));
    B.CreateAlignedStore(Part, At, commonAlignment(I.getAlign(), Offset), I.isVolatile());
  };
  if (isPackedVector(Ty)) {
    Store(B.CreateBitCast(V, B.getIntNTy(Ty->getPrimitiveSizeInBits())), 0);
  } else if (auto *Struct = dyn_cast<StructType>(Ty)) {
    for (unsigned E = 0; E != Struct->getNumElements(); ++E)
      Store(B.CreateExtractValue(V, E), DL.getStructLayout(Struct)->getElementOffset(E));
  } else if (auto *Array = dyn_cast<ArrayType>(Ty)) {
    for (unsigned E = 0; E != Array->getNumElements(); ++E)
      Store(B.CreateExtractValue(V, E), E * DL.getTypeAllocSize(Array->getElementType()));
  } else if (isOdd(Ty)) {
    Value *Whole = extend(V, getContainer(Ty), false);
    for (uint64_t Byte = 0; Byte != DL.getTypeStoreSize(Ty); ++Byte)
      Store(B.CreateTrunc(B.CreateLShr(Whole, 8 * Byte), B.getInt8Ty()), Byte);
  } else if (Ty->isVectorTy() && isOdd(Ty->getScalarType())) {
    const uint64_t Size = DL.getTypeStoreSize(Ty->getScalarType());
    for (unsigned E = 0; E != cast<FixedVectorType>(Ty)->getNumElements(); ++E)
      Store(getElement(V, E), E * Size);
  } else if (auto *Vector = dyn_cast<FixedVectorType>(Ty);
             Vector && countRegisters(*Vector) > MaxStoreRegs) {
    const uint64_t Size = DL.getTypeStoreSize(Vector->getElementType());
    const unsigned Step = MaxMovedRegs / divideCeil(Size, 4);
    for (unsigned Begin = 0, Count = Vector->getNumElements(); Begin < Count; Begin += Step) {
      const unsigned Part = std::min(Step, Count - Begin);
      Value *Group = UndefValue::get(FixedVectorType::get(Vector->getElementType(), Part));
      for (unsigned E = 0; E != Part; ++E)
        Group = B.CreateInsertElement(Group, getElement(V, Begin + E), B.getInt32(E));
      Store(Part == 1 ? getElement(V, Begin) : Group, Begin * Size);
    }
  } else {
    return nullptr;
  }
  return erase(I);
}

/// Goes back over what has put V together, to the value that holds the member. Indices then lead to
/// the member in that value.
static Value *findHolder(Value *V, SmallVectorImpl<unsigned> &Indices) {
  while (!Indices.empty()) {
    if (auto *Extract = dyn_cast<ExtractValueInst>(V)) {
      Indices.insert(Indices.begin(), Extract->idx_begin(), Extract->idx_end());
      V = Extract->getAggregateOperand();
      continue;
    }
    auto *Insert = dyn_cast<InsertValueInst>(V);
    if (!Insert)
      break;
    const ArrayRef<unsigned> Place = Insert->getIndices();
    const size_t Shared = std::min(Place.size(), Indices.size());
    if (Place.take_front(Shared) != makeArrayRef(Indices).take_front(Shared)) {
      V = Insert->getAggregateOperand();
    } else if (Shared == Place.size()) {
      V = Insert->getInsertedValueOperand();
      Indices.erase(Indices.begin(), Indices.begin() + Shared);
    } else {
      break; // only a part of the member was put in
    }
  }
  return V;
}

Value *TypeRewriter::visitExtractValueInst(ExtractValueInst &I) {
  Value *Aggregate = I.getAggregateOperand();
  if (auto *Select = dyn_cast<SelectInst>(Aggregate))
    return B.CreateSelect(Select->getCondition(),
                          B.CreateExtractValue(Select->getTrueValue(), I.getIndices()),
                          B.CreateExtractValue(Select->getFalseValue(), I.getIndices()));
  if (auto *Freeze = dyn_cast<FreezeInst>(Aggregate))
    return B.CreateFreeze(B.CreateExtractValue(Freeze->getOperand(0), I.getIndices()));
  if (auto *Phi = dyn_cast<PHINode>(Aggregate)) {
    // A PHI of the member alone. In a loop it may come back to itself.
    PHINode *&Member = MemberPhis[{Phi, I.getIndices().vec()}];
    if (Member)
      return Member;
    Member = PHINode::Create(I.getType(), Phi->getNumIncomingValues(), "", Phi);
    PHINode *New = Member;
    for (unsigned N = 0; N != Phi->getNumIncomingValues(); ++N) {
      BasicBlock *From = Phi->getIncomingBlock(N);
      const int Known = New->getBasicBlockIndex(From);
      B.SetInsertPoint(From->getTerminator());
      New->addIncoming(Known >= 0 ? New->getIncomingValue(Known)
                                  : B.CreateExtractValue(Phi->getIncomingValue(N), I.getIndices()),
                       From);
    }
    return New;
  }
  if (Value *V = FindInsertedValue(Aggregate, I.getIndices(), &I))
    return V == &I ? nullptr : V;
  SmallVector<unsigned, 4> Indices(I.indices());
  Value *Holder = findHolder(Aggregate, Indices);
  return Holder == Aggregate ? nullptr : B.CreateExtractValue(Holder, Indices);
}

} // namespace zgpu
