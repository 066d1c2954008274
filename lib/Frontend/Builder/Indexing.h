//===- Indexing.h - Elements, columns and components ----------------------===//
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_INDEXING_H
#define ZCC_FRONTEND_BUILDER_INDEXING_H

#include "Frontend/Builder/CodeGenHelper.h"

namespace zcc {

using MatrixElements = llvm::Value *[MaxComponents];

LLVMOperand createArrayElementRecord(CodeGenHelper &Builder, Operand *Array, int Index,
                                     bool IsMatrix = false);
/// A component of a vector, a column of a matrix.
Operand *createVectorElementOperand(CodeGenHelper &Builder, Operand *O, unsigned Index);

/// The element, component or column that Index chooses at run time.
Operand *generateIndexing(CodeGenHelper &Builder, Operand *Base, Operand *Index);

//===--- What several of the builder's files need ----------------------------===//

/// Fills Elements column by column.
void getMatrixComponents(CodeGenHelper &Builder, Operand *Matrix, MatrixElements &Elements,
                         llvm::Instruction *Before = nullptr);
/// A matrix in memory, with the shape that its type has.
LLVMOperand getMatrixRecord(llvm::Value *Address);

} // namespace zcc

#endif
