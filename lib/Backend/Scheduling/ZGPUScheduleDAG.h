//===- ZGPUScheduleDAG.h - Orders the instructions of one function --------===//
//
// The scheduler pass makes one of these for each machine function and hands it the blocks. Each is
// cut into regions at the instructions that keep their place:
//
//   %1 = LDCAii ...             %1 = LDCAii ...
//   %2 = FADDrr %1, ...         %3 = LDCAii ...
//   %3 = LDCAii ...        ->   %2 = FADDrr %1, ...
//   BAR                         BAR
//
// SchedGraphBuilder finds out what must come before what, and ClockedOrder orders the region. When
// the caller asks for a scenario or a direction, SelectorScheduleDAG orders it by rules instead.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_SCHEDULING_ZGPUSCHEDULEDAG_H
#define ZGPU_BACKEND_SCHEDULING_ZGPUSCHEDULEDAG_H

#include "Backend/Scheduling/ClockedOrder.h"
#include "Backend/Scheduling/LiveVRegs.h"
#include "Backend/Scheduling/SchedGraph.h"
#include "llvm/CodeGen/MachineFunction.h"

namespace llvm {
class MachineLoopInfo;
}

namespace zgpu {

class SchedGraphBuilder;
class ZGPUInstrInfo;
class ZGPUTargetMachine;

class ZGPUScheduleDAG {
public:
  using MachineInstr = llvm::MachineInstr;
  using MachineBasicBlock = llvm::MachineBasicBlock;
  using Iterator = MachineBasicBlock::iterator;

  ZGPUScheduleDAG(llvm::MachineFunction &MF, bool IsPostRA);
  virtual ~ZGPUScheduleDAG();
  /// The last instruction of those that bring values into a block, or null.
  static const MachineInstr *findLastOfPrologue(const MachineBasicBlock &MBB);

  /// Comes first before register allocation, with all blocks in the order in which they will be
  /// scheduled.
  void measurePressure(llvm::ArrayRef<MachineBasicBlock *> Order,
                       const llvm::MachineLoopInfo &Loops);
  /// Before register allocation a block's successors must have come before it, where possible.
  virtual void scheduleBlock(MachineBasicBlock &MBB);
  /// Are more values alive than all registers can hold?
  bool needsTooManyRegs() const { return FunctionPeakPressure > FreeRegs; }

  llvm::MachineFunction &MF;
  llvm::MachineRegisterInfo &MRI;
  const ZGPUTargetMachine &TM;
  const ZGPUInstrInfo &TII;
  const bool IsPostRA;
  /// In full registers, before allocation: the highest ones, that of blocks by their number.
  unsigned FunctionPeakPressure = 0;
  std::vector<unsigned> BlockPressure;
  unsigned NumHighPressureBlocks = 0;

  //===--- The region -----------------------------------------------------===//

  MachineBasicBlock *BB = nullptr;
  Iterator RegionBegin, RegionEnd;
  unsigned NumBlockInstrs = 0;
  SchedGraph Graph;

protected:
  /// Puts the region into its new order, with place.
  virtual void orderRegion();
  /// Passes an instruction that keeps its place, from below.
  virtual void passBelow(const MachineInstr &MI);
  void place(MachineInstr &MI);

  LiveVRegs Live; ///< from below
  bool TracksRegs;
  unsigned FreeRegs = ~0u >> 1; ///< registers that the function may use without losing waves

private:
  bool keepsPlace(const MachineInstr &MI) const;
  bool movesToOutput(const MachineInstr &MI) const;
  void scheduleRegion();

  ClockedOrder Clock;
  RegStore Registers; ///< that cost no wave
  /// On some chips nothing may stand between a write of a0 and its readers that came from
  /// elsewhere.
  const bool KeepsLockRegions;
  bool HasLockRegions = false; ///< does the block have anything that mustn't stand there?

protected:
  bool PassesBarriers; ///< arithmetic, not memory

private:
  std::unique_ptr<SchedGraphBuilder> Builder;
  std::vector<unsigned> Order; ///< nodes of the graph
};

} // namespace zgpu

#endif
