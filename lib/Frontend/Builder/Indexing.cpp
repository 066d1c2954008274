//===- Indexing.cpp - Elements that are chosen at run time --------------------===//

#include "Frontend/Builder/Indexing.h"
#include "Frontend/Builder/Addresses.h"
#include "Frontend/Builder/AggregateCopies.h"
#include "Frontend/Builder/OperandValues.h"

using namespace llvm;

namespace zcc {

/// The index behind a swizzle: v.zyx[i] is v[table[i]].
static Value *applySwizzleToIndex(CodeGenHelper &Builder, const Operand *Source, Value *Index) {
  // The swizzle ends at the first NoComponent, or after four selectors if there is none.
  auto *End = std::find(Source->mSwizzle, Source->mSwizzle + 4, NoComponent);
  ArrayRef<uint32_t> Selectors(Source->mSwizzle, End);
  // One selector or an identity swizzle needs no table, so the index stays as it is.
  if (Selectors.size() < 2 || isIdentitySwizzle(Source->mSwizzle))
    return Index;
  // A constant index is looked up right here and clamped to the last selector. With .zyx the table
  // is {2, 1, 0}: index 0 gives 2, and index 7 is clamped to 2 and gives 0. A negative index reads
  // as a large unsigned number and is clamped too.
  if (auto *Constant = dyn_cast<ConstantInt>(Index))
    return ConstantInt::get(
        Builder.mInt32Ty,
        Selectors[std::min<uint64_t>(Constant->getZExtValue(), Selectors.size() - 1)]);
  // An index known only at run time is looked up in a constant vector that holds the table.
  return Builder.createExtractElementAt(ConstantDataVector::get(Builder.getContext(), Selectors),
                                        Index);
}

// Vector is either a vector value or a pointer to one. A value yields the component itself, a
// pointer yields the component's address, and nothing is loaded here.
static Operand *selectDynamicComponent(CodeGenHelper &Builder, Operand *Source, Value *Vector,
                                       Value *Index, uint32_t TypeFlags, bool Precise,
                                       bool Invariant) {
  // Vector holds its components in the order before the swizzle, so the index has to be translated
  // first.
  if (Source)
    Index = applySwizzleToIndex(Builder, Source, Index);
  LLVMOperand Record;
  if (Vector->getType()->isVectorTy()) {
    Record = LLVMOperand(Builder.createExtractElementAt(Vector, Index));
  } else {
    assert(Vector->getType()->isPointerTy() &&
           Vector->getType()->getPointerElementType()->isVectorTy() &&
           "indexing vector using non vector type");
    Value *Address = Builder.createExtractElementDynamic(Vector, Index);
    markNamedPointerPrecise(Builder, Address, Precise, Invariant);
    Record = LLVMOperand::atAddress(Address);
  }
  Operand *Result = Builder.createOperand(Record, TypeFlags);
  // The symbol, the value cache and the pending conversion go on to the component, so that it is
  // still treated as a part of Source.
  if (Source) {
    Result->mSymbol = Source->mSymbol;
    Result->mValueCache = Source->mValueCache;
    Result->set(OperandFlag::ConvertAfterLoad, Source->has(OperandFlag::ConvertAfterLoad));
  }
  Result->set(OperandFlag::DynamicComponent);
  return Result;
}

// Tries the cheapest way first. Something with an address is indexed in memory, a computed vector
// is indexed as a value, and a computed matrix or aggregate is first stored. Pointers to vectors
// and to arrays then part ways.
Operand *generateIndexing(CodeGenHelper &Builder, Operand *Base, Operand *Index) {
  LLVMOperand IndexRecord = Builder.getOperandValue(Index);
  assert(IndexRecord.mSize == 1 && "indirect index is not scalar!");
  Value *I = IndexRecord.mValues[0];
  // The address arithmetic gets an integer of at least 32 bits. A float 2.7 becomes 2, and a
  // signed 16-bit -1 stays -1 because the index's own signedness picks the extension.
  if (!I->getType()->isIntegerTy())
    I = Builder.createCast(Instruction::FPToUI, I, Builder.mInt32Ty);
  else if (I->getType()->getIntegerBitWidth() < 32)
    I = Builder.createCast(Index->isUint() ? Instruction::ZExt : Instruction::SExt, I,
                           Builder.mInt32Ty);

  bool Precise = Base->mSymbol && Base->mSymbol->has(SymbolFlag::isPrecise);
  bool Invariant = Base->mSymbol && Base->mSymbol->has(SymbolFlag::isInvariant);
  const LLVMOperand &Source = *Base->getLLVMOperand();
  Value *Address = Source.mAddrPointer;
  if (!Address && Base->isMatrix()) {
    // The columns need addresses to be chosen by.
    LLVMOperand Matrix = loadMatrixIntoRecord(Builder, Base);
    // One vector for each column: three columns of two floats are stored as [3 x <2 x float>].
    Type *Column = FixedVectorType::get(Matrix.mValues[0]->getType(), Matrix.mRowSize);
    Address = storeMatrixColumns(Builder, nullptr, ArrayType::get(Column, Matrix.mColSize), Matrix);
  } else if (!Address && Source.mSize > 1) {
    // Components without an address are gathered into a vector, so no memory is needed.
    return selectDynamicComponent(Builder, Base, Builder.gatherVector(Source, Source.mSize), I,
                                  Base->getTypeFlags(), Precise, Invariant);
  } else if (!Address) {
    Address = Source.mValues[0];
  }
  assert(Address && "indexing a NULL pointer");

  if (!Address->getType()->isPointerTy()) {
    // An aggregate that was computed gets a place.
    AllocaInst *Copy = Builder.createEntryAlloca(Address->getType());
    // The variable lies in the entry block and only the store stands here, so indexing in a loop
    // doesn't take new stack space each time round.
    Builder.createStore(Address, Copy);
    Address = Copy;
  }
  Type *Ty = Address->getType()->getPointerElementType();
  if (Ty->isVectorTy())
    return selectDynamicComponent(Builder, Base, Address, I, Base->getTypeFlags(), Precise,
                                  Invariant);
  assert(Ty->isArrayTy() && "Unexpected LLVM type used for array access");

  Value *Element = Builder.createExtractElementDynamic(Address, I);
  markNamedPointerPrecise(Builder, Element, Precise, Invariant);
  LLVMOperand Record = LLVMOperand::atAddress(Element);
  Record.mSymbolPointer = Source.mSymbolPointer;
  Type *ElementTy = Ty->getArrayElementType();
  // A matrix and an array of vectors have the same LLVM type: an array of mat4 and vec4 a[3][4]
  // both have elements of type [4 x <4 x float>]. The symbol's type tells them apart, and without
  // a symbol the element counts as a matrix.
  bool IsMatrix = ElementTy->isArrayTy() && ElementTy->getArrayElementType()->isVectorTy() &&
                  (!Base->mSymbol || Base->mSymbol->type.isMatrix());
  if (IsMatrix) {
    // An element of type [2 x <3 x float>] gets a row size of 3 and a column size of 2.
    Record.mRowSize = cast<FixedVectorType>(ElementTy->getArrayElementType())->getNumElements();
    Record.mColSize = ElementTy->getArrayNumElements();
  } else if (auto *Vector = dyn_cast<FixedVectorType>(ElementTy)) {
    Record.mSize = std::min(Vector->getNumElements(), MaxComponents);
  }
  // Width and kind are taken from Base, because an array's elements have the same scalar type as
  // the array.
  Operand *Result = Builder.createOperandWithWidth(Record, Base->getWidth(), Base->isInt(),
                                                   Base->isUint(), Base->mSymbol);
  Result->set(OperandFlag::Matrix, IsMatrix);
  Result->set(OperandFlag::Bool, Base->isBool());
  Result->set(OperandFlag::ConvertAfterLoad, Base->has(OperandFlag::ConvertAfterLoad));
  return Result;
}

} // namespace zcc
