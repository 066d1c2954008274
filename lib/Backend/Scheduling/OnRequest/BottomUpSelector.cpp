/*
 * Decides, for a list scheduler that fills a region from its end, which of two ready units is
 * taken next. startStep() derives from the queue and the mode what holds for a whole step. For a
 * pair, pick() fills in a Candidate per unit, adds the stalls and asks a table of rules. Early
 * rules guard register limits; later ones weigh latency against registers and end in program
 * order. Flags set for the pair, such as InterpolationPending, carry findings from one rule to a
 * later one, so the order of the table matters.
 */
#include "Backend/Scheduling/OnRequest/BottomUpSelector.h"
#include "Backend/Machine/InstrQueries.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/RegisterBudget.h"

using namespace llvm;

namespace zgpu {

/// Cycles that a texture or a load from memory is away.
static constexpr unsigned LongLatency = 47;

//===----------------------------------------------------------------------===//
// What the rules look at
//===----------------------------------------------------------------------===//

void BottomUpSelector::startStep() {
  const ZGPUSchedMode &Mode = getMode();
  const ZGPUTargetMachine &TM = Queue.TargetMachine;
  // A description holds the footprint of the step it was made in. Forgetting both units keeps
  // pick() from reusing old numbers for a unit that is still ready.
  Known[0].Unit = Known[1].Unit = nullptr;
  // Footprints are rounded up to fours, so 13 registers make 4 quads. The wave queries are
  // repeated only when that number changes; QuadsNow starts at ~0u, which makes the first step
  // ask.
  if (unsigned Quads = (Queue.MaxFootprint + 3) / 4; Quads != QuadsNow) {
    constexpr unsigned MostRegs = 80;
    QuadsNow = Quads;
    FreeQuads = Waves = 0;
    auto BothModes = [&](auto Count) {
      return Queue.WaveSizeMode ? Count(Queue.WaveSizeMode) : std::min(Count(1), Count(2));
    };
    // Past these limits FreeQuads stays 0, and describe() then takes even an unchanged number of
    // quads as needing more. With a RegBudget of 96 a peak of 43 still asks, as 47 < 48, and one
    // of 44 doesn't.
    if (Queue.MaxFootprint <= MostRegs && Queue.MaxFootprint + 4 < Mode.RegBudget / 2)
      FreeQuads = Mode.Unified
                      ? BothModes([&](unsigned Wave) { return getFreeQuads(TM, Quads, Wave); })
                      : getFreeQuads(TM, Quads, 0);
    if (Mode.Unified)
      Waves = BothModes([&](unsigned Wave) { return getNumWaves(Quads, Wave); });
  }
  constexpr unsigned EnoughWaves = 5;
  IsFresh = !Queue.TexGroupCountdown || Queue.TexGroupCountdown == Mode.TexGroupSize;
  AboveTarget = Mode.Unified && Waves > Queue.PerFiberLimit;
  AboveFloor = Mode.Unified && Mode.SplitLongSync && (Waves > EnoughWaves || AboveTarget);
  ReadyLongSync = Queue.syncQueueSize();
  MostHeld = 15 + (Queue.syncQueueAllHaveA1() ? 8 : 0);
  Coloring.switchPhase(!IsFresh);
}

// Fills in what depends on the unit and the queue. Stall and Score also depend on the rival and
// are left to weighLatency(), so a description can be kept for the next comparison of the step.
void BottomUpSelector::describe(Candidate &X, SchedUnit &Unit) {
  const ZGPUSchedMode &Mode = getMode();
  X.Unit = &Unit;
  X.IsLongSync = Unit.isLongSync(Mode.GlobalLoadsLongSync);
  X.IsAccess = Unit.IsTexture || Unit.IsGlobalLoad;
  X.IsKill = Unit.getInstr()->getOpcode() == ZGPU::KILLFIBER;
  X.Gain = X.GroupGain = X.OthersGain = Queue.regGain(Unit);
  if (Mode.ComponentWeights && X.IsLongSync && Unit.IsTexture) {
    X.OthersGain = Queue.texIdGroupCost(Unit, 0);
    X.GroupGain = X.Gain + X.OthersGain;
  }
  // A negative gain makes the footprint grow. From 20 registers and a GroupGain of -6, with two
  // halves to a register, After is 23 and Quads is 26 / 4 = 6. The clamp comes before the value
  // goes into an unsigned field.
  X.After = std::max(0, int(Queue.CurFootprintPacked) - toFullRegs(X.GroupGain));
  X.Quads = (X.After + 3) / 4;
  X.RegNeed = Queue.getRegNeed(Unit);
  // The first test keeps the unsigned difference from wrapping. With QuadsNow at 6 and FreeQuads
  // at 2, 7 quads are still free and 8 need more.
  bool NeedsMore = X.Quads >= QuadsNow && X.Quads - QuadsNow >= FreeQuads;
  X.CostsWave = !Mode.Unified
                    ? NeedsMore
                    : X.Gain < 0 && (Mode.Stage7Kind7Unified ? NeedsMore : X.Quads > QuadsNow);
}

void BottomUpSelector::weighLatency(Candidate &L, Candidate &R) {
  constexpr unsigned PredicateLatency = 7;
  const ZGPUSchedMode &Mode = getMode();
  // The flags belong to one pair. One left over from the pair before would make
  // compareLadderOrder() abstain or compareRest() skip a test.
  InterpolationPending = PressureTieSeen = UnderPressure = false;
  for (Candidate *X : {&L, &R}) {
    SchedUnit &Unit = *X->Unit;
    // Taking the larger value first keeps the unsigned difference from wrapping: at cycle 9 a
    // height of 12 stalls 3 cycles, a height of 5 none.
    X->Stall = std::max(Unit.getHeight(), Queue.PickCycle) - Queue.PickCycle;
    if (!Mode.ScenarioEnabled)
      continue;
    if (X->IsAccess && Queue.AfterMemoryReady)
      X->Stall += LongLatency;
    // With TightRegisters only the cycles missing up to 7 are added, 4 at cycle 3 and none from
    // cycle 7 on.
    if (Mode.Unified && Unit.WritesPredicate && Unit.Succs.empty())
      X->Stall += Mode.TightRegisters
                      ? std::max(Queue.PickCycle, PredicateLatency) - Queue.PickCycle
                      : PredicateLatency;
    if (Unit.IsInterpolation && !Queue.InterpSeen) {
      InterpolationPending = true;
      if (Queue.RemainingLongSyncWeight || (X == &L ? R : L).IsAccess)
        X->Stall += LongLatency;
    }
  }
  L.Score = L.Unit->getDepth();
  R.Score = R.Unit->getDepth();
  if (Mode.ScenarioEnabled) {
    // The score adds what taking the other unit would cost, so both stalls must be complete. Take
    // depths of 20 and 22, R with a stall of 5 and a latency of 3, L with 0 and 1: L gets 28 and R
    // 23, so L leads though R is deeper.
    L.Score += R.Stall + R.Unit->Latency;
    R.Score += L.Stall + L.Unit->Latency;
  }
}

// Returns true when RHS is to be taken. startStep() must have run for the current step, since the
// rules read its values.
bool BottomUpSelector::pick(SchedUnit &LHS, SchedUnit &RHS) {
  static constexpr Rule Rules[] = {
      &BottomUpSelector::compareWaveLimit,          &BottomUpSelector::compareEstimates,
      &BottomUpSelector::comparePeakInterpolations, &BottomUpSelector::compareFreedFirst,
      &BottomUpSelector::compareLadderAndGroups,    &BottomUpSelector::compareStoreStalls,
      &BottomUpSelector::compareInterpolationPairs, &BottomUpSelector::compareShortSyncGroups,
      &BottomUpSelector::compareTightPressure,      &BottomUpSelector::compareShortSyncPairs,
      &BottomUpSelector::compareAddressRegister,    &BottomUpSelector::compareLadderOrder,
      &BottomUpSelector::compareComponents,         &BottomUpSelector::compareLatency,
      &BottomUpSelector::compareFreedSuccessors,    &BottomUpSelector::compareRest,
  };
  // Output instructions go past all rules. Taken first from below, they end up behind the rest; of
  // two, LHS stays.
  if (isOutputInstruction(LHS.getInstr()->getOpcode()))
    return false;
  if (isOutputInstruction(RHS.getInstr()->getOpcode()))
    return true;
  // Only LHS is looked up; RHS is described anew in the other slot. After A against B, A is in
  // slot 0 and B in slot 1. If B then meets C as LHS, slot 1 is reused and C overwrites A.
  Candidate &L = Known[Known[1].Unit == &LHS], &R = Known[Known[1].Unit != &LHS];
  if (L.Unit != &LHS)
    describe(L, LHS);
  describe(R, RHS);
  weighLatency(L, R);
  for (Rule R1 : Rules)
    if (Path Choice = (this->*R1)(L, R))
      return Choice == PICK_RHS;
  return LHS.NodeNum >= RHS.NodeNum;
}

//===----------------------------------------------------------------------===//
// Registers before anything else
//===----------------------------------------------------------------------===//

/// Registers are free up to the number that costs a wave.
Path BottomUpSelector::compareWaveLimit(C L, C R) {
  // The casts keep the sum signed, since a large gain could take it below zero. With 30 registers
  // live, FreeRegs at 32 and two halves to a register, a gain of -6 gives 33 and is beyond; -4
  // gives 32 and isn't.
  auto IsBeyond = [&](C X) {
    return int(Queue.CurFootprintPacked) - toFullRegs(X.Gain) > int(Queue.FreeRegs);
  };
  const bool BeyondL = IsBeyond(L), BeyondR = IsBeyond(R);
  if (BeyondL != BeyondR)
    return BeyondL ? PICK_RHS : PICK_LHS;
  return BeyondL ? preferLarger(L.Gain, R.Gain) : NONE_SELECT;
}

/// With a budget for the block, the unit wins that can be computed within it.
Path BottomUpSelector::compareEstimates(C L, C R) {
  if (!getMode().BudgetMode || (!L.RegNeed && !R.RegNeed) || L.Gain >= 0 || R.Gain >= 0)
    return NONE_SELECT;
  unsigned Budget = getMode().RegBudget / 4;
  // RegNeed is added in halves, so the footprint is doubled, and 7 rounds up to fours of full
  // registers. With 20 registers live, a need of 5 gives 52 / 8 = 6 and a need of 9 gives 56 / 8 =
  // 7; a RegBudget of 24 allows 6.
  auto GetQuads = [&](C X) { return (2 * Queue.CurFootprintPacked + 7 + X.RegNeed) / 8; };
  if (Path Choice = preferIf(GetQuads(L) <= Budget, GetQuads(R) <= Budget))
    return Choice;
  return GetQuads(L) > Budget ? preferSmaller(L.RegNeed, R.RegNeed) : NONE_SELECT;
}

Path BottomUpSelector::comparePeakInterpolations(C L, C R) {
  constexpr unsigned FewRegs = 45;
  // The rule speaks only at the peak itself, where making more registers live raises the maximum.
  if (!getMode().PressureGuard || Queue.CurFootprintPacked <= FewRegs ||
      Queue.MaxFootprint != Queue.CurFootprintPacked)
    return NONE_SELECT;
  bool FavoursL = L.GroupGain > R.GroupGain;
  C Favoured = FavoursL ? L : R, Other = FavoursL ? R : L;
  if (getMode().PendingInterpolation && !Queue.InterpSeen && Favoured.Unit->IsInterpolation &&
      !Other.Unit->IsInterpolation)
    return FavoursL ? PICK_RHS : NONE_SELECT;
  return FavoursL ? PICK_LHS : PICK_RHS;
}

Path BottomUpSelector::compareFreedFirst(C L, C R) {
  // With LocalMemBalanced and no BudgetMode this rule answers for every pair, ties included, so
  // the rules behind it in the table are not reached.
  if (!getMode().LocalMemBalanced)
    return NONE_SELECT;
  if (getMode().BudgetMode)
    return preferSmaller(L.RegNeed, R.RegNeed);
  return L.GroupGain <= R.GroupGain ? PICK_RHS : PICK_LHS;
}

/// Is the pressure near the budget, or near the peak when the region can't get beyond it?
bool BottomUpSelector::isPressureLadderOK(int Gain) const {
  constexpr unsigned Near = 16, SmallBudget = 65, LargeRegion = 65, ManyDefs = 33;
  const ZGPUSchedMode &Mode = getMode();
  if (!Mode.ScenarioEnabled)
    return false;
  int Limit = Mode.RegBudget < SmallBudget ? Mode.RegBudget >> Mode.HasSuccessors : Mode.RegBudget;
  bool IsLarge = false;
  if (Mode.MaskKindStage1or7) {
    if (Queue.InPreamble && Queue.SUnits->size() >= LargeRegion) {
      Limit = Queue.PeakFootprint;
      IsLarge = true;
    }
    if (Queue.RemainingRegDefs >= ManyDefs && !Mode.HasLongSync && Queue.CriticalUnit) {
      unsigned Path = Queue.CriticalUnit->getDepth();
      // With a path of 40, ReadyLatency 30 and RemainingLatency 60 the path decides, but not in a
      // LargeRegion, where 60 would have to be below 40. If it doesn't decide, nearness to the
      // peak is tested instead of the limit.
      bool PathDecides = Queue.ReadyLatency <= Path && Queue.RemainingLatency < 2 * Path &&
                         (Queue.RemainingLatency < Path || !Mode.LargeRegion);
      if (!PathDecides)
        return !(Mode.PhiEdgeLiveness && !IsLarge &&
                 Queue.LongLivedRegs > Queue.MaxFootprint / 8) &&
               Queue.CurFootprint + Near >= Queue.MaxFootprint;
    }
  }
  // A costly unit lowers a small limit further. A limit of 48 and a gain of -4 leave 24 - 4 = 20,
  // which is reached from 4 live registers on, as 16 are added below.
  if (Gain < -2 && Limit < int(SmallBudget))
    Limit = std::max(0, Limit / 2 + Gain);
  if (Mode.MaskKindStage1or7 && Mode.PhiEdgeLiveness && !IsLarge &&
      int(Queue.LongLivedRegs) > Limit / 8)
    return false;
  return int(Queue.CurFootprint + Near) >= Limit;
}

/// In the preamble and in marked blocks, which run once for many waves, registers count more.
Path BottomUpSelector::compareLadderRules(C L, C R, bool &UnderPressure) {
  // Answers only for stores and loads in an early preamble. Otherwise its result is UnderPressure,
  // which compareLadderAndGroups() reads right after; outside the preamble and marked blocks the
  // flag keeps the false from weighLatency().
  constexpr unsigned SomeRegs = 21, MoreRegs = 25, MostRegs = 33;
  const unsigned Live = Queue.CurFootprintPacked, Peak = Queue.MaxFootprint;
  if (Queue.InPreamble) {
    UnderPressure = FreeQuads < 2 && Peak != 4;
    if (getMode().EarlyPreamble && Live >= SomeRegs) {
      if (getMode().StoreHeavy)
        if (Path Choice = preferUnless(L.Unit->IsStore, R.Unit->IsStore))
          return Choice;
      auto IsLoad = [](C X) {
        return X.Unit->IsLoadStore && !X.Unit->IsStore && X.Unit->NumDefRegs;
      };
      if (Live >= MoreRegs)
        if (Path Choice = preferIf(IsLoad(L), IsLoad(R)))
          return Choice;
      UnderPressure =
          (getMode().LargeRegion && Live >= MostRegs) || (FreeQuads < 2 && Live + 1 >= Peak);
    }
  } else if (Queue.MarkedBlock) {
    UnderPressure = FreeQuads < 3 && Live + 8 >= Peak;
  }
  return NONE_SELECT;
}

Path BottomUpSelector::compareLadderAndGroups(C L, C R) {
  constexpr unsigned FewReady = 4;
  if (Path Choice = compareLadderRules(L, R, UnderPressure))
    return Choice;
  if (isPressureLadderOK(getSmallerGain(L, R)) &&
      (UnderPressure || !(Queue.InPreamble || Queue.MarkedBlock))) {
    // compareLadderOrder() abstains while this flag is set. Near the limit its pressure part has
    // to run, so the flag is cleared.
    InterpolationPending = false;
    if (!UnderPressure || L.IsLongSync == R.IsLongSync)
      return NONE_SELECT;
    C Access = L.IsLongSync ? L : R, Other = L.IsLongSync ? R : L;
    // Only the access can win here, by freeing more with its group or because at least 4
    // long-latency units are ready.
    if (Access.GroupGain <= Other.GroupGain && ReadyLongSync < FewReady)
      return NONE_SELECT;
    return L.IsLongSync ? PICK_LHS : PICK_RHS;
  }

  const bool NothingWaits = Queue.InterpSeen || !Queue.PendingSyConsumers;
  // The other unit is taken first, which puts the kill further up.
  if (L.IsKill != R.IsKill &&
      (!getMode().Unified || !(L.IsKill ? R : L).Unit->IsInterpolation || NothingWaits))
    return L.IsKill ? PICK_RHS : PICK_LHS;
  if (!NothingWaits) {
    if (L.Unit->SyConsumer && R.Unit->IsInterpolation)
      return PICK_LHS;
    if (R.Unit->SyConsumer && L.Unit->IsInterpolation)
      return PICK_RHS;
  }
  if (!getMode().TexGroupSize || !getMode().TexGrouping || (getMode().Unified && UnderPressure))
    return NONE_SELECT;
  return compareGroups(L, R);
}

//===----------------------------------------------------------------------===//
// Latency against registers
//===----------------------------------------------------------------------===//

/// Units that nobody else waits for once this one is scheduled.
unsigned BottomUpSelector::countFreedSuccessors(const SchedUnit &Unit, bool Extended,
                                                unsigned Depth) const {
  // The extended count goes three edge lists deep, and the cap bounds its cost. Edges past the
  // 16th are not seen.
  constexpr unsigned MostEdges = 16;
  auto GetFront = [](const SmallVectorImpl<SDep> &Edges) {
    return ArrayRef<SDep>(Edges).take_front(MostEdges);
  };
  if (!Extended)
    return count_if(GetFront(Unit.Preds),
                    [](const SDep &Edge) { return Edge.getSUnit()->NumPredsLeft < 2; });
  auto IsValue = [](const SDep &Edge) {
    return Edge.getKind() == SDep::Data && !Edge.getSUnit()->isBoundaryNode() &&
           !ZGPURegisterInfo::isNullRegister(Edge.getReg());
  };
  unsigned Count = 0;
  for (const SDep &Edge : GetFront(Unit.Preds)) {
    if (!IsValue(Edge))
      continue;
    const SUnit &Maker = *Edge.getSUnit();
    if (Maker.NumSuccsLeft < 2) {
      ++Count;
      continue;
    }
    // Some readers are already placed, so the value is live anyway. With 3 successors and 2 left
    // the maker is passed over; with all 3 left it counts, along with what other available readers
    // would free.
    if (Maker.NumSuccs != Maker.NumSuccsLeft)
      continue;
    ++Count;
    for (const SDep &Reader : GetFront(Maker.Succs))
      if (IsValue(Reader) && Reader.getSUnit() != &Unit && Reader.getSUnit()->isAvailable &&
          Reader.getSUnit()->NumRegDefsLeft + 1u == Reader.getSUnit()->NumPreds)
        Count += count_if(GetFront(Reader.getSUnit()->Preds), [&](const SDep &Other) {
          return IsValue(Other) && Other.getSUnit()->NumSuccsLeft < 2;
        });
  }
  return Count;
}

Path BottomUpSelector::compareLadderOrder(C L, C R) {
  if (InterpolationPending)
    return NONE_SELECT;
  if (isPressureLadderOK(getSmallerGain(L, R))) {
    if (L.Gain < 0 && R.Gain < 0 && !getMode().BudgetMode && !hasRegsForAll()) {
      bool Extended = getMode().FootprintHint;
      Path Choice = preferLarger(countFreedSuccessors(*L.Unit, Extended),
                                 countFreedSuccessors(*R.Unit, Extended));
      // Without FootprintHint the count stands only when it agrees with the direction that
      // compareRest() falls back to.
      if (Choice &&
          (Extended ||
           Choice == (preferProgramOrder(*L.Unit, *R.Unit) == PICK_LHS ? PICK_RHS : PICK_LHS)))
        return Choice;
    }
    return (L.Gain < 0) != (R.Gain < 0) ? preferLarger(L.Gain, R.Gain) : NONE_SELECT;
  }

  if (L.Stall == R.Stall)
    return getMode().ComponentWeights && (L.Gain < 0) != (R.Gain < 0) ? preferLarger(L.Gain, R.Gain)
                                                                      : NONE_SELECT;
  C Early = L.Stall < R.Stall ? L : R, Late = L.Stall < R.Stall ? R : L;
  Path EarlyWins = L.Stall < R.Stall ? PICK_LHS : PICK_RHS;
  // Such a unit would win merely because it doesn't stall, while it makes registers live.
  // Abstaining leaves the pair to later rules.
  if (!Early.Unit->Latency && !Early.IsAccess && Early.Gain < 0 && !Early.Stall)
    return NONE_SELECT;
  if (!getMode().ComponentWeights)
    return EarlyWins;
  constexpr unsigned VectorWeight = 4;
  if (Early.CostsWave && !Late.CostsWave)
    return NONE_SELECT;
  // A smaller stall isn't enough against a long-latency unit with a RegWeight of 4 and at least
  // the same gain.
  return Early.Gain > Late.Gain || !Late.IsLongSync || Late.Unit->RegWeight != VectorWeight
             ? EarlyWins
             : NONE_SELECT;
}

Path BottomUpSelector::compareComponents(C L, C R) {
  if (!getMode().Unified)
    return NONE_SELECT;
  if (!Queue.InterpSeen && Queue.PendingSyConsumers)
    if (Path Choice = preferUnless(L.Unit->IsInterpolation, R.Unit->IsInterpolation))
      return Choice;
  if (Path Choice = Coloring.compareComponents(*L.Unit, *R.Unit))
    return Choice;
  if (getMode().BudgetMode)
    return preferSmaller(L.RegNeed, R.RegNeed);
  if (L.GroupGain == R.GroupGain)
    return NONE_SELECT;
  C Better = L.GroupGain > R.GroupGain ? L : R;
  if (Better.Unit->IsInterpolation && !Queue.InterpSeen &&
      !((Better.Gain || FreeQuads < 2) && Waves != Queue.PerFiberLimit))
    return NONE_SELECT;
  return preferLarger(L.GroupGain, R.GroupGain);
}

/// Is one of the two on a path that takes longer than everything else that could be done?
bool BottomUpSelector::isLongLatencyDue(C L, C R) const {
  if (!getMode().ScenarioEnabled)
    return true;
  if (!Queue.CriticalUnit)
    return false;
  const unsigned Path = Queue.CriticalUnit->getDepth();
  // The path must be more than one and a half times the remaining latency: 90 passes against 59,
  // not against 60. The products are taken in 64 bits so that they can't wrap.
  if (!(Queue.ReadyLatency < Path && 3 * uint64_t(Queue.RemainingLatency) < 2 * uint64_t(Path)) &&
      (Queue.InterpSeen || !(L.Unit->IsInterpolation || R.Unit->IsInterpolation)))
    return false;
  const unsigned Work = Queue.RemainingLatency < Path ? 0 : Queue.ReadyLatency;
  auto IsDue = [&](C X, C Other) { return Other.Unit->Latency && Path - X.Score > Work; };
  return IsDue(L, R) || IsDue(R, L);
}

Path BottomUpSelector::compareLatency(C L, C R) {
  constexpr uint64_t FarAway = 250;
  const bool StoresWait = getMode().StoreHeavy || Queue.StoreRun > 3;
  if ((L.Gain >= 0 && R.Gain >= 0 && StoresWait) || isLongLatencyDue(L, R))
    return preferLarger(L.Score, R.Score);
  // Only a distance of 250 or more counts: 700 against 400 goes to the smaller key, 600 against
  // 400 to the next rule. A store doesn't win this way while StoresWait holds.
  uint64_t KeyL = getOrderKey(*L.Unit), KeyR = getOrderKey(*R.Unit);
  if (KeyL >= KeyR + FarAway && !(StoresWait && R.Unit->IsStore))
    return PICK_RHS;
  return KeyR >= KeyL + FarAway && !(StoresWait && L.Unit->IsStore) ? PICK_LHS : NONE_SELECT;
}

Path BottomUpSelector::compareFreedSuccessors(C L, C R) {
  const ZGPUSchedMode &Mode = getMode();
  if (hasRegsForAll())
    return NONE_SELECT;
  const bool BothCost = L.Gain < 0 && R.Gain < 0;
  if (BothCost) {
    const bool StoresWait = Mode.StoreHeavy || Queue.StoreRun > 3;
    unsigned FreedL = countFreedSuccessors(*L.Unit, StoresWait);
    unsigned FreedR = countFreedSuccessors(*R.Unit, StoresWait);
    if (Path Choice = preferLarger(FreedL, FreedR)) {
      bool IsLater = (preferProgramOrder(*L.Unit, *R.Unit) == PICK_LHS) == (Choice == PICK_RHS);
      // When StoresWait holds, counts of 3 and 1 decide only with fewer than 6 units available.
      if (StoresWait ? Queue.Available.size() < 2 * std::max(FreedL, FreedR) : IsLater)
        return Choice;
    }
  }
  if (!Mode.ScenarioEnabled)
    return NONE_SELECT;
  if (!Mode.ComponentWeights)
    return preferLarger(L.Gain, R.Gain);
  if (!Mode.PendingInterpolation)
    return preferLarger(L.Gain, R.Gain);
  auto HasGroup = [&](C X) {
    return X.IsLongSync && X.GroupGain < 0 && ReadyLongSync > Queue.GroupSize && !IsFresh;
  };
  if (BothCost && HasGroup(R) && L.Unit->IsInterpolation)
    return PICK_RHS;
  if (BothCost && HasGroup(L) && R.Unit->IsInterpolation)
    return PICK_LHS;
  if (L.Gain == R.Gain)
    return NONE_SELECT;
  C Better = L.Gain > R.Gain ? L : R, Other = L.Gain > R.Gain ? R : L;
  return !Better.Unit->IsInterpolation || (Other.CostsWave && !HasGroup(Other))
             ? preferLarger(L.Gain, R.Gain)
             : NONE_SELECT;
}

Path BottomUpSelector::compareRest(C L, C R) {
  const ZGPUSchedMode &Mode = getMode();
  auto CompareWithPreds = [&] {
    Path Choice = comparePressureWithPreds(L, R);
    if (!Choice || !Mode.PackHalfRegs || !Mode.PendingInterpolation)
      return Choice;
    C Winner = Choice == PICK_LHS ? L : R, Other = Choice == PICK_LHS ? R : L;
    return !Winner.Unit->IsInterpolation || Other.CostsWave ? Choice : NONE_SELECT;
  };
  if (L.Gain < 0 && R.Gain < 0 && isPressureLadderOK(getSmallerGain(L, R))) {
    if (Path Choice = CompareWithPreds())
      return Choice;
    // CompareWithPreds() has just abstained, so it isn't asked again below for the same pair.
    PressureTieSeen = true;
  }
  if (L.Stall != R.Stall) {
    C Early = L.Stall < R.Stall ? L : R;
    if (Early.Gain >= 0 || Early.Stall || Early.Unit->Latency)
      return preferSmaller(L.Stall, R.Stall);
  }
  if (L.Gain != R.Gain && !PressureTieSeen)
    if (Path Choice = CompareWithPreds())
      return Choice;
  if (!Mode.ScenarioEnabled)
    if (Path Choice = preferLarger(L.Unit->NumPredsLeft, R.Unit->NumPredsLeft))
      return Choice;
  if (Mode.PackHalfRegs) {
    if (Mode.Unified)
      if (Path Choice = preferLarger(L.Gain, R.Gain))
        return Choice;
    if (L.IsLongSync && L.Unit->NumDefRegs > 1 && R.Unit->NumDefRegs == 1)
      return PICK_LHS;
    if (R.IsLongSync && R.Unit->NumDefRegs > 1 && L.Unit->NumDefRegs == 1)
      return PICK_RHS;
  }
  // Turned round because the region is filled from its end: the unit that is taken first stands
  // last.
  return preferProgramOrder(*L.Unit, *R.Unit) == PICK_LHS ? PICK_RHS : PICK_LHS;
}

// The selector keeps a reference to Coloring, which must outlive it.
std::unique_ptr<ZGPUListSchedulingSelector> createBottomUpSelector(ZGPUReadyQueue &Queue,
                                                                   ZGPUGraphColoring &Coloring) {
  return std::make_unique<BottomUpSelector>(Queue, Coloring);
}

} // namespace zgpu
