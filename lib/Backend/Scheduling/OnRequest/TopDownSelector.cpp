//===- TopDownSelector.cpp - The choice from above, before allocation -----===//
//
// What all selectors share stands first. The top-down one follows the region's scenario, which says
// how much registers count against latency:
//
//   MinNops           latency alone, with groups of textures when those are wanted
//   MinRegs           registers
//   PreserveMinRegs   latency among units that don't raise the pressure, then program order
//   WindowMinRegs     the same, but units close to each other may change places for latency
//   Balanced          latency, until the budget is nearly used up
//   LimitRegs         latency below the budget
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/InstrQueries.h"
#include "Backend/Scheduling/OnRequest/ZGPUReadyQueue.h"
#include "Backend/Scheduling/SchedulerOptions.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "llvm/Support/CommandLine.h"
#include <atomic>

using namespace llvm;

namespace zgpu {

const ZGPUSchedMode &ZGPUListSchedulingSelector::getMode() const { return *Queue.Mode; }

// Numbers grow from the region's end upwards, so the larger key stands earlier in the program. A
// unit without register input is ranked by FirstUserNum, which ties its place to its use instead
// of to where it was written.
unsigned getOrderKey(const SchedUnit &Unit) {
  return Unit.HasRegInput ? Unit.NodeNum : Unit.FirstUserNum;
}

// Never returns NONE_SELECT: equal keys fall back to NodeNum, and equal numbers keep LHS.
// Comparisons that end here rely on that for a definite result.
Path preferProgramOrder(const SchedUnit &LHS, const SchedUnit &RHS) {
  if (Path Choice = preferLarger(getOrderKey(LHS), getOrderKey(RHS)))
    return Choice;
  return LHS.NodeNum >= RHS.NodeNum ? PICK_LHS : PICK_RHS;
}

// Returns true when Candidate should replace Best. The owning cluster comes first: a unit of
// another cluster loses, with Best tested before Candidate, while units without a leader pass both
// tests. Only then may pick() weigh the two.
bool ZGPUListSchedulingSelector::selectCandidate(SchedUnit &Best, SchedUnit &Candidate) {
  if (unsigned Cluster = Queue.CurrentOwner) {
    if (Best.ClusterLeader && Best.ClusterLeader != Cluster)
      return true;
    if (Candidate.ClusterLeader && Candidate.ClusterLeader != Cluster)
      return false;
  }
  if (mayMove())
    return pick(Best, Candidate);
  // Program order decides when nothing may move. Of units 3 and 7, bottom-up scheduling takes 3
  // and top-down takes 7, because 7 stands earlier in the region.
  return getMode().BottomUp ? Best.NodeNum >= Candidate.NodeNum : Best.NodeNum < Candidate.NodeNum;
}

namespace {

/// Above this part of the register budget, registers decide.
constexpr double HighLoad = 0.8;

// Weighs two ready units by a chain of criteria, where NONE_SELECT hands the matter to the next
// one and the last can't tie. Comparing has side effects: streak flags and SelectorScratch in
// Queue are set on the way, and later comparisons read them.
class TopDownSelector : public ZGPUListSchedulingSelector {
public:
  using ZGPUListSchedulingSelector::ZGPUListSchedulingSelector;

private:
  /// The live registers now and after either unit.
  struct Pressure {
    unsigned LHS = 0, RHS = 0, Now = 0;
    Path preferSmaller() const { return zgpu::preferSmaller(LHS, RHS); }
  };

  bool pick(SchedUnit &LHS, SchedUnit &RHS) override { return choose(LHS, RHS) == PICK_RHS; }
  Path choose(SchedUnit &LHS, SchedUnit &RHS);
  Path chooseMinRegs(SchedUnit &LHS, SchedUnit &RHS, const Pressure &Live);
  Path chooseInOrder(SchedUnit &LHS, SchedUnit &RHS, const Pressure &Live);
  Path chooseBalanced(SchedUnit &LHS, SchedUnit &RHS, const Pressure &Live);
  Path chooseLimitRegs(SchedUnit &LHS, SchedUnit &RHS, const Pressure &Live);

