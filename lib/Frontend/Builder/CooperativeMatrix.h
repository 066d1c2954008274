//===- CooperativeMatrix.h - Matrices that a subgroup holds together --------===//
//
// Each invocation has a vector with its share. AccessWord says how memory is accessed,
// OperandsMask which operands have a sign.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_COOPERATIVEMATRIX_H
#define ZCC_FRONTEND_BUILDER_COOPERATIVEMATRIX_H

#include "Frontend/Builder/CodeGenHelper.h"

namespace zcc {

// Declares the builder's calls for cooperative matrices: access to memory, arithmetic, layout and
// size. A matrix passes between them as a plain llvm::Value, while the pointer, stride and layout
// of a memory access arrive as Operands.
llvm::Value *generateCoopMatLoad(CodeGenHelper &Builder, uint64_t AccessWord, Operand *Pointer,
                                 Operand *Stride, Operand *Layout, llvm::Type *ComponentTy);
void generateCoopMatStore(CodeGenHelper &Builder, uint64_t AccessWord, Operand *Pointer,
                          llvm::Value *Matrix, Operand *Stride, Operand *Layout);
// LLVM's integer types have no sign of their own, so ComponentTy cannot tell signed from unsigned
// components. OperandsMask has to.
llvm::Value *generateCoopMatMulAdd(CodeGenHelper &Builder, uint64_t OperandsMask, llvm::Value *A,
                                   llvm::Value *B, llvm::Value *Acc, llvm::Type *ComponentTy);
llvm::Value *annotateCoopMatLayout(CodeGenHelper &Builder, llvm::Value *Matrix, Operand *Rows,
                                   Operand *Columns, uint64_t AttributeWord, llvm::Value *Layout);
llvm::Value *generateCoopMatLayoutConvert(CodeGenHelper &Builder, llvm::Value *From,
                                          llvm::Value *To, llvm::Value *Matrix);
// Columns stand before Rows here, the other way round than in annotateCoopMatLayout. Both are
// Operand pointers, so a swap compiles without a warning.
llvm::Value *generateCoopMatGetDepth(CodeGenHelper &Builder, Operand *Columns, Operand *Rows,
                                     const SPVTypeRecord &ComponentType, Operand *Use,
                                     Operand *Scope);
unsigned getCoopMatComponentTypeCode(const SPVTypeRecord &Type);

} // namespace zcc

#endif
