//===- ZGPUReadyQueue.h - Units that can be scheduled now -----------------===//
//
// The loops (SchedLoops.cpp) push a unit when it becomes ready and pop the best one. Everything by
// which the selectors judge a unit is here: live registers, the group of long-latency units that is
// being issued, what waits for what. The region driver and the loops keep the counters.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_SCHEDULING_ZGPUREADYQUEUE_H
#define ZGPU_BACKEND_SCHEDULING_ZGPUREADYQUEUE_H

#include "Backend/Scheduling/ListSchedulingSelector.h"
#include "Backend/Scheduling/LiveVRegs.h"
#include "Backend/Scheduling/SchedUnit.h"
#include "Backend/Scheduling/ZGPUSchedMode.h"
#include "llvm/ADT/BitVector.h"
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
  ZGPUReadyQueue(const llvm::MachineFunction &MF, unsigned WaveSizeMode, bool IsPostRA,
                 bool NoGroupSize, unsigned GroupSize);
  ~ZGPUReadyQueue();

  //===--- Called by the loops --------------------------------------------===//

  bool empty() const { return Available.empty(); }
  void push(SchedUnit &Unit);
  /// The best unit; null when none is ready.
  SchedUnit *pop();
  void remove(SchedUnit &Unit);
  /// Bookkeeping for a unit that has been scheduled, in either direction.
  void noteScheduled(SchedUnit &Unit);

  //===--- Registers ------------------------------------------------------===//

  /// Registers that are freed minus registers that become live when the unit is scheduled from
  /// below. Update: it is, and the footprint changes.
  int regGain(SchedUnit &Unit, bool Update);
  int instrRegGain(const llvm::MachineInstr &MI, bool Update);
  void noteScheduledTopDown(SchedUnit &Unit);
  void updateFootprint();
  /// At the end of a region that was scheduled from below.
  void finishRegionLiveAges();

  //===--- The function ---------------------------------------------------===//

  ZGPUTargetMachine &TargetMachine;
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
  const std::vector<unsigned> *RegNeed = nullptr; ///< estimates by unit number, if there are any

  bool InPreamble = false, MarkedBlock = false;
  bool HasInlineAsm = false, HasTreeTraversal = false;
  bool ForceGrouping = false;
  bool GroupedLongSync = false; ///< long-latency units were grouped: the queue counts slots
  bool Feature218Active = false;

  unsigned PickCycle = 0; ///< the loop's cycle
  SchedUnit *LastPicked = nullptr, *LastSsProducer = nullptr, *CriticalUnit = nullptr;
  bool SelectorScratch = false; ///< cleared at every pop
  bool LastComparison = false;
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
  std::vector<llvm::BitVector> GroupWaiting, GroupPending; ///< by group: not ready, not scheduled
  unsigned CurrentOwner = 0;

  //===--- Latencies ------------------------------------------------------===//

  unsigned RemainingLatency = 0, ReadyLatency = 0, RemainingRegDefs = 0;
  unsigned PendingSyConsumers = 0, NumInterp = 0;
  unsigned PendingA0Readers = 0, A0Colour = 0;
  unsigned PendingA0Kinds = 0; ///< bit 0: a reader of a0 waits for (sy), bit 1: for (ss)
  llvm::DenseSet<unsigned> SyConsumerSet, SsConsumerSet; ///< unit numbers
  /// By window: each unit's colour, by unit number, and how many ready units have a colour.
  std::vector<unsigned> SyncColours[NumSyncWindows];
  std::map<unsigned, unsigned> SyncColourCounts[NumSyncWindows];
  llvm::DenseMap<uint64_t, bool> ReachMemo;

  //===--- Footprint ------------------------------------------------------===//

  LiveVRegs Live;              ///< from below
  unsigned CurFootprint = 0;   ///< of the live registers
  unsigned CurFootprintPacked = 0;
  unsigned MaxFootprint = 0, PeakFootprint = 0;
  unsigned SelLiveRegs = 0;
  unsigned LongLivedRegs = 0;
  std::vector<unsigned> VRegUses; ///< from above: unscheduled uses, by virtual register
  unsigned LiveRegs = 0, LiveSpecialRegs = 0, MaxLiveRegs = 0;
};

} // namespace zgpu

#endif
