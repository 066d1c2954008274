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

/// When a part of a value has a register of its own, how does the rest get the value back?
enum class SplitMode {
  Partition, ///< behind the part; until then the rest needs no register
  Size,      ///< with the fewest copies, also where the part is written while the rest lives on
  Speed,     ///< likewise, with the copies that run the fewest times
};
extern llvm::cl::opt<SplitMode> SplitSpillMode;

/// LLVM's switch for checks in the middle of register allocation.
bool verifiesRegAlloc();

} // namespace zgpu

#endif
