//===- SchedLoops.cpp - Takes one ready unit after the other --------------===//
//
// Both loops count cycles: a unit can start when its operands are there, and the selectors see how
// long each ready unit would wait. They also keep the counters by which textures and loads are
// issued in groups (ZGPUReadyQueue.h).
//
//===----------------------------------------------------------------------===//

#include "Backend/Scheduling/OnRequest/SelectorScheduleDAG.h"
#include "Backend/Scheduling/SchedulerOptions.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"

using namespace llvm;

namespace zgpu {

/// A group that is nearly the last one takes what is left, instead of leaving a small one.
static bool isLastGroup(unsigned Weight, unsigned GroupSize) { return Weight + 1 < 2 * GroupSize; }

//===----------------------------------------------------------------------===//
// From below
//===----------------------------------------------------------------------===//

void SelectorScheduleDAG::releasePred(SchedUnit &Unit, const SDep &Edge) {
  SchedUnit &Pred = getUnit(Edge);
  // Counted by edge, not by unit: two edges between the same units lower both counters twice.
  --Pred.NumSuccsLeft;
  --Unit.NumPredsLeft;
  // The entry is a boundary and must not get into the queue.
  if (&Pred == &EntrySU)
    return;
  // Raised for each successor, before the test for readiness, so that the height ends as the
  // largest demand of them all. A successor at height 3 with a latency of 2 asks for 5.
  Pred.setHeightToAtLeast(Unit.getHeight() + Edge.getLatency());
  if (Pred.NumSuccsLeft)
    return;
  // Holds when no writer of A0 before this unit has another reader that still waits for its own
  // successors. Decided before makeReady, so the flag is set when the unit enters the queue.
  if (Pred.ReadsA0 && !Pred.A0ReadersReleased)
    Pred.A0ReadersReleased = none_of(Pred.Preds, [](const SDep &In) {
      return getUnit(In).WritesA0 && any_of(In.getSUnit()->Succs, [](const SDep &Out) {
               return getUnit(Out).ReadsA0 && Out.getSUnit()->NumSuccsLeft;
             });
    });
  makeReady(Pred);
}

void SelectorScheduleDAG::makeReady(SchedUnit &Unit) {
  // Both loops come through here. Bottom-up with component weights, global loads may count as
  // long-latency too; otherwise only what produces sy does.
  if (Mode.BottomUp && Mode.ComponentWeights ? Unit.isLongSync(Mode.GlobalLoadsLongSync)
                                             : Unit.SyProducer)
    Queue.ReadyLongSyncWeight += Unit.RegWeight;
  Queue.ReadySsProducers += Unit.SsProducer;
  Queue.push(Unit);
}

/// How many long-latency units may be issued together now.
void SelectorScheduleDAG::updateGroupWindow() {
  Queue.NumGroupsSeen = Queue.NumGroups;
  Queue.GroupAllReady = true;
  Queue.EfuLeft = Stats.NumEFU;
  // In unified mode the kill divides the weight. With a total of 40, of which 8 are high, 32 count
  // until a unit before the kill was taken, and 8 from then on.
  unsigned Weight = Stats.TexWeight;
  if (Mode.Unified)
    Weight = Queue.KillNodeSeen ? Stats.HighLongSyncWeight : Weight - Stats.HighLongSyncWeight;
  unsigned Window = Weight;
  // Rounded up, so that the groups together hold everything, but never less than one full group:
  // 30 in 4 groups gives 8, which a TexGroupSize of 16 lifts to 16.
  if (Mode.Unified && Queue.NumGroups >= 2)
    Window = std::max((Weight + Queue.NumGroups - 1) / Queue.NumGroups, Mode.TexGroupSize);
  // Replaces the window from above instead of narrowing it.
  if (Mode.GroupLongSyncChains)
    Window = std::min(Queue.LongSyncSplitSize, Weight);
  Queue.RemainingLongSyncWeight = Weight;

  if (Queue.CurrentGroup < Queue.GroupPending.size()) {
    constexpr unsigned ComponentsOfUnit = 4;
    Queue.GroupAllReady = !Queue.GroupWaiting[Queue.CurrentGroup];
    const unsigned Pending = ComponentsOfUnit * Queue.GroupPending[Queue.CurrentGroup];
    // Before the last group, ungrouped units may fill up the window as far as the split size. The
    // max below then makes sure that the group itself fits: with a split size of 16, 10 ungrouped
    // and 5 pending units, 16 becomes 20.
    if (Queue.CurrentGroup + 1 != Queue.GroupPending.size())
      Window = std::min(Queue.LongSyncSplitSize, Queue.UngroupedLongSyncWeight + Pending);
    Window = std::max(Window, Pending);
  }
  Queue.GroupWindow = Window;
}

/// Counts down what the region still has.
void SelectorScheduleDAG::countScheduled(SchedUnit &Unit) {
  Stats.NumEFU -= Unit.IsEFU && Stats.NumEFU;
  if (Unit.IsTexture || Unit.IsGlobalLoad || (!Mode.Unified && Unit.IsLoadStore))
    if (Queue.TexGroupCountdown + 1 == Mode.TexGroupSize)
      Queue.TexGroupCountdown = GroupSize - 1;
  if (Unit.IsInterpolation)
    Mode.PendingInterpolation = false;
  if (!Unit.isLongSync(Mode.GlobalLoadsLongSync))
    return;

  // The weights are unsigned, so they stop at 0 instead of wrapping around when a unit weighs more
  // than what is left.
  auto Lower = [&](unsigned &Weight) { Weight -= std::min<unsigned>(Weight, Unit.RegWeight); };
  Stats.NumTexNodes -= Stats.NumTexNodes != 0;
  Lower(Stats.TexWeight);
  Lower(Queue.RemainingLongSyncWeight);
  if (Unit.isScheduleHigh) {
    Stats.NumHighLongSync -= Stats.NumHighLongSync != 0;
    Lower(Stats.HighLongSyncWeight);
  }
  // GroupPending counts units while the ungrouped rest is a weight, which is why updateGroupWindow
  // multiplies the former by four.
  if (!Queue.GroupPending.empty()) {
    if (Unit.GroupRoot || Unit.GroupMember)
      --Queue.GroupPending[Unit.NodeQueueId];
    else
      Lower(Queue.UngroupedLongSyncWeight);
  }
  // In unified mode this is the weight on the current side of the kill, as updateGroupWindow set
  // it before the pick, less this unit.
  unsigned Left = Mode.Unified ? Queue.RemainingLongSyncWeight : Stats.TexWeight;
  if (!Stats.TexWeight)
    Queue.TexGroupCountdown = 0;
  else if (Queue.TexGroupCountdown == Mode.TexGroupSize && isLastGroup(Left, Mode.TexGroupSize))
    Queue.TexGroupCountdown = Left;
}

void SelectorScheduleDAG::runBottomUp() {
  constexpr unsigned HighFootprint = 65;
  Queue.LastPicked = nullptr;
  Queue.CurrentGroup = 0;
  Queue.KillNodeSeen = Queue.A0ReadPending = false;
  Queue.startRegNeeds();
  ExitSU.isScheduled = true;
  // Units that only the exit reads become ready here. The next loop takes those without any
  // successor, so no unit is pushed twice.
  for (const SDep &Edge : ExitSU.Preds)
    releasePred(ExitSU, Edge);
  for (SchedUnit &Unit : SUnits)
    if (Unit.Succs.empty() && !Unit.isCommutable)
      makeReady(Unit);

  unsigned Cycle = 0;
  while (!Queue.empty()) {
    // Stays set once the footprint has reached the limit, even if it falls again.
    HighFootprintAlarm |= Queue.MaxFootprint >= HighFootprint;
    updateGroupWindow();
    Queue.PickCycle = Cycle;
    SchedUnit &Unit = *Queue.pop();
    Coloring.noteScheduled(Unit);

    // With tight registers in unified mode, only moves and ALU units move the clock up to their
    // height. For the others the wait is accepted and not counted.
    if (!IsUnified || !Mode.TightRegisters || Unit.IsMovOrALU)
      Cycle = std::max(Cycle, Unit.getHeight());
    else if (!Cycle && !Unit.getHeight() && Unit.WritesPredicate)
      Cycle = 7; // until a branch can read it
    // Must come before the edges are released, as the heights of the operands build on it. A unit
    // of height 7 that is taken in cycle 10 passes on 10.
    Unit.setHeightToAtLeast(Cycle);
    Unit.isScheduled = true;
    Sequence.push_back(&Unit);
    for (const SDep &Edge : Unit.Preds)
      releasePred(Unit, Edge);
    Queue.noteScheduled(Unit);
    Queue.KillNodeSeen |= Unit.BeforeKill;
    Cycle += Unit.Latency;

    // The order matters: computeRegNeed treats live registers as free, so what this unit reads
    // must be live before the needs are updated. CurFootprint is brought up to date here as well,
    // for the two lines that read it.
    Queue.applyBottomUp(Unit);
    Queue.updateRegNeeds(Unit);
    Unit.ProjectedLive = Queue.CurFootprint;
    Queue.MaxFootprint = std::max(Queue.MaxFootprint, Queue.CurFootprint);
    countScheduled(Unit);
  }
  if (!Queue.NoGroupSize)
    Queue.GroupWindow = Mode.TexGroupSize;
  // At this point Live holds what is live at the top of the region, and that is what the ages are
  // counted for.
  Queue.finishRegionLiveAges();
}

//===----------------------------------------------------------------------===//
// From above
//===----------------------------------------------------------------------===//

void SelectorScheduleDAG::releaseSucc(SchedUnit &Unit, const SDep &Edge) {
  SchedUnit &Succ = getUnit(Edge);
  --Unit.NumSuccsLeft;
  --Succ.NumPredsLeft;
  if (&Succ == &ExitSU)
    return;
  // Long waits are for everything that is on its way, so nobody gains by coming a little later.
  unsigned Latency = Edge.getLatency();
  if (IsPostRA && SchedulerOption::PostSchedAdjustLatency &&
      (Latency == SyHazardLatency || Latency == SsHazardLatency))
    Latency = 0;
  Succ.setDepthToAtLeast(Unit.getDepth() + Latency);
  // Set by any operand, not just the last one, hence before the return.
  if (Unit.SyProducer && Edge.getKind() == SDep::Data && Edge.getReg())
    Succ.AfterGlobalMemory = true;
  if (Succ.NumPredsLeft)
    return;
  makeReady(Succ);
  // Only the loop from above counts these two loads. runTopDown takes them off again when they are
  // scheduled.
  Queue.ReadyFLOADl += isLoadOf(Succ, ZGPU::FLOADl);
  Queue.ReadyHILOADg64 += isLoadOf(Succ, ZGPU::HILOADg64);
}

bool SelectorScheduleDAG::isLoadOf(const SchedUnit &Unit, unsigned Opcode) {
  return Unit.IsLoadStore && Unit.getInstr()->getOpcode() == Opcode;
}

void SelectorScheduleDAG::runTopDown() {
  EntrySU.isScheduled = true;
  for (const SDep &Edge : EntrySU.Succs)
    releaseSucc(EntrySU, Edge);
  // The entry's edges start the use counts of registers that come from above. Without them, the
  // first reader would count down from 0 and wrap around.
  Queue.noteScheduledTopDown(EntrySU);
  for (SchedUnit &Unit : SUnits)
    if (Unit.Preds.empty() && !Unit.isCommutable)
      makeReady(Unit);
  const bool CountsTextures = Queue.ForceGrouping || Mode.HeavyTexRegion;
  // With a group size of 4, a weight of 6 is taken at once, while 7 begins with a group of 4.
  if (CountsTextures)
    Queue.TexGroupCountdown =
        isLastGroup(Stats.TexWeight, Mode.TexGroupSize) ? Stats.TexWeight : Mode.TexGroupSize;
  Queue.RemainingLongSyncWeight = Stats.TexWeight;

  unsigned Cycle = 0;
  while (!Queue.empty()) {
    Queue.PickCycle = Cycle;
    SchedUnit &Unit = *Queue.pop();
    Cycle = std::max(Cycle, Unit.getDepth());
    Unit.setDepthToAtLeast(Cycle);
    Unit.isScheduled = true;
    Sequence.push_back(&Unit);
    for (const SDep &Edge : Unit.Succs)
      releaseSucc(Unit, Edge);
    Queue.noteScheduledTopDown(Unit);
    Cycle += Unit.Latency;

    if ((Unit.IsTexture || Unit.IsLoadStore) && Queue.TexGroupCountdown + 1 == Mode.TexGroupSize)
      Queue.TexGroupCountdown = GroupSize - 1;
    if (CountsTextures && Unit.IsTexture) {
      Stats.TexWeight -= std::min<unsigned>(Stats.TexWeight, Unit.RegWeight);
      Queue.RemainingLongSyncWeight = Stats.TexWeight;
      Stats.NumTexNodes -= Stats.NumTexNodes != 0;
      // Tested first, so that a group that was begun ends with the last texture, wherever its
      // countdown stands.
      if (!Stats.TexWeight)
        Queue.TexGroupCountdown = 0;
      else if (Queue.TexGroupCountdown == Mode.TexGroupSize &&
               isLastGroup(Stats.TexWeight, Mode.TexGroupSize))
        Queue.TexGroupCountdown = Stats.TexWeight;
    }
    // The test for nonzero keeps the counter from wrapping. Pending is cleared only when the last
    // ready load of this kind is taken.
    if (isLoadOf(Unit, ZGPU::FLOADl) && Queue.ReadyFLOADl && !--Queue.ReadyFLOADl)
      Queue.FLOADlPending = false;
    if (isLoadOf(Unit, ZGPU::HILOADg64) && Queue.ReadyHILOADg64 && !--Queue.ReadyHILOADg64)
      Queue.HILOADg64Pending = false;
  }
}

} // namespace zgpu
