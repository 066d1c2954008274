//===- Passes.h - Waits, jump marks and the last repairs ------------------===//

#ifndef ZGPU_BACKEND_LATENCY_PASSES_H
#define ZGPU_BACKEND_LATENCY_PASSES_H

namespace llvm {
class FunctionPass;
class MachineInstr;
} // namespace llvm

namespace zgpu {

// In this order, on scheduled code with hardware registers.

/// Leaves out the barriers of work groups that are one wave; see WaveBarriers.cpp.
llvm::FunctionPass *createWaveBarriers();
/// Marks where fibers meet again, and gives branches a block's end of their own.
llvm::FunctionPass *createZGPUPreLatencyPass();
/// Puts NOPs and waits where the hardware needs time.
llvm::FunctionPass *createZGPULatencyHandler();
/// Predicates short branches and works around the faults of single chips.
llvm::FunctionPass *createZGPUPostLatencyPass();

/// Would the last pass make one instruction of these two if Next came right behind First?
bool canFormRepeat(const llvm::MachineInstr &First, const llvm::MachineInstr &Next);

} // namespace zgpu

#endif
