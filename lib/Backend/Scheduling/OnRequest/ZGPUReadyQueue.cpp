/*
 * Holds the units that are ready and hands out the best one, from above or from below, before or
 * behind register allocation. A pushed unit goes to Available, or to Backlog while Available is
 * full, and enters the totals only when it reaches Available. pop lets the selector compare the
 * available units, takes the winner out of the totals, brings the state of the texture and sync
 * groups up to date and then moves one unit over from Backlog. noteScheduled follows separately
 * for latencies, the critical unit and a0. startRegion has to come before the first push.
 */
#include "Backend/Scheduling/OnRequest/ZGPUReadyQueue.h"
#include "Backend/Scheduling/SchedulerOptions.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/ModuleQueries.h"

using namespace llvm;

namespace zgpu {

/// Units that are compared at each step. When more are ready, the next ones in program order count:
/// a block of a hundred thousand independent instructions must not take a hundred thousand
/// comparisons for each.
constexpr unsigned MostCompared = 32;

/// Results that take this long come from textures and memory, and that long from the transcendental
/// unit. Behind register allocation the graph's edges say so by their latency.
constexpr unsigned ShortestSyLatency = 23, SsLatency = 10;

ZGPUReadyQueue::ZGPUReadyQueue(const MachineFunction &MF, LiveVRegs &Live, unsigned WaveSizeMode,
                               bool IsPostRA, bool NoGroupSize, unsigned GroupSize)
    : MF(MF), TargetMachine(getTargetMachine(MF)), RegInfo(MF.getRegInfo()),
      WaveSizeMode(WaveSizeMode), IsPostRA(IsPostRA), NoGroupSize(NoGroupSize),
      GroupSize(GroupSize), NumBlocks(MF.size()),
      PerFiberLimit(MF.getInfo<ZGPUMachineFunctionInfo>()->MaxWaves), Live(Live) {
  TexGroupCountdown = GroupSize;
  // noteScheduled only ever adds to this flag, so a true from here counts as if an interpolation
  // had been scheduled already.
  InterpSeen = NumBlocks > 1 && !TargetMachine.getCompileOptions().OrderInterpolation &&
               !isForeignModule(MF.getFunction().getParent());
}

ZGPUReadyQueue::~ZGPUReadyQueue() = default;

//===----------------------------------------------------------------------===//
// Units come in
//===----------------------------------------------------------------------===//

/// A unit that stands for others counts by the place of the one that comes last in the program.
static unsigned getPlace(const SchedUnit &Unit) {
  return Unit.ProgramOrder == Unknown ? Unit.NodeNum : Unit.ProgramOrder;
}

// Selector must be set as well as Mode, since both are dereferenced here. The queue has to be
// drained before the next region, because both lists point into the old units.
void ZGPUReadyQueue::startRegion(std::vector<SchedUnit> &Units) {
  SUnits = &Units;
  LastPicked = nullptr;
  CurrentOwner = 0;
  assert(Available.empty() && Backlog.empty() && "units are left from the region before");
  // Only the slots that the last region used are zeroed, which costs less than clearing one for
  // every virtual register. It has to happen while Waiters still names them.
  for (const Waiter &W : Waiters)
    FirstWaiter[Register::virtReg2Index(W.Reg)] = 0;
  Waiters.clear();
  if (!IsPostRA && Mode->BottomUp)
    FirstWaiter.resize(RegInfo.getNumVirtRegs());
  Selector->startRegion();
}

// Backlog fills only while Available holds 32 units, and each pop refills one. So Available is
// never empty while Backlog isn't, and empty() needs to look at Available alone.
void ZGPUReadyQueue::push(SchedUnit &Unit) {
  Unit.isAvailable = true;
  if (Available.size() < MostCompared)
    return makeAvailable(Unit);
  Backlog.push_back(&Unit);
  // refillAvailable must use the same comparison, or the heap breaks.
  std::push_heap(Backlog.begin(), Backlog.end(), [this](SchedUnit *A, SchedUnit *B) {
    return Mode->BottomUp ? getPlace(*A) > getPlace(*B) : getPlace(*A) < getPlace(*B);
  });
}

void ZGPUReadyQueue::refillAvailable() {
  if (Backlog.empty())
    return;
  std::pop_heap(Backlog.begin(), Backlog.end(), [this](SchedUnit *A, SchedUnit *B) {
    return Mode->BottomUp ? getPlace(*A) > getPlace(*B) : getPlace(*A) < getPlace(*B);
  });
  SchedUnit &Unit = *Backlog.back();
  Backlog.pop_back();
  makeAvailable(Unit);
}

// Both push and refillAvailable end here, so units in Backlog are missing from the sync queue, the
// colour counts, the ready latency and the choice of the critical unit.
void ZGPUReadyQueue::makeAvailable(SchedUnit &Unit) {
  Available.push_back(&Unit);
  if (!IsPostRA && Mode->BottomUp)
    startGain(Unit);
  // pop repeats this condition to take the unit out again. Mode must not change while units are
  // available, or the queue and its slots no longer match.
  if ((Mode->ComponentWeights || Mode->HeavyTexRegion) &&
      Unit.isLongSync(Mode->GlobalLoadsLongSync)) {
    // NodeQueueId serves as the group's index. The vector is empty when there is one group, so it
    // must be checked first.
    if (!GroupWaiting.empty() && (Unit.GroupRoot || Unit.GroupMember))
      --GroupWaiting[Unit.NodeQueueId];
    SyncQueue.push_back(&Unit);
    if (GroupedLongSync)
      ReadyLongSyncSlots += Unit.SlotCount;
  }
  if (Mode->ScenarioEnabled) {
    if (!CriticalUnit || getUrgency(Unit) > getUrgency(*CriticalUnit))
      CriticalUnit = &Unit;
    ReadyLatency += Unit.Latency;
    AfterMemoryReady |= Unit.AfterGlobalMemory;
  }
  if (IsPostRA)
    for (unsigned Window = 0; Window != NumSyncWindows; ++Window)
      if (unsigned Colour = getColour(Unit, SyncWindow(Window)))
        ++SyncColourCounts[Window][Colour];
}

//===----------------------------------------------------------------------===//
// The best one goes out
//===----------------------------------------------------------------------===//

template <typename T> static void eraseUnordered(std::vector<T *> &List, T *Element) {
  // The last element fills the gap, so the list doesn't keep its order.
  auto Found = find(List, Element);
  assert(Found != List.end() && "the unit isn't in the list");
  *Found = List.back();
  List.pop_back();
}

SchedUnit *ZGPUReadyQueue::pop() {
  if (Available.empty())
    return nullptr;
  SelectorScratch = false;
  unsigned Best = 0;
  // A single ready unit is taken without asking the selector: startStep isn't called and its
  // ProjectedLive keeps the old value.
  if (Available.size() > 1) {
    Selector->startStep();
    // Projections from an earlier step are dropped, since the live registers may have changed. The
    // loop starts at 1, so the first unit needs its own reset.
    Available[0]->ProjectedLive = Unknown;
    for (unsigned Number = 1, End = Available.size(); Number != End; ++Number) {
      Available[Number]->ProjectedLive = Unknown;
      // The second argument challenges the best so far and replaces it only on true, so on a tie
      // the one nearer the front of the list stays.
      if (Selector->selectCandidate(*Available[Best], *Available[Number]))
        Best = Number;
    }
  }
  SchedUnit &Unit = *Available[Best];
  Available[Best] = Available.back();
  Available.pop_back();
  if ((Mode->ComponentWeights || Mode->HeavyTexRegion) &&
      Unit.isLongSync(Mode->GlobalLoadsLongSync)) {
    eraseUnordered(SyncQueue, &Unit);
    if (GroupedLongSync)
      ReadyLongSyncSlots -= Unit.SlotCount;
  }
  notePicked(Unit);
  refillAvailable();
  return &Unit;
}

// Runs for a unit that has left Available. The access is noted first, because the resets further
// down have to see the group as this unit leaves it.
void ZGPUReadyQueue::notePicked(SchedUnit &Unit) {
  if (Unit.ClusterLeader)
    CurrentOwner = Unit.ClusterLeader;
  const MachineInstr *MI = Unit.getInstr();
  // A combined unit is judged by the first instruction in it.
  if (Mode->ComponentWeights && ZGPUInstrInfo::isCombineInstruction(*MI) &&
      !Unit.GroupedInstrs.empty())
    MI = Unit.GroupedInstrs.front();
  bool IsAccess = !(Mode->Unified && Unit.IsStore) && ZGPUInstrInfo::isNonLocalMemoryAccess(MI);
  if (IsAccess)
    noteAccessPicked(Unit);
  // The flag and the counter are joined by &&, so one is subtracted only while the counter isn't
  // zero and it can't wrap around.
  ReadySsProducers -= Unit.SsProducer && ReadySsProducers;
  if (!IsPostRA && Mode->SyncGroupBySize) {
    if (!SsCountdown)
      SsCountdown = Mode->SsGroupSize;
    if (Unit.SsConsumer)
      SsCountdown = Unit.SsProducer ? -1 : 0;
    else if (Unit.SsProducer)
      --SsCountdown;
  }
  NumInterp -= Unit.IsInterpolation && NumInterp;
  PendingSyConsumers -= Unit.SyConsumer && PendingSyConsumers;
  LastPicked = &Unit;

  // Behind allocation a consumer that is an access itself doesn't end the group, as it has just
  // opened the next one. Before allocation the 15th texture since the last reset ends it, too.
  if (IsPostRA
          ? Unit.SyConsumer && !IsAccess
          : (Mode->ComponentWeights || Mode->WeightTopDown) && (Unit.SyConsumer || TexRun > 14)) {
    TexGroupCountdown = TexRun = 0;
    LastTexId = LastTexA1 = LastOffsetBase = Unknown;
    if (Mode->Unified && RunWeight && Unit.SyConsumer) {
      RunWeight = 0;
      ++CurrentGroup;
    }
  }
  // With component weights this also applies when the unit has just used up the group's room: the
  // next texture is then not compared with it.
  if (Unit.AfterGlobalMemory || (Mode->ComponentWeights && !TexGroupCountdown))
    LastTexId = LastTexA1 = LastOffsetBase = Unknown;
  // Any other unit, a store to constant memory included, sets the run back to 0.
  StoreRun = Unit.IsStore && ZGPUInstrInfo::getAddressSpace(*Unit.getInstr()) != ConstantAddress
                 ? StoreRun + 1
                 : 0;
  if (IsPostRA)
    notePickedPostRA(Unit, IsAccess);
}

/// A texture or an access to memory continues the group that is being issued.
void ZGPUReadyQueue::noteAccessPicked(SchedUnit &Unit) {
  // In unified mode two textures with unknown ids don't count as the same one.
  bool IsSameTexture = Unit.IsTexture && Mode->TexIdGrouping && Unit.TexId == LastTexId &&
                       !(Mode->Unified && LastTexId == Unknown);
  if (!Mode->ComponentWeights) {
    ReadyLongSyncWeight -= ReadyLongSyncWeight != 0;
  } else if (Unit.isLongSync(true)) {
    RunWeight += Unit.RegWeight;
    ReadyLongSyncWeight -= std::min<unsigned>(ReadyLongSyncWeight, Unit.RegWeight);
  }
  TexRun += Unit.IsTexture;
  if (IsPostRA) {
    TexGroupCountdown = 1;
  } else if (Mode->TexGroupSize) {
    // With a size of 8 and component weights, a first texture of weight 4 takes the countdown from
    // 0 to 8 and then to 4. Another read of the same texture is free, and one of weight 6 from a
    // different texture stops at 0. In unified mode a later one is charged only if it makes more
    // registers live than it frees.
    if (!TexGroupCountdown)
      TexGroupCountdown = Mode->TexGroupSize;
    if (!IsSameTexture &&
        (!Mode->Unified || TexGroupCountdown == Mode->TexGroupSize || regGain(Unit) < 0))
      TexGroupCountdown -=
          std::min<unsigned>(TexGroupCountdown, Mode->ComponentWeights ? Unit.RegWeight : 1);
  }
  // Stored only after the comparison above, which needs the texture before this one.
  if (Unit.IsTexture && Mode->TexIdGrouping && (IsPostRA || Mode->TexGroupSize)) {
    LastTexId = Unit.TexId;
    LastTexA1 = Unit.A1Value;
    if (IsPostRA)
      LastOffsetBase = Unit.OffsetBaseReg;
  }
}

/// The units in Consumers have been waited for: what else they wait for from before is there, too.
void ZGPUReadyQueue::releaseConsumers(SmallDenseSet<unsigned> &Consumers, const SchedUnit &Picked,
                                      bool SchedUnit::*Flag, unsigned Shortest, unsigned Longest) {
  for (unsigned Number : Consumers) {
    SchedUnit &Unit = (*SUnits)[Number];
    // The picked unit keeps its flag, so the caller of pop can still see that it waited.
    if (&Unit != &Picked)
      Unit.*Flag = false;
    if (!SchedulerOption::PostSchedAdjustLatency)
      continue;
    // The wait is paid for by the picked unit, so edges from scheduled units in the latency range
    // drop to 0. The cached depth would still contain the old latency, hence the dirty mark.
    for (SDep &Edge : Unit.Preds)
      if (getUnit(Edge).isScheduled && Edge.getLatency() >= Shortest &&
          Edge.getLatency() <= Longest) {
        Edge.setLatency(0);
        Unit.setDepthDirty();
      }
  }
  Consumers.clear();
}

void ZGPUReadyQueue::notePickedPostRA(SchedUnit &Unit, bool IsAccess) {
  for (unsigned Window = 0; Window != NumSyncWindows; ++Window)
    if (unsigned Colour = getColour(Unit, SyncWindow(Window))) {
      // makeAvailable counted this colour, so the entry exists as long as colours don't change
      // while a unit is ready. It must go at zero, because compareSyncWindow relies on the map's
      // size and its highest key.
      auto Count = SyncColourCounts[Window].find(Colour);
      if (!--Count->second)
        SyncColourCounts[Window].erase(Count);
    }
  if (Unit.SsConsumer)
    PendingA0Kinds &= ~A0ReaderWaitsForSs;
  if (Unit.SyConsumer)
    PendingA0Kinds &= ~A0ReaderWaitsForSy;
  if (Unit.WritesA0) {
    PendingA0Kinds = 0;
    for (const SDep &Edge : Unit.Succs) {
      if (Edge.getKind() != SDep::Data || Edge.getReg() != ZGPU::HW_A0)
        continue;
      ++PendingA0Readers;
      PendingA0Kinds |= (getUnit(Edge).SyConsumer ? A0ReaderWaitsForSy : 0) |
                        (getUnit(Edge).SsConsumer ? A0ReaderWaitsForSs : 0);
    }
    A0Colour = getColour(Unit, A0Window);
  } else if (Unit.ReadsA0) {
    PendingA0Readers -= PendingA0Readers != 0;
  }

  // Old consumers are released before the picked unit's own successors are added. The other way
  // round, the new ones would lose their flag at once although nothing has waited for them.
  if (Unit.SyConsumer)
    releaseConsumers(SyConsumerSet, Unit, &SchedUnit::SyConsumer, ShortestSyLatency, ~0u);
  if (IsAccess)
    for (const SDep &Edge : Unit.Succs) {
      // Boundary nodes have no entry among the region's units, so they can't be flagged.
      if ((Edge.getKind() != SDep::Data && Edge.getKind() != SDep::Output) ||
          Edge.getSUnit()->isBoundaryNode())
        continue;
      getUnit(Edge).SyConsumer |= Edge.getLatency() >= ShortestSyLatency;
      if (getUnit(Edge).SyConsumer)
        SyConsumerSet.insert(Edge.getSUnit()->NodeNum);
    }
  // With a group size of 4, a producer picked at 0 leaves 3. A consumer leaves 0, and a consumer
  // that is a producer as well leaves -1, which is why the countdown is signed.
  if (Mode->SyncGroupBySize && !SsCountdown)
    SsCountdown = Mode->SsGroupSize;
  if (Unit.SsConsumer) {
    SsCountdown = 0;
    releaseConsumers(SsConsumerSet, Unit, &SchedUnit::SsConsumer, SsLatency, SsLatency);
  }
  if (Unit.SsProducer) {
    SsCountdown = Mode->SyncGroupBySize ? SsCountdown - 1 : 1;
    for (const SDep &Edge : Unit.Succs) {
      if (Edge.getKind() == SDep::Order || Edge.getSUnit()->isBoundaryNode())
        continue;
      getUnit(Edge).SsConsumer |= Edge.getLatency() == SsLatency;
      if (getUnit(Edge).SsConsumer)
        SsConsumerSet.insert(Edge.getSUnit()->NodeNum);
    }
  }
}

void ZGPUReadyQueue::noteScheduled(SchedUnit &Unit) {
  if (!Mode->ScenarioEnabled)
    return;
  InterpSeen |= Unit.IsInterpolation;
  // Subtracts only while something remains, so the total neither wraps nor reaches 0 here: 5 minus
  // a latency of 5 stays 5.
  if (RemainingLatency > Unit.Latency)
    RemainingLatency -= Unit.Latency;
  if (ReadyLatency > Unit.Latency)
    ReadyLatency -= Unit.Latency;
  // The unit has already left Available, so the search finds its successor. Units with an urgency
  // of 0 don't qualify, and the pointer may stay null until the next unit becomes available.
  if (&Unit == CriticalUnit) {
    CriticalUnit = nullptr;
    for (SchedUnit *Other : Available)
      if (getUrgency(*Other) > (CriticalUnit ? getUrgency(*CriticalUnit) : 0))
        CriticalUnit = Other;
  }
  if (AfterMemoryReady && Unit.AfterGlobalMemory)
    AfterMemoryReady =
        any_of(Available, [](const SchedUnit *Other) { return Other->AfterGlobalMemory; });
  if (Unit.ReadsA0)
    A0ReadPending = true;
  if (Unit.WritesA0)
    A0ReadPending = false;
  if (RemainingRegDefs > Unit.NumRegDefsLeft)
    RemainingRegDefs -= Unit.NumRegDefsLeft;
}

//===----------------------------------------------------------------------===//
// Questions of the selectors
//===----------------------------------------------------------------------===//

bool ZGPUReadyQueue::syncQueueAllTextures() const {
  // Also true for an empty queue.
  return all_of(SyncQueue, [](const SchedUnit *Unit) { return Unit->IsTexture; });
}

bool ZGPUReadyQueue::syncQueueAllHaveA1() const {
  return all_of(SyncQueue, [](const SchedUnit *Unit) { return Unit->A1Value != Unknown; });
}

bool ZGPUReadyQueue::isIdleCopy(SchedUnit &Unit, bool CheckLatency) const {
  // Only a unit that waits for nothing and has at most one unscheduled successor can be put off.
  if (!Unit.Preds.empty() || Unit.NumSuccsLeft > 1)
    return false;
  if (CheckLatency) {
    constexpr unsigned WorthWaiting = 9;
    const MachineInstr *MI = Unit.getInstr();
    // Without the test for successors, all_of would accept a unit that nobody reads.
    return MI->isCopy() && MI->getOperand(1).isReg() &&
           ZGPU::isConstReg(MI->getOperand(1).getReg()) && !Unit.Succs.empty() &&
           all_of(Unit.Succs, [&](const SDep &Edge) {
             // At cycle 20 and with an edge latency of 3, the reader's depth must be above 32.
             return Edge.getSUnit()->getInstr() &&
                    Edge.getSUnit()->getDepth() > PickCycle + WorthWaiting + Edge.getLatency();
           });
  }
  // Here a unit without successors does pass.
  return all_of(Unit.Succs, [](const SDep &Edge) {
    const MachineInstr *Reader = Edge.getSUnit()->getInstr();
    if (!Reader || !isTargetSpecificOpcode(Reader->getOpcode()))
      return false;
    unsigned Class = ZGPUInstrInfo::getInstrClass(*Reader);
    return Class == ZGPU::ZIC_ALU2 || Class == ZGPU::ZIC_ALU3;
  });
}

bool ZGPUReadyQueue::isColourReachable(unsigned From, unsigned To, SyncWindow Window) {
  if (From == To)
    return true;
  if (!To || To > From)
    return false;
  int Tracked = SchedulerOption::PostSchedSyncColoring;
  // Below 2 no window is searched and at 2 only the sy window is. The answer is then simply yes,
  // which makes compareSyncWindow keep A.
  if (Tracked < 2 || (Tracked == 2 && Window != SyWindow))
    return true;
  // False goes in before the search, so one that finds nothing is remembered without a second
  // write.
  auto [Known, IsNew] = ReachMemo.insert({uint64_t(From) << 32 | To, false});
  if (!IsNew)
    return Known->second;
  SmallVector<unsigned, 16> Stack = {From};
  SmallDenseSet<unsigned> Visited;
  while (!Stack.empty()) {
    // A colour is 1 + a unit number, so the walk jumps from colour to colour. From 9 to 4 it
    // starts at unit 8: a successor of colour 4 ends it, colour 6 leads on to unit 5, and colours
    // 3 and 0 are dropped.
    for (const SDep &Edge : (*SUnits)[Stack.pop_back_val() - 1].Succs) {
      unsigned Colour = Edge.getSUnit()->isBoundaryNode() ? 0 : getColour(getUnit(Edge), Window);
      if (Colour == To)
        return ReachMemo[uint64_t(From) << 32 | To] = true;
      if (Colour > To && Visited.insert(Colour).second)
        Stack.push_back(Colour);
    }
  }
  return false;
}

// The tests are ordered and the first that applies decides. A and B are both ready, so their own
// colours are in the counts.
bool ZGPUReadyQueue::compareSyncWindow(const SchedUnit &A, const SchedUnit &B, SyncWindow Window) {
  unsigned ColourA = getColour(A, Window), ColourB = getColour(B, Window);
  const std::map<unsigned, unsigned> &Ready = SyncColourCounts[Window];
  if (Window == SyWindow && getColour(A, KillWindow) > B.NodeNum)
    return false;
  // Counts the different colours of the pair: 7 and 3 make two, 7 and 7 or 7 and 0 make one. With
  // 3, 7 and 12 ready and A at 7, a third colour lies above A's, and B wins.
  unsigned NumOwn = (ColourA != 0) + (ColourB != 0 && ColourB != ColourA);
  if (Ready.size() > NumOwn && Ready.rbegin()->first > ColourA)
    return true;
  // No colour but A's is ready, so this window gives no reason to prefer B.
  if (Ready.size() <= (ColourA != 0))
    return false;
  if (!ColourB || ColourB > ColourA)
    return true;
  if ((Window == SsWindow && B.SsProducer) || (Window == SyWindow && B.SyProducer))
    return true;
  if (Window != A0Window && getColour(A, A0Window) > B.NodeNum)
    return false;
  // What is left is a B with the same or a lower colour. It wins only if the walk from A's colour
  // doesn't arrive at B's; equal colours count as reached.
  return !isColourReachable(ColourA, ColourB, Window);
}

} // namespace zgpu
