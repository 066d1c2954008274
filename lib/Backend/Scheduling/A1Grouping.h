//===- A1Grouping.h - Values of a1 become moves of their own --------------===//
//
//   sample t, a1 = 5         a1 = 5
//                       ->   sample t, a1
//                            extend a1
//
// Some samples say through the register a1 what they read. The value becomes a move when the order of
// the instructions is known. Where a block uses several kinds of these samples and the registers are
// short, it pays to have the moves before: then the scheduler can keep samples with the same value
// together.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_SCHEDULING_A1GROUPING_H
#define ZGPU_BACKEND_SCHEDULING_A1GROUPING_H

#include "Backend/Machine/ZGPUMIRInterface.h"

namespace zgpu {

/// Returns whether there was anything to do.
bool rewriteA1Block(llvm::MachineBasicBlock &MBB);

/// Pressures in full registers. Without MLI nothing happens, except with simple-a1-grouping.
void groupA1Samples(llvm::MachineFunction &MF, const llvm::MachineLoopInfo *MLI,
                    const LivenessMap &Blocks, unsigned FunctionPressure);

} // namespace zgpu

#endif
