//===- Atomics.h - Atomic operations and barriers -------------------------===//
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_ATOMICS_H
#define ZCC_FRONTEND_BUILDER_ATOMICS_H

#include "Frontend/Builder/CodeGenHelper.h"

namespace zcc {

Operand *generateBufferAtomic(CodeGenHelper &Builder, Operand *Address, Operand *Data,
                              Operand *Compare, unsigned Operator, bool ForceUint, bool ForceInt,
                              uint32_t Semantics);
Operand *generateAtomicRMW(CodeGenHelper &Builder, Operand *Address, Operand *Data,
                           Operand *Compare, unsigned Operator, bool ForceUint, bool ForceInt,
                           uint32_t Semantics);
void computeAtomicCounterAddress(CodeGenHelper &Builder, LLVMOperand &Counter, Symbol *Sym);
Operand *computeAtomicCounterElementAddress(CodeGenHelper &Builder, Operand *Counter,
                                            llvm::Value *Index);
Operand *generateAtomicCounterOp(CodeGenHelper &Builder, Operand *Counter, unsigned Operator);
Operand *generateVkPointerAtomic(CodeGenHelper &Builder, Operand *Address, Operand *Data,
                                 Operand *Compare, unsigned Operator, llvm::Type *ElementTy,
                                 uint32_t Semantics);

/// Semantics is the packed word of scope, ordering and kinds of memory.
llvm::Instruction *generateBarrier(CodeGenHelper &Builder, unsigned Operator,
                                   uint32_t Semantics = 0, bool NeedSync = false,
                                   bool CrossWorkgroup = false);

//===--- What several of the builder's files need ----------------------------===//

zgpu::Sync decodeSemantics(uint32_t Semantics, zgpu::MemoryOrdering &Ordering);

} // namespace zcc

#endif
