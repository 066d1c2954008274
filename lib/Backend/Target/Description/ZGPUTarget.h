//===- ZGPUTarget.h - The target in LLVM's registry -----------------------===//
//
// LLVM finds targets by the architecture of a triple, and it doesn't know the GPU's. So we find
// ours by the triple's text.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_DESCRIPTION_ZGPUTARGET_H
#define ZGPU_BACKEND_TARGET_DESCRIPTION_ZGPUTARGET_H

#include "llvm/ADT/StringRef.h"
#include "llvm/MC/TargetRegistry.h"

namespace zgpu {

/// The target for a triple, or null when it isn't the GPU's. Registers both targets, zgpu and
/// zgpu_64, when nobody has done so in this process.
const llvm::Target *findZGPUTarget(llvm::StringRef TripleText);

} // namespace zgpu

#endif
