//===- Values.cpp - Between operands and IR values -------------------------===//
//
// Instructions on whole values (stores, calls, selections, structures) want one IR
// value in the shape of the SPIR-V type, whatever the operand holds.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/Conversions.h"
#include "Frontend/Builder/Operations.h"
#include "Frontend/Builder/SPIRVTypes.h"
#include "Frontend/SPIRV/SPVCodegen.h"

using namespace llvm;

namespace zcc {

// Converts between operands, which hold separate components or an address, and single IR values in
// the shape of a SPIR-V type. getWholeValue gathers the components of an operand or loads them
// from memory, and createValueOperand takes a value apart again, so both must agree on the order
// of matrix components. castTo is the common way to change the type of a value on either path. The
// last functions match the width of an operand to the precision of the result it is used for.
Value *SPVCodegen::getWholeValue(uint32_t id) {
  const PointerLayout Layout = mPointerLayouts.lookup(id);
  return getWholeValue(getIdOperand(id), getTypeIdOf(id), &Layout);
}

Value *SPVCodegen::getWholeValue(Operand *O, uint32_t typeId, const PointerLayout *Layout) {
  const SPVTypeRecord &Type = getType(typeId);
  switch (Type.kind) {
  case SPVTypeKind::Array:
  case SPVTypeKind::Struct: {
    // The builder's functions with two results give them as a component.
    Value *V = O->getAddress() ? O->getAddress() : O->getLLVMOperand()->mValues[0];
    assert(V && "a structure or array has no value");
    // An array or structure can be held as an address or as a value. Only the type of V tells
    // which, and a value is returned as it is.
    const bool InMemory = V->getType()->isPointerTy() || isVkPointerType(mCGHelper, V->getType());
    return InMemory ? loadComposite(typeId, V, Layout ? *Layout : PointerLayout()) : V;
  }
  case SPVTypeKind::Matrix: {
    // The components lie in one flat list, column after column: with 4 rows, column 2 of row 1 is
    // number 2 * 4 + 1 = 9.
    const LLVMOperand Record = mCGHelper.getOperandValue(O);
    const unsigned Rows = getType(Type.data1).data2;
    // The type comes from the values and not from the module, so a matrix computed with 16 bits
    // stays that way. Callers that need the declared type have to cast.
    llvm::Type *ColumnTy = FixedVectorType::get(Record.mValues[0]->getType(), Rows);
    Value *Matrix = UndefValue::get(ArrayType::get(ColumnTy, Type.data2));
    for (unsigned Column = 0; Column != Type.data2; ++Column) {
      Value *V = UndefValue::get(ColumnTy);
      for (unsigned Row = 0; Row != Rows; ++Row)
        V = mCGHelper.insertElementAt(V, Record.mValues[Column * Rows + Row], Row);
      Matrix = mCGHelper.createInsertValue(Matrix, V, Column);
    }
    return Matrix;
  }
  case SPVTypeKind::Pointer:
  case SPVTypeKind::PhysicalPointer:
  case SPVTypeKind::AccelerationStructure:
    assert(O->getAddress() && "a pointer has no address");
    return O->getAddress();
  case SPVTypeKind::CooperativeMatrix:
    if (O->getAddress()) // a constant that the driver has a part in
      return mCGHelper.createLoad(O->getAddress());
    assert(O->getLLVMOperand()->mMap && "a cooperative matrix has no value");
    return O->getLLVMOperand()->mMap;
  default:
    return mCGHelper.getOperandAsValue(O);
  }
}

Operand *SPVCodegen::createValueOperand(Value *V, uint32_t typeId, uint32_t flags) {
  const SPVTypeRecord &Type = getType(typeId);
  LLVMOperand Record;
  switch (Type.kind) {
  case SPVTypeKind::Array:
  case SPVTypeKind::Struct:
    // V goes into both places, whether it is a value or an address. getWholeValue reads the
    // address first and then looks at its type.
    Record.set(0, V);
    Record.mAddrPointer = V;
    break;
  case SPVTypeKind::Pointer:
  case SPVTypeKind::PhysicalPointer:
    // The flags passed in aren't used for a pointer: they describe what it points to and are made
    // from the pointee's type.
    return createPointerOperand(V, Type.data2, getResultFlags(Type.data2, 0));
  case SPVTypeKind::AccelerationStructure:
    Record = LLVMOperand::atAddress(V);
    break;
  case SPVTypeKind::Vector:
    Record = mCGHelper.scatterVector(V);
    break;
  case SPVTypeKind::CooperativeMatrix:
    Record.mMap = V;
    break;
  // Takes the matrix apart in the order in which getWholeValue puts it together.
  case SPVTypeKind::Matrix: {
    const unsigned Rows = getType(Type.data1).data2;
    for (unsigned Column = 0; Column != Type.data2; ++Column) {
      Value *ColumnValue = mCGHelper.createExtractValue(V, Column);
      for (unsigned Row = 0; Row != Rows; ++Row)
        Record.set(Column * Rows + Row, mCGHelper.createExtractElement(ColumnValue, Row));
    }
    break;
  }
  default:
    Record.set(0, V);
  }

  // Relies on the order of the kinds in SPVTypeKind, where those made of numbers come no later
  // than Matrix. An operand without components has no width to look at.
  if (Type.kind <= SPVTypeKind::Matrix && Record.mSize) {
    const unsigned Bits = Record.mValues[0]->getType()->getScalarSizeInBits();
    // The sign decides how 8 bits are widened: with all bits set, a signed number stays -1 and an
    // unsigned one becomes 255.
    const bool IsSigned = !(flags & TypeFlag::Unsigned);
    if (Bits == 8) // computed with 16
      convertRecord(mCGHelper, Record, mCGHelper.mInt16Ty, IsSigned, IsSigned);
    else if (!(flags & TypeFlag::Bits8)) // the width of an operand is that of its values
      flags = Bits == 16 ? flags | TypeFlag::Bits16 : flags & ~TypeFlag::Bits16;
  }
  Operand *Result = mCGHelper.createOperand(Record, flags);
  setMatrixShape(Result, Type);
  if (Type.kind == SPVTypeKind::CooperativeMatrix)
    Result->set(OperandFlag::VectorForm);
  return Result;
}

/// A pointer to a vector selects all its components.
Operand *SPVCodegen::createPointerOperand(Value *Address, uint32_t pointeeId, uint32_t flags,
                                          Symbol *Sym) {
  Operand *Result = mCGHelper.createOperand(LLVMOperand::atAddress(Address), flags, Sym);
  const SPVTypeRecord &Pointee = getType(pointeeId);
  setMatrixShape(Result, Pointee);
  Result->set(OperandFlag::VectorForm, Pointee.kind == SPVTypeKind::CooperativeMatrix);
  // A vector of 2 gets the selection 0, 1, NoComponent, NoComponent, so the places beyond its
  // length select nothing.
  if (Pointee.kind == SPVTypeKind::Vector)
    for (unsigned I = 0; I != 4; ++I)
      Result->mSwizzle[I] = I < Pointee.data2 ? I : NoComponent;
  return Result;
}

void SPVCodegen::setMatrixShape(Operand *O, const SPVTypeRecord &Type) {
  if (Type.kind != SPVTypeKind::Matrix)
    return;
  O->set(OperandFlag::Matrix);
  // mRowSize is the length of a column, and mColSize is how many columns there are: 3 columns of 4
  // components give 4 and 3.
  O->getLLVMOperand()->mRowSize = getType(Type.data1).data2;
  O->getLLVMOperand()->mColSize = Type.data2;
}

// A value that already has the type comes back unchanged, so callers needn't compare types first.
// IsSigned holds for both the source and the target.
Value *SPVCodegen::castTo(Value *V, llvm::Type *Ty, bool IsSigned) {
  if (V->getType() == Ty)
    return V;
  if (V->getType()->isAggregateType())
    return castAggregateValue(mCGHelper, Ty, V, IsSigned, IsSigned);
  if (!V->getType()->isVectorTy() || !Ty->isVectorTy())
    return mCGHelper.createImplicitCast(V, Ty, IsSigned, IsSigned);

  // Component by component: a cast of the whole vector would take its bits.
  auto *VectorTy = cast<FixedVectorType>(Ty);
  assert(VectorTy->getNumElements() == cast<FixedVectorType>(V->getType())->getNumElements() &&
         "vectors of different length");
  Value *Result = UndefValue::get(Ty);
  for (unsigned I = 0; I != VectorTy->getNumElements(); ++I) {
    Value *Element = mCGHelper.createExtractElement(V, I);
    Element = mCGHelper.createImplicitCast(Element, VectorTy->getElementType(), IsSigned, IsSigned);
    Result = mCGHelper.insertElementAt(Result, Element, I);
  }
  return Result;
}

Operand *SPVCodegen::createCountOperand(const SPVResult &R, Value *Count) {
  // Cast to the declared type before the operand is made, because createValueOperand takes the
  // operand's width from the value.
  llvm::Type *Ty = getLLVMTypeForTypeId(mCGHelper, R.typeId, false);
  return createValueOperand(castTo(Count, Ty, true), R);
}

Operand *SPVCodegen::narrowFor(const SPVResult &R, Operand *O) {
  // Halving the width would lose bits of an address, so a scene is passed through.
  const bool IsScene = R.type->kind == SPVTypeKind::AccelerationStructure; // an address
  if (!isRelaxedPrecision(R.id) || IsScene || O->getWidth() != E_WIDTH_SINGLE || O->isBool())
    return O;
  return convertOperandWidth(mCGHelper, O, E_WIDTH_HALF);
}

/// An operand as wide as its operation: relaxed numbers can give a result that isn't relaxed, and
/// that may need all its bits.
Operand *SPVCodegen::fitTo(const SPVResult &R, Operand *O) {
  // Widens only for a full result of 32 bits. A half operand of a 16-bit or relaxed operation goes
  // to narrowFor, which leaves it as it is.
  const bool IsFull = !R.isRelaxed() && getScalarType(*R.type).data1 == 32;
  return IsFull && O->getWidth() == E_WIDTH_HALF && !O->isBool()
             ? convertOperandWidth(mCGHelper, O, E_WIDTH_SINGLE)
             : narrowFor(R, O);
}

} // namespace zcc
