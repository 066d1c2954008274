//===- Marks.h - What instructions and conditions are marked with ---------===//
//
// Later passes must not compute a precise value in another way, nor remove a preserved condition.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_MARKS_H
#define ZCC_FRONTEND_BUILDER_MARKS_H

#include "Frontend/Builder/CodeGenHelper.h"

namespace zcc {

/// The components are computed as they are written.
void clearUnsafeAlgebra(Operand *O);

/// Turns a condition into control flow that no pass removes.
llvm::Value *createPreservedCondition(CodeGenHelper &Builder, llvm::Value *Condition);
void setPreserveCfg(CodeGenHelper &Builder, llvm::Value *V);

//===--- What several of the builder's files need ----------------------------===//

void markPrecise(CodeGenHelper &Builder, llvm::Value *V, bool Precise);
/// Keeps the value in its register to the end of the shader.
void markLastRegisterUse(CodeGenHelper &Builder, llvm::Value *V);

} // namespace zcc

#endif
