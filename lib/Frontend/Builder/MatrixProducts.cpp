//===- MatrixProducts.cpp - Matrices times vectors ---------------------------===//
//
// A product adds up columns, from the last to the first: one multiplication for each
// component, then fused multiply-adds.
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Frontend/Builder/Conversions.h"
#include "Frontend/Builder/MatrixFunctions.h"
#include "Frontend/Builder/OperandValues.h"
#include "Frontend/Builder/Operations.h"

using namespace llvm;

namespace zcc {

/// Loads matrix and vector and brings them to one precision, which is returned.
static int prepareMatrixVectorOperands(CodeGenHelper &Builder, Operand *Matrix, Operand *Vector,
                                       LLVMOperand &Elements, LLVMOperand &Components,
                                       Instruction *Before = nullptr) {
  // Callers take the shape from the matrix record and check it against the size of the vector.
  assert(!Matrix->isInteger() && "matrix cannot have int types");
  Elements = loadMatrixIntoRecord(Builder, Matrix, Before);
  Components = Builder.getOperandValue(Vector);
  // Integers become floats of their own size first, so that the widths compared below describe
  // floating-point values on both sides.
  if (Vector->isInteger())
    convertRecord(Builder, Components, Vector->is16Bit() ? Builder.mFloat16Ty : Builder.mFloat32Ty,
                  Vector->isInt(), true);
  if (Matrix->getWidth() == Vector->getWidth())
    return Matrix->getWidth();

  // A constant takes the precision of the other one, else the higher one wins.
  bool IsHalf = Matrix->is16Bit() ? Vector->has(OperandFlag::Constant) && keepsValue(Components)
                                  : Matrix->has(OperandFlag::Constant) && keepsValue(Elements);
  // The side that differs from the result is cast. A half matrix and a variable vector of 32 bits
  // make IsHalf false, so the matrix is extended. If that vector is a constant that passes
  // keepsValue, IsHalf is true and the vector is truncated.
  LLVMOperand &Changed = Matrix->is16Bit() != IsHalf ? Elements : Components;
  Changed =
      castOperandComponents(Builder, Changed, IsHalf ? Builder.mFloat16Ty : Builder.mFloat32Ty,
                            IsHalf ? Instruction::FPTrunc : Instruction::FPExt, 0, Before);
  return IsHalf ? E_WIDTH_HALF : E_WIDTH_SINGLE;
}

Operand *generateMatrixTimesVector(CodeGenHelper &Builder, Operand *Matrix, Operand *Vector) {
  LLVMOperand M, V;
  int Width = prepareMatrixVectorOperands(Builder, Matrix, Vector, M, V);
  unsigned Rows = M.mRowSize, Columns = M.mColSize;
  assert(int(Columns) == V.mSize && "matrix and vector have different size for multiply!");
  // Read after the operands have one precision, since it selects the overload of the multiply-add.
  Type *Ty = M.mValues[0]->getType();
  LLVMOperand Sum;
  // Each pass scales a whole column by one component of the vector and adds it to the sums of the
  // rows. With two columns of three rows, values 3 to 5 are multiplied by V[1] first; then 0 to 2
  // go with V[0] into multiply-adds that read those products. The order matters, as the first pass
  // fills the sums.
  for (unsigned C = Columns; C--;)
    for (unsigned R = 0; R < Rows; ++R) {
      Value *Element = M.mValues[C * Rows + R], *Factor = V.mValues[C];
      Sum.set(R, C == Columns - 1 ? static_cast<Value *>(
                                        Builder.createBinaryOp(Instruction::FMul, Element, Factor))
                                  : Builder.callIntrinsic(zgpu::Intrinsic::zgpu_mad, Ty,
                                                          {Element, Factor, Sum.mValues[R]}));
    }
  return Builder.createOperandWithWidth(Sum, Width, false, false);
}

Operand *generateVectorTimesMatrix(CodeGenHelper &Builder, Operand *Vector, Operand *Matrix,
                                   Instruction *Before) {
  LLVMOperand M, V;
  int Width = prepareMatrixVectorOperands(Builder, Matrix, Vector, M, V, Before);
  unsigned Rows = M.mRowSize, Columns = M.mColSize;
  // A component of the result belongs to a column here, so the vector must match the rows.
  assert(int(Rows) == V.mSize && "vector and matrix have different size for multiply!");
  Type *Ty = M.mValues[0]->getType();
  LLVMOperand Sum;
  // The rows are the outer loop, so that each pass adds one product to the sum of every column.
  // With two columns of three rows, Sum[1] starts as V[2] * M[5], followed by V[1] * M[4] and V[0]
  // * M[3].
  for (unsigned R = Rows; R--;)
    for (unsigned C = 0; C < Columns; ++C) {
      Value *Element = M.mValues[C * Rows + R], *Factor = V.mValues[R];
      Sum.set(C, R == Rows - 1 ? static_cast<Value *>(Builder.createBinaryOp(
                                     Instruction::FMul, Factor, Element, "", Before))
                               : Builder.callIntrinsic(zgpu::Intrinsic::zgpu_mad, Ty,
                                                       {Factor, Element, Sum.mValues[C]}, Before));
    }
  return Builder.createOperandWithWidth(Sum, Width, false, false);
}

} // namespace zcc
