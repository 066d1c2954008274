//===- BlockSplitting.h - Cuts a machine block in two ---------------------===//

#ifndef ZGPU_BACKEND_MACHINE_BLOCKSPLITTING_H
#define ZGPU_BACKEND_MACHINE_BLOCKSPLITTING_H

#include "llvm/CodeGen/MachineBasicBlock.h"

namespace zgpu {

/// Moves what stands from Position on into a new block behind MBB, which gets MBB's successors. MBB
/// runs on into it. PHIs of the successors still name MBB.
llvm::MachineBasicBlock *splitMachineBasicBlockAt(llvm::MachineBasicBlock &MBB,
                                                  llvm::MachineBasicBlock::iterator Position);
/// The same, and PHIs of the successors name the new block.
llvm::MachineBasicBlock *splitMachineBlockAt(llvm::MachineBasicBlock &MBB,
                                             llvm::MachineBasicBlock::iterator Position);

} // namespace zgpu

#endif
