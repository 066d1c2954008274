//===- Comparisons.cpp - Is it equal, is it less ------------------------------===//
//
// generateVectorCompare gives a truth value for each component, generateCompare a single
// one for values of any type: aggregates are equal when all their parts are.
//
//===----------------------------------------------------------------------===//

#include "Frontend/Builder/CodeGenHelper.h"

using namespace llvm;

namespace zcc {

namespace {

struct PredicateRow {
  unsigned Operator;
  CmpInst::Predicate Float, Signed, Unsigned;
};

constexpr PredicateRow PredicateRows[] = {
    {EOpEqual, CmpInst::FCMP_OEQ, CmpInst::ICMP_EQ, CmpInst::ICMP_EQ},
    {EOpNotEqual, CmpInst::FCMP_UNE, CmpInst::ICMP_NE, CmpInst::ICMP_NE},
    {EOpVectorEqual, CmpInst::FCMP_OEQ, CmpInst::ICMP_EQ, CmpInst::ICMP_EQ},
    {EOpVectorNotEqual, CmpInst::FCMP_UNE, CmpInst::ICMP_NE, CmpInst::ICMP_NE},
    {EOpLessThan, CmpInst::FCMP_OLT, CmpInst::ICMP_SLT, CmpInst::ICMP_ULT},
    {EOpGreaterThan, CmpInst::FCMP_OGT, CmpInst::ICMP_SGT, CmpInst::ICMP_UGT},
    {EOpLessThanEqual, CmpInst::FCMP_OLE, CmpInst::ICMP_SLE, CmpInst::ICMP_ULE},
    {EOpGreaterThanEqual, CmpInst::FCMP_OGE, CmpInst::ICMP_SGE, CmpInst::ICMP_UGE},
};

CmpInst::Predicate findPredicate(unsigned Operator, const Value *V, bool IsUnsigned) {
  auto *Row = find_if(PredicateRows, [&](const PredicateRow &R) { return R.Operator == Operator; });
  if (Row == std::end(PredicateRows))
    llvm_unreachable("wrong compare opcode");
  if (V->getType()->isFloatingPointTy())
    return Row->Float;
  return IsUnsigned ? Row->Unsigned : Row->Signed;
}

/// All parts must be equal, or one must differ.
Instruction::BinaryOps getCombination(unsigned Operator) {
  assert((Operator == EOpEqual || Operator == EOpNotEqual) && "wrong array compare opcode");
  return Operator == EOpEqual ? Instruction::And : Instruction::Or;
}

} // namespace

/// The result of a comparison.
Operand *CodeGenHelper::createBool(Value *V, int Width) {
  Operand *Result = createOperandWithWidth(LLVMOperand(V), Width, true, true);
  Result->set(OperandFlag::Bool);
  return Result;
}

Operand *CodeGenHelper::generateCompare(unsigned Operator, Operand *A, const GlslType *AType,
                                        Operand *B, const GlslType *BType) {
  Value *AAddress = A->getAddress(), *BAddress = B->getAddress();
  Type *Ty = AAddress && AAddress->getType()->isPointerTy()
                 ? AAddress->getType()->getPointerElementType()
                 : nullptr;
  if (A->isMatrix() && (!Ty || !Ty->isArrayTy() || Ty->getArrayElementType()->isVectorTy()))
    return compareMatrices(A, B, Operator);
  if (Ty && Ty->isArrayTy()) {
    assert(AType && "lhsTType is NULL");
    assert(BType && "rhsTType is NULL");
    // Elements stay in memory until they are compared.
    GlslType AElement = AType->getArrayElementType(), BElement = BType->getArrayElementType();
    Value *Result = nullptr;
    for (uint64_t I = 0; I < Ty->getArrayNumElements(); ++I) {
      Value *IsEqual =
          generateCompare(
              Operator, createElementOperand(A, extractElementAt(AAddress, I), AElement), &AElement,
              createElementOperand(B, extractElementAt(BAddress, I), BElement), &BElement)
              ->getLLVMOperand()
              ->mValues[0];
      Result = Result ? createBinaryOp(getCombination(Operator), Result, IsEqual) : IsEqual;
    }
    return createBool(Result ? Result : ConstantInt::get(mInt1Ty, Operator == EOpEqual));
  }

  LLVMOperand X, Y;
  int Width = getBinaryOperandValues(A, B, X, Y);
  if (X.mSize == 1 && X.mValues[0]->getType()->isStructTy())
    return compareStructs(Operator, X.mValues[0], AType, Y.mValues[0], BType);
  if (X.mSize == 1 && X.mValues[0]->getType()->isArrayTy())
    return createBool(generateArrayCompare(Operator, X.mValues[0], AType, A->isInt(), Y.mValues[0],
                                           BType, B->isInt()));
  bool IsUnsigned = (A->isUint() || A->isBool()) && (B->isUint() || B->isBool());
  if (X.mSize > 1)
    return compareComponents({X.mValues, size_t(X.mSize)}, {Y.mValues, size_t(Y.mSize)}, Operator,
                             Width, X.mValues[0]->getType()->isIntegerTy());
  if (Width == E_WIDTH_QUARTER)
    for (LLVMOperand *Record : {&X, &Y})
      Record->mValues[0] = normalize8BitValue(Record->mValues[0], IsUnsigned);
  return createBool(
      createCmp(findPredicate(Operator, X.mValues[0], IsUnsigned), X.mValues[0], Y.mValues[0]));
}

/// An operand for a part of O's aggregate, in memory or as a value.
Operand *CodeGenHelper::createElementOperand(const Operand *O, Value *Part, const GlslType &Ty) {
  LLVMOperand Record;
  if (Part->getType()->isPointerTy() || Ty.isMatrix())
    Record = LLVMOperand::atAddress(Part);
  else
    Record = scatterVector(Part);
  if (Ty.isMatrix()) {
    Record.mRowSize = Ty.matrixRows;
    Record.mColSize = Ty.nominalSize;
  }
  uint32_t Flags;
  getTypeFlagsForNode(Ty, Flags);
  Operand *Element = createOperand(Record, O ? O->getTypeFlags() : Flags);
  Element->set(OperandFlag::Matrix, Ty.isMatrix() && !Ty.isArray());
  return Element;
}

Operand *CodeGenHelper::compareComponents(ArrayRef<Value *> A, ArrayRef<Value *> B,
                                          unsigned Operator, int Width, bool IsInteger) {
  assert(!A.empty() && A.size() == B.size() && "array must contain at least one element");
  Value *Result = nullptr;
  for (auto [X, Y] : zip(A, B)) {
    Value *L = X, *R = Y;
    if (Width == E_WIDTH_QUARTER) {
      L = normalize8BitValue(L, true);
      R = normalize8BitValue(R, true);
    }
    Value *IsEqual = createCmp(findPredicate(Operator, L, true), L, R);
    Result = Result ? createBinaryOp(getCombination(Operator), Result, IsEqual) : IsEqual;
  }
  return createBool(Result, Width);
}

Operand *CodeGenHelper::compareMatrices(Operand *A, Operand *B, unsigned Operator) {
  assert(A->isMatrix() && " matrix is expected ");
  LLVMOperand X = loadMatrixIntoRecord(A), Y = loadMatrixIntoRecord(B);
  if (A->getWidth() != B->getWidth())
    convertOperandPrecision(A->getWidth() < B->getWidth() ? X : Y, false, A->isInteger());
  return compareComponents({X.mValues, size_t(X.mSize)}, {Y.mValues, size_t(Y.mSize)}, Operator,
                           std::max(A->getWidth(), B->getWidth()), A->isInteger());
}

Operand *CodeGenHelper::compareStructs(unsigned Operator, Value *A, const GlslType *AType, Value *B,
                                       const GlslType *BType) {
  assert(AType && AType->structure && "lhsTType is NULL");
  assert(BType && BType->structure && "rhsTType is NULL");
  Value *Result = nullptr;
  for (unsigned I = 0; I < A->getType()->getStructNumElements(); ++I) {
    Value *IsEqual =
        compareMembers(Operator, createExtractValue(A, I), *(*AType->structure)[I].type,
                       createExtractValue(B, I), *(*BType->structure)[I].type);
    Result = Result ? createBinaryOp(getCombination(Operator), Result, IsEqual) : IsEqual;
  }
  return createBool(Result ? Result : ConstantInt::get(mInt1Ty, Operator == EOpEqual));
}

/// Compares two parts of aggregates that are there as values.
Value *CodeGenHelper::compareMembers(unsigned Operator, Value *A, const GlslType &AType, Value *B,
                                     const GlslType &BType) {
  if (AType.isArray())
    return generateArrayCompare(Operator, A, &AType, true, B, &BType, true);
  if (AType.structure)
    return compareStructs(Operator, A, &AType, B, &BType)->getLLVMOperand()->mValues[0];
  return generateCompare(Operator, createElementOperand(nullptr, A, AType), &AType,
                         createElementOperand(nullptr, B, BType), &BType)
      ->getLLVMOperand()
      ->mValues[0];
}

Value *CodeGenHelper::generateArrayCompare(unsigned Operator, Value *A, const GlslType *AType,
                                           bool ASigned, Value *B, const GlslType *BType,
                                           bool BSigned) {
  GlslType AElement = AType->getArrayElementType(), BElement = BType->getArrayElementType();
  Value *Result = nullptr;
  for (unsigned I = 0; I < A->getType()->getArrayNumElements(); ++I) {
    Value *IsEqual = compareMembers(Operator, createExtractValue(A, I), AElement,
                                    createExtractValue(B, I), BElement);
    Result = Result ? createBinaryOp(getCombination(Operator), Result, IsEqual) : IsEqual;
  }
  return Result ? Result : ConstantInt::get(mInt1Ty, Operator == EOpEqual);
}

Operand *CodeGenHelper::generateVectorCompare(Operand *A, Operand *B, unsigned Operator,
                                              bool IsOrdered, bool ExplicitSign, bool IsUnsigned) {
  LLVMOperand X, Y, Result;
  int Width = getBinaryOperandValues(A, B, X, Y);
  assert(X.mSize == Y.mSize && "operands are expected to have the same number of components");
  if (!ExplicitSign)
    IsUnsigned = A->isUint();
  for (int I = 0; I < X.mSize; ++I) {
    Value *L = X.mValues[I], *R = Y.mValues[I];
    if (A->isBool() || B->isBool()) {
      L = convertToBool(L);
      R = convertToBool(R);
    } else if (Width == E_WIDTH_QUARTER) {
      L = normalize8BitValue(L, IsUnsigned);
      R = normalize8BitValue(R, IsUnsigned);
    }
    CmpInst::Predicate Predicate = findPredicate(Operator, L, IsUnsigned);
    if (CmpInst::isFPPredicate(Predicate)) {
      // Only != is true for a NaN unless the caller says otherwise.
      bool IsNotEqual = Operator == EOpNotEqual || Operator == EOpVectorNotEqual;
      if (Operator == EOpNotEqual && IsOrdered)
        Predicate = CmpInst::FCMP_ONE;
      else if (!IsOrdered && !IsNotEqual)
        Predicate = CmpInst::Predicate(Predicate | CmpInst::FCMP_UNO);
    }
    Result.set(I, createCmp(Predicate, L, R));
  }
  Operand *O = createOperandWithWidth(Result, Width, true, true);
  O->set(OperandFlag::Bool);
  return O;
}

} // namespace zcc
