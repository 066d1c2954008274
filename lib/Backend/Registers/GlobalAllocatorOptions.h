//===- GlobalAllocatorOptions.h - Switches of the global allocator --------===//

#ifndef ZGPU_BACKEND_REGISTERS_GLOBALALLOCATOROPTIONS_H
#define ZGPU_BACKEND_REGISTERS_GLOBALALLOCATOROPTIONS_H

#include "llvm/Support/CommandLine.h"

namespace zgpu {

extern llvm::cl::opt<bool> PrintActive;
extern llvm::cl::opt<bool> StressTest;
extern llvm::cl::opt<bool> CoalescePHI;
extern llvm::cl::opt<bool> CheckRegHint;
extern llvm::cl::opt<bool> RematCI;
extern llvm::cl::opt<bool> EnableHintChecker;
extern llvm::cl::opt<bool> EnableRegHintWarning;
extern llvm::cl::opt<bool> BBOrderTSort;
extern llvm::cl::opt<bool> PartialIfConv;
extern llvm::cl::opt<bool> ForceDisableReserveHalf;
extern llvm::cl::opt<unsigned> MaxRematDepth;
extern llvm::cl::opt<bool> SpillHalfToFull;

} // namespace zgpu

#endif
