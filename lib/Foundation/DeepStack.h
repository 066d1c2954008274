//===- DeepStack.h - More stack than a driver's thread has ----------------===//
//
// LLVM's passes follow values by calling themselves, once for each computation on the way. Ten
// thousand that depend on one another fill the 1 MB that a driver's thread may have. So what works
// on large modules gets a stack of its own, on the same thread.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_FOUNDATION_DEEPSTACK_H
#define ZGPU_FOUNDATION_DEEPSTACK_H

#include "llvm/ADT/STLFunctionalExtras.h"

namespace zgpu {

/// Exceptions and jumps lead out of Work as ever. Without memory for the stack it runs on the
/// thread's.
void runOnDeepStack(llvm::function_ref<void()> Work);

} // namespace zgpu

#endif
