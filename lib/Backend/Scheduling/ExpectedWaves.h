//===- ExpectedWaves.h - How many waves will run the function? ------------===//

#ifndef ZGPU_BACKEND_SCHEDULING_EXPECTEDWAVES_H
#define ZGPU_BACKEND_SCHEDULING_EXPECTEDWAVES_H

namespace llvm {
class MachineFunction;
class MachineLoopInfo;
} // namespace llvm

namespace zgpu {

/// Waves fill each other's waits. So many do that for this function even when textures are slow;
/// more of them bring nothing, and their registers are worth more to the order of instructions.
unsigned getNeededWaves(const llvm::MachineFunction &MF, const llvm::MachineLoopInfo &Loops);
/// The waves that fit when so many full registers are alive at a time.
unsigned getWavesForPressure(const llvm::MachineFunction &MF, unsigned Pressure);
/// The same, as far as they are needed.
unsigned getUsefulWaves(const llvm::MachineFunction &MF, const llvm::MachineLoopInfo &Loops,
                        unsigned Pressure);

} // namespace zgpu

#endif
