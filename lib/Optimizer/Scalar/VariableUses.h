//===- VariableUses.h - Who reads and writes a variable of a function -----===//

#ifndef ZGPU_OPTIMIZER_SCALAR_VARIABLEUSES_H
#define ZGPU_OPTIMIZER_SCALAR_VARIABLEUSES_H

#include "Analysis/AddressTerms.h"
#include "llvm/IR/Instructions.h"

namespace zgpu {

/// What happens to a variable of the function. Marks of its lifetime are writes.
struct VariableUses {
  explicit VariableUses(llvm::AllocaInst &Variable);

  llvm::SmallVector<llvm::Instruction *, 16> Reads, Writes;
  bool IsKnown = true; ///< nobody else has its address
};

/// An index of an array, the distance of its elements, and how many there are.
struct ArrayIndex {
  llvm::Value *Index;
  int64_t Bytes;
  uint64_t Count; ///< 0 when nobody knows
};

/// How far a pointer leads into a variable of the function.
struct Place {
  Place(llvm::Value *Pointer, const llvm::DataLayout &DL);
  /// With what the indices are made of.
  AddressTerms getTerms(const llvm::DataLayout &DL) const;

  llvm::AllocaInst *Variable = nullptr; ///< null when it leads elsewhere
  int64_t Start = 0;
  llvm::SmallVector<ArrayIndex, 2> Indices;
};

/// The numbers that a loop counts: 0, Step, 2 * Step and so on, all below End.
struct Counted {
  int64_t Step, End;
};

/// The numbers that V has when its loop comes to Block.
llvm::Optional<Counted> getCounted(const llvm::Value *V, const llvm::BasicBlock &Block);

/// With what only they need, which may be variables. Loops that only copied end.
void eraseWrites(llvm::ArrayRef<llvm::Instruction *> Writes);

} // namespace zgpu

#endif
