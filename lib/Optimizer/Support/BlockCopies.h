//===- BlockCopies.h - Code that stands there twice -----------------------===//

#ifndef ZGPU_OPTIMIZER_SUPPORT_BLOCKCOPIES_H
#define ZGPU_OPTIMIZER_SUPPORT_BLOCKCOPIES_H

#include "llvm/ADT/SmallVector.h"
#include "llvm/Transforms/Utils/ValueMapper.h"

namespace zgpu {

/// Copies Blocks, whose values others may only read by PHIs right behind them. These also get those
/// of the copies. Nobody leads to the copies yet; Copies tells which one is whose.
llvm::SmallVector<llvm::BasicBlock *, 16> copyBlocks(llvm::ArrayRef<llvm::BasicBlock *> Blocks,
                                                     const llvm::Twine &Suffix,
                                                     llvm::ValueToValueMapTy &Copies);

} // namespace zgpu

#endif
