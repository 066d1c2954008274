//===- Assignment.h - Assignments and constructors ------------------------===//
//
// The right side is converted to what the left one stores.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_ASSIGNMENT_H
#define ZCC_FRONTEND_BUILDER_ASSIGNMENT_H

#include "Frontend/Builder/CodeGenHelper.h"

namespace zcc {

/// Returns the value that was stored; null for aggregates and initialisers.
llvm::Value *generateAssignment(CodeGenHelper &Builder, Operand *Left, Operand *Right,
                                bool Volatile = false, llvm::Value *KnownValue = nullptr);

/// The components of a constructor's arguments, one after the other.
LLVMOperand collectComponents(CodeGenHelper &Builder, llvm::ArrayRef<Operand *> Sources,
                              unsigned Count, uint32_t TypeFlags);
/// A new variable with the array's elements.
LLVMOperand constructArray(CodeGenHelper &Builder, const PoolUIntVector &Dimensions,
                           llvm::Type *ArrayTy, llvm::ArrayRef<Operand *> Arguments,
                           uint32_t TypeFlags);

} // namespace zcc

#endif
