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
// SchedGraphBuilder finds out what must come before what, and ClockedOrder orders the region.
//
// When the caller asks for a scenario or a direction, the region is ordered by rules instead: units
// are made of the graph (SchedUnits.cpp), SchedModes.cpp decides how to weigh them, and the loops
// of SchedLoops.cpp take the best ready one until none is left.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_SCHEDULING_ZGPUSCHEDULEDAG_H
#define ZGPU_BACKEND_SCHEDULING_ZGPUSCHEDULEDAG_H

#include "Backend/Scheduling/ClockedOrder.h"
#include "Backend/Scheduling/SchedUnit.h"
#include "Backend/Scheduling/ZGPUGraphColoring.h"
#include "Backend/Scheduling/ZGPUReadyQueue.h"
#include "Backend/Scheduling/ZGPUSchedMode.h"
#include "llvm/CodeGen/MachineFunction.h"

namespace llvm {
class MachineLoopInfo;
}

namespace zgpu {

class SchedGraphBuilder;
class ZGPUGrouping;
class ZGPUInstrInfo;
class ZGPUTargetMachine;
struct CompileOptions;

/// What the units of a region are. The loops count some of these down.
struct RegionStats {
  unsigned NumClassified = 0; ///< instructions
  unsigned NumTexNodes = 0;   ///< textures, and loads from memory where those count as such
  unsigned TexNodesSeen = 0;  ///< the same, not counted down
  unsigned TexWeight = 0;
  unsigned NumHighLongSync = 0, HighLongSyncWeight = 0; ///< long-latency units before a kill
  unsigned NumLoadStores = 0, NumLocalLoadStores = 0;
  unsigned NumStores = 0;
  unsigned NumEFU = 0;
  unsigned NumLongSync = 0;  ///< accesses to textures and memory
  unsigned NumCombine34 = 0; ///< vectors of three and four
  unsigned NumGroups = 0;    ///< of long-latency units, one more than wait for one another
  unsigned NumInterp = 0;
  unsigned MaxLongLatencyPreds = 0; ///< units of the transcendental unit in a row
  unsigned MaxLiveRegs = 0;         ///< that the region reads, for kernels
  unsigned SumLatency = 0, SumRegDefs = 0;
  bool HasTreeTraversal = false;
  bool HasIMGhof = false;
};

class ZGPUScheduleDAG {
public:
  using MachineInstr = llvm::MachineInstr;
  using MachineBasicBlock = llvm::MachineBasicBlock;
  using Iterator = MachineBasicBlock::iterator;

  ZGPUScheduleDAG(llvm::MachineFunction &MF, unsigned WaveSizeMode, bool NoGroupSize,
                  unsigned GroupSize, bool IsPostRA);
  ~ZGPUScheduleDAG();
  /// Does the caller want a scenario or a direction, and with it the rules of the selectors?
  static bool isSelectorAsked(const CompileOptions &Opts);
  /// The last instruction of those that bring values into a block, or null.
  static const MachineInstr *findLastOfPrologue(const MachineBasicBlock &MBB);

  /// Comes first before register allocation, with all blocks in the order in which they will be
  /// scheduled.
  void measurePressure(llvm::ArrayRef<MachineBasicBlock *> Order,
                       const llvm::MachineLoopInfo &Loops);
  /// Before register allocation a block's successors must have come before it, where possible.
  void scheduleBlock(MachineBasicBlock &MBB, bool IsInLoop);

  /// Registers that MI defines, without constants.
  unsigned countDefRegs(const MachineInstr &MI) const;

  //===--- The function ---------------------------------------------------===//

  llvm::MachineFunction &MF;
  llvm::MachineRegisterInfo &MRI;
  const ZGPUTargetMachine &TM;
  const ZGPUInstrInfo &TII;
  const bool IsPostRA;
  unsigned GroupSize; ///< of textures, as it was given
  bool IsUnified = false;
  /// In full registers, before allocation: the highest ones, that of blocks by their number.
  unsigned FunctionPeakPressure = 0;
  std::vector<unsigned> BlockPressure;
  unsigned NumHighPressureBlocks = 0;
  unsigned StoresSeen = 0; ///< in all regions so far
  bool HasRelAddr = false;

