//===- ZGPULiveRangeEvacuate.h - Live ranges make room --------------------===//

#ifndef ZGPU_BACKEND_SCHEDULING_ZGPULIVERANGEEVACUATE_H
#define ZGPU_BACKEND_SCHEDULING_ZGPULIVERANGEEVACUATE_H

namespace llvm {
class MachineFunction;
class MachineLoopInfo;
} // namespace llvm

namespace zgpu {

/// Computes values later where a function needs a few registers too many for another wave. The
/// function is in SSA form, and Pressure is the highest in it. Returns whether the wave was won;
/// otherwise nothing has changed.
bool runLiveRangeEvacuation(llvm::MachineFunction &MF, const llvm::MachineLoopInfo &Loops,
                            unsigned Pressure);

} // namespace zgpu

#endif
