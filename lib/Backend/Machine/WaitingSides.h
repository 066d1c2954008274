//===- WaitingSides.h - Sides of branches that wait for the other ones ----===//
//
//   if (atomicCompSwap(state, 0u, 1u) == 0u) {   value = make();   state = 2u;   }
//   else {   while (state != 2u);   use(value);   }
//
// Fibers of one wave come by here one side after the other, so the second side must come last.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_MACHINE_WAITINGSIDES_H
#define ZGPU_BACKEND_MACHINE_WAITINGSIDES_H

#include "llvm/ADT/SmallPtrSet.h"

namespace llvm {
class MachineBasicBlock;
class MachineDominatorTree;
class MachineLoopInfo;
} // namespace llvm

namespace zgpu {

/// The blocks where sides begin that lead to a loop which waits for memory.
llvm::SmallPtrSet<const llvm::MachineBasicBlock *, 4>
findWaitingSides(llvm::MachineDominatorTree &Dominators, llvm::MachineLoopInfo &Loops);

} // namespace zgpu

#endif
