//===- Matrices.cpp - Components of matrices and arrays ----------------------===//
//
// A matrix comes as components, as columns, as one aggregate, or as a place in memory
// with the layout of a block. These functions make one view of them: its components,
// column by column.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/Addresses.h"
#include "Frontend/Builder/Indexing.h"
#include "Frontend/Builder/OperandValues.h"

using namespace llvm;

namespace zcc {

// Turns a matrix operand, whatever form it comes in, into a flat array where the component in
// column C and row R is at C * Rows + R, and makes the records for addresses of matrices, array
// elements and vector elements. getMatrixComponents first looks for values that are at hand, and
// loads from memory when the record holds a pointer. It takes the shape from mRowSize and
// mColSize, so a record has to carry both; getMatrixRecord fills them in from the type, and
// createArrayElementRecord uses it for elements that are matrices. The symbol of an operand
// supplies its memory layout and its precise and invariant marks.
static bool isPrecise(const Operand *O) {
  return O->mSymbol && O->mSymbol->has(SymbolFlag::isPrecise);
}
static bool isInvariant(const Operand *O) {
  return O->mSymbol && O->mSymbol->has(SymbolFlag::isInvariant);
}

/// The numbers of a literal matrix, or null. If they were loaded, LLVM would read them while it
/// takes in the function, and round those of medium precision to halves.
static Constant *getLiteral(const Operand *Matrix) {
  // The address is null when the operand holds values. Private linkage implies a definition, so
  // there is an initializer to return.
  auto *Table = dyn_cast_or_null<GlobalVariable>(Matrix->getLLVMOperand()->mAddrPointer);
  const bool IsLiteral =
      Table && !Matrix->mSymbol && Table->isConstant() && Table->hasPrivateLinkage();
  return IsLiteral ? Table->getInitializer() : nullptr;
}

void getMatrixComponents(CodeGenHelper &Builder, Operand *Matrix, MatrixElements &Elements,
                         Instruction *Before) {
  const LLVMOperand &Record = *Matrix->getLLVMOperand();
  unsigned Rows = Record.mRowSize, Columns = Record.mColSize;
  assert(Rows * Columns <= MaxComponents && "a matrix has at most 16 components");
  // With three rows, row 2 of column 1 becomes element 1 * 3 + 2 = 5.
  auto SplitColumn = [&](unsigned C, Value *Column) {
    assert(Column && "VecVal cannot be Null");
    for (unsigned R = 0; R < Rows; ++R)
      Elements[C * Rows + R] = convertLoadedScalar(
          Builder, Matrix, Builder.createExtractElement(Column, R, Before), Before);
  };

  // A literal takes the place of its own address. Its type isn't a pointer, so it goes through the
  // branch for aggregates below, and no load is made.
  Value *Address = Record.mAddrPointer;
  if (Constant *Literal = getLiteral(Matrix))
    Address = Literal;
  if (!Address || !Address->getType()->isPointerTy()) {
    // This test has to come first: with a single row, the number of components equals the number
    // of columns, and the values would be taken for vectors.
    if (!Address && unsigned(Record.mSize) == Rows * Columns) {
      std::copy_n(Record.mValues, Record.mSize, Elements);
      return;
    }
    // A 4x4 matrix with mSize 4 has a vector for each column. Otherwise one aggregate holds the
    // columns, either in mAddrPointer or as the first value. A single column counts as an
    // aggregate.
    bool AreColumns = !Address && unsigned(Record.mSize) == Columns && Columns > 1;
    Value *Aggregate = Address ? Address : Record.mValues[0];
    for (unsigned C = 0; C < Columns; ++C)
      SplitColumn(C, AreColumns ? Record.mValues[C]
                                : Builder.createExtractValue(Aggregate, C, "", Before));
    return;
  }

  // Without a symbol there is no block layout, and columns are addressed by the LLVM type alone.
  const SymbolType *Ty = Matrix->mSymbol ? &Matrix->mSymbol->type : nullptr;
  bool Precise = isPrecise(Matrix), Invariant = isInvariant(Matrix);
  // The components of a column don't lie side by side here, so each one is loaded from its own
  // offset.
  if (Ty && Ty->matrixLayout == MatrixLayout::RowMajor && Ty->isMatrix()) {
    for (unsigned C = 0; C < Columns; ++C)
      for (unsigned R = 0; R < Rows; ++R)
        Elements[C * Rows + R] = convertLoadedScalar(
            Builder, Matrix,
            createIndexedLoad(Builder, Address, Ty->getMatrixElementOffset(C, R), nullptr, Precise,
                              Invariant, Before),
            Before);
    return;
  }
  // Std140 starts each column at a multiple of 16 bytes, so column 2 is at byte 32. Std430 does
  // this for three rows, but packs columns of two floats into 8 bytes. The LLVM array type need
  // not have that stride, so padded columns are addressed by bytes.
  bool IsPadded = Ty && (Ty->blockLayout == BlockLayout::Std140 ||
                         (Ty->blockLayout == BlockLayout::Std430 && Rows == 3));
  constexpr uint32_t PaddedColumn = 16; // bytes
  for (unsigned C = 0; C < Columns; ++C) {
    Value *Column;
    if (IsPadded) {
      Column =
          createOffsetAddress(Builder, Address, C * PaddedColumn, -1, Precise, Invariant, Before);
    } else {
      Column = Builder.extractElementAt(Address, C, Before);
      Builder.setPreciseInvariant(Column, Precise, Invariant);
    }
    SplitColumn(C, Builder.createLoad(Column, "", Before));
  }
}

LLVMOperand getMatrixRecord(Value *Address) {
  // The address must point to an array of vectors, or the casts fail. [3 x <4 x float>] gives
  // three columns and four rows.
  Type *Ty = Address->getType()->getPointerElementType();
  LLVMOperand Result = LLVMOperand::atAddress(Address);
  Result.mRowSize = cast<FixedVectorType>(Ty->getArrayElementType())->getNumElements();
  Result.mColSize = Ty->getArrayNumElements();
  return Result;
}

LLVMOperand createArrayElementRecord(CodeGenHelper &Builder, Operand *Array, int Index,
                                     bool IsMatrix) {
  const LLVMOperand &Source = *Array->getLLVMOperand();
  // A negative index stands for the variable one that the record carries.
  Value *IndexValue = Index < 0 ? Source.mIndexInst : ConstantInt::get(Builder.mInt32Ty, Index);
  assert(IndexValue && "Array index is missing!");
  Value *Base = Source.mAddrPointer, *Element;
  // In an array the index chooses an element. A pointer to another type is moved by whole objects
  // of that type.
  if (Base->getType()->isPointerTy()) {
    Type *Ty = Base->getType()->getPointerElementType();
    Element = Ty->isArrayTy()
                  ? Builder.createExtractElementDynamic(Base, IndexValue)
                  : Builder.insertInstruction(GetElementPtrInst::Create(Ty, Base, IndexValue));
  } else {
    // The extractvalue instruction takes constant indices, so an aggregate that isn't in memory
    // can't have a variable one.
    Element =
        Builder.createExtractValue(Base, unsigned(cast<ConstantInt>(IndexValue)->getZExtValue()));
  }
  markNamedPointerPrecise(Builder, Element, isPrecise(Array), isInvariant(Array));

  // The symbol of a matrix stays the same when one of its columns is chosen, so the type decides
  // as well: a column is a vector and gets a plain record.
  IsMatrix |= Array->mSymbol && Array->mSymbol->type.isMatrix();
  Type *Ty =
      Element->getType()->isPointerTy() ? Element->getType()->getPointerElementType() : nullptr;
  LLVMOperand Result = IsMatrix && Ty && Ty->isArrayTy() && Ty->getArrayElementType()->isVectorTy()
                           ? getMatrixRecord(Element)
                           : LLVMOperand::atAddress(Element);
  Result.mSymbolPointer = Source.mSymbolPointer;
  return Result;
}

Operand *createVectorElementOperand(CodeGenHelper &Builder, Operand *O, unsigned Index) {
  const LLVMOperand &Source = *O->getLLVMOperand();
  Type *Ty = Source.mAddrPointer->getType()->getPointerElementType();
  LLVMOperand Record;
  // For a vector the record keeps the address of the whole vector, and the swizzle copied from O
  // is what selects components.
  if (auto *Vector = dyn_cast<FixedVectorType>(Ty)) {
    assert(Index < ZGLC_NUM_CHANNELS && "index < ZGLC_NUM_CHANNELS");
    Record = LLVMOperand::atAddress(Source.mAddrPointer);
    Record.mSize = std::min(Vector->getNumElements(), MaxComponents);
  } else if (Ty->isArrayTy()) {
    // An element that is a vector is the column of a matrix, so its size is the number of rows.
    Record = LLVMOperand::atAddress(Builder.extractElementAt(Source.mAddrPointer, Index));
    if (Ty->getArrayElementType()->isVectorTy())
      Record.mSize = std::min(Source.mRowSize, MaxComponents);
  }
  Operand *Element = Builder.createOperandWithWidth(Record, O->getWidth(), O->isInt(), O->isUint());
  // Later loads find the layout and the precise and invariant marks through the symbol.
  Element->mSymbol = O->mSymbol;
  Element->setSwizzle(O->mSwizzle);
  return Element;
}

} // namespace zcc
