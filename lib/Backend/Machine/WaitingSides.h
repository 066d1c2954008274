//===- WaitingSides.h - Sides of branches that wait for the other ones ----===//
//
//   if (atomicCompSwap(state, 0u, 1u) == 0u) {   value = make();   state = 2u;   }
//   else {   while (state != 2u);   use(value);   }
//
// Fibers of one wave come by here one side after the other, so the second side must come last. It
// often has several ways in: with a third state that needs no waiting, the comparisons become a
// tree of branches, and more than one of them leads to the loop.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_MACHINE_WAITINGSIDES_H
#define ZGPU_BACKEND_MACHINE_WAITINGSIDES_H

#include "llvm/ADT/DenseSet.h"

namespace llvm {
class MachineBasicBlock;
class MachineLoopInfo;
} // namespace llvm

namespace zgpu {

/// Branches, each with a side that leads to a loop which waits for memory while another side
/// doesn't. With such sides last, the loop stands behind all blocks that it doesn't lead to itself.
using WaitingSides =
    llvm::DenseSet<std::pair<const llvm::MachineBasicBlock *, const llvm::MachineBasicBlock *>>;
WaitingSides findWaitingSides(llvm::MachineLoopInfo &Loops);

} // namespace zgpu

#endif
