//===- Atomics.h - Atomic operations and barriers -------------------------===//
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_FRONTEND_BUILDER_ATOMICS_H
#define ZCC_FRONTEND_BUILDER_ATOMICS_H

#include "Frontend/Builder/CodeGenHelper.h"

namespace zcc {

/// What happens to a word in memory.
struct AtomicOperation {
  unsigned Operator;
  Operand *Data, *Compare = nullptr;
  /// The sign that the instruction asks for. Without one that of the data counts.
  bool ForceUint = false, ForceInt = false;
  uint32_t Semantics = 0; ///< the packed word of generateBarrier
};
Operand *generateBufferAtomic(CodeGenHelper &Builder, Operand *Address,
                              const AtomicOperation &Operation);
Operand *generateAtomicRMW(CodeGenHelper &Builder, Operand *Address,
                           const AtomicOperation &Operation);
void computeAtomicCounterAddress(CodeGenHelper &Builder, LLVMOperand &Counter, Symbol *Sym);
Operand *computeAtomicCounterElementAddress(CodeGenHelper &Builder, Operand *Counter,
                                            llvm::Value *Index);
Operand *generateAtomicCounterOp(CodeGenHelper &Builder, Operand *Counter, unsigned Operator);
Operand *generateVkPointerAtomic(CodeGenHelper &Builder, Operand *Address,
                                 const AtomicOperation &Operation, llvm::Type *ElementTy);

/// Semantics is the packed word of scope, ordering and kinds of memory.
llvm::Instruction *generateBarrier(CodeGenHelper &Builder, unsigned Operator,
                                   uint32_t Semantics = 0, bool NeedSync = false,
                                   bool CrossWorkgroup = false);

//===--- What several of the builder's files need ----------------------------===//

zgpu::Sync decodeSemantics(uint32_t Semantics, zgpu::MemoryOrdering &Ordering);

} // namespace zcc

#endif