  //===--- The region -----------------------------------------------------===//

  MachineBasicBlock *BB = nullptr;
  Iterator RegionBegin, RegionEnd;
  unsigned NumBlockInstrs = 0, NumBlockAccesses = 0; ///< accesses to textures and memory
  SchedGraph Graph;
  std::vector<SchedUnit> SUnits;     ///< from the region's end upwards
  SchedUnit EntrySU, ExitSU;         ///< define what comes in, read what is live behind the region
  std::vector<SchedUnit *> Sequence; ///< in the order of scheduling: from below, the last one first
  RegionStats Stats;
  ZGPUSchedMode Mode;
  ZGPUReadyQueue Queue;
  ZGPUGraphColoring Coloring;
  /// Orders the regions, unless the caller wants a scenario or a direction.
  std::unique_ptr<ClockedOrder> Clock;
  ClockedOrder::RegCount RegBudget; ///< registers that cost no wave
  /// Brackets around samples. They come with their unit, and go again after an alarm.
  std::vector<MachineInstr *> FakeInstrs;
  bool HighFootprintAlarm = false;
  bool InLoop = false; ///< the block

  // Known regions whose groups of long-latency instructions cost more than they bring, and those
  // whose groups are better ordered by the registers that they need.
  bool losesByGroups() const;
  bool gainsByOrderOfPressure() const;

private:
  // Blocks and regions: ZGPUScheduleDAG.cpp.
  bool keepsPlace(const MachineInstr &MI) const;
  bool movesToOutput(const MachineInstr &MI) const;
  void scheduleFromBelow();
  void scheduleRegion();
  void prepareQueue();
  void place(MachineInstr &MI);
  void emitSchedule();

  bool tracksRegs() const { return !IsPostRA && (Clock || Mode.BottomUp); }

  // What the selectors compare: SchedUnits.cpp.
  void makeUnits();
  void addEdge(SchedUnit &Unit, SchedUnit &Below, const SchedEdge &Edge);
  void addLiveIns();
  void describe(SchedUnit &Unit, const SchedNode &Node) const;
  void count(const SchedUnit &Unit);
  void measureLiveRegs();
  void findConsumers();
  void numberChains();
  void startGroups();
  void colourWindows();

  // How to schedule a region: SchedModes.cpp.
  void initRegionMode();
  void refineRegionMode();
  void selectScenario();
  void chooseBudget();
  unsigned getBlockBudget() const;
  static bool isGeometryStage(unsigned Stage);
  bool wantsMoreWaves() const;
  bool groupsLongSync() const;
  bool isHighPressureBlock() const;
  unsigned chooseScenario() const;
  bool isTexturePressured() const;

  // What single shaders need: KnownRegions.cpp.
  bool gainsBy(bool ZGPUSchedMode::*Switch) const;
  bool losesByMergedGroups() const;
  bool wantsSeveralGroups() const;

  // The order: SchedLoops.cpp.
  void runBottomUp();
  void runTopDown();
  void makeReady(SchedUnit &Unit);
  void releasePred(SchedUnit &Unit, const llvm::SDep &Edge);
  void releaseSucc(SchedUnit &Unit, const llvm::SDep &Edge);
  void updateGroupWindow();
  void countScheduled(SchedUnit &Unit);
  static bool isLoadOf(const SchedUnit &Unit, unsigned Opcode);

  llvm::SmallPtrSet<const MachineBasicBlock *, 8> PreambleBlocks;
  /// On some chips nothing may stand between a write of a0 and its readers that came from
  /// elsewhere.
  bool KeepsLockRegions = false;
  bool PassesBarriers = false; ///< arithmetic, not memory; the selectors expect no barriers
  bool IsFootprintDecided = false, HasFootprintLimit = false;
  std::unique_ptr<SchedGraphBuilder> Builder;
  std::unique_ptr<ZGPUGrouping> Grouping; ///< for the selectors
  std::vector<unsigned> Order;            ///< nodes of the graph
};

} // namespace zgpu

#endif
