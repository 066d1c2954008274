//===- Constructors.cpp - Values made of several others ----------------------===//

#include "Frontend/Builder/Assignment.h"
#include "Frontend/Builder/Indexing.h"
#include "Frontend/Builder/Types.h"

using namespace llvm;

namespace zcc {

// Builds values out of several others: loose components for vectors and their like, and arrays in
// memory. collectComponents reads its sources in order and appends their components to one record
// until Count is reached. constructArray reserves a slot in the entry block and lets
// assignArrayElements fill it, one recursion level for each dimension, with Path holding the
// indices chosen so far. Each element goes through generateAssignment, and the caller gets the
// slot's address, not a loaded value.
LLVMOperand collectComponents(CodeGenHelper &Builder, ArrayRef<Operand *> Sources, unsigned Count,
                              uint32_t TypeFlags) {
  bool IsNarrow = TypeFlags & (TypeFlag::Bits16 | TypeFlag::Bits8);
  bool IsInteger = TypeFlags & (TypeFlag::Integer | TypeFlag::Unsigned);
  Type *Ty = getBasicScalarType(Builder, IsNarrow, IsInteger);
  LLVMOperand Result;
  for (Operand *Source : Sources) {
    // Checked before the source is read, so surplus arguments produce no code.
    if (unsigned(Result.mSize) >= Count)
      break;
    LLVMOperand Record = Builder.getOperandValue(Source);
    // With Count 3, two sources of two components give both of the first and one of the second.
    for (int I = 0; I < Record.mSize && unsigned(Result.mSize) < Count; ++I) {
      Value *V = Record.mValues[I];
      // Only the width is converted here. The kind of number is the front end's business.
      if (Source->isBool() && (TypeFlags & TypeFlag::Boolean))
        V = Builder.convertToBool(V); // some come from memory
      else if (!Source->isBool() && V->getType()->isIntegerTy() == IsInteger &&
               V->getType()->getScalarSizeInBits() <= 32)
        V = Builder.createImplicitCast(V, Ty, !Source->isUint(), !Source->isUint());
      // Setting the index mSize appends, and both loops count on mSize growing here. A value of
      // another kind, or wider than 32 bits, goes in unconverted.
      Result.set(Result.mSize, V);
    }
  }
  // A lone scalar fills the record: x with Count 4 gives x, x, x, x. Several sources that are too
  // short leave it shorter than Count.
  if (Sources.size() == 1 && Result.mSize)
    while (unsigned(Result.mSize) < Count)
      Result.set(Result.mSize, Result.mValues[0]);
  return Result;
}

/// The argument as an array in memory, or null.
static Value *getArrayInMemory(const Operand *O) {
  Value *Address = O->getAddress();
  return Address && Address->getType()->isPointerTy() &&
                 Address->getType()->getPointerElementType()->isArrayTy()
             ? Address
             : nullptr;
}

// Dimensions and Arguments must not be empty, since the innermost level reads Path.front() and
// Arguments.size() - 1.
static void assignArrayElements(CodeGenHelper &Builder, Value *Array,
                                const PoolUIntVector &Dimensions, SmallVectorImpl<unsigned> &Path,
                                ArrayRef<Operand *> Arguments, uint32_t TypeFlags) {
  if (Path.size() < Dimensions.size()) {
    for (unsigned I = 0; I < Dimensions[Path.size()]; ++I) {
      Path.push_back(I);
      assignArrayElements(Builder, Array, Dimensions, Path, Arguments, TypeFlags);
      // Path is shared by all levels, so the index must go before the next one is pushed.
      Path.pop_back();
    }
    return;
  }

  auto GetElement = [&](Value *Base, ArrayRef<unsigned> Indices) -> Value * {
    // The leading 0 steps through the pointer to the array itself.
    SmallVector<Value *, 4> Operands = {Builder.mConstI32Zero};
    for (unsigned Index : Indices)
      Operands.push_back(ConstantInt::get(Builder.mInt32Ty, Index));
    auto *Element =
        GetElementPtrInst::Create(Base->getType()->getPointerElementType(), Base, Operands);
    Element->setIsInBounds(isa<AllocaInst>(Base));
    return Builder.insertInstruction(Element);
  };
  Operand *Destination =
      Builder.createOperand(LLVMOperand::atAddress(GetElement(Array, Path)), TypeFlags);

  // An array of arrays is made of arrays, or of as many single elements.
  Operand *Source = Arguments[std::min<size_t>(Path.front(), Arguments.size() - 1)];
  if (Value *Part = Path.size() > 1 ? getArrayInMemory(Source) : nullptr) {
    bool IsMatrix = Source->isMatrix();
    // The first index chose the argument and the others choose within it: path 1, 2 reads element
    // 2 of argument 1.
    Value *Place = GetElement(Part, makeArrayRef(Path).drop_front());
    Operand *Element = Builder.createOperandWithWidth(
        IsMatrix ? getMatrixRecord(Place) : LLVMOperand::atAddress(Place), Source->getWidth(),
        Source->isInt(), Source->isUint());
    Element->set(OperandFlag::Matrix, IsMatrix);
    Source = Element;
  } else {
    // Row by row: path 1, 2 in lengths 2, 3 gives 0 * 2 + 1 = 1, then 1 * 3 + 2 = 5.
    size_t Flat = 0;
    for (auto [Index, Length] : zip(Path, Dimensions))
      Flat = Flat * Length + Index;
    assert(Flat < Arguments.size() && "an array's constructor has an argument for each element");
    Source = Arguments[Flat];
  }
  // The destination was made from an address and type flags alone, so it has to learn the matrix's
  // shape before the assignment.
  if (Source->isMatrix()) {
    Destination->set(OperandFlag::Matrix);
    Destination->getLLVMOperand()->mRowSize = Source->getLLVMOperand()->mRowSize;
    Destination->getLLVMOperand()->mColSize = Source->getLLVMOperand()->mColSize;
  }
  generateAssignment(Builder, Destination, Source);
}

LLVMOperand constructArray(CodeGenHelper &Builder, const PoolUIntVector &Dimensions, Type *ArrayTy,
                           ArrayRef<Operand *> Arguments, uint32_t TypeFlags) {
  AllocaInst *Array = Builder.createEntryAlloca(ArrayTy);
  SmallVector<unsigned, 4> Path;
  assignArrayElements(Builder, Array, Dimensions, Path, Arguments, TypeFlags);
  return LLVMOperand::atAddress(Array);
}

} // namespace zcc
