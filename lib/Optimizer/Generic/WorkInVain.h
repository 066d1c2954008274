//===- WorkInVain.h - What a way costs those who don't need it --*- C++ -*-===//
//
// A short way of a branch may run for all fibers, when nobody finds out and it takes less time than
// the branch. IfConversion and SwitchedValues weigh both.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_OPTIMIZER_GENERIC_WORKINVAIN_H
#define ZCC_OPTIMIZER_GENERIC_WORKINVAIN_H

#include "llvm/IR/DerivedTypes.h"

namespace llvm {
class Instruction;
}

namespace zgpu {

/// A way with such an instruction stays one.
static constexpr unsigned TooExpensive = ~0u;
/// What a wave whose fibers agree may do in vain, to save the branch.
static constexpr unsigned WorthOfBranch = 10;

inline unsigned getNumLanes(const llvm::Type *Ty) {
  auto *Vector = llvm::dyn_cast<llvm::FixedVectorType>(Ty);
  return Vector ? Vector->getNumElements() : 1;
}

/// In words of the program. ShuffleCost: registers are often only renamed for them.
unsigned getWork(const llvm::Instruction &I, unsigned ShuffleCost = 0);

/// May a fiber run it that needn't, without an effect on others?
bool mayComputeAlways(const llvm::Instruction &I);

} // namespace zgpu

#endif
