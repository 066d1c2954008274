//===- WorkInVain.h - What a way costs those who don't need it --*- C++ -*-===//
//
// A short way of a branch may run for all fibers, when nobody finds out and it takes less time than
// the branch. IfConversion and SwitchedValues weigh both.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_OPTIMIZER_GENERIC_WORKINVAIN_H
#define ZGPU_OPTIMIZER_GENERIC_WORKINVAIN_H

#include "llvm/ADT/SmallBitVector.h"
#include "llvm/IR/IRBuilder.h"

namespace zgpu {

/// A way with such an instruction stays one.
static constexpr unsigned TooExpensive = ~0u;
/// What a wave whose fibers agree may do in vain, to save the branch.
static constexpr unsigned WorthOfBranch = 10;

/// In words of the program. ShuffleCost: registers are often only renamed for them.
unsigned getWork(const llvm::Instruction &I, unsigned ShuffleCost = 0);

/// May a fiber run it that needn't, without an effect on others?
bool mayComputeAlways(const llvm::Instruction &I);

/// What two ways give to Phi, when both have run.
llvm::Value *chooseFor(const llvm::PHINode &Phi, llvm::IRBuilder<> &Builder, llvm::Value *Condition,
                       llvm::Value *True, llvm::Value *False);

/// The elements that L and R don't have from one vector. A number is its only element.
llvm::SmallBitVector findDifferences(const llvm::Value *L, const llvm::Value *R);

} // namespace zgpu

#endif
