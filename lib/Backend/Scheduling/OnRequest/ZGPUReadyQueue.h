//===- ZGPUReadyQueue.h - Units that can be scheduled now -----------------===//
//
// The loops (SchedLoops.cpp) push a unit when it becomes ready and pop the best one. Everything by
// which the selectors judge a unit is here: live registers, the group of long-latency units that is
// being issued, what waits for what. The region driver and the loops keep the counters.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_SCHEDULING_ONREQUEST_ZGPUREADYQUEUE_H
#define ZGPU_BACKEND_SCHEDULING_ONREQUEST_ZGPUREADYQUEUE_H

#include "Backend/Scheduling/LiveVRegs.h"
#include "Backend/Scheduling/OnRequest/ListSchedulingSelector.h"
#include "Backend/Scheduling/OnRequest/SchedUnit.h"
#include "Backend/Scheduling/OnRequest/ZGPUSchedMode.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/DenseSet.h"
#include <map>

namespace zgpu {

class ZGPUTargetMachine;

/// What a unit may have to keep its order with. A unit's colour in a window is 1 + the number of
/// the nearest unit of that kind at or below it, 0 when there is none.
enum SyncWindow : unsigned { SyWindow, SsWindow, KillWindow, InterpolationWindow, A0Window };
constexpr unsigned NumSyncWindows = 5;

struct ZGPUReadyQueue {
  ZGPUReadyQueue(const llvm::MachineFunction &MF, LiveVRegs &Live, unsigned WaveSizeMode,
                 bool IsPostRA, bool NoGroupSize, unsigned GroupSize);
  ~ZGPUReadyQueue();

  //===--- Called by the loops --------------------------------------------===//

  /// Mode and the live registers must be set. Keeps a pointer to the units.
  void startRegion(std::vector<SchedUnit> &Units);
  bool empty() const { return Available.empty(); }
  void push(SchedUnit &Unit);
  /// The best unit; null when none is ready.
  SchedUnit *pop();
  /// Bookkeeping for a unit that has been scheduled, in either direction.
  void noteScheduled(SchedUnit &Unit);

  //===--- Registers ------------------------------------------------------===//

  /// Registers that are freed minus registers that become live when a ready unit is scheduled from
  /// below.
  int regGain(const SchedUnit &Unit) const { return toGain(Unit.FullGain, Unit.HalfGain); }
  /// Schedules the unit from below: the live registers and the footprint change.
  void applyBottomUp(const SchedUnit &Unit);
  /// The same for an instruction without a unit. The footprint stays as it is.
  void applyBottomUp(const llvm::MachineInstr &MI);
  void updateFootprint();
  /// At the end of a region that was scheduled from below.
  void finishRegionLiveAges();
  /// What scheduling the unit and those that it depends on would free.
  int gainWithPreds(const SchedUnit &Unit);
  /// What scheduling all ready long-latency units would free; INT_MIN when they are several groups.
  int syncQueueGroupGain();
  /// Cost, and what the other ready textures that read the same texture would free.
  int texIdGroupCost(const SchedUnit &Unit, int Cost);

  /// Estimates how many halves it takes to compute each unit, for blocks with a budget.
  void startRegNeeds();
  void updateRegNeeds(const SchedUnit &Scheduled);
  unsigned getRegNeed(const SchedUnit &Unit) const {
    return RegNeeds.empty() ? 0 : RegNeeds[Unit.NodeNum];
  }

  void noteScheduledTopDown(SchedUnit &Unit);
  /// Live registers once a ready unit is scheduled from above.
  unsigned projectedLiveTopDown(SchedUnit &Unit);

  //===--- Asked by the selectors -----------------------------------------===//

  unsigned syncQueueSize() const { return GroupedLongSync ? ReadyLongSyncSlots : SyncQueue.size(); }
  bool syncQueueAllTextures() const;
  bool syncQueueAllHaveA1() const;
  /// Can the unit wait until its only reader is about to need it?
  bool isIdleCopy(SchedUnit &Unit, bool CheckLatency) const;
  /// Should B go before A as far as the units of a window are concerned?
  bool compareSyncWindow(const SchedUnit &A, const SchedUnit &B, SyncWindow Window);
  unsigned getColour(const SchedUnit &Unit, SyncWindow Window) const {
    const std::vector<unsigned> &Colours = SyncColours[Window];
    return Unit.NodeNum < Colours.size() ? Colours[Unit.NodeNum] : 0;
  }

  //===--- The function ---------------------------------------------------===//

  const llvm::MachineFunction &MF;
  const ZGPUTargetMachine &TargetMachine;
  const llvm::MachineRegisterInfo &RegInfo;
  const unsigned WaveSizeMode;
  const bool IsPostRA;
  const bool NoGroupSize; ///< nobody asked for a group size
  unsigned GroupSize;
  unsigned NumBlocks;
  unsigned PerFiberLimit; ///< the function's most waves
  std::unique_ptr<ZGPUListSchedulingSelector> Selector;

  //===--- The region -----------------------------------------------------===//

  std::vector<SchedUnit> *SUnits = nullptr; ///< null between regions
  const ZGPUSchedMode *Mode = nullptr;
  std::vector<SchedUnit *> Available;
  std::vector<SchedUnit *> SyncQueue; ///< ready long-latency units; those that free registers first

  bool InPreamble = false, MarkedBlock = false;
  bool HasTreeTraversal = false;
  bool ForceGrouping = false;
  bool GroupedLongSync = false;  ///< long-latency units were grouped: the queue counts slots
  bool Feature218Active = false; ///< the chip merges groups, and this region gains by it

