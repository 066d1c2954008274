//===- CountedIndices.h - Indices that are numbers without their loops ----===//
//
//   for (int i = 0; i < 4; ++i)
//     sum[i % 2] += a[k];            i % 2 is counted, k isn't
//
// An array whose indices are all counted becomes values as soon as its loops are unrolled. So it
// waits for that, and its loops may get longer than others.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_OPTIMIZER_SUPPORT_COUNTEDINDICES_H
#define ZGPU_OPTIMIZER_SUPPORT_COUNTEDINDICES_H

#include "llvm/ADT/STLExtras.h"

namespace llvm {
class BasicBlock;
class Value;
} // namespace llvm

namespace zgpu {

/// Is V computed from constants alone, round by round? Constants themselves aren't counted, nor is
/// what comes out of the PHIs of a block that IsOpen.
bool isCounted(const llvm::Value *V,
               llvm::function_ref<bool(const llvm::BasicBlock &)> IsOpen = nullptr);

} // namespace zgpu

#endif
