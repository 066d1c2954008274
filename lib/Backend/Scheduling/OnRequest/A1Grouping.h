//===- A1Grouping.h - Samples with the same a1 come together --------------===//
//
// Some samples say through the register a1 what they read, and the value becomes a move when the
// order of the instructions is known (A1Moves.h). Where a block uses several kinds of these samples
// and the registers are short, it pays to have the moves before: then the scheduler can keep
// samples with the same value together.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_SCHEDULING_ONREQUEST_A1GROUPING_H
#define ZGPU_BACKEND_SCHEDULING_ONREQUEST_A1GROUPING_H

#include "Backend/Machine/ZGPUMIRInterface.h"

namespace zgpu {

/// Pressures in full registers. Without MLI nothing happens, except with simple-a1-grouping.
void groupA1Samples(llvm::MachineFunction &MF, const llvm::MachineLoopInfo *MLI,
                    const LivenessMap &Blocks, unsigned FunctionPressure);

} // namespace zgpu

#endif
