//===- Comparisons.cpp - Relations, truth values and selections -------------===//

#include "Frontend/Builder/BufferPointers.h"
#include "Frontend/Builder/Operations.h"
#include "Frontend/Builder/SPIRVTypes.h"
#include "Frontend/SPIRV/SPVCodegen.h"

using namespace llvm;

namespace zcc {

// Turns SPIR-V comparisons, logical operations and selections into operands stored under the
// result's id. The opcode picks a generator: comparisons go through a table that supplies
// operator, ordering and signedness, while logical operations and selections first bring truth
// values to i1. Selection branches again on the kind of its result, because pointers, aggregates
// and plain vectors are held in different ways. The generators read the result header first, which
// leaves operands[0] as the first real operand, and they apply the float controls before emitting
// code that depends on them.
bool SPVCodegen::visitRelationalInst(SPVWords operands, uint32_t opcode) {
  // A selection's condition is boolean while its choices can have another type and length, so
  // generateSelect checks those shapes itself.
  if (opcode != OpSelect)
    checkShapes(operands, opcode);
  switch (opcode) {
  case OpAny:
  case OpAll: {
    const SPVResult R = readResultHeader(operands);
    return setValue(R.id, generateAnyAll(mCGHelper, getIdOperand(operands[0]),
                                         opcode == OpAny ? EOpAny : EOpAll));
  }
  case OpIsNan:
  case OpIsInf: {
    const SPVResult R = readResultHeader(operands);
    Operand *A = getIdOperand(operands[0]);
    // The result is boolean, so the float controls must follow the type of the operand.
    applyFloatControls(R.id, getTypeIdOf(operands[0]));
    return setValue(R.id,
                    opcode == OpIsNan ? generateIsNan(mCGHelper, A) : generateIsInf(mCGHelper, A));
  }
  case OpLogicalOr:
  case OpLogicalAnd:
    return generateLogicalOp(operands, opcode);
  case OpLogicalNot:
    return emitUnaryOperation(operands, opcode);
  case OpSelect:
    return generateSelect(operands);
  default:
    return generateComparison(operands, opcode);
  }
}

namespace {
// OfOperands leaves the signedness to the operands. The other two force it, because SPIR-V puts
// the sign of an integer comparison into the opcode and not into the type.
enum Sign { OfOperands, Signed, Unsigned };
struct ComparisonRow {
  uint32_t Opcode;
  Operator Code;
  bool IsOrdered;
  Sign Signedness;
};
} // namespace

// IsOrdered matters for floats: an unordered comparison is also true when an operand is NaN.
// Integer and boolean rows use true. Rows are found by opcode, so their order is free.
static constexpr ComparisonRow Comparisons[] = {
    {OpLogicalEqual, EOpEqual, true, OfOperands},
    {OpLogicalNotEqual, EOpNotEqual, true, OfOperands},
    {OpIEqual, EOpEqual, true, OfOperands},
    {OpINotEqual, EOpNotEqual, true, OfOperands},
    {OpUGreaterThan, EOpGreaterThan, true, Unsigned},
    {OpSGreaterThan, EOpGreaterThan, true, Signed},
    {OpUGreaterThanEqual, EOpGreaterThanEqual, true, Unsigned},
    {OpSGreaterThanEqual, EOpGreaterThanEqual, true, Signed},
    {OpULessThan, EOpLessThan, true, Unsigned},
    {OpSLessThan, EOpLessThan, true, Signed},
    {OpULessThanEqual, EOpLessThanEqual, true, Unsigned},
    {OpSLessThanEqual, EOpLessThanEqual, true, Signed},
    {OpFOrdEqual, EOpEqual, true, OfOperands},
    {OpFUnordEqual, EOpEqual, false, OfOperands},
    {OpFOrdNotEqual, EOpNotEqual, true, OfOperands},
    {OpFUnordNotEqual, EOpNotEqual, false, OfOperands},
    {OpFOrdLessThan, EOpLessThan, true, OfOperands},
    {OpFUnordLessThan, EOpLessThan, false, OfOperands},
    {OpFOrdGreaterThan, EOpGreaterThan, true, OfOperands},
    {OpFUnordGreaterThan, EOpGreaterThan, false, OfOperands},
    {OpFOrdLessThanEqual, EOpLessThanEqual, true, OfOperands},
    {OpFUnordLessThanEqual, EOpLessThanEqual, false, OfOperands},
    {OpFOrdGreaterThanEqual, EOpGreaterThanEqual, true, OfOperands},
    {OpFUnordGreaterThanEqual, EOpGreaterThanEqual, false, OfOperands},
};

bool SPVCodegen::generateComparison(SPVWords operands, uint32_t opcode) {
  const ComparisonRow *Row =
      find_if(Comparisons, [&](const ComparisonRow &R) { return R.Opcode == opcode; });
  // visitRelationalInst sends each opcode it has no case for here, so one without a row is
  // reported instead of compared wrongly.
  if (Row == std::end(Comparisons))
    return reportUnsupportedInstruction(opcode);
  const SPVResult R = readResultHeader(operands);
  Operand *A = getRelaxedOperand(R, operands[0]), *B = getRelaxedOperand(R, operands[1]);
  // Both operand types count, since the boolean result says nothing about float width.
  applyFloatControls(R.id, {getTypeIdOf(operands[0]), getTypeIdOf(operands[1])});
  // The last two arguments say whether signedness is forced and whether it is unsigned:
  // OpULessThan passes true, true; OpSLessThan true, false; OpFOrdLessThan false, false.
  return setValue(R.id, generateVectorCompare(mCGHelper, A, B, Row->Code, Row->IsOrdered,
                                              Row->Signedness != OfOperands,
                                              Row->Signedness == Unsigned));
}

/// Truth values come as i1 from comparisons and as i32 from memory.
bool SPVCodegen::generateLogicalOp(SPVWords operands, uint32_t opcode) {
  const SPVResult R = readResultHeader(operands);
  const LLVMOperand A = mCGHelper.getOperandValue(getIdOperand(operands[0]));
  const LLVMOperand B = mCGHelper.getOperandValue(getIdOperand(operands[1]));
  assert(A.mSize == B.mSize && "truth values of different length");
  LLVMOperand Record;
  // Each side is converted on its own, so an i1 from a comparison can be combined with an i32 from
  // memory; the LLVM instruction needs equal types.
  for (int I = 0; I != A.mSize; ++I)
    Record.set(I,
               mCGHelper.createBinaryOp(opcode == OpLogicalOr ? Instruction::Or : Instruction::And,
                                        mCGHelper.convertToBool(A.mValues[I]),
                                        mCGHelper.convertToBool(B.mValues[I])));
  // The components are i1 now, so the result must not carry the 16-bit flag.
  return setValue(R.id, mCGHelper.createOperand(Record, R.flags & ~TypeFlag::Bits16));
}

//===----------------------------------------------------------------------===//
// Selection
//===----------------------------------------------------------------------===//

bool SPVCodegen::generateSelect(SPVWords operands) {
  const SPVResult R = readResultHeader(operands);
  const uint32_t ConditionId = operands[0], TrueId = operands[1], FalseId = operands[2];
  // The choices only need types that agree in memory, not the same type id.
  assert(isSameInMemory(getTypeIdOf(TrueId), R.typeId) &&
         isSameInMemory(getTypeIdOf(FalseId), R.typeId) && "a choice between other types");
  applyFloatControls(R.id, R.typeId);

  // The result may point to either object, so its layout is joined from both choices before one of
  // the pointer branches returns.
  if (R.type->kind == SPVTypeKind::Pointer || R.type->kind == SPVTypeKind::PhysicalPointer)
    joinPointerLayouts(R.id, {TrueId, FalseId});
  // Buffer pointers are tested before the general pointer kinds below, because they need their own
  // select.
  if (isBufferPointerTypeId(mCGHelper, R.typeId)) {
    Value *V = selectVkPointer(mCGHelper, getCondition(ConditionId), getIdOperand(TrueId),
                               getIdOperand(FalseId));
    return setValue(R.id,
                    createPointerOperand(V, R.type->data2, getResultFlags(R.type->data2, R.id)));
  }
  if (R.type->kind == SPVTypeKind::Pointer || R.type->kind == SPVTypeKind::PhysicalPointer) {
    Value *V = mCGHelper.createSelect(getCondition(ConditionId), getCarriedPointer(TrueId),
                                      getCarriedPointer(FalseId));
    return setValue(R.id,
                    createPointerOperand(V, R.type->data2, getResultFlags(R.type->data2, R.id)));
  }
  // One condition decides for the whole value here. Only the path below selects component by
  // component.
  if (isAggregate(*R.type) || R.type->kind == SPVTypeKind::Matrix) {
    llvm::Type *Ty = getLLVMTypeForTypeId(mCGHelper, R.typeId, false);
    Value *True = getWholeValue(TrueId), *False = getWholeValue(FalseId);
    return setValue(
        R.id, createValueOperand(createSelectValue(Ty, getCondition(ConditionId), True, False), R));
  }

  // The condition is either a single truth value for the whole choice or has one for each
  // component: a vec3 choice takes a bool or a bvec3.
  const auto ConditionShape = getShape(getTypeIdOf(ConditionId));
  assert((ConditionShape.first == 1 || ConditionShape == getShape(R.typeId)) &&
         "a condition has another length than the choice");
  const LLVMOperand Condition = mCGHelper.getOperandValue(getIdOperand(ConditionId));
  LLVMOperand Truth;
  for (int I = 0; I != Condition.mSize; ++I)
    Truth.set(I, mCGHelper.convertToBool(Condition.mValues[I]));
  Operand *O = selectComponents(
      mCGHelper, mCGHelper.createOperand(Truth, TypeFlag::Integer | TypeFlag::Boolean),
      getRelaxedOperand(R, TrueId), getRelaxedOperand(R, FalseId));
  // The choice is made at run time, so the result is not marked constant even if both sides are.
  O->set(OperandFlag::Constant, false);
  return setValue(R.id, O);
}

/// Member by member, since the GPU selects between registers.
Value *SPVCodegen::createSelectValue(llvm::Type *Ty, Value *Condition, Value *True, Value *False) {
  // This ends the recursion. LLVM does not count vectors as aggregates, so a vector takes one
  // select, with both sides cast to the same type first.
  if (!Ty->isAggregateType())
    return mCGHelper.createSelect(Condition, castTo(True, Ty, true), castTo(False, Ty, true));
  const uint64_t Count = Ty->isStructTy() ? Ty->getStructNumElements() : Ty->getArrayNumElements();
  // The undefined start value is overwritten element by element. A structure of a float and an
  // array of two floats ends up with three selects, all on the same condition.
  Value *Result = UndefValue::get(Ty);
  for (unsigned I = 0; I != Count; ++I) {
    Value *Element = createSelectValue(ExtractValueInst::getIndexedType(Ty, I), Condition,
                                       mCGHelper.createExtractValue(True, I),
                                       mCGHelper.createExtractValue(False, I));
    Result = mCGHelper.createInsertValue(Result, Element, I);
  }
  return Result;
}

} // namespace zcc
