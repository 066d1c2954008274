//===- ConstantExpressions.h - Selection takes instructions only ----------===//
//
//   store %x, (getelementptr @table, 0, 5)   =>   %p = getelementptr @table, 0, 5
//                                                 store %x, %p
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_OPTIMIZER_SUPPORT_CONSTANTEXPRESSIONS_H
#define ZGPU_OPTIMIZER_SUPPORT_CONSTANTEXPRESSIONS_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/ValueHandle.h"

namespace zgpu {

/// The addresses of each block that have been expressions.
using KnownAddresses =
    llvm::DenseMap<std::pair<const llvm::BasicBlock *, const llvm::ConstantExpr *>, llvm::WeakVH>;

/// Turns the constant expressions among I's operands into instructions in front of it. Those of a
/// PHI go to the ends of the blocks that they come from. Calls Queue with each new instruction,
/// whose operands can be expressions again. Returns whether I has changed.
bool breakConstantExprOperands(llvm::Instruction &I, KnownAddresses &Known,
                               llvm::function_ref<void(llvm::Instruction *)> Queue);

/// After this only instructions use C. Returns false when the initial value of a global does, too.
bool materializeConstantUsers(llvm::Constant &C);

} // namespace zgpu

#endif
