//===- ZGPUFenceInsertion.h - Cuts long blocks into regions ---------------===//
//
// In a long block, usually an unrolled loop, the scheduler could pile up values until the shader
// loses a wave. UNROLL_FENCE instructions keep it from that: they end its regions. They go where
// the register pressure is low between two peaks that wouldn't fit together.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_SCHEDULING_ONREQUEST_ZGPUFENCEINSERTION_H
#define ZGPU_BACKEND_SCHEDULING_ONREQUEST_ZGPUFENCEINSERTION_H

#include "llvm/ADT/ArrayRef.h"
#include "llvm/ADT/DenseMap.h"

namespace llvm {
class MachineBasicBlock;
class MachineInstr;
} // namespace llvm

namespace zgpu {

class ZGPUTargetMachine;

class ZGPUFenceInsertion {
public:
  using PressureMap = llvm::DenseMap<const llvm::MachineInstr *, unsigned>;
  /// A peak of a pressure curve, and the valley behind it; 0 when it has none.
  using PeakAndValley = std::pair<unsigned, unsigned>;

  /// Pressures in full registers: the function's highest one, and that at each instruction.
  void init(unsigned Function, PressureMap Instrs) {
    FunctionPressure = Function;
    InstrPressure = std::move(Instrs);
  }
  /// Cuts a block without markers where that saves registers.
  void run(llvm::MachineBasicBlock &MBB) const;

  /// Is the block worth a look at its pressure?
  static bool isFenceCandidateBlock(const llvm::MachineBasicBlock &MBB);
  void insertFences(llvm::MachineBasicBlock &MBB) const;
  /// Cuts a block with many samples wherever a while passes without one.
  static void insertTextureFences(llvm::MachineBasicBlock &MBB);

  static std::vector<PeakAndValley> findPressurePeaks(llvm::ArrayRef<unsigned> Curve);

private:
  /// Places in a block with this pressure at its instructions, in ascending order.
  std::vector<unsigned> choosePlaces(const ZGPUTargetMachine &TM,
                                     llvm::ArrayRef<unsigned> Pressure) const;
  std::vector<unsigned> getEvenPlaces(unsigned Size) const;

  unsigned FunctionPressure = 0;
  PressureMap InstrPressure;
};

} // namespace zgpu

#endif
