//===- LeavingFrames.h - The way out when there is no memory --------------===//

#ifndef ZGPU_FOUNDATION_LEAVINGFRAMES_H
#define ZGPU_FOUNDATION_LEAVINGFRAMES_H

#include "Foundation/Recovery.h"

namespace zgpu {

/// What runEntry does inside of its recovery point.
Ending runAndCatchAll(llvm::function_ref<void()> Work, const RecoveryPoint &Entry);

} // namespace zgpu

#endif
