//===- ArrayCopies.h - Temporary arrays whose contents are known ----------===//

#ifndef ZGPU_OPTIMIZER_SCALAR_ARRAYCOPIES_H
#define ZGPU_OPTIMIZER_SCALAR_ARRAYCOPIES_H

#include "llvm/ADT/Optional.h"
#include "llvm/ADT/SmallVector.h"

namespace llvm {
class AllocaInst;
class DataLayout;
class Function;
class Instruction;
class LoadInst;
class StoreInst;
class Type;
class Value;
} // namespace llvm

namespace zgpu {

/// A temporary array that is only read and written by whole elements.
struct TemporaryArray {
  llvm::AllocaInst *Array = nullptr;
  llvm::Type *Element = nullptr;
  uint64_t Count = 0;
  llvm::SmallVector<llvm::Instruction *, 64> Others; ///< marks of its lifetime
  llvm::SmallVector<llvm::LoadInst *, 8> Reads;      ///< never empty
  llvm::SmallVector<llvm::StoreInst *, 64> Writes;
};

/// None when Array is used in another way, too, or too indirectly.
llvm::Optional<TemporaryArray> findTemporaryArray(llvm::AllocaInst &Array);

/// The number of the element that Address leads to, from the start of Base; none when only run time
/// knows it.
llvm::Optional<int64_t> getElement(llvm::Value *Address, llvm::Value *&Base, llvm::Type *Element,
                                   const llvm::DataLayout &DL);

/// What Read takes as index into the array; null when the address is made in another way.
llvm::Value *getVariableIndex(const TemporaryArray &T, const llvm::LoadInst &Read);

/// Nobody reads the array any more: its writes go, and what only they needed.
void eraseWrites(TemporaryArray &T);

/// Arrays of vectors that get the same components from constants; see ConstantComponents.cpp.
bool shortenConstantArrays(llvm::Function &F);

} // namespace zgpu

#endif
