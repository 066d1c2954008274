//===- Composites.cpp - Building values and taking them apart --------------===//

#include "Foundation/InstructionBudget.h"
#include "Frontend/Builder/Assignment.h"
#include "Frontend/Builder/BufferPointers.h"
#include "Frontend/Builder/Conversions.h"
#include "Frontend/Builder/SPIRVTypes.h"
#include "Frontend/SPIRV/SPVCodegen.h"
#include "Symbols/BuiltInVariables.h"

using namespace llvm;
using zgpu::refuseLargeShader;
namespace Most = zgpu::Most;

namespace zcc {

// Builds, copies, changes and takes apart SPIR-V composites. Small vectors and matrices travel as
// records of single components, with a matrix stored column after column. Structures and arrays
// travel as one LLVM value or as an address in memory, and extraction handles both. Each generator
// reads the result header, brings its sources to one width and stores the new operand under the
// result's id; a false return means that nothing was stored. Pointer layouts are kept by id, so
// that a later extraction from a part still in memory can go on from there.
bool SPVCodegen::visitCompositeInst(SPVWords operands, uint32_t opcode) {
  switch (opcode) {
  case OpVectorExtractDynamic:
    return emitBinaryOperation(operands, opcode);
  case OpVectorInsertDynamic:
    return emitVectorInsertDynamic(operands);
  case OpVectorShuffle:
    return generateVectorShuffle(operands);
  case OpCompositeConstruct:
    return emitCompositeConstruct(operands);
  case OpCompositeExtract:
    return generateCompositeExtract(operands);
  case OpCompositeInsert:
    return generateCompositeInsert(operands);
  case OpCopyObject:
    // No header has been read yet, so operands[0] is still the result type, operands[1] the result
    // id and operands[2] the source.
    assert(haveSameLayout(operands[0], getTypeIdOf(operands[2])) && "a copy has another type");
    return emitCopyObject(operands);
  case OpTranspose:
    checkShapes(operands, opcode);
    return emitUnaryOperation(operands, opcode);
  case OpCopyLogical:
    return emitCopyLogical(operands);
  default:
    return false;
  }
}

//===----------------------------------------------------------------------===//
// Vectors
//===----------------------------------------------------------------------===//

bool SPVCodegen::generateVectorShuffle(SPVWords operands) {
  const SPVResult R = readResultHeader(operands);
  const uint32_t AId = operands[0], BId = operands[1];
  const SPVWords Selectors = operands.drop_front(2);
  const SPVTypeRecord &AType = getTypeOf(AId), &BType = getTypeOf(BId);
  // The two sources may differ in length, but not in component type, and there must be one
  // selector for each result component.
  if (R.type->kind != SPVTypeKind::Vector || R.type->data2 != Selectors.size() ||
      AType.kind != SPVTypeKind::Vector || BType.kind != SPVTypeKind::Vector ||
      AType.data1 != R.type->data1 || BType.data1 != R.type->data1)
    return false;
  applyFloatControls(R.id, R.typeId);

  // If both sources are the same id, its operand is fetched once and used for both sides.
  Operand *A = getRelaxedOperand(R, AId), *B = AId == BId ? A : getRelaxedOperand(R, BId);
  const bool IsBool = R.flags & TypeFlag::Boolean;
  // Both sources need one width, because their components end up in the same record. Booleans are
  // left out, as each of them is converted when it is picked.
  if (!IsBool && A->getWidth() != B->getWidth()) { // one of them was computed in 16 bits
    A = convertOperandWidth(mCGHelper, A, getWidthCode(R.flags));
    B = convertOperandWidth(mCGHelper, B, getWidthCode(R.flags));
  }
  const LLVMOperand AValue = mCGHelper.getOperandValue(A), BValue = mCGHelper.getOperandValue(B);
  LLVMOperand Record;
  for (uint32_t I = 0; I != Selectors.size(); ++I) {
    const uint32_t Selector = Selectors[I];
    Value *V;
    // SPIR-V uses this selector for a component without a source. The undefined value still needs
    // the type of its neighbours, which is i1 for booleans.
    if (Selector == ~0u) {
      V = UndefValue::get(IsBool ? mCGHelper.mInt1Ty : AValue.mValues[0]->getType());
    } else {
      assert(Selector < AType.data2 + BType.data2 && "a shuffle selects no component");
      // Selectors count through A and then on into B. If A has three components, selector 2 is the
      // last one of A and selector 4 is component 1 of B.
      V = Selector < AType.data2 ? AValue.mValues[Selector]
                                 : BValue.mValues[Selector - AType.data2];
      if (IsBool) // some come from memory
        V = mCGHelper.convertToBool(V);
    }
    Record.set(I, V);
    if (A->getSymbol() && A->getSymbol()->qualifier == EvqFragCoord && Selector == 3)
      mCGHelper.mFragCoordUsed = true;
  }
  // The flag follows the width that the components really have. After the conversion above, A
  // stands for both sources.
  const uint32_t Flags = A->is16Bit() ? R.flags | TypeFlag::Bits16 : R.flags & ~TypeFlag::Bits16;
  Operand *O = mCGHelper.createOperand(Record, Flags);
  // One source that is not constant is enough to make the result not constant.
  O->set(OperandFlag::Constant, A->has(OperandFlag::Constant) && B->has(OperandFlag::Constant));
  return setValue(R.id, O);
}

bool SPVCodegen::emitVectorInsertDynamic(SPVWords operands) {
  const SPVResult R = readResultHeader(operands);
  if (R.type->kind != SPVTypeKind::Vector)
    return false;
  assert(isSameInMemory(getTypeIdOf(operands[0]), R.typeId) &&
         isSameInMemory(getTypeIdOf(operands[1]), R.type->data1) &&
         "a vector gets a component of another type");
  const int Width = getWidthCode(R.flags);
  // Operands that already have the result's width, and booleans, pass through unchanged.
  auto Convert = [&](uint32_t Id) {
    Operand *O = getIdOperand(Id);
    return O->getWidth() == Width || O->isBool() ? O : convertOperandWidth(mCGHelper, O, Width);
  };
  Value *Vector = mCGHelper.getOperandAsValue(Convert(operands[0]));
  Value *Component = mCGHelper.getOperandAsValue(Convert(operands[1]));
  // LLVM's insertelement demands the exact element type of the vector, and a boolean may be i1 on
  // one side and i32 on the other.
  Component = castTo(Component, Vector->getType()->getScalarType(), true);
  Vector = mCGHelper.createInsertElement(Vector, Component, getIndexValue(operands[2]));
  return setValue(R.id, createValueOperand(Vector, R));
}

//===----------------------------------------------------------------------===//
// Construction
//===----------------------------------------------------------------------===//

/// Each is like its element. Only vectors can be made of others that are shorter.
void SPVCodegen::checkConstituents(const SPVResult &R, SPVWords constituents) const {
  assert((isAggregate(*R.type) || R.type->kind == SPVTypeKind::Vector ||
          R.type->kind == SPVTypeKind::Matrix || R.type->kind == SPVTypeKind::CooperativeMatrix) &&
         "only a composite has constituents");
  for (unsigned I = 0; I != constituents.size(); ++I) {
    uint32_t TypeId = getTypeIdOf(constituents[I]);
    // A vector may be built from shorter ones, for example a vec4 from a vec2 and two floats, so
    // the component type is compared instead of the vector type.
    if (R.type->kind == SPVTypeKind::Vector && getType(TypeId).kind == SPVTypeKind::Vector)
      TypeId = getType(TypeId).data1;
    const bool IsStruct = R.type->kind == SPVTypeKind::Struct;
    assert((!IsStruct || I < R.type->data1) && "a structure has no such member");
    assert(isSameInMemory(TypeId, IsStruct ? R.type->members[I].typeId : R.type->data1) &&
           "a constituent has another type than its element");
  }
}

bool SPVCodegen::emitCompositeConstruct(SPVWords operands) {
  const SPVResult R = readResultHeader(operands);
  checkConstituents(R, operands);
  // The result and its constituents may differ in float width, so the float controls see the types
  // of them all.
  SmallVector<uint32_t, 8> TypeIds{R.typeId};
  for (uint32_t Id : operands)
    TypeIds.push_back(getTypeIdOf(Id));
  applyFloatControls(R.id, TypeIds);

  switch (R.type->kind) {
  case SPVTypeKind::Vector: {
    SmallVector<Operand *, 4> Sources;
    // The vector counts as constant only if each of its sources does.
    bool IsConstant = true;
    for (uint32_t Id : operands) {
      Sources.push_back(getIdOperand(Id));
      IsConstant &= Sources.back()->has(OperandFlag::Constant);
    }
    // The sources may be scalars and vectors mixed, so there can be fewer of them than the data2
    // components of the result.
    const LLVMOperand Record = collectComponents(mCGHelper, Sources, R.type->data2, R.flags);
    Operand *O = mCGHelper.createOperand(Record, R.flags);
    O->set(OperandFlag::Constant, IsConstant);
    return setValue(R.id, O);
  }
  case SPVTypeKind::Matrix: {
    assert(operands.size() == R.type->data2 && "a matrix needs all its columns");
    LLVMOperand Record;
    const uint32_t Rows = R.type->data3[0];
    for (uint32_t Column = 0; Column != operands.size(); ++Column) {
      Operand *O = getIdOperand(operands[Column]);
      // Columns may have been computed in different widths. They are brought to the width of the
      // result, so that the record does not mix 16 and 32 bits.
      if (O->is16Bit() != R.isRelaxed())
        O = convertOperandWidth(mCGHelper, O, getWidthCode(R.flags));
      const LLVMOperand Values = mCGHelper.getOperandValue(O);
      assert(uint32_t(Values.mSize) == Rows && "a column of another length");
      // Components lie column after column: with three rows, row 2 of column 1 goes to 1 * 3 + 2 =
      // 5. generateCompositeExtract counts the same way.
      for (uint32_t Row = 0; Row != Rows; ++Row)
        Record.set(Column * Rows + Row, Values.mValues[Row]);
    }
    Operand *O = mCGHelper.createOperand(Record, R.flags);
    // The record is a flat list, so the operand has to be told its columns and rows.
    setMatrixShape(O, *R.type);
    return setValue(R.id, O);
  }
  case SPVTypeKind::Array:
  case SPVTypeKind::Struct:
    checkElementCount(R.typeId); // each may be made of the last one, twice
    return setValue(R.id, createValueOperand(buildAggregateValue(R, operands), R));
  case SPVTypeKind::CooperativeMatrix: {
    llvm::Type *Ty = getLLVMTypeForTypeId(mCGHelper, R.typeId, R.isRelaxed());
    // A cooperative matrix is built from one constituent, which is copied into each element by the
    // loop below.
    Value *Element = castTo(getWholeValue(operands[0]), Ty->getScalarType(), true);
    Value *Matrix = UndefValue::get(Ty);
    for (unsigned I = 0; I != cast<FixedVectorType>(Ty)->getNumElements(); ++I)
      Matrix = mCGHelper.insertElementAt(Matrix, Element, I);
    return setValue(R.id, createValueOperand(Matrix, R));
  }
  default:
    return false;
  }
}

/// As an element or a member holds it.
Value *SPVCodegen::getStoredValue(uint32_t id) {
  // Buffer pointers are packed into a value, and workgroup pointers are stored as they are
  // carried. Anything else is stored as its whole value.
  const SPVTypeRecord &Type = getTypeOf(id);
  if (isBufferPointerType(&Type))
    return makeVkPointer(mCGHelper, getIdOperand(id));
  return isWorkgroupPointerType(mCGHelper, &Type) ? getCarriedPointer(id) : getWholeValue(id);
}

Value *SPVCodegen::buildAggregateValue(const SPVResult &R, SPVWords constituents) {
  const bool IsStruct = R.type->kind == SPVTypeKind::Struct;
  assert(constituents.size() == (IsStruct ? R.type->data1 : R.type->data2) &&
         "a composite needs a constituent for each element");
  llvm::Type *Ty = getLLVMTypeForTypeId(mCGHelper, R.typeId, mRelaxedPrecision);
  SmallVector<Value *, 8> Elements;
  for (unsigned I = 0; I != constituents.size(); ++I) {
    Value *V = getStoredValue(constituents[I]);
    // A constituent can have another LLVM type than its slot, for example in width, so it is cast
    // to the slot's type. It is treated as signed unless it is marked unsigned.
    Elements.push_back(castTo(V, ExtractValueInst::getIndexedType(Ty, I),
                              !getIdOperand(constituents[I])->isUint()));
  }
  return createAggregate(mCGHelper, Ty, Elements);
}

//===----------------------------------------------------------------------===//
// Parts of composites
//===----------------------------------------------------------------------===//

bool SPVCodegen::generateCompositeExtract(SPVWords operands) {
  const SPVResult R = readResultHeader(operands);
  const uint32_t CompositeId = operands[0];
  SPVWords Indices = operands.drop_front();
  Operand *Composite = getIdOperand(CompositeId);
  uint32_t TypeId = getTypeIdOf(CompositeId);
  applyFloatControls(R.id, R.typeId);
  assert(!Indices.empty() && "a part of a composite needs an index");

  // Down through structures and arrays, in memory or in a value.
  Value *V = nullptr;
  // getAddress returns either a pointer to the aggregate or the aggregate as an LLVM value. The
  // type of V tells which, and the loop below handles both.
  if (isAggregate(getType(TypeId))) {
    V = Composite->getAddress();
    assert(V && "a structure or array has no value");
    PointerLayout Layout = mPointerLayouts.lookup(CompositeId);
    const bool InMemory = V->getType()->isPointerTy();
    // The loop stops when the indices run out or a type is reached that is no structure or array.
    // For a structure whose member 1 is an array of vec4, the indices 1, 2, 0 take two rounds, and
    // the 0 is left for the vector.
    for (; !Indices.empty() && isAggregate(getType(TypeId)); Indices = Indices.drop_front()) {
      const SPVTypeRecord &Type = getType(TypeId);
      const bool IsStruct = Type.kind == SPVTypeKind::Struct;
      assert(Indices[0] < (IsStruct ? Type.data1 : Type.data2) &&
             "a composite has no such element");
      if (InMemory) {
        // The address is computed from the layout of the enclosing type, so it must come before
        // Layout is replaced by that of the element.
        V = getElementAddress(TypeId, V, Indices[0], Layout);
        Layout = getElementLayout(TypeId, Indices[0], Layout);
      } else {
        V = mCGHelper.createExtractValue(V, Indices[0]);
      }
      TypeId = IsStruct ? Type.members[Indices[0]].typeId : Type.data1;
    }
    // A part that is still an aggregate, or a resource, stays in memory and only its address is
    // passed on. Its layout is stored under the result's id, where the next extraction looks it
    // up.
    if (InMemory && (isAggregate(getType(TypeId)) || isResource(getType(TypeId)))) {
      mPointerLayouts[R.id] = Layout; // still nobody needs the value
      Operand *O = createPointerOperand(V, TypeId, 0, Composite->getSymbol());
      O->getLLVMOperand()->mSymbolPointer = Composite->getLLVMOperand()->mSymbolPointer;
      O->set(OperandFlag::Constant);
      return setValue(R.id, O);
    }
    // Vectors, matrices and scalars are loaded now, with the layout reached on the way down.
    if (InMemory)
      V = loadComposite(TypeId, V, Layout);
    // From here on Composite is the innermost part reached so far, and TypeId is its type.
    Composite = createValueOperand(V, TypeId, R.flags);
  }

  const SPVTypeRecord &Type = getType(TypeId);
  // A matrix can take a column and a row index; other types take one at most.
  assert(Indices.size() <= (Type.kind == SPVTypeKind::Matrix ? 2u : 1u) &&
         "Unexpected OpCompositeExtract into non-aggregate");
  // Without an index left, the part found above is already the result.
  if (!Indices.empty()) {
    const LLVMOperand Record = mCGHelper.getOperandValue(Composite);
    LLVMOperand Part;
    if (Type.kind == SPVTypeKind::Matrix) {
      const uint32_t Rows = Type.data3[0];
      assert(Indices[0] < Type.data2 && (Indices.size() == 1 || Indices[1] < Rows) &&
             "a matrix has no such element");
      // Points at the first component of the chosen column: with three rows, column 2 starts at 6.
      // A second index then picks one row, and without it the whole column is copied.
      Value *const *Column = Record.mValues + Indices[0] * Rows;
      if (Indices.size() == 2)
        Part.set(0, Column[Indices[1]]);
      else
        for (uint32_t Row = 0; Row != Rows; ++Row)
          Part.set(Row, Column[Row]);
    } else if (Type.kind == SPVTypeKind::Vector) {
      assert(Indices[0] < Type.data2 && "a vector has no such component");
      Part.set(0, Record.mValues[Indices[0]]);
    } else if (Type.kind == SPVTypeKind::CooperativeMatrix) {
      Value *Matrix = getWholeValue(Composite, TypeId, nullptr);
      const unsigned Count = cast<FixedVectorType>(Matrix->getType())->getNumElements();
      // The index is limited to the last element, so with 16 elements an index of 20 reads element
      // 15.
      Part.set(0, mCGHelper.createExtractElement(Matrix, std::min(Indices[0], Count - 1)));
    } else {
      return false;
    }
    const Symbol *Sym = Composite->getSymbol();
    // The fourth component of the fragment coordinate is noted for the builder. The |= keeps what
    // earlier instructions have recorded.
    mCGHelper.mFragCoordUsed |= Sym && Sym->qualifier == EvqFragCoord && Indices[0] == 3;
    // The part keeps the width of its source here, whatever the result asks for; narrowFor deals
    // with the difference at the end.
    const uint32_t Flags =
        Composite->is16Bit() ? R.flags | TypeFlag::Bits16 : R.flags & ~TypeFlag::Bits16;
    const bool IsConstant = Composite->has(OperandFlag::Constant);
    Composite = mCGHelper.createOperand(Part, Flags);
    Composite->set(OperandFlag::Constant, IsConstant);
  }
  // Constants are stored without narrowing.
  return setValue(R.id,
                  Composite->has(OperandFlag::Constant) ? Composite : narrowFor(R, Composite));
}

bool SPVCodegen::generateCompositeInsert(SPVWords operands) {
  const SPVResult R = readResultHeader(operands);
  const uint32_t ObjectId = operands[0], CompositeId = operands[1];
  const SPVWords Indices = operands.drop_front(2);
  assert(!Indices.empty() && "a part of a composite needs an index");
  assert(R.typeId == getTypeIdOf(CompositeId) && "the result has another type than the composite");
  // A cooperative matrix also counts as an aggregate here, since only vectors and matrices are
  // excluded.
  const bool IsAggregate =
      R.type->kind != SPVTypeKind::Vector && R.type->kind != SPVTypeKind::Matrix;
  checkElementCount(R.typeId); // a constant becomes as many
  // Vectors and matrices are first fitted to the width of the result, so that the inserted part is
  // cast to that width too.
  Value *Composite = IsAggregate
                         ? getWholeValue(CompositeId)
                         : getWholeValue(fitTo(R, getIdOperand(CompositeId)), R.typeId, nullptr);
  Value *Object = getWholeValue(ObjectId);
  // The sign is read from the operand, because an LLVM integer type does not carry one.
  const bool IsSigned = !getIdOperand(ObjectId)->isUint();

  // The last index may choose a component of a vector, which is no aggregate for LLVM.
  llvm::Type *Ty = Composite->getType();
  // Path collects the indices that LLVM's insertvalue can follow. The walk goes by LLVM types, so
  // Ty is the type of the slot that Path leads to.
  SmallVector<unsigned, 4> Path;
  for (SPVWords Rest = Indices; !Rest.empty(); Rest = Rest.drop_front()) {
    if (auto *VectorTy = dyn_cast<FixedVectorType>(Ty)) {
      assert(Rest.size() == 1 && Rest[0] < VectorTy->getNumElements() &&
             "a vector has no such component");
      // An empty path means that the composite is itself the vector. Otherwise the vector is taken
      // out, changed, and put back as a whole below. For a structure whose member 1 is a vec4, the
      // indices 1, 2 leave the path at 1 and replace component 2.
      Value *Vector = Path.empty() ? Composite : mCGHelper.createExtractValue(Composite, Path);
      Object = mCGHelper.insertElementAt(
          Vector, castTo(Object, VectorTy->getElementType(), IsSigned), Rest[0]);
      break;
    }
    Ty = ExtractValueInst::getIndexedType(Ty, Rest[0]);
    assert(Ty && "a composite has no such element");
    Path.push_back(Rest[0]);
  }
  // With an empty path the changed vector is already the complete result, and insertvalue needs at
  // least one index.
  if (!Path.empty())
    Object = mCGHelper.createInsertValue(Composite, castTo(Object, Ty, IsSigned), Path);
  // An insertion into a constant gives a new constant as large as the whole composite. The count
  // therefore grows by the full number of parts each time and adds up over calls: 100 insertions
  // into a composite of 1000 parts add 100000. Passing the limit refuses the shader.
  if (IsAggregate && isa<Constant>(Object)) {
    mNumConstantParts += mTypeManager.getPartCount(R.typeId);
    if (mNumConstantParts > Most::MovedWords)
      refuseLargeShader("it changes constants with more than " + Twine(Most::MovedWords) +
                        " numbers and vectors");
  }
  return setValue(R.id, narrowFor(R, createValueOperand(Object, R)));
}

} // namespace zcc
