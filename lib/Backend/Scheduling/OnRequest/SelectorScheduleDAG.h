//===- SelectorScheduleDAG.h - Orders a region by rules -------------------===//
//
// Runs only when a caller asks for a scenario, a direction or a group size; see README.md. Units
// are made of the region's graph (SchedUnits.cpp), SchedModes.cpp decides how to weigh them, and
// the loops of SchedLoops.cpp take the best ready one until none is left.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_SCHEDULING_ONREQUEST_SELECTORSCHEDULEDAG_H
#define ZGPU_BACKEND_SCHEDULING_ONREQUEST_SELECTORSCHEDULEDAG_H

#include "Backend/Scheduling/OnRequest/SchedUnit.h"
#include "Backend/Scheduling/OnRequest/ZGPUGraphColoring.h"
#include "Backend/Scheduling/OnRequest/ZGPUReadyQueue.h"
#include "Backend/Scheduling/OnRequest/ZGPUSchedMode.h"
#include "Backend/Scheduling/ZGPUScheduleDAG.h"

namespace zgpu {

class ZGPUGrouping;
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

/// Does the caller want a scenario or a direction, and with it the rules of the selectors?
bool isSelectorAsked(const CompileOptions &Opts);

class SelectorScheduleDAG final : public ZGPUScheduleDAG {
public:
  /// Textures come in groups of GroupSize; NoGroupSize: nobody asked for that.
  SelectorScheduleDAG(llvm::MachineFunction &MF, unsigned WaveSizeMode, bool NoGroupSize,
                      unsigned GroupSize, bool IsPostRA);
  ~SelectorScheduleDAG() override;
  /// Without loop information, a branch to a block that comes later in Order closes a loop.
  void findLoops(llvm::ArrayRef<MachineBasicBlock *> Order, const llvm::MachineLoopInfo *Loops);
  void scheduleBlock(MachineBasicBlock &MBB) override;

  /// Registers that MI defines, without constants.
  unsigned countDefRegs(const MachineInstr &MI) const;

  //===--- The function ---------------------------------------------------===//

  unsigned GroupSize; ///< of textures, as it was given
  bool IsUnified = false;
  unsigned StoresSeen = 0; ///< in all regions so far
  bool HasRelAddr = false;

  //===--- The region -----------------------------------------------------===//

  unsigned NumBlockAccesses = 0;     ///< to textures and memory
  std::vector<SchedUnit> SUnits;     ///< from the region's end upwards
  SchedUnit EntrySU, ExitSU;         ///< define what comes in, read what is live behind the region
  std::vector<SchedUnit *> Sequence; ///< in the order of scheduling: from below, the last one first
  RegionStats Stats;
  ZGPUSchedMode Mode;
  ZGPUReadyQueue Queue;
  ZGPUGraphColoring Coloring;
  /// Brackets around samples. They come with their unit, and go again after an alarm.
  std::vector<MachineInstr *> FakeInstrs;
  bool HighFootprintAlarm = false;
  bool InLoop = false; ///< the block

  // Known regions whose groups of long-latency instructions cost more than they bring, and those
  // whose groups are better ordered by the registers that they need.
  bool losesByGroups() const;
  bool gainsByOrderOfPressure() const;

private:
  void orderRegion() override;
  void passBelow(const MachineInstr &MI) override;
  void prepareQueue();
  void emitSchedule();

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

  llvm::SmallPtrSet<const MachineBasicBlock *, 8> PreambleBlocks, LoopBlocks;
  bool IsFootprintDecided = false, HasFootprintLimit = false;
  std::unique_ptr<ZGPUGrouping> Grouping;
};

/// What the selectors want of a function: samples that can share a1, and regions that are short
/// enough for them.
void prepareForSelectors(llvm::MachineFunction &MF, const llvm::MachineLoopInfo &Loops);

} // namespace zgpu

#endif
