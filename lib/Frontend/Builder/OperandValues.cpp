//===- OperandValues.cpp - The value of an operand --------------------------===//
//
// An operand that stands for a variable is loaded when its value is asked for. What was
// loaded or stored in the current block stays in the variable's cache, in the type of
// the operand. Another block, a call or a barrier makes all caches worthless; that takes
// one step, since each cache knows for which stretch of code it was filled.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/OperandValues.h"
#include "Frontend/Builder/Addresses.h"
#include "Frontend/Builder/Indexing.h"
#include "Request/CompileData.h"
#include "Request/InfoSink.h"

using namespace llvm;

namespace zcc {

// Turns operands into component values. getOperandValue answers from the variable's cache if it
// knows all the selected components; otherwise it loads a matrix, loads from the address or picks
// components that were computed, and files the result in the cache. Raising mCodeStretch touches
// no cache: getValueCache finds the numbers unequal at the next use and clears the cache then, so
// a cache must be reached through that function. Loaded scalars pass through convertLoadedScalar
// before they are filed. The functions for 8 bits at the end work on values and records and leave
// the caches alone.
void CodeGenHelper::invalidateValueCaches() { ++mCodeStretch; }

// Null means that the operand must neither be answered from a cache nor be filed in one, so
// callers have to test for it.
OperandValueCache *getValueCache(const CodeGenHelper &Builder, const Operand *O) {
  OperandValueCache *Cache = O->mValueCache;
  // A matrix has more components than selectors, and an element of an array isn't the variable.
  if (!Cache || O->isMatrix() || (O->mSymbol && O->mSymbol->has(SymbolFlag::isArray)))
    return nullptr;
  if (Cache->CodeStretch != Builder.mCodeStretch) {
    // Clearing resets only Mask and AllValid. Old pointers stay in mValues and mMap, so these may
    // be read only after the bit or the flag was checked.
    Cache->clear();
    Cache->CodeStretch = Builder.mCodeStretch;
  }
  return Cache;
}

//===----------------------------------------------------------------------===//
// The cache of a variable
//===----------------------------------------------------------------------===//

static bool knowsComponents(const OperandValueCache &Cache, const Operand *O) {
  // Without this test an empty selection would pass the loop below and count as known.
  if (O->mSwizzle[0] == NoComponent)
    return false;
  for (uint32_t Selector : O->mSwizzle) {
    if (Selector == NoComponent)
      break;
    // A component is known by its own bit or as part of the whole vector. With Mask 0b0101 and no
    // vector, x and z are known, but a swizzle that also names y has to be loaded.
    bool InVector = Cache.AllValid && Selector < uint32_t(Cache.mSize);
    if (!InVector && !(Cache.Mask >> Selector & 1))
      return false;
  }
  return true;
}

static LLVMOperand readFromValueCache(CodeGenHelper &Builder, OperandValueCache &Cache,
                                      const Operand *O) {
  LLVMOperand Result;
  for (unsigned I = 0; I < 4 && O->mSwizzle[I] != NoComponent; ++I) {
    uint32_t Selector = O->mSwizzle[I];
    // knowsComponents has said yes, so a missing bit means that mMap is valid. The extracted
    // component is filed, and a second read needs no second extraction.
    if (!(Cache.Mask >> Selector & 1)) {
      Cache.mValues[Selector] = Builder.createExtractElement(Cache.mMap, Selector);
      Cache.Mask |= 1u << Selector;
    }
    Result.set(I, Cache.mValues[Selector]);
  }
  // The whole vector may stand for the result only if nothing was left out or reordered: xy of a
  // vector of four gets no mMap.
  if (Cache.AllValid && Result.mSize == Cache.mSize && isIdentitySwizzle(O->mSwizzle))
    Result.mMap = Cache.mMap;
  Result.mRowSize = O->getLLVMOperand()->mRowSize;
  Result.mColSize = O->getLLVMOperand()->mColSize;
  return Result;
}

static void updateValueCache(CodeGenHelper &Builder, Operand *O, const LLVMOperand &Record) {
  OperandValueCache *Cache = getValueCache(Builder, O);
  if (!Cache)
    return;
  for (unsigned I = 0; I < 4 && O->mSwizzle[I] != NoComponent; ++I)
    if (Value *V = Record.mValues[I]) {
      Cache->mValues[O->mSwizzle[I]] = V;
      Cache->Mask |= 1u << O->mSwizzle[I];
    }
}

//===----------------------------------------------------------------------===//
// Reading
//===----------------------------------------------------------------------===//

static Type *getPointee(const Value *V) {
  // Null tells the callers that the address field holds no pointer but an aggregate itself.
  return V->getType()->isPointerTy() ? V->getType()->getPointerElementType() : nullptr;
}

/// Columns in a row, as a matrix lies in memory.
static bool isArrayOfVectors(const Type *Ty) {
  return Ty && Ty->isArrayTy() && Ty->getArrayElementType()->isVectorTy();
}

// Decides who reads the operand. Without an address the Matrix flag is enough. With one, the
// memory must also be an array of vectors, or else loadValue takes it, while rows and columns in
// the record can replace the flag.
static bool isMatrixInMemory(const Operand *O) {
  const LLVMOperand &Record = *O->getLLVMOperand();
  if (!Record.mAddrPointer)
    return O->isMatrix();
  Type *Pointee = getPointee(Record.mAddrPointer);
  bool IsMatrix = O->isMatrix() || (Record.mColSize > 1 && Record.mRowSize >= 2);
  return IsMatrix && isArrayOfVectors(Pointee ? Pointee : Record.mAddrPointer->getType());
}

/// One message is enough for a line.
void CodeGenHelper::reportMistake(const char *Message, StringRef Name) {
  // The stack of lines must not be empty here. Only the last reported line is remembered, so a
  // line can be reported again after another one was.
  const uint32_t Line = mDebugLineInfoStack.back();
  if (mMistakeLine == Line)
    return;
  mMistakeLine = Line;
  InfoSink(Data.infoLog)
      << ("ERROR: 0:" + Twine(Line) + ": '" + Name + "' : " + Message + "\n").str();
}

/// Constants take the width of their operand. A literal was made before anybody knew it.
static Value *convertConstant(CodeGenHelper &Builder, const Operand *O, Value *V) {
  if (!O->is16Bit() || V->getType() == Builder.mInt1Ty)
    return V;
  // Only the low 16 bits survive: 70000 becomes 4464, and -1 stays -1.
  if (auto *Integer = dyn_cast<ConstantInt>(V); Integer && O->isInteger())
    return ConstantInt::get(Builder.mInt16Ty, Integer->getValue().sextOrTrunc(16));
  if (isa<ConstantFP>(V) && !O->isInteger())
    return Builder.createImplicitCast(V, Builder.mFloat16Ty, true, true);
  return V;
}

// A component may be a scalar variable of its own, given by its alloca; it is loaded at each use.
// A missing component comes back as null.
static Value *getComponentValue(CodeGenHelper &Builder, const Operand *O, unsigned Index) {
  Value *V = O->getLLVMOperand()->mValues[Index];
  auto *Variable = dyn_cast_or_null<AllocaInst>(V);
  if (!Variable)
    return V;
  assert(!Variable->getAllocatedType()->isVectorTy() && "vector alloc need to be scattered");
  return Builder.createLoad(Variable);
}

/// The components of a value that is already there.
static LLVMOperand pickComponents(CodeGenHelper &Builder, const Operand *O) {
  const LLVMOperand &Source = *O->getLLVMOperand();
  if (O->has(OperandFlag::VectorForm))
    return Source;

  LLVMOperand Result;
  // Four selectors can't name the nine components of a mat3, so larger records are copied whole,
  // in their order, and the swizzle is ignored.
  if (Source.mSize > 4) {
    for (int I = 0; I < Source.mSize; ++I)
      Result.set(I, getComponentValue(Builder, O, I));
    return Result;
  }
  for (unsigned I = 0; I < 4 && O->mSwizzle[I] != NoComponent; ++I)
    if (Value *V = getComponentValue(Builder, O, O->mSwizzle[I]))
      Result.set(I, convertConstant(Builder, O, V));
  // mMap and mCombined belong to the source as a whole, so a shorter or reordered selection must
  // not inherit them.
  if (isIdentitySwizzle(O->mSwizzle) && Result.mSize == Source.mSize) {
    Result.mMap = Source.mMap;
    Result.mCombined = Source.mCombined;
  }
  return Result;
}

static Value *extractComponent(CodeGenHelper &Builder, const Operand *O, Value *Vector,
                               unsigned Index) {
  // The elements may themselves be pointers, and then the value is what they point to.
  Value *V = Builder.createExtractElement(Vector, Index);
  if (V->getType()->isPointerTy())
    V = Builder.createLoad(V);
  return convertLoadedScalar(Builder, O, V);
}

static LLVMOperand splitVectorBySwizzle(CodeGenHelper &Builder, Operand *O, Value *Vector,
                                        const uint32_t (&Swizzle)[4]) {
  unsigned Size = cast<FixedVectorType>(Vector->getType())->getNumElements();
  LLVMOperand Result;
  // For vectors of up to four components, one test ends the loop both at NoComponent and at a
  // selector beyond the vector. The default swizzle 0, 1, 2, 3 gives two components of a vector of
  // two.
  for (unsigned I = 0; I < 4 && Swizzle[I] < Size; ++I)
    Result.set(I, extractComponent(Builder, O, Vector, Swizzle[I]));
  // The vector stands for the value only while nothing was converted.
  if (!Result.mSize || Result.mValues[0]->getType() != Vector->getType()->getScalarType())
    return Result;
  if (unsigned(Result.mSize) == Size && isIdentitySwizzle(Swizzle))
    Result.mMap = Vector;
  // The whole vector is filed even if one component was asked for, so that reading y after x in
  // the same stretch needs no second load.
  if (OperandValueCache *Cache = getValueCache(Builder, O);
      Cache && !O->has(OperandFlag::DynamicComponent)) {
    Cache->mMap = Vector;
    Cache->mSize = Size;
    Cache->AllValid = true;
  }
  return Result;
}

/// The value behind the operand's address.
static LLVMOperand loadValue(CodeGenHelper &Builder, Operand *O) {
  Value *Address = O->getAddress();
  Type *Pointee = getPointee(Address);
  Value *Vector, *Index;
  Value *V;
  if (!Pointee) {
    V = Address; // an aggregate that was computed
  } else if (isGlobalPointerType(Pointee)) {
    unsigned Space = Address->getType()->getPointerAddressSpace();
    // A global pointer is loaded as two words of 32 bits and handed on as a 64-bit integer, not as
    // a pointer.
    Value *Words = Builder.insertInstruction(
        new BitCastInst(Address, Builder.mInt32x2Ty->getPointerTo(Space)));
    V = Builder.insertInstruction(new BitCastInst(Builder.createLoad(Words), Builder.mInt64Ty));
  } else if (splitVectorElementAddress(Builder, Address, Vector, Index)) {
    // The whole vector is loaded and the element taken from it. Vector and Index were set by the
    // call in the condition.
    V = Builder.createExtractElementAt(Builder.createLoad(Vector), Index);
  } else {
    V = Builder.createLoad(Address);
  }
  if (V->getType()->isVectorTy() && !O->has(OperandFlag::VectorForm))
    return splitVectorBySwizzle(Builder, O, V, O->mSwizzle);
  // A vector gets here only in VectorForm. convertLoadedScalar leaves it alone, and the record
  // then holds it both as its first value and as mMap.
  LLVMOperand Result(convertLoadedScalar(Builder, O, V));
  if (V->getType()->isVectorTy())
    Result.mMap = V;
  return Result;
}

LLVMOperand CodeGenHelper::getOperandValue(Operand *O) {
  assert(O && "operand to getOperandValue is Null");
  const LLVMOperand &Source = *O->getLLVMOperand();
  if (O->mSymbol && O->mSymbol->type.isWriteOnly() && Source.mAddrPointer)
    reportMistake("accessing a write-only variable", O->mSymbol->name);

  // Leaving the cache out here covers both the lookup and the update at the end.
  OperandValueCache *Cache =
      O->has(OperandFlag::DynamicComponent) ? nullptr : getValueCache(*this, O);
  if (Cache && knowsComponents(*Cache, O))
    return readFromValueCache(*this, *Cache, O);

  LLVMOperand Result;
  if (isMatrixInMemory(O))
    Result = loadMatrixIntoRecord(*this, O);
  else if (Source.mAddrPointer)
    Result = loadValue(*this, O);
  else
    Result = pickComponents(*this, O);
  // The records that are built from single components have no shape yet, so it is taken from the
  // operand.
  Result.mRowSize = Source.mRowSize;
  Result.mColSize = Source.mColSize;
  if (Cache)
    updateValueCache(*this, O, Result);
  return Result;
}

Value *convertLoadedScalar(CodeGenHelper &Builder, const Operand *O, Value *V,
                           Instruction *Before) {
  Type *Ty = V->getType();
  if (Ty->isAggregateType() || Ty->isPointerTy() || Ty->isVectorTy())
    return V;
  // The order of the cases matters: a 16-bit operand narrows what is wider, an 8-bit one widens to
  // its 16-bit register, and only then is a float reinterpreted as an integer of its own size.
  Type *Wanted = nullptr;
  if (O->is16Bit() && Ty->getScalarSizeInBits() > 16)
    Wanted = Ty->isIntegerTy() ? Builder.mInt16Ty : Builder.mFloat16Ty;
  else if (O->getWidth() == E_WIDTH_QUARTER && Ty == Builder.mInt8Ty)
    Wanted = Builder.mInt16Ty; // where values of 8 bits are computed
  else if (O->has(OperandFlag::ConvertAfterLoad) && O->isInteger() && !Ty->isIntegerTy())
    Wanted = IntegerType::get(Builder.getContext(), Ty->getScalarSizeInBits());
  if (!Wanted || Wanted == Ty)
    return V;
  if (isa<ConstantFP>(V) && Wanted == Builder.mFloat16Ty && !Before) // it keeps its digits
    return Builder.createImplicitCast(V, Wanted, true, true);
  // Number kinds differ only in the last case above, where the widths agree as a BitCast needs:
  // 1.0 in 32 bits becomes 0x3F800000. Otherwise the sign decides how to widen: 0xFF becomes
  // 0x00FF if unsigned, else 0xFFFF.
  Instruction::CastOps Op = Ty->isIntegerTy() == Wanted->isIntegerTy()
                                ? CastInst::getCastOpcode(V, !O->isUint(), Wanted, !O->isUint())
                                : Instruction::BitCast;
  return Builder.createCast(Op, V, Wanted, 0, "", Before);
}

Value *CodeGenHelper::getOperandAsValue(Operand *O) {
  LLVMOperand Record = getOperandValue(O);
  assert((Record.mValues[0] || Record.mMap) && "srcVal");
  if (O->has(OperandFlag::VectorForm) && Record.mMap)
    return Record.mMap;
  return gatherVector(Record, Record.mSize);
}

LLVMOperand loadMatrixIntoRecord(CodeGenHelper &Builder, Operand *Matrix, Instruction *Before) {
  const LLVMOperand &Source = *Matrix->getLLVMOperand();
  assert(!Source.mIndexInst && "not implemented yet!");
  // Must start as nulls, since the loop below takes each entry that isn't null for an element.
  // Elements keep their index, even behind a gap.
  MatrixElements Elements = {};
  getMatrixComponents(Builder, Matrix, Elements, Before);
  LLVMOperand Result;
  for (unsigned I = 0; I < MaxComponents; ++I)
    if (Elements[I])
      Result.set(I, Elements[I]);
  Result.mRowSize = Source.mRowSize;
  Result.mColSize = Source.mColSize;
  return Result;
}

//===----------------------------------------------------------------------===//
// Values of 8 bits
//===----------------------------------------------------------------------===//

void mask8BitValues(CodeGenHelper &Builder, const Operand *O, LLVMOperand &Record,
                    bool SignExtend) {
  bool Is8Bit = O->getWidth() == E_WIDTH_QUARTER;
  for (int I = 0; I < Record.mSize; ++I) {
    Value *&V = Record.mValues[I];
    if (!V || (Is8Bit && V->getType() == Builder.mInt8Ty))
      continue;
    // V refers into the record, which is changed in place. Operands of other widths are always cut
    // to their low 8 bits, whatever SignExtend says.
    V = normalize8BitValue(Builder, V, !(Is8Bit && (SignExtend || O->isInt())));
  }
}

Value *signExtend8BitValue(CodeGenHelper &Builder, Value *V) {
  Type *Ty = V->getType();
  if (Ty == Builder.mInt8Ty)
    return V;
  assert((Ty == Builder.mInt16Ty || Ty == Builder.mInt32Ty) && "sign extend 8-bit");
  // Moves the 8 bits to the top and back with copies of their sign. In 16 bits the distance is 8:
  // 0x12F0 becomes 0xF000, then 0xFFF0.
  Value *Distance = ConstantInt::get(Ty, Ty->getIntegerBitWidth() - 8);
  return Builder.createBinaryOp(Instruction::AShr,
                                Builder.createBinaryOp(Instruction::Shl, V, Distance), Distance);
}

Value *normalize8BitValue(CodeGenHelper &Builder, Value *V, bool IsUnsigned) {
  // The signed way takes 8, 16 or 32 bits, the mask below 16, 32 or 64. Masking turns 0x12F0 into
  // 0x00F0.
  if (!IsUnsigned)
    return signExtend8BitValue(Builder, V);
  Type *Ty = V->getType();
  assert((Ty == Builder.mInt16Ty || Ty == Builder.mInt32Ty || Ty == Builder.mInt64Ty) &&
         "mask 8-bit");
  return Builder.createBinaryOp(Instruction::And, V, ConstantInt::get(Ty, 255));
}

} // namespace zcc
