//===- Arithmetic.cpp - Operations on numbers ------------------------------===//
//
// RelaxedPrecision on a result means that the operation is done in 16 bits, from the
// fragment stage on. So operands are narrowed before it.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/BuiltInFunctions.h"
#include "Frontend/Builder/Conversions.h"
#include "Frontend/Builder/Indexing.h"
#include "Frontend/Builder/Interpolation.h"
#include "Frontend/Builder/MatrixFunctions.h"
#include "Frontend/Builder/Operations.h"
#include "Frontend/SPIRV/SPVCodegen.h"
#include "Request/CompileData.h"

using namespace llvm;

namespace zcc {

std::pair<uint32_t, uint32_t> SPVCodegen::getShape(uint32_t typeId) const {
  const SPVTypeRecord &Type = getType(typeId);
  if (Type.kind == SPVTypeKind::Matrix)
    return {Type.data3[0], Type.data2};
  if (Type.kind == SPVTypeKind::Vector)
    return {Type.data2, 1};
  if (Type.kind == SPVTypeKind::CooperativeMatrix)
    return {typeId, 0};
  assert(Type.kind >= SPVTypeKind::Bool && Type.kind <= SPVTypeKind::Float &&
         "an operand is no number");
  return {1, 1};
}

/// The kind of numbers that an instruction of those below is for.
static SPVTypeKind getOperandKind(uint32_t opcode) {
  switch (opcode) {
  case OpAny:
  case OpAll:
    return SPVTypeKind::Bool;
  case OpTranspose:
  case OpFNegate:
  case OpFAdd:
  case OpFSub:
  case OpFMul:
  case OpFDiv:
  case OpFRem:
  case OpFMod:
    return SPVTypeKind::Float;
  }
  if (opcode >= OpLogicalEqual && opcode <= OpLogicalNot)
    return SPVTypeKind::Bool;
  const bool IsFloat = (opcode >= OpVectorTimesScalar && opcode <= OpDot) ||
                       (opcode >= OpIsNan && opcode <= OpUnordered) ||
                       (opcode >= OpFOrdEqual && opcode <= OpFUnordGreaterThanEqual) ||
                       (opcode >= OpDPdx && opcode <= OpFwidthCoarse);
  return IsFloat ? SPVTypeKind::Float : SPVTypeKind::Int;
}

/// Are they numbers of the kind that the instruction is for? What is built for others isn't valid.
void SPVCodegen::checkKinds(SPVWords operands, uint32_t opcode) const {
  const bool GivesTruth = opcode >= OpAny && opcode <= OpFUnordGreaterThanEqual;
  const bool HasTwoResults = opcode >= OpIAddCarry && opcode <= OpSMulExtended;
  const SPVTypeRecord &Result = getType(operands[0]);
  // Cooperative matrices can have integers.
  const SPVTypeKind Kind = opcode == OpMatrixTimesScalar && Result.kind != SPVTypeKind::Matrix
                               ? getScalarType(Result).kind
                               : getOperandKind(opcode);
  if (HasTwoResults)
    assert(Result.kind == SPVTypeKind::Struct && Result.data1 == 2 &&
           Result.members[0].typeId == Result.members[1].typeId &&
           isSameInMemory(Result.members[0].typeId, getTypeIdOf(operands[2])) &&
           "the instruction gives two numbers like its operands");
  else
    assert(getScalarType(Result).kind == (GivesTruth ? SPVTypeKind::Bool : Kind) &&
           "the instruction gives another kind of numbers");

  SPVWords Ids = operands.drop_front(2);
  if (opcode >= OpSDotKHR) // the format of packed numbers may follow
    Ids = Ids.take_front(opcode >= OpSDotAccSatKHR ? 3 : 2);
  for (uint32_t Id : Ids)
    assert(getScalarType(getTypeOf(Id)).kind == Kind &&
           "the instruction is for another kind of numbers");
}

void SPVCodegen::checkShapes(SPVWords operands, uint32_t opcode) const {
  checkKinds(operands, opcode);
  using Shape = std::pair<uint32_t, uint32_t>;
  constexpr Shape Scalar{1, 1};
  const SPVWords Ids = operands.drop_front(2);
  auto Of = [&](unsigned I) { return getShape(getTypeIdOf(Ids[I])); };
  const Shape A = Of(0);
  bool Fits = true;
  switch (opcode) {
  case OpAny:
  case OpAll:
    break;
  case OpTranspose:
    Fits = getShape(operands[0]) == Shape(A.second, A.first);
    break;
  case OpVectorTimesScalar:
  case OpMatrixTimesScalar:
    Fits = getShape(operands[0]) == A && Of(1) == Scalar;
    break;
  case OpVectorTimesMatrix:
    Fits =
        A.second == 1 && A.first == Of(1).first && getShape(operands[0]) == Shape(Of(1).second, 1);
    break;
  case OpMatrixTimesVector:
    Fits = Of(1) == Shape(A.second, 1) && getShape(operands[0]) == Shape(A.first, 1);
    break;
  case OpMatrixTimesMatrix:
    Fits = A.second == Of(1).first && getShape(operands[0]) == Shape(A.first, Of(1).second);
    break;
  case OpOuterProduct:
    Fits =
        A.second == 1 && Of(1).second == 1 && getShape(operands[0]) == Shape(A.first, Of(1).first);
    break;
  case OpDot:
  case OpIAddCarry:
  case OpISubBorrow:
  case OpUMulExtended:
  case OpSMulExtended:
  case OpSDotKHR:
  case OpUDotKHR:
  case OpSUDotKHR:
  case OpSDotAccSatKHR:
  case OpUDotAccSatKHR:
  case OpSUDotAccSatKHR:
    Fits = A == Of(1); // what follows is a scalar, or the format of packed numbers
    break;
  case OpBitFieldInsert:
    Fits = A == Of(1) && Of(2) == Scalar && Of(3) == Scalar;
    break;
  case OpBitFieldSExtract:
  case OpBitFieldUExtract:
    Fits = Of(1) == Scalar && Of(2) == Scalar;
    break;
  default:
    for (unsigned I = 0; I != Ids.size(); ++I)
      Fits &= Of(I) == getShape(operands[0]);
  }
  assert(Fits && "the operands don't fit together");
}

bool SPVCodegen::visitArithmeticInst(SPVWords operands, uint32_t opcode) {
  checkShapes(operands, opcode);
  if (getType(operands[0]).kind == SPVTypeKind::CooperativeMatrix)
    return emitForEachElement(operands, opcode, &SPVCodegen::visitArithmeticInst);
  switch (opcode) {
  case OpSNegate:
  case OpFNegate:
  case OpTranspose:
    return emitUnaryOperation(operands, opcode);
  case OpFRem:
  case OpFMod:
  case OpMatrixTimesScalar:
  case OpVectorTimesMatrix:
  case OpMatrixTimesVector:
  case OpMatrixTimesMatrix:
  case OpOuterProduct:
  case OpDot:
  case OpIAddCarry:
  case OpISubBorrow:
  case OpUMulExtended:
  case OpSMulExtended:
    return emitBinaryOperation(operands, opcode);
  case OpSDotKHR:
  case OpUDotKHR:
  case OpSUDotKHR:
  case OpSDotAccSatKHR:
  case OpUDotAccSatKHR:
  case OpSUDotAccSatKHR:
    return emitIntegerDotProduct(operands, opcode);
  default:
    return generateBinaryOp(operands, opcode);
  }
}

bool SPVCodegen::visitBitInst(SPVWords operands, uint32_t opcode) {
  checkShapes(operands, opcode);
  if (getType(operands[0]).kind == SPVTypeKind::CooperativeMatrix)
    return emitForEachElement(operands, opcode, &SPVCodegen::visitBitInst);
  if (opcode <= OpBitwiseAnd)
    return generateBinaryOp(operands, opcode);

  const SPVResult R = readResultHeader(operands);
  Operand *Base = getIdOperand(operands[0]);
  switch (opcode) {
  case OpNot:
    return setValue(R.id, generateBitwiseNot(mCGHelper, R.isRelaxed() ? Base : fitTo(R, Base)));
  case OpBitReverse:
    return setValue(
        R.id, generateBitfieldReverse(mCGHelper, Base,
                                      !(R.type->typeFlags & (TypeFlag::Bits8 | TypeFlag::Bits16))));
  case OpBitCount:
    if (!Base->isUint()) // a negative number has more of them than its 16 bits show
      Base = widenToType(Base, getScalarType(getTypeOf(operands[0])));
    Base = generateBitCount(mCGHelper, Base);
    if (getScalarType(*R.type).data1 != 32)
      Base = widenToType(Base, getScalarType(*R.type));
    return setValue(R.id, Base);
  case OpBitFieldInsert:
  case OpBitFieldSExtract:
  case OpBitFieldUExtract: {
    const int Width = getWidthCode(R.flags);
    auto Convert = [&](uint32_t Id) {
      return convertOperandWidth(mCGHelper, getIdOperand(Id), Width);
    };
    if (opcode == OpBitFieldInsert)
      return setValue(R.id,
                      generateBitfieldInsert(mCGHelper, Convert(operands[0]), Convert(operands[1]),
                                             getIdOperand(operands[2]), getIdOperand(operands[3])));
    return setValue(R.id,
                    generateBitfieldExtract(mCGHelper, Convert(operands[0]), Convert(operands[1]),
                                            Convert(operands[2]), opcode == OpBitFieldUExtract));
  }
  default:
    return false;
  }
}

bool SPVCodegen::visitDerivativeInst(SPVWords operands, uint32_t opcode) {
  checkShapes(operands, opcode);
  const SPVResult R = readResultHeader(operands);
  Operand *P = getIdOperand(operands[0]);
  applyFloatControls(R.id, {R.typeId, getTypeIdOf(operands[0])});
  const bool IsFine = opcode >= OpDPdxFine && opcode <= OpFwidthFine;
  switch (opcode) {
  case OpDPdx:
  case OpDPdxFine:
  case OpDPdxCoarse:
    return setValue(R.id, generateDerivative(mCGHelper, P, nullptr, EOpDFdx, IsFine));
  case OpDPdy:
  case OpDPdyFine:
  case OpDPdyCoarse:
    return setValue(R.id, generateDerivative(mCGHelper, P, nullptr, EOpDFdy, IsFine));
  default:
    return setValue(R.id, generateFwidth(mCGHelper, P, nullptr, IsFine));
  }
}

//===----------------------------------------------------------------------===//
// One operand
//===----------------------------------------------------------------------===//

bool SPVCodegen::emitUnaryOperation(SPVWords operands, uint32_t opcode) {
  const SPVResult R = readResultHeader(operands);
  Operand *A = getIdOperand(operands[0]);
  applyFloatControls(R.id, {R.typeId, getTypeIdOf(operands[0])});
  A = fitTo(R, A);
  switch (opcode) {
  case OpTranspose:
    return setValue(R.id, generateTranspose(mCGHelper, A));
  case OpLogicalNot:
    return setValue(R.id, generateLogicalNot(mCGHelper, A));
  default:
    return setValue(R.id, generateNegate(mCGHelper, A));
  }
}

//===----------------------------------------------------------------------===//
// Two operands
//===----------------------------------------------------------------------===//

namespace {
struct BinaryRow {
  uint32_t Opcode;
  Operator Code;
  bool IsUnsigned, IsSigned;
};
} // namespace

static constexpr BinaryRow BinaryOperators[] = {
    {OpIAdd, EOpAdd, false, false},
    {OpFAdd, EOpAdd, false, false},
    {OpISub, EOpSub, false, false},
    {OpFSub, EOpSub, false, false},
    {OpIMul, EOpMul, false, false},
    {OpFMul, EOpMul, false, false},
    {OpVectorTimesScalar, EOpMul, false, false},
    {OpUDiv, EOpDiv, true, false},
    {OpSDiv, EOpDiv, false, true},
    {OpFDiv, EOpDiv, false, false},
    {OpUMod, EOpMod, true, false},
    {OpSRem, EOpMod, false, true},
    {OpSMod, EOpIntMod, false, true},
    {OpShiftRightLogical, EOpLogicalRightShift, false, false},
    {OpShiftRightArithmetic, EOpArithmeticRightShift, false, false},
    {OpShiftLeftLogical, EOpLeftShift, false, false},
    {OpBitwiseOr, EOpInclusiveOr, false, false},
    {OpBitwiseXor, EOpExclusiveOr, false, false},
    {OpBitwiseAnd, EOpBitwiseAnd, false, false},
};

bool SPVCodegen::generateBinaryOp(SPVWords operands, uint32_t opcode) {
  const BinaryRow *Row =
      find_if(BinaryOperators, [&](const BinaryRow &R) { return R.Opcode == opcode; });
  if (Row == std::end(BinaryOperators))
    return false;
  const SPVResult R = readResultHeader(operands);
  Operand *A = getIdOperand(operands[0]), *B = getIdOperand(operands[1]);
  applyFloatControls(R.id, {R.typeId, getTypeIdOf(operands[0])});
  if (opcode != OpFMul || !mCGHelper.getCompileData().EnableMathHighP ||
      !isRelaxedPrecision(R.id)) {
    A = fitTo(R, A);
    B = fitTo(R, B);
  }
  const bool IsShift = opcode >= OpShiftRightLogical && opcode <= OpShiftLeftLogical;
  if (IsShift && A->getWidth() != B->getWidth())
    B = convertOperandWidth(mCGHelper, B, A->getWidth());

  const bool IsInteger = R.flags & (TypeFlag::Integer | TypeFlag::Unsigned);
  Operand *Result =
      generateBinaryOperator(mCGHelper, A, B, Row->Code, IsInteger, Row->IsUnsigned, Row->IsSigned);
  if (IsInteger) {
    Result->set(OperandFlag::Int, R.flags & TypeFlag::Integer);
    Result->set(OperandFlag::Uint, R.flags & TypeFlag::Unsigned);
  }
  return setValue(R.id, Result);
}

SmallVector<uint32_t, 4> SPVCodegen::getFactors(uint32_t matrixId) const {
  const auto Found = mFactors.find(matrixId);
  return Found == mFactors.end() ? SmallVector<uint32_t, 4>{matrixId} : Found->second;
}

void SPVCodegen::noteMatrixProduct(uint32_t productId, uint32_t leftId, uint32_t rightId) {
  constexpr size_t MostFactors = 8; // a few squares of squares have thousands
  SmallVector<uint32_t, 4> Factors = getFactors(leftId);
  Factors.append(getFactors(rightId));
  if (Factors.size() <= MostFactors && !mCGHelper.mIREmitter.Policy.Explicit)
    mFactors[productId] = std::move(Factors);
}

/// `projection * view * model * position` multiplies whole matrices for one vector. That takes
/// three times as much as to multiply the vector by each of them.
///
/// Shaders with the same text for their position must give the same bits, whatever else they do. So
/// who else reads the product doesn't matter, and a product in a variable stays one: what is known
/// about variables depends on what stands between. A loop finds its products ready, and so do all
/// vertices when there is a preamble. Other stages have many vectors for a product.
SmallVector<uint32_t, 4> SPVCodegen::getFactorsForVector(uint32_t matrixId) const {
  const uint32_t Type = mCGHelper.getShaderType();
  if ((Type != Stage::Vertex && Type != Stage::TessEval) || !mFactors.count(matrixId) ||
      mCGHelper.mIREmitter.Policy.Explicit || mCGHelper.getStageOptions().EnablePreamble)
    return {matrixId};
  const bool IsInLoop =
      any_of(mLoopMergeMap, [&](const auto &Loop) { return !mDefinedLabels.count(Loop.first); });
  return IsInLoop ? SmallVector<uint32_t, 4>{matrixId} : getFactors(matrixId);
}

bool SPVCodegen::emitBinaryOperation(SPVWords operands, uint32_t opcode) {
  const SPVResult R = readResultHeader(operands);
  const uint32_t AId = operands[0], BId = operands[1];
  Operand *A = getIdOperand(AId), *B = getIdOperand(BId);
  applyFloatControls(R.id, {R.typeId, getTypeIdOf(AId), getTypeIdOf(BId)});

  if (opcode == OpVectorExtractDynamic) {
    const SPVTypeRecord &Vector = getType(getTypeIdOf(AId));
    assert(Vector.kind == SPVTypeKind::Vector && isSameInMemory(R.typeId, Vector.data1) &&
           "only a vector has components");
    B = convertOperandWidth(mCGHelper, B, E_WIDTH_SINGLE);
    return setValue(R.id, narrowFor(R, generateIndexing(mCGHelper, A, B)));
  }
  if (opcode == OpDot && mCGHelper.getCompileData().EnableMathHighP && R.isRelaxed())
    return setValue(R.id, narrowFor(R, generateGeometricFunction(mCGHelper, A, B, EOpDot)));

  // The second result begins where the declared width ends, so these aren't computed in 16 bits.
  if (opcode >= OpIAddCarry && opcode <= OpSMulExtended) {
    A = widenToType(A, getScalarType(getTypeOf(AId)));
    B = widenToType(B, getScalarType(getTypeOf(BId)));
  }
  switch (opcode) {
  case OpIAddCarry:
  case OpISubBorrow:
    return setValue(R.id,
                    generateAddCarrySubBorrow(mCGHelper, A, B, nullptr,
                                              opcode == OpIAddCarry ? EOpUaddCarry : EOpUsubBorrow,
                                              R.typeId, false));
  case OpUMulExtended:
  case OpSMulExtended:
    return setValue(
        R.id, generateMulExtended(mCGHelper, A, B, nullptr, nullptr,
                                  opcode == OpUMulExtended ? EOpUmulExtended : EOpImulExtended,
                                  R.typeId));
  }

  A = fitTo(R, A);
  B = fitTo(R, B);
  switch (opcode) {
  case OpFRem:
  case OpFMod:
    return setValue(R.id, generateFloatMod(mCGHelper, A, B, opcode == OpFRem));
  case OpMatrixTimesScalar:
    return setValue(R.id, generateMatrixTimesScalar(mCGHelper, A, B));
  case OpVectorTimesMatrix:
    for (uint32_t Factor : getFactorsForVector(BId))
      A = generateVectorTimesMatrix(mCGHelper, A, fitTo(R, getIdOperand(Factor)));
    return setValue(R.id, A);
  case OpMatrixTimesVector: {
    const auto Factors = getFactorsForVector(AId);
    for (uint32_t Factor : reverse(Factors))
      B = generateMatrixTimesVector(mCGHelper, fitTo(R, getIdOperand(Factor)), B);
    return setValue(R.id, B);
  }
  case OpMatrixTimesMatrix:
    noteMatrixProduct(R.id, AId, BId);
    return setValue(R.id, generateMatrixTimesMatrix(mCGHelper, A, B));
  case OpOuterProduct:
    return setValue(R.id, generateOuterProduct(mCGHelper, A, B));
  case OpDot:
    return setValue(R.id, generateGeometricFunction(mCGHelper, A, B, EOpDot));
  default:
    return false;
  }
}

/// The signs are those of the instruction, whatever the operands are elsewhere.
bool SPVCodegen::emitIntegerDotProduct(SPVWords operands, uint32_t opcode) {
  const SPVResult R = readResultHeader(operands);
  const bool Saturates = opcode >= OpSDotAccSatKHR;
  const bool IsUnsigned = opcode == OpUDotKHR || opcode == OpUDotAccSatKHR;
  const bool IsMixed = opcode == OpSUDotKHR || opcode == OpSUDotAccSatKHR;
  auto Copy = [&](uint32_t Id, bool Unsigned) {
    Operand *O = mCGHelper.cloneOperand(getIdOperand(Id));
    O->set(OperandFlag::Int, !Unsigned);
    O->set(OperandFlag::Uint, Unsigned);
    return O;
  };
  Operand *A = Copy(operands[0], IsUnsigned);
  Operand *B = Copy(operands[1], IsUnsigned || IsMixed);
  Operand *Accumulator = Saturates ? fitTo(R, Copy(operands[2], IsUnsigned)) : nullptr;
  const bool IsPacked = operands.size() > (Saturates ? 3u : 2u);
  const int Width = getWidthCode(R.flags);
  if (IsPacked) { // four bytes, of which 16 bits hold two
    A = widenToType(A, getTypeOf(operands[0]));
    B = widenToType(B, getTypeOf(operands[1]));
  }
  if (IsPacked || A->getWidth() == E_WIDTH_QUARTER)
    return setValue(
        R.id, generateIntDotProduct(mCGHelper, A, B, Accumulator, IsPacked, Saturates, Width));
  // No instruction widens factors of two kinds.
  if (IsMixed || Width == E_WIDTH_DOUBLE || A->getWidth() != B->getWidth()) {
    A = convertOperandWidth(mCGHelper, A, Width);
    B = convertOperandWidth(mCGHelper, B, Width);
  }
  A = narrowFor(R, A);
  B = narrowFor(R, B);
  return setValue(
      R.id, generateIntDotProductMad(mCGHelper, A, B, Accumulator, Saturates, !IsUnsigned, Width));
}

} // namespace zcc
