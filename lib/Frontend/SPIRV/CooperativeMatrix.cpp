//===- CooperativeMatrix.cpp - Matrices that a subgroup holds together ------===//
//
// Each invocation holds a vector with its share of the matrix. A value that enters or
// leaves an instruction is annotated with the shape, from which the code generator
// chooses the share.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/CooperativeMatrix.h"
#include "Foundation/ModuleNames.h"
#include "Frontend/Builder/SPIRVTypes.h"
#include "Frontend/SPIRV/SPVCodegen.h"

using namespace llvm;

namespace zcc {

namespace {
// SPIR-V's numbers for the use of a matrix, 0 to 2. The type record holds the id of a constant
// with this value in data4.
enum MatrixUse { MatrixA, MatrixB, MatrixAccumulator };

/// The bits of a load or store. The scopes and the alignment lie above them.
enum MatrixAccess : uint64_t {
  // Bits 2 to 5 hold the scope that goes with MakesAvailable and bits 7 to 10 the one for
  // MakesVisible, hence the gaps between the flags. The alignment starts at bit 32.
  PhysicalBuffer = 1,
  MakesAvailable = 1 << 1,
  MakesVisible = 1 << 6,
  IsAligned = 1 << 11
};
} // namespace

// The module is marked before the dispatch, so a length query on its own already leaves HasCoopMat
// behind. The emitters read their required operands by index and count only the optional ones.
bool SPVCodegen::visitCooperativeMatrixInst(SPVWords operands, uint32_t opcode) {
  checkSignature(operands, opcode);
  getModule()->getOrInsertNamedMetadata(zgpu::ModuleName::HasCoopMat);
  switch (opcode) {
  case OpCooperativeMatrixLengthKHR:
    return emitCoopMatLength(operands);
  case OpCooperativeMatrixLoadKHR:
    return emitCoopMatLoad(operands);
  case OpCooperativeMatrixStoreKHR:
    return emitCoopMatStore(operands);
  case OpCooperativeMatrixMulAddKHR:
    return emitCoopMatMulAdd(operands);
  case OpBitCastArrayTESSALY:
    return emitBitCastArray(operands);
  case OpCompositeConstructCoopMatTESSALY:
    return emitCompositeConstructCoopMat(operands);
  case OpCompositeExtractCoopMatTESSALY:
    return emitCompositeExtractCoopMat(operands);
  case OpExtractSubArrayTESSALY:
    return emitExtractSubArray(operands);
  default:
    return reportUnsupportedInstruction(opcode);
  }
}

//===----------------------------------------------------------------------===//
// The shape
//===----------------------------------------------------------------------===//

const SPVTypeRecord &SPVCodegen::getCoopMatType(uint32_t valueId) const {
  const SPVTypeRecord &Type = getTypeOf(valueId);
  assert(Type.kind == SPVTypeKind::CooperativeMatrix && "dataType->isCooperativeMatrix()");
  return Type;
}

Value *SPVCodegen::annotateCoopMat(Value *V, const SPVTypeRecord &Type) {
  // The use fills the low two bits and the component code starts at bit 2. MatrixB, which is 1,
  // with a component code of 3 gives 1 | 12 = 13.
  const uint64_t Attributes =
      (getConstantValue(Type.data4) & 3) | getCoopMatComponentTypeCode(getType(Type.data1)) << 2;
  return annotateCoopMatLayout(mCGHelper, V, getIdOperand(Type.data3[0]),
                               getIdOperand(Type.data3[1]), Attributes,
                               UndefValue::get(mCGHelper.mInt32Ty));
}

/// Each use of a matrix has an annotation of its own.
Value *SPVCodegen::getAnnotatedCoopMatValue(uint32_t id) {
  return annotateCoopMat(getWholeValue(id), getCoopMatType(id));
}

// Gives 2 for a matrix used as B, 1 for A and the accumulator. emitCompositeConstructCoopMat
// passes the code before the undefined value and emitCompositeExtractCoopMat after it, so the two
// convert in opposite directions.
Value *SPVCodegen::getLayoutConversionCode(const SPVTypeRecord &Type) {
  return ConstantInt::get(mCGHelper.mInt32Ty, getConstantValue(Type.data4) == MatrixB ? 2 : 1);
}

// The operand starts without flags and gets a sign only for integers above 8 bits: a signed 32-bit
// component sets Int, an unsigned one Uint, an 8-bit integer or a float neither.
bool SPVCodegen::setCoopMatValue(const SPVResult &R, Value *V) {
  Operand *O = createValueOperand(V, R.typeId, 0);
  const SPVTypeRecord &Component = getType(R.type->data1);
  if (Component.kind == SPVTypeKind::Int && Component.data1 > 8)
    O->set(Component.data2 ? OperandFlag::Int : OperandFlag::Uint);
  return setValue(R.id, O);
}

//===----------------------------------------------------------------------===//
// Matrices
//===----------------------------------------------------------------------===//

bool SPVCodegen::emitCoopMatLength(SPVWords operands) {
  const SPVResult R = readResultHeader(operands);
  // This operand is the id of a type, not of a value, so getCoopMatType can't be used here.
  const SPVTypeRecord &Type = getType(operands[0]);
  assert(Type.kind == SPVTypeKind::CooperativeMatrix && "dataType->isCooperativeMatrix()");
  Value *Length = generateCoopMatGetDepth(mCGHelper, getIdOperand(Type.data3[1]),
                                          getIdOperand(Type.data3[0]), getType(Type.data1),
                                          getIdOperand(Type.data4), getIdOperand(Type.data2));
  return setValue(R.id, mCGHelper.createOperand(LLVMOperand(Length), R.flags));
}

/// Memory holds the mask of the memory operands and what belongs to its bits.
uint64_t SPVCodegen::getCoopMatAccess(uint32_t pointerId, SPVWords memory) {
  // The words behind the mask come in the order of its bits, lowest first, so the three tests
  // below must keep their order. Volatile, Nontemporal and NonPrivatePointer bring no word and are
  // passed over.
  constexpr uint32_t Aligned = 2, MakePointerAvailable = 8, MakePointerVisible = 16;
  const SPVTypeRecord &Pointer = getTypeOf(pointerId);
  uint64_t Access = Pointer.kind == SPVTypeKind::PhysicalPointer ? uint64_t(PhysicalBuffer) : 0;
  if (memory.empty())
    return Access;
  const uint32_t Mask = memory[0];
  unsigned Next = 1;
  auto Take = [&] {
    assert(Next < memory.size() && "a memory operand is missing");
    return memory[Next++];
  };
  // The alignment is a literal, the scopes are ids of constants. Mask 18 with alignment 16 and
  // scope 5 gives 2048 for IsAligned, 16 << 32, 64 for MakesVisible and 5 << 7 = 640.
  if (Mask & Aligned)
    Access |= IsAligned | uint64_t(Take()) << 32;
  if (Mask & MakePointerAvailable)
    Access |= MakesAvailable | (getConstantValue(Take()) & 15) << 2;
  if (Mask & MakePointerVisible)
    Access |= MakesVisible | (getConstantValue(Take()) & 15) << 7;
  return Access;
}

bool SPVCodegen::emitCoopMatLoad(SPVWords operands) {
  const SPVResult R = readResultHeader(operands);
  // Memory operands come after the stride, so there is a mask only where there is a stride.
  // drop_front must not be asked for more words than exist; with two operands both are dropped and
  // getCoopMatAccess gets an empty list.
  const uint64_t Access =
      getCoopMatAccess(operands[0], operands.drop_front(std::min<size_t>(operands.size(), 3)));
  noteAccess(operands[0], true, false);
  Value *Matrix = generateCoopMatLoad(
      mCGHelper, Access, getIdOperand(operands[0]),
      operands.size() > 2 ? getIdOperand(operands[2]) : nullptr, getIdOperand(operands[1]),
      getLLVMTypeForTypeId(mCGHelper, R.type->data1, R.isRelaxed()));
  return setCoopMatValue(R, annotateCoopMat(Matrix, *R.type));
}

bool SPVCodegen::emitCoopMatStore(SPVWords operands) {
  // A store has no result header, and the matrix stands between pointer and layout. Stride and
  // memory operands therefore lie one index further back than in emitCoopMatLoad.
  const uint64_t Access =
      getCoopMatAccess(operands[0], operands.drop_front(std::min<size_t>(operands.size(), 4)));
  noteAccess(operands[0], false, true);
  generateCoopMatStore(
      mCGHelper, Access, getIdOperand(operands[0]), getAnnotatedCoopMatValue(operands[1]),
      operands.size() > 3 ? getIdOperand(operands[3]) : nullptr, getIdOperand(operands[2]));
  return true;
}

bool SPVCodegen::emitCoopMatMulAdd(SPVWords operands) {
  const SPVResult R = readResultHeader(operands);
  // Compares the values behind the ids, so two different constants of the same size count as
  // equal. Side 0 is the rows and side 1 the columns: with A of 8 by 16 and B of 16 by 4,
  // accumulator and result must be 8 by 4.
  auto GetSide = [&](const SPVTypeRecord &Type, unsigned I) {
    return getConstantValue(Type.data3[I]);
  };
  const SPVTypeRecord &A = getTypeOf(operands[0]), &B = getTypeOf(operands[1]);
  assert(GetSide(A, 1) == GetSide(B, 0) &&
         "a row is as long as the columns that it is multiplied with");
  for (const SPVTypeRecord *Sum : {&getTypeOf(operands[2]), R.type})
    assert(GetSide(*Sum, 0) == GetSide(A, 0) && GetSide(*Sum, 1) == GetSide(B, 1) &&
           "a sum is as large as the product");
  // Only the kind has to agree. Widths may differ, so 8-bit factors can be summed up in 32 bits.
  for (const SPVTypeRecord *Other : {&B, &getTypeOf(operands[2]), R.type})
    assert(getType(Other->data1).kind == getType(A.data1).kind &&
           "matrices of floats and of integers are multiplied");
  Value *Values[3];
  for (unsigned I = 0; I != 3; ++I)
    Values[I] = getAnnotatedCoopMatValue(operands[I]);
  // The optional fourth word is a literal mask, not an id. Its low five bits say which of A, B,
  // accumulator and result are signed and whether the sum saturates; without the word all are off.
  Value *Matrix = generateCoopMatMulAdd(
      mCGHelper, operands.size() > 3 ? operands[3] & 31 : 0, Values[0], Values[1], Values[2],
      getLLVMTypeForTypeId(mCGHelper, R.type->data1, R.isRelaxed()));
  getModule()->getOrInsertNamedMetadata(zgpu::ModuleName::HasCoopMatMuladd);
  return setCoopMatValue(R, annotateCoopMat(Matrix, *R.type));
}

//===----------------------------------------------------------------------===//
// Elements
//===----------------------------------------------------------------------===//

/// A matrix is always one vector, whoever has made the operand. To those who don't know matrices
/// it's a value with one component.
void SPVCodegen::setWholeMatrix(Operand &O) {
  // Afterwards mMap and the first component hold the same vector, so a reader may use either. A
  // missing or scalar value leaves the operand as it was.
  LLVMOperand &Record = *O.getLLVMOperand();
  Value *Matrix = Record.mMap ? Record.mMap : Record.mValues[0];
  if (!Matrix || !Matrix->getType()->isVectorTy())
    return; // an element, for emitForEachElement
  Record.mMap = Matrix;
  Record.set(0, Matrix);
  O.set(OperandFlag::VectorForm);
}

/// Does with each element what the instruction does with numbers. Scalars stand for themselves.
bool SPVCodegen::emitForEachElement(SPVWords operands, uint32_t opcode, Visitor visit) {
  constexpr uint32_t FirstElementId = 0xFFFFFF00; // behind all ids of modules
  const SPVResult R = readResultHeader(operands);
  // readResultHeader has taken type and result id off the front. They are put back for the
  // visitor, with the component type instead of the matrix type. The first matrix then goes by the
  // id 0xFFFFFF01, the second by 0xFFFFFF02.
  SmallVector<uint32_t, 4> Scalars{R.type->data1, R.id};
  SmallVector<std::pair<Value *, uint32_t>, 2> Matrices;
  for (uint32_t Id : operands) {
    const SPVTypeRecord &Type = getTypeOf(Id);
    if (Type.kind == SPVTypeKind::CooperativeMatrix) {
      Matrices.emplace_back(getWholeValue(Id), Type.data1);
      Id = FirstElementId + Matrices.size();
      mResultTypeIds[Id] = Type.data1;
    }
    Scalars.push_back(Id);
  }
  assert(!Matrices.empty() && "a cooperative matrix is made of scalars");

  mResultTypeIds[R.id] = R.type->data1; // for a while it is an element
  // This is the length of the vector that an invocation holds, not rows times columns. The other
  // matrices are read at the same indices, so they need as many elements as the first.
  const unsigned Count = cast<FixedVectorType>(Matrices[0].first->getType())->getNumElements();
  Value *Result = nullptr;
  for (unsigned I = 0; I != Count; ++I) {
    for (unsigned M = 0; M != Matrices.size(); ++M) {
      auto [Matrix, ComponentId] = Matrices[M];
      mValues[FirstElementId + M + 1] =
          createValueOperand(mCGHelper.createExtractElement(Matrix, I), ComponentId,
                             getResultFlags(ComponentId, FirstElementId + M + 1));
    }
    if (!(this->*visit)(Scalars, opcode))
      return false;
    // Each round overwrites the value of R.id, so the element is fetched before the next call. Its
    // type is known only now and decides the type of the result vector.
    Value *Element = mCGHelper.getOperandAsValue(mValues[R.id]);
    if (!Result)
      Result = UndefValue::get(FixedVectorType::get(Element->getType(), Count));
    Result = mCGHelper.insertElementAt(Result, Element, I);
  }
  mResultTypeIds[R.id] = R.typeId;
  return setCoopMatValue(R, Result);
}

//===----------------------------------------------------------------------===//
// Between matrices and arrays
//===----------------------------------------------------------------------===//

/// An array of scalars as a vector of ElementTy with the same bits.
Value *SPVCodegen::castArrayToVector(Value *Array, llvm::Type *ElementTy) {
  // LLVM's bitcast doesn't take arrays, hence the way through a vector. Four 32-bit integers
  // become a vector of four and then, for an 8-bit ElementTy, one of sixteen.
  const unsigned Count = Array->getType()->getArrayNumElements();
  Value *Vector =
      UndefValue::get(FixedVectorType::get(Array->getType()->getArrayElementType(), Count));
  for (unsigned I = 0; I != Count; ++I)
    Vector = mCGHelper.insertElementAt(Vector, mCGHelper.createExtractValue(Array, I), I);
  return castVectorElements(Vector, ElementTy);
}

Value *SPVCodegen::castVectorElements(Value *Vector, llvm::Type *ElementTy) {
  const unsigned Bits = Vector->getType()->getPrimitiveSizeInBits();
  // A pointer has a scalar size of 0, so the first test also keeps the remainder from dividing by
  // zero. 128 bits fill eight elements of 16 bits, but 96 bits don't fill elements of 64.
  assert(ElementTy->getScalarSizeInBits() && Bits % ElementTy->getScalarSizeInBits() == 0 &&
         "the bits don't fill the elements");
  llvm::Type *Ty = FixedVectorType::get(ElementTy, Bits / ElementTy->getScalarSizeInBits());
  return Vector->getType() == Ty ? Vector : mCGHelper.createCast(Instruction::BitCast, Vector, Ty);
}

/// The first elements of Vector.
Value *SPVCodegen::makeArray(Value *Vector, llvm::Type *ArrayTy) {
  // The rest of a longer vector is dropped: of 16 elements, an array of 12 gets 0 to 11. The
  // element types must already agree, so the callers cast first.
  const unsigned Count = ArrayTy->getArrayNumElements();
  assert(Count <= cast<FixedVectorType>(Vector->getType())->getNumElements() &&
         "an array longer than its source");
  Value *Array = UndefValue::get(ArrayTy);
  for (unsigned I = 0; I != Count; ++I)
    Array = mCGHelper.createInsertValue(Array, mCGHelper.createExtractElement(Vector, I), I);
  return Array;
}

bool SPVCodegen::emitBitCastArray(SPVWords operands) {
  const SPVResult R = readResultHeader(operands);
  Value *Source = getWholeValue(operands[0]);
  llvm::Type *Ty = getLLVMTypeForTypeId(mCGHelper, R.typeId, R.isRelaxed());
  // Allocated bytes are compared, so [4 x i32] may become [8 x half] with 16 bytes each. Unlike
  // the assertions in the helpers, this check stays in builds without assertions and ends in a
  // message.
  const DataLayout &DL = getModule()->getDataLayout();
  if (!Ty->isArrayTy() || !Source->getType()->isArrayTy() ||
      DL.getTypeAllocSize(Ty) != DL.getTypeAllocSize(Source->getType()))
    return reportError("arrays of different size can't be cast");
  Value *Vector = castArrayToVector(Source, Ty->getArrayElementType());
  return setValue(R.id, createValueOperand(makeArray(Vector, Ty), R));
}

bool SPVCodegen::emitCompositeConstructCoopMat(SPVWords operands) {
  const SPVResult R = readResultHeader(operands);
  assert(R.type->kind == SPVTypeKind::CooperativeMatrix && "dataType->isCooperativeMatrix()");
  llvm::Type *ComponentTy = getLLVMTypeForTypeId(mCGHelper, R.type->data1, R.isRelaxed());
  Value *Vector = castArrayToVector(getWholeValue(operands[0]), ComponentTy);
  Vector = generateCoopMatLayoutConvert(mCGHelper, getLayoutConversionCode(*R.type),
                                        UndefValue::get(mCGHelper.mInt32Ty), Vector);
  Vector = annotateCoopMat(Vector, *R.type);

  // The converted vector may differ from the matrix vector in length and element type, so it is
  // copied lane by lane. With 4 lanes for a matrix vector of 16, lanes 4 to 15 stay undefined;
  // surplus lanes are dropped.
  auto *MatrixTy = cast<FixedVectorType>(getCoopMatVectorType(mCGHelper, ComponentTy));
  const unsigned Lanes = std::min(MatrixTy->getNumElements(),
                                  cast<FixedVectorType>(Vector->getType())->getNumElements());
  Value *Matrix = UndefValue::get(MatrixTy);
  for (unsigned I = 0; I != Lanes; ++I) {
    Value *Lane = castTo(mCGHelper.createExtractElement(Vector, I), MatrixTy->getElementType(),
                         getType(R.type->data1).data2);
    Matrix = mCGHelper.insertElementAt(Matrix, Lane, I);
  }
  return setValue(R.id, createValueOperand(Matrix, R.typeId, 0));
}

// Here the annotation comes before the conversion, in emitCompositeConstructCoopMat after it. The
// array may be shorter than the converted vector, but makeArray asserts that it isn't longer.
bool SPVCodegen::emitCompositeExtractCoopMat(SPVWords operands) {
  const SPVResult R = readResultHeader(operands);
  const SPVTypeRecord &Type = getCoopMatType(operands[0]);
  Value *Vector = generateCoopMatLayoutConvert(mCGHelper, UndefValue::get(mCGHelper.mInt32Ty),
                                               getLayoutConversionCode(Type),
                                               getAnnotatedCoopMatValue(operands[0]));
  llvm::Type *Ty = getLLVMTypeForTypeId(mCGHelper, R.typeId, R.isRelaxed());
  assert(Ty->isArrayTy() && "the elements of a matrix go into an array");
  Vector = castVectorElements(Vector, Ty->getArrayElementType());
  return setValue(R.id, createValueOperand(makeArray(Vector, Ty), R));
}

bool SPVCodegen::emitExtractSubArray(SPVWords operands) {
  const SPVResult R = readResultHeader(operands);
  Value *Source = getWholeValue(operands[0]);
  llvm::Type *Ty = getLLVMTypeForTypeId(mCGHelper, R.typeId, R.isRelaxed());
  assert(Ty->isArrayTy() && Source->getType()->isArrayTy() && "a part of an array is an array");
  // LLVM's extractvalue takes only constant indices, while the start may be known only at run
  // time. So the array is stored in a variable and its elements are loaded from there.
  AllocaInst *Variable = mCGHelper.createEntryAlloca(Source->getType());
  mCGHelper.createStore(Source, Variable);

  Value *First = getIndexValue(operands[1]);
  Value *Result = UndefValue::get(Ty);
  for (unsigned I = 0; I != Ty->getArrayNumElements(); ++I) {
    // With First at 4 and a result of three elements, 4, 5 and 6 are read. The constant takes the
    // type of First because both sides of an LLVM add must have the same type.
    Value *Index =
        mCGHelper.createBinaryOp(Instruction::Add, First, ConstantInt::get(First->getType(), I));
    Value *Element = mCGHelper.createLoad(mCGHelper.createExtractElementDynamic(Variable, Index));
    Result = mCGHelper.createInsertValue(Result, Element, I);
  }
  return setValue(R.id, createValueOperand(Result, R));
}

} // namespace zcc
