//===- ZGPUScheduleDAG.h - Orders the instructions of one function --------===//
//
// The scheduler pass makes one of these for each machine function, cuts the blocks into regions and
// has them scheduled one by one:
//
//   runRegion     builds the graph of the region, decides how to schedule it, and puts the units
//                 in order
//   emitSchedule  writes the order back
//
// The work is spread over files by what it is about: SchedGraph.cpp (units), RegisterDeps.cpp and
// MemoryOrder.cpp (edges), GraphAnnotations.cpp (who waits for whom), SchedRegion.cpp (the driver),
// SchedModes.cpp (ZGPUSchedMode) and SchedLoops.cpp (the two loops).
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_SCHEDULING_ZGPUSCHEDULEDAG_H
#define ZGPU_BACKEND_SCHEDULING_ZGPUSCHEDULEDAG_H

#include "Backend/Scheduling/SchedUnit.h"
#include "Backend/Scheduling/ZGPUReadyQueue.h"
#include "Backend/Scheduling/ZGPUSchedMode.h"
#include "llvm/CodeGen/MachineFunction.h"

namespace zgpu {

class ZGPUInstrInfo;
class ZGPUTargetMachine;

/// What the units of a region are. The loops count some of these down.
struct RegionStats {
  unsigned NumClassified = 0; ///< instructions
  unsigned NumTexNodes = 0;   ///< textures, and loads from memory where those count as such
  unsigned TexNodesSeen = 0;  ///< the same, not counted down
  unsigned TexWeight = 0;
  unsigned NumHighLongSync = 0, HighLongSyncWeight = 0; ///< long-latency units before a kill
  unsigned NumLoadStores = 0, NumLocalLoadStores = 0, NumGroupedLoadStores = 0;
  unsigned NumStores = 0;
  unsigned NumEFU = 0;
  unsigned NumLongSync = 0; ///< accesses to textures and memory
  unsigned NumInterp = 0;
  unsigned NumCombine34 = 0;
  unsigned MaxLongLatencyPreds = 0;
  unsigned MaxLiveRegs = 0;
  bool HasInlineAsm = false, HasTreeTraversal = false;
};

class ZGPUScheduleDAG {
public:
  using MachineInstr = llvm::MachineInstr;
  using MachineBasicBlock = llvm::MachineBasicBlock;
  using Iterator = MachineBasicBlock::iterator;

  ZGPUScheduleDAG(llvm::MachineFunction &MF, unsigned WaveSizeMode, bool NoGroupSize,
                  unsigned GroupSize, bool IsPostRA);
  ~ZGPUScheduleDAG();

  /// Before the first region of a block and behind its last one.
  void startBlock(MachineBasicBlock &MBB);
  void finishBlock();
  /// Puts the instructions from Begin up to End into an order. EndIndex: instructions before End.
  void runRegion(Iterator Begin, Iterator End, unsigned EndIndex);
  /// Writes the order of the last region into the block.
  void emitSchedule();

  //===--- For the graph's builders and the grouping ----------------------===//

  /// The unit's address stays valid until the region is done.
  SchedUnit &newSUnit(MachineInstr *MI);
  /// Says that Before must come before After.
  void addOrderDep(SchedUnit &Before, SchedUnit &After);
  /// Registers that MI defines, without constants.
  unsigned countDefRegs(const MachineInstr &MI) const;

  //===--- The function ---------------------------------------------------===//

  llvm::MachineFunction &MF;
  llvm::MachineRegisterInfo &MRI;
  ZGPUTargetMachine &TM;
  const ZGPUInstrInfo &TII;
  const bool IsPostRA;
  unsigned GroupSize; ///< of textures, as it was given
  bool IsUnified = false;
  bool EvacuationOrder = false; ///< successors are scheduled before their predecessors
  unsigned FunctionPeakPressure = 0, NumHighPressureBlocks = 0;
  unsigned StoresSeen = 0; ///< of all regions so far
  bool HasRelAddr = false; ///< something reads or writes a0

  //===--- The region -----------------------------------------------------===//

  MachineBasicBlock *BB = nullptr;
  Iterator RegionBegin, RegionEnd;
  std::vector<SchedUnit> SUnits;     ///< from the region's end upwards
  SchedUnit EntrySU, ExitSU;         ///< define what comes in, read what is live behind the region
  std::vector<SchedUnit *> Sequence; ///< in the order of scheduling: from below, the last one first
  RegionStats Stats;
  ZGPUSchedMode Mode;
  ZGPUReadyQueue Queue;
  bool HighFootprintAlarm = false;
  /// Brackets around samples. They come with their unit, and go again after an alarm.
  std::vector<MachineInstr *> FakeInstrs;
  bool InLoop = false; ///< the block
};

} // namespace zgpu

#endif
