//===- Steps.h - The steps of the preload, in their order -----------------===//

#ifndef ZGPU_BACKEND_PREPARATION_PRELOAD_STEPS_H
#define ZGPU_BACKEND_PREPARATION_PRELOAD_STEPS_H

#include "llvm/ADT/ArrayRef.h"

namespace llvm {
class CallInst;
}

namespace zgpu {

struct PreloadState;

/// A binning shader reads what the drawing shader has in registers; see SharedConstants.cpp.
void readDrawConstants(PreloadState &State, llvm::ArrayRef<llvm::CallInst *> Loads);
/// Loads that go into uniform registers; see UniformLoads.cpp.
void markUniformLoads(PreloadState &State);

} // namespace zgpu

#endif