  Path compareLongSyncGrouping(SchedUnit &LHS, SchedUnit &RHS, const Pressure &Live);
  Path compareMinRegs(SchedUnit &LHS, SchedUnit &RHS, const Pressure &Live);
  Path compareLoadStreaks(SchedUnit &LHS, SchedUnit &RHS);
  Path compareBalancedPressure(SchedUnit &LHS, SchedUnit &RHS, const Pressure &Live);
  Path applyLoadStreakLimits(Path Choice, SchedUnit &LHS, SchedUnit &RHS, const Pressure &Live);
  Path compareLatency(SchedUnit &LHS, SchedUnit &RHS, const Pressure &Live, bool WithGroups);
  Path comparePressure(SchedUnit &LHS, SchedUnit &RHS, const Pressure &Live) {
    Path Choice = Live.preferSmaller();
    return Choice ? Choice : preferProgramOrder(LHS, RHS);
  }

  bool isLongSync(const SchedUnit &Unit) const {
    return Unit.isLongSync(getMode().GlobalLoadsLongSync);
  }
  double getLoad(const Pressure &Live) const {
    // Without a budget the load is 0 and never counts as high. The quotient is rounded to float
    // before it is compared as a double, so exactly 80 percent, such as 32 of 40 registers, comes
    // out just above HighLoad and already lets registers decide.
    return getMode().RegBudget ? double(float(Live.Now) / float(getMode().RegBudget)) : 0;
  }
  // Cycles by which the unit's depth lies ahead, clamped at 0 before the unsigned subtraction can
  // wrap: at PickCycle 10, depth 12 gives 2 and depth 7 gives 0.
  unsigned getStall(SchedUnit &Unit) const {
    return std::max(Unit.getDepth(), Queue.PickCycle) - Queue.PickCycle;
  }
  bool isStreakUnit(const SchedUnit &Unit, unsigned Opcode) const;
};

/// Is the unit a load of this kind, or several of them?
bool TopDownSelector::isStreakUnit(const SchedUnit &Unit, unsigned Opcode) const {
  if (!Unit.IsLoadStore)
    return false;
  if (!ZGPUInstrInfo::isCombineInstruction(*Unit.getInstr()))
    return Unit.getInstr()->getOpcode() == Opcode;
  return all_of(Unit.GroupedInstrs,
                [&](const MachineInstr *MI) { return MI->getOpcode() == Opcode; });
}

Path TopDownSelector::choose(SchedUnit &LHS, SchedUnit &RHS) {
  if (isOutputInstruction(LHS.getInstr()->getOpcode()))
    return PICK_RHS;
  if (isOutputInstruction(RHS.getInstr()->getOpcode()))
    return PICK_LHS;
  // No pressure is projected here. The empty one does no harm: without TexGrouping,
  // compareLongSyncGrouping() returns before it reads it, and a Now of 0 means no load.
  if (getMode().Scenario == MinNops && !getMode().TexGrouping)
    return compareLatency(LHS, RHS, {}, true);

  Pressure Live = {Queue.projectedLiveTopDown(LHS), Queue.projectedLiveTopDown(RHS),
                   Queue.LiveRegs};
  switch (getMode().Scenario) {
  case MinNops:
    return compareLatency(LHS, RHS, Live, true);
  case MinRegs:
    return chooseMinRegs(LHS, RHS, Live);
  case PreserveMinRegs:
  case WindowMinRegs:
    return chooseInOrder(LHS, RHS, Live);
  case Balanced:
    return chooseBalanced(LHS, RHS, Live);
  case LimitRegs:
    return chooseLimitRegs(LHS, RHS, Live);
  }
  return compareLatency(LHS, RHS, Live, false);
}

/// Four loads of a kind are worth a repeated instruction, so they wait for each other.
Path TopDownSelector::chooseMinRegs(SchedUnit &LHS, SchedUnit &RHS, const Pressure &Live) {
  constexpr unsigned StreakSize = 4;
  struct Streak {
    unsigned Opcode, Ready;
    bool &Started, &Other;
  } Streaks[] = {
      {ZGPU::FLOADl, Queue.ReadyFLOADl, Queue.FLOADlPending, Queue.HILOADg64Pending},
      {ZGPU::HILOADg64, Queue.ReadyHILOADg64, Queue.HILOADg64Pending, Queue.FLOADlPending},
  };
  for (const Streak &S : Streaks)
    if (S.Started) {
      if (isStreakUnit(LHS, S.Opcode))
        return PICK_LHS;
      if (isStreakUnit(RHS, S.Opcode))
        return PICK_RHS;
    }
  Path Choice = compareMinRegs(LHS, RHS, Live);
  for (const Streak &S : Streaks) {
    if (!isStreakUnit(Choice == PICK_LHS ? LHS : RHS, S.Opcode))
      continue;
    // Too few loads are ready, so the other unit goes first even if it costs more registers. With
    // three FLOADl ready the load is passed over; with four it is taken.
    if (S.Ready < StreakSize)
      return Choice == PICK_LHS ? PICK_RHS : PICK_LHS;
    // A streak starts at exactly four ready loads, and only while the other kind has none under
    // way, so that the two don't mix. Started refers to the flag in Queue, so later comparisons
    // see it.
    if (S.Ready == StreakSize && !S.Other)
      S.Started = true;
    return Choice;
  }
  return Choice;
}

Path TopDownSelector::chooseInOrder(SchedUnit &LHS, SchedUnit &RHS, const Pressure &Live) {
  constexpr unsigned Window = 11;
  if (Path Choice = compareLongSyncGrouping(LHS, RHS, Live))
    return Choice;
  if (getLoad(Live) > HighLoad)
    return comparePressure(LHS, RHS, Live);
  if (Path Choice = preferUnless(Live.LHS > Live.Now, Live.RHS > Live.Now))
    return Choice;
  // The check above has settled the mixed cases: either both units raise the pressure or neither
  // does, so looking at LHS is enough.
  if (Live.LHS <= Live.Now)
    return compareLatency(LHS, RHS, Live, false);
  if (getMode().Scenario == PreserveMinRegs)
    return preferProgramOrder(LHS, RHS);
  unsigned KeyL = getOrderKey(LHS), KeyR = getOrderKey(RHS);
  // Keys 40 and 30 are 10 apart, so latency may swap them; 41 and 30 are 11 apart, and 41, the
  // earlier one, wins.
  if (std::max(KeyL, KeyR) - std::min(KeyL, KeyR) < Window)
    return compareLatency(LHS, RHS, Live, false);
  return preferLarger(KeyL, KeyR);
}

Path TopDownSelector::chooseBalanced(SchedUnit &LHS, SchedUnit &RHS, const Pressure &Live) {
  // A streak under way comes first. Otherwise the verdict on pressure still passes through the
  // streak limits, even if it is NONE_SELECT, since too few loads must wait in that case as well.
  if (Path Choice = compareLoadStreaks(LHS, RHS))
    return Choice;
  if (Path Choice = applyLoadStreakLimits(compareBalancedPressure(LHS, RHS, Live), LHS, RHS, Live))
    return Choice;
  return compareLatency(LHS, RHS, Live, false);
}

Path TopDownSelector::chooseLimitRegs(SchedUnit &LHS, SchedUnit &RHS, const Pressure &Live) {
  if (Path Choice = compareLongSyncGrouping(LHS, RHS, Live))
    return Choice;
  if (getLoad(Live) > HighLoad)
    return comparePressure(LHS, RHS, Live);
  // Looks ahead, where the load check looks at the present: with a budget of 40 and 30 registers
  // alive, a unit that would lead to 40 already makes the smaller result win.
  if (std::max(Live.LHS, Live.RHS) >= getMode().RegBudget)
    if (Path Choice = Live.preferSmaller())
      return Choice;
  return compareLatency(LHS, RHS, Live, false);
}

Path TopDownSelector::compareMinRegs(SchedUnit &LHS, SchedUnit &RHS, const Pressure &Live) {
  constexpr unsigned FewRegs = 8;
  if (Live.Now < FewRegs && Queue.LastPicked && Queue.LastPicked->IsTexture) {
    if (RHS.IsTexture)
      return PICK_RHS;
    if (LHS.IsTexture)
      return PICK_LHS;
  }
  // The threshold is 0.8 with no special register alive and 0.7 with one or more, because the
  // deduction is capped at 0.1.
  float Threshold = 0.8f - std::min(0.1f * Queue.LiveSpecialRegs, 0.1f);
  if (getLoad(Live) <= Threshold && getMode().TexGroupSize && getMode().TexGrouping &&
      Queue.TexGroupCountdown)
    if (Path Choice = preferUnless(LHS.TexConsumer, RHS.TexConsumer))
      return Choice;
  return comparePressure(LHS, RHS, Live);
}

Path TopDownSelector::compareLoadStreaks(SchedUnit &LHS, SchedUnit &RHS) {
  if (Queue.ForceGrouping)
    return NONE_SELECT;
  for (auto [Started, Opcode] : {std::pair(Queue.FLOADlPending, ZGPU::FLOADl),
                                 std::pair(Queue.HILOADg64Pending, ZGPU::HILOADg64)})
    if (Started) {
      if (isStreakUnit(LHS, Opcode))
        return PICK_LHS;
      if (isStreakUnit(RHS, Opcode))
        return PICK_RHS;
    }
  return NONE_SELECT;
}

// Can overrule Choice. If either unit is a load of a streak kind and fewer than four of these are
// ready, the other unit wins: with three FLOADl ready, an addition goes before the load whatever
// the pressure said. From four on, Choice stands and the streak is started unless the other kind
// is under way. Above 20 live registers Choice is left alone.
Path TopDownSelector::applyLoadStreakLimits(Path Choice, SchedUnit &LHS, SchedUnit &RHS,
                                            const Pressure &Live) {
  constexpr unsigned StreakSize = 4, MostRegs = 20;
  if (Live.Now > MostRegs || Queue.ForceGrouping)
    return Choice;
  auto Limit = [&](unsigned Ready, bool &Started, bool Other, Path Loser) {
    if (Ready < StreakSize)
      return Loser;
    Started |= !Other;
    return Choice;
  };
  for (unsigned Opcode : {ZGPU::FLOADl, ZGPU::HILOADg64}) {
    bool IsLHS = isStreakUnit(LHS, Opcode);
    if (!IsLHS && !isStreakUnit(RHS, Opcode))
      continue;
    Path Loser = IsLHS ? PICK_RHS : PICK_LHS;
    return Opcode == ZGPU::FLOADl
               ? Limit(Queue.ReadyFLOADl, Queue.FLOADlPending, Queue.HILOADg64Pending, Loser)
               : Limit(Queue.ReadyHILOADg64, Queue.HILOADg64Pending, Queue.FLOADlPending, Loser);
  }
  return Choice;
}

Path TopDownSelector::compareBalancedPressure(SchedUnit &LHS, SchedUnit &RHS,
                                              const Pressure &Live) {
  if (Path Choice = compareLongSyncGrouping(LHS, RHS, Live))
    return Choice;
  if (getLoad(Live) > HighLoad)
    return comparePressure(LHS, RHS, Live);
  // Only a budget of 0 gets here with this true, since getLoad() then reports 0. With a real
  // budget the check above has already decided.
  if (Live.Now > getMode().RegBudget)
    if (Path Choice = Live.preferSmaller())
      return Choice;
  // What waits for memory, or makes others wait, is a matter of latency.
  for (const SchedUnit *Unit : {&LHS, &RHS})
    if (Unit->AfterGlobalMemory || ZGPUInstrInfo::isNonLocalMemoryAccess(Unit->getInstr()))
      return NONE_SELECT;
  return std::max(Live.LHS, Live.RHS) > Live.Now ? Live.preferSmaller() : NONE_SELECT;
}

/// Keeps the group of textures together that is being issued, and starts one only when it can be
/// filled.
Path TopDownSelector::compareLongSyncGrouping(SchedUnit &LHS, SchedUnit &RHS,
                                              const Pressure &Live) {
  const ZGPUSchedMode &Mode = getMode();
  if (!Mode.TexGroupSize || !Mode.TexGrouping)
    return NONE_SELECT;
  const bool Dense = Mode.HeavyTexRegion;
  const unsigned Room = Queue.TexGroupCountdown;
  auto IsGrouped = [&](const SchedUnit &Unit) { return Dense ? isLongSync(Unit) : Unit.IsTexture; };
  bool GroupsL = IsGrouped(LHS), GroupsR = IsGrouped(RHS);

  if (Mode.TexIdGrouping && !(Dense && Queue.LastTexId == Unknown)) {
    bool SameL = LHS.IsTexture && LHS.TexId == Queue.LastTexId;
    bool SameR = RHS.IsTexture && RHS.TexId == Queue.LastTexId;
    if (LHS.IsTexture && RHS.IsTexture && SameL != SameR)
      return preferIf(SameL, SameR);
    if (LHS.IsTexture != RHS.IsTexture && (!Dense || Room)) {
      if (SameL && RHS.TexConsumer)
        return PICK_LHS;
      if (SameR && LHS.TexConsumer)
        return PICK_RHS;
    }
  }

  // For a group size of 8, a heavy region counts 1 to 7 remaining places as in progress; 8 means
  // that the group has not taken a unit yet. Elsewhere anything but 0 is in progress.
  bool InProgress = Room && !(Dense && Room == Mode.TexGroupSize);
  bool HoldBack = !InProgress;
  if (HoldBack && Mode.WeightTopDown) {
    constexpr unsigned ManyReady = 15;
    unsigned Ready = Queue.ReadyLongSyncWeight;
    auto RaisesPressure = [&](const SchedUnit &Unit, const SchedUnit &Other, unsigned After) {
      return Unit.IsTexture && !Other.IsTexture && After >= Live.Now;
    };
    bool MoreCome = Ready < Queue.RemainingLongSyncWeight;
    // Waiting pays only while more weight is to come. With a group size of 8, 5 ready out of 12
    // remaining hold the group back, but 5 out of 5 start it.
    HoldBack = MoreCome && Ready < Mode.TexGroupSize;
    if (MoreCome && Mode.TexIdGrouping)
      HoldBack |= Dense ? Ready < ManyReady && (RaisesPressure(LHS, RHS, Live.LHS) ||
                                                RaisesPressure(RHS, LHS, Live.RHS))
                        : Queue.syncQueueSize() < ManyReady;
  }

  if (!HoldBack) {
    // From here on, only a heavy region with a partly issued group has a preference: members go
    // before units marked SyConsumer, and of two members the one that leaves fewer registers alive
    // wins.
    if (!Dense || !Room || Room == Mode.TexGroupSize)
      return NONE_SELECT;
    if (GroupsR && LHS.SyConsumer)
      return PICK_RHS;
    if (!GroupsL)
      return NONE_SELECT;
    if (RHS.SyConsumer)
      return PICK_LHS;
    return GroupsR ? Live.preferSmaller() : NONE_SELECT;
  }
  // Holding back is mild: a unit of the group loses only if it would leave more registers alive
  // than the other unit.
  if (Live.LHS > Live.RHS && GroupsL && !GroupsR && (!Dense || !RHS.SyConsumer))
    return PICK_RHS;
  if (Live.RHS > Live.LHS && GroupsR && (!Dense || (!GroupsL && !LHS.SyConsumer)))
    return PICK_LHS;
  return NONE_SELECT;
}

Path TopDownSelector::compareLatency(SchedUnit &LHS, SchedUnit &RHS, const Pressure &Live,
                                     bool WithGroups) {
  const bool Dense = getMode().HeavyTexRegion;
  if (Path Choice = preferIf(LHS.getInstr()->getOpcode() == ZGPU::KILLFIBER,
                             RHS.getInstr()->getOpcode() == ZGPU::KILLFIBER))
    return Choice;
  if (Dense)
    if (Path Choice = preferIf(LHS.isScheduleHigh, RHS.isScheduleHigh))
      return Choice;
  if (WithGroups) {
    if (Path Choice = compareLongSyncGrouping(LHS, RHS, Live))
      return Choice;
    if (getLoad(Live) > HighLoad)
      return comparePressure(LHS, RHS, Live);
  }

  unsigned StallL = getStall(LHS), StallR = getStall(RHS);
  // The flag is set here but not cleared, so once a unit with isScheduleHigh has been compared,
  // textures without it lose to units that aren't textures in later comparisons too.
  Queue.SelectorScratch |= LHS.isScheduleHigh || RHS.isScheduleHigh;
  if (LHS.isScheduleHigh != RHS.isScheduleHigh) {
    SchedUnit &High = LHS.isScheduleHigh ? LHS : RHS, &Other = LHS.isScheduleHigh ? RHS : LHS;
    if (!getStall(High) || Other.IsTexture)
      return LHS.isScheduleHigh ? PICK_LHS : PICK_RHS;
  }
  if (!RHS.isScheduleHigh && Queue.SelectorScratch) {
    bool TextureL = LHS.IsTexture && !LHS.isScheduleHigh;
    if (TextureL != RHS.IsTexture)
      return TextureL ? PICK_RHS : PICK_LHS;
  }
  if (Path Choice = preferUnless(Queue.isIdleCopy(LHS, true), Queue.isIdleCopy(RHS, true)))
    return Choice;

  // A long-latency unit that raises the pressure needs more than a little urgency.
  const unsigned Room = Queue.TexGroupCountdown;
  bool GroupOpen = !getMode().TexGrouping || (Room && Room != getMode().TexGroupSize);
  // Drops a choice that, in a heavy region without an open group, would take a long-latency unit
  // over another kind at the cost of more registers. With 30 registers against 28, the smaller
  // stall of a texture doesn't count, and if no other criterion settles it, Live.preferSmaller()
  // below takes the other unit.
  auto Unless = [&](Path Choice) {
    if (!Choice)
      return Choice;
    bool IsLHS = Choice == PICK_LHS;
    bool IsCheaper = IsLHS ? Live.LHS <= Live.RHS : Live.RHS <= Live.LHS;
    bool Yields =
        Dense && !GroupOpen && isLongSync(IsLHS ? LHS : RHS) && !isLongSync(IsLHS ? RHS : LHS);
    return IsCheaper || !Yields ? Choice : NONE_SELECT;
  };
  if (Path Choice = Unless(preferSmaller(StallL, StallR)))
    return Choice;
  if (WithGroups)
    if (Path Choice = preferUnless(Queue.isIdleCopy(LHS, false), Queue.isIdleCopy(RHS, false)))
      return Choice;
  if (Path Choice = Unless(preferLarger(LHS.getHeight(), RHS.getHeight())))
    return Choice;
  if (Path Choice = Unless(preferLarger(LHS.NumSuccsLeft, RHS.NumSuccsLeft)))
    return Choice;
  if (Dense)
    if (Path Choice = Live.preferSmaller())
      return Choice;
  return preferProgramOrder(LHS, RHS);
}

} // namespace

std::unique_ptr<ZGPUListSchedulingSelector> createTopDownSelector(ZGPUReadyQueue &Queue) {
  return std::make_unique<TopDownSelector>(Queue);
}

} // namespace zgpu