  unsigned PickCycle = 0; ///< the loop's cycle
  SchedUnit *LastPicked = nullptr, *CriticalUnit = nullptr;
  bool SelectorScratch = false;  ///< cleared at every pop
  bool AfterMemoryReady = false; ///< some ready unit has AfterGlobalMemory
  bool InterpSeen = false;
  bool KillNodeSeen = false;  ///< from below: a unit with BeforeKill was scheduled
  bool A0ReadPending = false; ///< from below: a reader of a0 was scheduled, its writer wasn't

  //===--- Groups of long-latency units -----------------------------------===//

  int LastTexId = Unknown, LastTexA1 = Unknown, LastOffsetBase = Unknown;
  unsigned TexGroupCountdown = 0; ///< room in the group that is being issued
  int SsCountdown = 0;
  unsigned StoreRun = 0, TexRun = 0, RunWeight = 0;
  unsigned ReadyLongSyncWeight = 0, ReadyLongSyncSlots = 0, ReadySsProducers = 0;
  unsigned ReadyFLOADl = 0, ReadyHILOADg64 = 0;
  bool FLOADlPending = false, HILOADg64Pending = false;
  unsigned RemainingLongSyncWeight = 0, UngroupedLongSyncWeight = 0;
  unsigned LongSyncSplitSize = 0, GroupWindow = 0, EfuLeft = 0;
  unsigned NumGroupsSeen = 0, NumGroups = 0, CurrentGroup = 0;
  bool GroupAllReady = false;
  /// By group: members that aren't ready, that aren't scheduled. Empty when there is one group.
  std::vector<unsigned> GroupWaiting, GroupPending;
  unsigned CurrentOwner = 0;

  //===--- Latencies ------------------------------------------------------===//

  unsigned RemainingLatency = 0, ReadyLatency = 0, RemainingRegDefs = 0;
  unsigned PendingSyConsumers = 0, NumInterp = 0;
  unsigned PendingA0Readers = 0, A0Colour = 0;
  enum A0ReaderKinds : unsigned { A0ReaderWaitsForSy = 1, A0ReaderWaitsForSs = 2 };
  unsigned PendingA0Kinds = 0;                                ///< A0ReaderKinds
  llvm::SmallDenseSet<unsigned> SyConsumerSet, SsConsumerSet; ///< unit numbers
  /// By window: each unit's colour, by unit number, and how many ready units have a colour.
  std::vector<unsigned> SyncColours[NumSyncWindows];
  std::map<unsigned, unsigned> SyncColourCounts[NumSyncWindows];
  llvm::DenseMap<uint64_t, bool> ReachMemo;

  //===--- Footprint ------------------------------------------------------===//

  LiveVRegs &Live;           ///< from below
  unsigned CurFootprint = 0; ///< of the live registers
  unsigned CurFootprintPacked = 0;
  unsigned MaxFootprint = 0, PeakFootprint = 0;
  unsigned FreeRegs = ~0u >> 1; ///< registers that the function may use without losing waves
  unsigned LongLivedRegs = 0;
  std::vector<unsigned> VRegUses; ///< from above: unscheduled uses, by virtual register
  unsigned LiveRegs = 0, LiveSpecialRegs = 0, MaxLiveRegs = 0;

private:
  /// Registers that some instructions free and make live, each counted once.
  struct RegEffect {
    int FreedFull = 0, FreedHalf = 0, NewFull = 0, NewHalf = 0;
  };
  /// A ready unit whose gain grows by one when a register becomes live.
  struct Waiter {
    SchedUnit *Unit;
    unsigned Next; ///< 1 + index, 0 at the end
    llvm::Register Reg;
  };

  int toGain(int Full, int Half) const;
  int toGain(const RegEffect &Effect) const;
  void addEffect(RegEffect &Effect, const SchedUnit &Unit);
  unsigned computeRegNeed(const SchedUnit &Unit);
  void startCounting();
  bool isFirstUse(llvm::Register Reg);
  void makeLive(llvm::Register Reg);
  void startGain(SchedUnit &Unit);
  bool isSpecialReg(llvm::Register Reg) const;
  bool isColourReachable(unsigned From, unsigned To, SyncWindow Window);
  unsigned getUrgency(SchedUnit &Unit) const {
    return Mode->BottomUp ? Unit.getDepth() : Unit.getHeight();
  }
  void makeAvailable(SchedUnit &Unit);
  void refillAvailable();
  void notePicked(SchedUnit &Unit);
  void noteAccessPicked(SchedUnit &Unit);
  void notePickedPostRA(SchedUnit &Unit, bool IsAccess);
  void releaseConsumers(llvm::SmallDenseSet<unsigned> &Consumers, const SchedUnit &Picked,
                        bool SchedUnit::*Flag, unsigned Shortest, unsigned Longest);

  std::vector<SchedUnit *>
      Backlog; ///< a heap of further ready units, the next in program order first
  std::vector<unsigned> FirstWaiter; ///< by virtual register, 1 + index in Waiters
  std::vector<Waiter> Waiters;
  std::vector<unsigned> CountedIn; ///< by virtual register, the last counting that met it
  unsigned Counting = 0;
  std::vector<unsigned> RegNeeds;                  ///< by unit number
  llvm::DenseMap<llvm::Register, unsigned> Makers; ///< the units that define the region's registers
  /// For how many regions in a row a register has been live.
  struct LiveAge {
    unsigned Regions = 0, LastRegion = 0;
  };
  std::vector<LiveAge> LiveAges;
  unsigned RegionNumber = 0;
};

} // namespace zgpu

#endif
