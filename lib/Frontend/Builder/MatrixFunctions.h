//===- MatrixFunctions.h - Matrices: products, inverses and others ----------===//
//
// Matrices are operands with a vector for each column.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_MATRIXFUNCTIONS_H
#define ZCC_FRONTEND_BUILDER_MATRIXFUNCTIONS_H

#include "Frontend/Builder/CodeGenHelper.h"

namespace zcc {

// Emits the code for matrix arithmetic and returns the result as a new operand. Functions that
// compute a matrix component by component hand a callback to buildMatrix, which calls it with
// column and row and collects the values. The callback is borrowed for the duration of the call.
Operand *buildMatrix(CodeGenHelper &Builder, unsigned Columns, unsigned Rows, int Width,
                     llvm::function_ref<llvm::Value *(unsigned, unsigned)> Compute);
Operand *generateTranspose(CodeGenHelper &Builder, Operand *Matrix);
Operand *generateOuterProduct(CodeGenHelper &Builder, Operand *A, Operand *B);
Operand *generateMatrixTimesScalar(CodeGenHelper &Builder, Operand *A, Operand *B);
Operand *generateMatrixCompMult(CodeGenHelper &Builder, Operand *A, Operand *B);
Operand *generateMatrixTimesMatrix(CodeGenHelper &Builder, Operand *A, Operand *B);
Operand *generateDeterminant(CodeGenHelper &Builder, Operand *Matrix);
Operand *generateInverse(CodeGenHelper &Builder, Operand *Matrix);
Operand *generateMatrixTimesVector(CodeGenHelper &Builder, Operand *Matrix, Operand *Vector);
// When Before is given, the multiplications are placed in front of that instruction.
Operand *generateVectorTimesMatrix(CodeGenHelper &Builder, Operand *Vector, Operand *Matrix,
                                   llvm::Instruction *Before = nullptr);

} // namespace zcc

#endif
