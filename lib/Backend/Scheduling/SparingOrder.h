//===- SparingOrder.h - Where the program's order needs too many registers ===//

#ifndef ZGPU_BACKEND_SCHEDULING_SPARINGORDER_H
#define ZGPU_BACKEND_SCHEDULING_SPARINGORDER_H

#include "llvm/ADT/ArrayRef.h"

namespace llvm {
class MachineBasicBlock;
class MachineFunction;
class MachineLoopInfo;
} // namespace llvm

namespace zgpu {

/// Orders regions whose values don't fit into the registers so that fewer are alive at a time.
/// Order: all blocks, successors first. Returns whether something has changed.
bool runSparingOrder(llvm::MachineFunction &MF, llvm::ArrayRef<llvm::MachineBasicBlock *> Order,
                     const llvm::MachineLoopInfo &Loops);

} // namespace zgpu

#endif
