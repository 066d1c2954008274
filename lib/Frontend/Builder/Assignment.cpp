//===- Assignment.cpp - Values into variables -------------------------------===//
//
//   v.yx = w     load v, put w.x to place 1 and w.y to place 0, store v
//   v = w        store w
//   b.v.y = s    in a buffer: store s at the address of the component
//
// The last form is for memory that other invocations see. If the whole vector were
// written back there, it would undo what they have stored beside the component.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/Assignment.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/SymbolInfo.h"
#include "Frontend/Builder/AggregateCopies.h"
#include "Frontend/Builder/Conversions.h"
#include "Frontend/Builder/OperandValues.h"
#include "Frontend/Builder/SPIRVTypes.h"
#include "Frontend/Builder/Types.h"

using namespace llvm;

namespace zcc {

/// The whole value of an operand as a constant of type Ty, if it is one.
static Constant *getConstantValue(CodeGenHelper &Builder, const Operand *O, Type *Ty) {
  const LLVMOperand &Record = *O->getLLVMOperand();
  if (auto *C = dyn_cast_or_null<Constant>(Record.mAddrPointer))
    return C->getType()->isPointerTy() ? nullptr : convertAggregate(Builder, C, Ty, O->isInt());

  auto *Vector = dyn_cast<FixedVectorType>(Ty);
  int Count = Vector ? Vector->getNumElements() : 1;
  if (Record.mSize < 1 || (Record.mSize != Count && Record.mSize != 1) || O->isMatrix())
    return nullptr;
  SmallVector<Constant *, 4> Components;
  for (int I = 0; I < Count; ++I) {
    auto *C = dyn_cast_or_null<Constant>(Record.mValues[Record.mSize == 1 ? 0 : I]);
    if (!C || C->getType()->isPointerTy())
      return nullptr;
    if (C->getType() != Ty->getScalarType())
      C = dyn_cast<Constant>(
          Builder.createImplicitCast(C, Ty->getScalarType(), O->isInt(), O->isInt()));
    if (!C) // it keeps digits that the variable has no place for
      return nullptr;
    Components.push_back(C);
  }
  return Vector ? ConstantVector::get(Components) : Components.front();
}

/// Can another invocation write beside a component that this one stores?
static bool isSeenByOthers(const Operand *Variable) {
  unsigned Space = Variable->getAddress()->getType()->getPointerAddressSpace();
  if (Space == zgpu::AddressSpace::Global || Space == zgpu::AddressSpace::Local)
    return true;
  const Symbol *Sym = Variable->mSymbol;
  if (!Sym)
    return zgpu::isNamedAddressSpace(Space);
  auto IsShared = [](unsigned Qualifier) {
    return Qualifier == EvqStorageBuffer || Qualifier == EvqBufferMember ||
           Qualifier == EvqBuffer || Qualifier == EvqShared || Qualifier == EvqPatchOutput;
  };
  // Members of a block have symbols of their own, which look like plain variables.
  const Symbol *Block = Sym->m_containingUBO;
  return (Block && Block->type.dimension == ST_BUFFER_BLOCK) || IsShared(Sym->qualifier) ||
         IsShared(Sym->type.qualifier) || Sym->category == zgpu::LGT_STORAGE_BUFFER ||
         Sym->category == zgpu::LGT_SHARED;
}

/// An aggregate that is copied in memory, without loading it as a whole.
static Value *getAggregateInMemory(const Operand *O) {
  Value *Address = O->getAddress();
  if (!Address || !Address->getType()->isPointerTy())
    return nullptr;
  Type *Ty = Address->getType()->getPointerElementType();
  bool IsMatrix = O->isMatrix() && Ty->isArrayTy() && Ty->getArrayElementType()->isVectorTy();
  return Ty->isAggregateType() && !IsMatrix ? Address : nullptr;
}

static void storeMarked(CodeGenHelper &Builder, Value *V, Value *Address, const Symbol *Sym,
                        bool Volatile) {
  StoreInst *Store = Builder.createStore(V, Address);
  Store->setVolatile(Volatile);
  if (Sym)
    Builder.setPreciseInvariant(Store, Sym->has(SymbolFlag::isPrecise),
                                Sym->has(SymbolFlag::isInvariant));
}

/// Enters what was stored into the variable's cache. Whole is the vector, when all of it was
/// written in order.
static void rememberStore(CodeGenHelper &Builder, Operand *Variable, ArrayRef<Value *> Components,
                          Value *Whole) {
  OperandValueCache *Cache = getValueCache(Builder, Variable);
  if (!Cache)
    return;
  Cache->AllValid = false;
  if (Variable->has(OperandFlag::DynamicComponent) ||
      (Variable->mSymbol && Variable->mSymbol->has(SymbolFlag::isSpecConstant))) {
    Cache->clear();
    return;
  }
  // Memory can be wider than the operand. Then the next read converts what it loads.
  Type *Ty = getScalarType(Builder, Variable->getTypeFlags());
  for (unsigned I = 0; I < Components.size() && I < 4; ++I) {
    uint32_t Selector = Variable->mSwizzle[I];
    if (Selector == NoComponent)
      break;
    bool IsKnown = Components[I] && Components[I]->getType() == Ty;
    Cache->mValues[Selector] = IsKnown ? Components[I] : nullptr;
    Cache->Mask = (Cache->Mask & ~(1u << Selector)) | uint32_t(IsKnown) << Selector;
  }
  if (Whole && Whole->getType()->getScalarType() == Ty) {
    Cache->mMap = Whole;
    Cache->mSize = cast<FixedVectorType>(Whole->getType())->getNumElements();
    Cache->AllValid = true;
  }
}

static Value *assignVector(CodeGenHelper &Builder, Operand *Left, FixedVectorType *Ty,
                           Operand *Right, const LLVMOperand &Source, bool Volatile) {
  unsigned Size = Ty->getNumElements();
  Value *Address = Left->getAddress();
  unsigned Count = std::find(Left->mSwizzle, Left->mSwizzle + 4, NoComponent) - Left->mSwizzle;
  Count = std::min(Count, Size);
  bool IsWhole = Count == Size && isIdentitySwizzle(Left->mSwizzle);
  if (IsWhole && Source.mMap && Source.mMap->getType() == Ty) {
    storeMarked(Builder, Source.mMap, Address, Left->mSymbol, Volatile);
    rememberStore(Builder, Left, ArrayRef<Value *>(Source.mValues, Source.mSize), Source.mMap);
    return Source.mMap;
  }

  SmallVector<Value *, 4> Components;
  for (unsigned I = 0; I < Count; ++I)
    Components.push_back(Builder.createImplicitCast(Source.mValues[Source.mSize == 1 ? 0 : I],
                                                    Ty->getElementType(), Right->isInt(),
                                                    Left->isInt()));
  if (Count < Size && isSeenByOthers(Left)) {
    for (unsigned I = 0; I < Count; ++I)
      storeMarked(Builder, Components[I], Builder.extractElementAt(Address, Left->mSwizzle[I]),
                  Left->mSymbol, Volatile);
    rememberStore(Builder, Left, Components, nullptr);
    return Components.back();
  }

  Value *Vector =
      Count == Size ? UndefValue::get(Ty) : static_cast<Value *>(Builder.createLoad(Address));
  for (unsigned I = 0; I < Count; ++I)
    Vector = Builder.insertElementAt(Vector, Components[I], Left->mSwizzle[I]);
  storeMarked(Builder, Vector, Address, Left->mSymbol, Volatile);
  rememberStore(Builder, Left, Components, IsWhole ? Vector : nullptr);
  return Vector;
}

Value *generateAssignment(CodeGenHelper &Builder, Operand *Left, Operand *Right, bool Volatile,
                          Value *KnownValue) {
  Symbol *Sym = Left->mSymbol;
  Value *Address = Left->getAddress();
  if (Builder.mGlobalScopeCode && Sym && Sym->category != FunctionCategory)
    if (auto *GV = dyn_cast_or_null<GlobalVariable>(Address))
      if (Constant *Initializer = getConstantValue(Builder, Right, GV->getValueType())) {
        GV->setInitializer(Initializer);
        return nullptr;
      }

  bool Precise = Sym && Sym->has(SymbolFlag::isPrecise);
  bool Invariant = Sym && Sym->has(SymbolFlag::isInvariant);
  assert(Address && Address->getType()->isPointerTy() && "a value can't be assigned to a value");
  unsigned Space = Address->getType()->getPointerAddressSpace();
  if (Builder.mShaderType >= ZGLC_SHADERTYPE_TessellationControl &&
      Builder.mShaderType <= ZGLC_SHADERTYPE_Geometry && zgpu::isNamedAddressSpace(Space))
    Builder.mAssignedNamedSpaces.insert(Space);

  Type *Ty = Address->getType()->getPointerElementType();
  Value *Aggregate = getAggregateInMemory(Right);
  LLVMOperand Source = Aggregate ? LLVMOperand(Aggregate) : Builder.getOperandValue(Right);
  if (Left->isMatrix() && !Aggregate && Source.mSize > 1) {
    assignMatrix(Builder, *Left->getLLVMOperand(), Sym, Source, Precise, Invariant);
    return nullptr;
  }
  if (Ty->isArrayTy()) {
    assignArray(Builder, Address, Source.mValues[0], Precise, Invariant, !Right->isUint());
    return nullptr;
  }
  if (Ty->isStructTy() && !isVkPointerType(Builder, Ty)) {
    assignStruct(Builder, Address, Source.mValues[0], Precise, Invariant);
    return nullptr;
  }

  Value *Stored;
  if (isVkPointerType(Builder, Ty) || Ty->isPointerTy())
    Stored = Source.mValues[0];
  else if (Right->has(OperandFlag::VectorForm))
    Stored = castAggregateValue(Builder, Ty, Source.mMap ? Source.mMap : Source.mValues[0],
                                Right->isInt(), Left->isInt());
  else if (KnownValue && Sym && Sym->has(SymbolFlag::takeKnownValue) && KnownValue->getType() == Ty)
    Stored = KnownValue;
  else if (auto *Vector = dyn_cast<FixedVectorType>(Ty))
    return assignVector(Builder, Left, Vector, Right, Source, Volatile);
  else
    Stored = Builder.createImplicitCast(Source.mValues[0], Ty, Right->isInt(), Left->isInt());

  // One component of a private vector goes back with the whole, so that the variable can become a
  // value even when the index is computed.
  Value *Vector, *Index;
  if (!isSeenByOthers(Left) && splitVectorElementAddress(Builder, Address, Vector, Index)) {
    Stored = Builder.createInsertElement(Builder.createLoad(Vector), Stored, Index);
    Address = Vector;
  }
  storeMarked(Builder, Stored, Address, Sym, Volatile);
  rememberStore(Builder, Left, {Stored}, nullptr);
  return Stored;
}

} // namespace zcc
