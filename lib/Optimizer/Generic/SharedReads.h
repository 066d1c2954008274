//===- SharedReads.h - Shared memory that nobody writes to meanwhile ------===//
//
// Between two barriers a work group may only read an array that it has filled before. What is read
// there can be read by all invocations, also by those that don't need it:
//
//   s[i] = x;
//   barrier();
//   if (i > 0) y = s[i - 1];     =>     a = s[i > 0 ? i - 1 : 0]; y = i > 0 ? a : y;
//
// Where somebody writes, such a read could meet the write.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_OPTIMIZER_GENERIC_SHAREDREADS_H
#define ZGPU_OPTIMIZER_GENERIC_SHAREDREADS_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/IntEqClasses.h"
#include "llvm/ADT/SmallVector.h"

namespace llvm {
class Function;
class GetElementPtrInst;
class Instruction;
class LoadInst;
class Type;
class Value;
} // namespace llvm

namespace zgpu {

class SharedReads {
public:
  explicit SharedReads(llvm::Function &F);

  /// Can all invocations run I, when guard has limited its indices? Then it reads an element of a
  /// shared variable that nobody writes to between the barriers around it.
  bool isQuiet(const llvm::Instruction &I) const;
  /// Lets Load read some other element where Condition isn't IsNeeded.
  static void guard(llvm::LoadInst &Load, llvm::Value *Condition, bool IsNeeded);

private:
  void numberPhases(llvm::Function &F);

  /// What may run at the same time: all that leads to one another without a barrier.
  llvm::IntEqClasses Phases;
  llvm::DenseMap<const llvm::Instruction *, unsigned> Reads; ///< the phase of each
  struct Write {
    unsigned Phase;
    llvm::Type *Pointer; ///< null when nobody knows where it goes
  };
  llvm::SmallVector<Write, 16> Writes;
};

} // namespace zgpu

#endif
