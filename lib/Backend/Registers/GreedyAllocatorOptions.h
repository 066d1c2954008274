//===- GreedyAllocatorOptions.h - Switches of the greedy allocator --------===//

#ifndef ZGPU_BACKEND_REGISTERS_GREEDYALLOCATOROPTIONS_H
#define ZGPU_BACKEND_REGISTERS_GREEDYALLOCATOROPTIONS_H

#include "llvm/Support/CommandLine.h"

namespace zgpu {

extern llvm::cl::opt<bool> VectorizeMayVec;
extern llvm::cl::opt<bool> AvoidShortSyncs;
extern llvm::cl::opt<unsigned> MinNumHalfRegs;
extern llvm::cl::opt<unsigned> DropVectorUntilCascade;
extern llvm::cl::opt<bool> SpillHalfRegsToFull;

} // namespace zgpu

#endif
