//===- ConstantFolding.h - Calls on constants become constants ------------===//
//
// A call of a GPU intrinsic whose operands are constants is replaced by the value
// that the GPU would have computed. LLVM's own folds of `llvm.sin` and the like use
// the host's arithmetic, so on GPU targets these belong here too.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_OPTIMIZER_GENERIC_CONSTANTFOLDING_H
#define ZGPU_OPTIMIZER_GENERIC_CONSTANTFOLDING_H

#include "llvm/IR/Constant.h"
#include "llvm/IR/InstrTypes.h"

namespace zgpu {

/// Can a call of Callee be folded when its operands are constants? ExcludeCrossLane leaves out
/// calls that take values from other fibers: for passes that move a computation to where others
/// take part.
bool canConstantFoldCallTo(const llvm::Function &Callee, bool ExcludeCrossLane = false);

/// The value of a call, or null when it isn't known. Folds only for a context whose target is the
/// GPU.
llvm::Constant *foldGpuCall(unsigned ID, llvm::Type *Result,
                            llvm::ArrayRef<llvm::Constant *> Operands);
llvm::Constant *foldGpuCall(const llvm::CallBase &Call);

} // namespace zgpu

#endif
