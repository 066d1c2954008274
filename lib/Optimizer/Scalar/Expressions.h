//===- Expressions.h - Sums and products of floats, taken apart -----------===//

#ifndef ZGPU_OPTIMIZER_SCALAR_EXPRESSIONS_H
#define ZGPU_OPTIMIZER_SCALAR_EXPRESSIONS_H

#include "llvm/ADT/SmallVector.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Operator.h"

namespace zgpu {

/// A part of a sum or product.
struct Part {
  llvm::Value *V;
  bool IsNegated;
  llvm::Value *Factor = nullptr; ///< of V, when a multiply-add brings both
  bool IsVarying = false;        ///< it can't be joined with the invariant or uniform ones
  unsigned Wait = 0;             ///< until it is there; small differences don't count
  bool IsProduct = false;        ///< costs nothing when something is there to add it to
};

/// A uniform or an input, or an element of one. They wait in registers, and leave any loop.
bool isVariableRead(const llvm::Value *V);
bool isMultiplyAdd(const llvm::Value &V);
bool isSum(const llvm::Instruction &I);
/// A sum or product whose parts may come in any order.
bool mayRegroup(const llvm::Instruction &I);
/// Does V only serve as a part of Outer, of the same kind?
bool isPartOf(const llvm::Value *V, const llvm::Instruction &Outer);
/// The parts of Root in the order of the source. Flags: what all operations allow.
llvm::SmallVector<Part, 8> flatten(llvm::Instruction &Root, llvm::FastMathFlags &Flags);
/// Root, which nobody reads any more, and what only served it.
void eraseExpression(llvm::Instruction &Root);

} // namespace zgpu

#endif
