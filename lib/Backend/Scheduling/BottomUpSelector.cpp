//===- BottomUpSelector.cpp - The choice from below, before allocation ----===//
//
// A unit that is chosen comes behind all that are chosen later. So a unit wins when it frees
// registers, and a texture or a load wins when others like it are ready, too: together they wait
// only once. The rules are asked in the order of the table in pick(), and the first that has an
// opinion decides. What they have in common:
//
// - Gain counts registers that become free, in halves. A unit that makes registers live has a
//   negative one.
// - A wave is lost when the largest number of live registers passes a limit of the register file.
//   Up to there registers cost nothing.
// - A stall is how many cycles too early the unit would stand where it is placed now.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/InstrQueries.h"
#include "Backend/Scheduling/ZGPUGraphColoring.h"
#include "Backend/Scheduling/ZGPUGrouping.h"
#include "Backend/Scheduling/ZGPUReadyQueue.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

namespace zgpu {

static cl::opt<bool> GroupA1Sams("group-a1-sams",
                                 cl::desc("Group sample instructions with same A1 values togather"),
                                 cl::init(true), cl::Hidden);
// Turns on the first test in compareFreshGroup(), where textures go before other units once at
// least 90 registers are live and the ready group would free many.
static cl::opt<bool> PressureLastLadder("pressure-last-ladder", cl::desc("keep reg pressure at 24"),
                                        cl::init(true), cl::Hidden);
static cl::opt<bool>
    RemoveGroupHeur("remove-group-heur",
                    cl::desc("Remove long sync grouping heuristic from list scheduler"),
                    cl::init(true), cl::Hidden);

namespace {

/// Cycles that a texture or a load from memory is away.
constexpr unsigned LongLatency = 47;
/// Full registers from which on pressure counts more than anything that a group could save.
constexpr unsigned ManyRegs = 161, SeveralRegs = 85;

// startStep() has to run before the comparisons of a step, since describe() and the rules read the
// wave numbers and the state of the group from it. pick() then compares the best unit so far with
// the next one. The rules are const and mostly just read, but compareLadderAndGroups(),
// weighLatency() and compareRest() leave flags in members for the rules behind them, so the order
// of the table matters for more than priority.
class BottomUpSelector : public ZGPUListSchedulingSelector {
public:
  BottomUpSelector(ZGPUReadyQueue &Queue, ZGPUGraphColoring &Coloring)
      : ZGPUListSchedulingSelector(Queue), Coloring(Coloring) {}

private:
  // describe() fills this in once for a unit and step. Stall and Score are the exception: they
  // depend on the other unit, and weighLatency() writes them anew for each comparison.
  struct Candidate {
    SchedUnit *Unit = nullptr;
    int Gain = 0;
    int GroupGain = 0;    ///< with the ready textures that read the same texture
    int OthersGain = 0;   ///< of these alone, for a texture
    unsigned Quads = 0;   ///< live registers behind it, in fours
    unsigned After = 0;   ///< the same in registers
    unsigned RegNeed = 0; ///< an estimate, if there is one
    unsigned Stall = 0;
    unsigned Score = 0;
    bool CostsWave = false;
    bool IsLongSync = false;
    bool IsAccess = false; ///< reads memory or a texture
    bool IsKill = false;
  };
  using C = const Candidate &;
  using Rule = Path (BottomUpSelector::*)(C L, C R);

  void startStep() override;
  bool pick(SchedUnit &LHS, SchedUnit &RHS) override;
  void describe(Candidate &X, SchedUnit &Unit);
  void weighLatency(Candidate &L, Candidate &R);

  // The rules, in their order.
  Path compareWaveLimit(C L, C R);
  Path compareEstimates(C L, C R);
  Path comparePeakInterpolations(C L, C R);
  Path compareFreedFirst(C L, C R);
  Path compareLadderAndGroups(C L, C R);
  Path compareStoreStalls(C L, C R);
  Path compareInterpolationPairs(C L, C R);
  Path compareShortSyncGroups(C L, C R);
  Path compareTightPressure(C L, C R);
  Path compareShortSyncPairs(C L, C R);
  Path compareAddressRegister(C L, C R);
  Path compareLadderOrder(C L, C R);
  Path compareComponents(C L, C R);
  Path compareLatency(C L, C R);
  Path compareFreedSuccessors(C L, C R);
  Path compareRest(C L, C R);

  // UnderPressure is handed out through the reference even when no choice is made. The caller
  // passes the member, and compareTightPressure() reads it later.
  Path compareLadderRules(C L, C R, bool &UnderPressure);
  Path compareGroups(C L, C R);
  Path compareBottomUpPressure(C L, C R);
  Path compareFreshGroup(C L, C R);
  Path compareHeldBack(C L, C R, bool &Skip);
  Path compareTexturesHeldBack(C L, C R);
  Path compareOpenGroup(C L, C R);
  Path compareGroupMember(C L, C R, int SchedUnit::*Mark, int Current);
  Path comparePressureWithPreds(C L, C R);

  bool isPressureLadderOK(int Gain) const;
  bool isLongLatencyDue(C L, C R) const;
  bool isHeld() const;
  unsigned countFreedSuccessors(const SchedUnit &Unit, bool Extended, unsigned Depth = 0) const;
  static bool hasShortSyncProducerReady(const SchedUnit &Unit);

  // Without HalfRegsCountHalf, -3 halves become -2 registers and 3 become 2: a lone half takes a
  // whole register.
  int toFullRegs(int Gain) const {
    return Queue.TargetMachine.getCompileOptions().HalfRegsCountHalf
               ? Gain
               : Gain / 2 + Gain % 2; // away from zero
  }
  // The smaller gain belongs to the unit that needs more registers, so pressure is judged by the
  // worse of the two.
  int getSmallerGain(C L, C R) const { return std::min(toFullRegs(L.Gain), toFullRegs(R.Gain)); }
  /// Does the region have registers left for everything that is still to be defined?
  bool hasRegsForAll() const {
    // Without ScenarioEnabled the answer is no, and the callers go on to weigh registers.
    return getMode().ScenarioEnabled &&
           Queue.CurFootprint + Queue.RemainingRegDefs <= Queue.MaxFootprint;
  }

  ZGPUGraphColoring &Coloring;

  // The same for all comparisons of a step.
  unsigned QuadsNow = ~0u;                      ///< the two values below are for this number
  unsigned FreeQuads = 0;                       ///< that cost no wave
  unsigned Waves = 0;                           ///< 0 when nobody asks
  bool IsFresh = false;                         ///< no group of long-latency units has been begun
  bool AboveTarget = false, AboveFloor = false; ///< there are more waves than needed
  unsigned ReadyLongSync = 0;
  unsigned MostHeld = 0; ///< long-latency units that wait for others to come

  Candidate Known[2]; ///< the last ones: the better one is compared again
  // For the current comparison.
  bool UnderPressure = false, InterpolationPending = false, PressureTieSeen = false;
};

//===----------------------------------------------------------------------===//
// What the rules look at
//===----------------------------------------------------------------------===//

void BottomUpSelector::startStep() {
  const ZGPUSchedMode &Mode = getMode();
  const ZGPUTargetMachine &TM = Queue.TargetMachine;
  // Gains and footprint change with each unit that is placed, so nothing known from the last step
  // may be used again.
  Known[0].Unit = Known[1].Unit = nullptr;
  // Peaks from 13 to 16 registers all make 4 quads. The target is asked again only when this
  // number changes.
  if (unsigned Quads = (Queue.MaxFootprint + 3) / 4; Quads != QuadsNow) {
    constexpr unsigned MostRegs = 80;
    QuadsNow = Quads;
    FreeQuads = Waves = 0;
    // While the wave size is still open (0), the worse of the two sizes counts.
    auto BothModes = [&](auto Count) {
      return Queue.WaveSizeMode ? Count(Queue.WaveSizeMode) : std::min(Count(1), Count(2));
    };
    // FreeQuads stays 0 for a peak above 80 registers or close to half of the budget. With a
    // budget of 96 the peak has to be below 44 to get any.
    if (Queue.MaxFootprint <= MostRegs && Queue.MaxFootprint + 4 < Mode.RegBudget / 2)
      FreeQuads = Mode.Unified
                      ? BothModes([&](unsigned Wave) { return TM.getFreeQuads(Quads, Wave); })
                      : TM.getFreeQuads(Quads, 0);
    if (Mode.Unified)
      Waves = BothModes([&](unsigned Wave) { return TM.getNumWaves(Quads, Wave); });
  }
  constexpr unsigned EnoughWaves = 5;
  // The countdown is zero without a group and at its full size before the first member. Anything
  // between means that a group is open.
  IsFresh = !Queue.TexGroupCountdown || Queue.TexGroupCountdown == Mode.TexGroupSize;
  AboveTarget = Mode.Unified && Waves > Queue.PerFiberLimit;
  // AboveFloor is the weaker condition of the two: six waves are enough for it even when the
  // target isn't exceeded. It makes the rules for fresh groups wait longer, since there are waves
  // to pay with.
  AboveFloor = Mode.Unified && Mode.SplitLongSync && (Waves > EnoughWaves || AboveTarget);
  ReadyLongSync = Queue.syncQueueSize();
  MostHeld = 15 + (Queue.syncQueueAllHaveA1() ? 8 : 0);
  Coloring.switchPhase(!IsFresh);
}

void BottomUpSelector::describe(Candidate &X, SchedUnit &Unit) {
  const ZGPUSchedMode &Mode = getMode();
  X.Unit = &Unit;
  X.IsLongSync = Unit.isLongSync(Mode.GlobalLoadsLongSync);
  X.IsAccess = Unit.IsTexture || Unit.IsGlobalLoad;
  X.IsKill = Unit.getInstr()->getOpcode() == ZGPU::KILLFIBER;
  // The three gains differ only for a texture with ComponentWeights. There the ready textures with
  // the same id are added, because they are likely to be placed together with it.
  X.Gain = X.GroupGain = X.OthersGain = Queue.regGain(Unit);
  if (Mode.ComponentWeights && X.IsLongSync && Unit.IsTexture) {
    X.OthersGain = Queue.texIdGroupCost(Unit, 0);
    X.GroupGain = X.Gain + X.OthersGain;
  }
  // With 20 live registers and a gain of -6 halves, 23 are live afterwards, which makes 6 quads. A
  // gain larger than the footprint stops at zero.
  X.After = std::max(0, int(Queue.CurFootprintPacked) - toFullRegs(X.GroupGain));
  X.Quads = (X.After + 3) / 4;
  // A unit whose number lies beyond the table has no estimate, which is the same as 0.
  X.RegNeed =
      Queue.RegNeed && Unit.NodeNum < Queue.RegNeed->size() ? (*Queue.RegNeed)[Unit.NodeNum] : 0;
  // The first test keeps the unsigned difference from wrapping. With 6 quads now and 2 free ones
  // the unit needs more from 8 on; with none free, staying at 6 already counts.
  bool NeedsMore = X.Quads >= QuadsNow && X.Quads - QuadsNow >= FreeQuads;
  // With Unified only a unit that makes registers live can cost a wave. Without it the quads alone
  // decide, even for a unit that frees some.
  X.CostsWave = !Mode.Unified
                    ? NeedsMore
                    : X.Gain < 0 && (Mode.Stage7Kind7Unified ? NeedsMore : X.Quads > QuadsNow);
}

// Both units must have been described. The scores come after the loop because each takes in the
// final stall of the other unit.
void BottomUpSelector::weighLatency(Candidate &L, Candidate &R) {
  constexpr unsigned PredicateLatency = 7;
  const ZGPUSchedMode &Mode = getMode();
  InterpolationPending = PressureTieSeen = UnderPressure = false;
  for (Candidate *X : {&L, &R}) {
    SchedUnit &Unit = *X->Unit;
    // A unit with height 12 at cycle 9 stalls for 3 cycles, one with height 5 for none. Taking the
    // maximum first keeps the unsigned result from wrapping.
    X->Stall = std::max(Unit.getHeight(), Queue.PickCycle) - Queue.PickCycle;
    if (!Mode.ScenarioEnabled)
      continue;
    if (X->IsAccess && Queue.AfterMemoryReady)
      X->Stall += LongLatency;
    // A predicate without a reader in the region has to be there at its end. With TightRegisters
    // the cycles already placed count, so at cycle 4 only 3 are added; otherwise it is the full 7.
    if (Mode.Unified && Unit.WritesPredicate && Unit.Succs.empty())
      X->Stall += Mode.TightRegisters
                      ? std::max(Queue.PickCycle, PredicateLatency) - Queue.PickCycle
                      : PredicateLatency;
    // As long as no interpolation is placed, the first one is made to look 47 cycles early if
    // long-latency work remains or the other unit is an access. The flag also keeps
    // compareLadderOrder() out, until pressure clears it.
    if (Unit.IsInterpolation && !Queue.InterpSeen) {
      InterpolationPending = true;
      if (Queue.RemainingLongSyncWeight || (X == &L ? R : L).IsAccess)
        X->Stall += LongLatency;
    }
  }
  L.Score = L.Unit->getDepth();
  R.Score = R.Unit->getDepth();
  // The score is the path above the unit if the other one went first. A depth of 30 against a unit
  // with stall 4 and latency 3 gives 37, and the larger score is the more urgent.
  if (Mode.ScenarioEnabled) {
    L.Score += R.Stall + R.Unit->Latency;
    R.Score += L.Stall + L.Unit->Latency;
  }
}

// The result is true when RHS is to replace LHS.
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
  // What is chosen first stands last, so an output goes behind the other candidates. If both are
  // outputs, LHS stays.
  if (isOutputInstruction(LHS.getInstr()->getOpcode()))
    return false;
  if (isOutputInstruction(RHS.getInstr()->getOpcode()))
    return true;
  // LHS may be in either slot, depending on who won the last comparison. RHS takes the other slot
  // and overwrites the loser, so that only one unit has to be described for most comparisons of a
  // step.
  Candidate &L = Known[Known[1].Unit == &LHS], &R = Known[Known[1].Unit != &LHS];
  if (L.Unit != &LHS)
    describe(L, LHS);
  describe(R, RHS);
  weighLatency(L, R);
  // NONE_SELECT converts to false, so a rule without an opinion passes the pair on.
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
  // With 46 live and 48 free of cost, a gain of -4 halves just fits and -6 goes beyond. The sum is
  // signed because a gain can exceed the footprint.
  auto IsBeyond = [&](C X) {
    return int(Queue.CurFootprintPacked) - toFullRegs(X.Gain) > int(Queue.FreeRegs);
  };
  const bool BeyondL = IsBeyond(L), BeyondR = IsBeyond(R);
  if (BeyondL != BeyondR)
    return BeyondL ? PICK_RHS : PICK_LHS;
  // When both are beyond, the gains are compared in halves, so a difference of a single half still
  // decides.
  return BeyondL ? preferLarger(L.Gain, R.Gain) : NONE_SELECT;
}

/// With a budget for the block, the unit wins that can be computed within it.
Path BottomUpSelector::compareEstimates(C L, C R) {
  // One estimate is enough to ask, but both units have to make registers live: one that doesn't is
  // no danger for the budget.
  if (!getMode().BudgetMode || (!L.RegNeed && !R.RegNeed) || L.Gain >= 0 || R.Gain >= 0)
    return NONE_SELECT;
  unsigned Budget = getMode().RegBudget / 4;
  // Everything is in halves here, eight to a quad, rounded up. With 20 live and an estimate of 5
  // that is 52 / 8, so 6 quads.
  auto GetQuads = [&](C X) { return (2 * Queue.CurFootprintPacked + 7 + X.RegNeed) / 8; };
  if (Path Choice = preferIf(GetQuads(L) <= Budget, GetQuads(R) <= Budget))
    return Choice;
  return GetQuads(L) > Budget ? preferSmaller(L.RegNeed, R.RegNeed) : NONE_SELECT;
}

Path BottomUpSelector::comparePeakInterpolations(C L, C R) {
  constexpr unsigned FewRegs = 45;
  // Asked only when the footprint stands at the peak of the region, with 46 registers or more, so
  // that the next register would raise the peak.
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
  if (!getMode().LocalMemBalanced)
    return NONE_SELECT;
  if (getMode().BudgetMode)
    return preferSmaller(L.RegNeed, R.RegNeed);
  // There is no undecided case here: a tie goes to RHS, and with LocalMemBalanced and no
  // BudgetMode the rules behind this one are never reached.
  return L.GroupGain <= R.GroupGain ? PICK_RHS : PICK_LHS;
}

/// Is the pressure near the budget, or near the peak when the region can't get beyond it?
bool BottomUpSelector::isPressureLadderOK(int Gain) const {
  constexpr unsigned Near = 16, SmallBudget = 65, LargeRegion = 65, ManyDefs = 33;
  const ZGPUSchedMode &Mode = getMode();
  if (!Mode.ScenarioEnabled)
    return false;
  // A budget of 64 is halved to 32 if the block has successors; from 65 on it is taken as it is.
  int Limit = Mode.RegBudget < SmallBudget ? Mode.RegBudget >> Mode.HasSuccessors : Mode.RegBudget;
  bool IsLarge = false;
  if (Mode.MaskKindStage1or7) {
    // A preamble with 65 units or more is measured against its own peak instead of the budget.
    // IsLarge then also switches off the test for long-lived registers below.
    if (Queue.InPreamble && Queue.SUnits->size() >= LargeRegion) {
      Limit = Queue.PeakFootprint;
      IsLarge = true;
    }
    if (Queue.RemainingRegDefs >= ManyDefs && !Mode.HasLongSync && Queue.CriticalUnit) {
      unsigned Path = Queue.CriticalUnit->getDepth();
      // The critical path decides if it is at least as long as the ready work and more than half
      // of the remaining work, and in a large region longer than all that remains. If it doesn't,
      // only the distance to the peak counts, and the budget is left out.
      bool PathDecides = Queue.ReadyLatency <= Path && Queue.RemainingLatency < 2 * Path &&
                         (Queue.RemainingLatency < Path || !Mode.LargeRegion);
      if (!PathDecides)
        return !(Mode.PhiEdgeLiveness && !IsLarge &&
                 Queue.LongLivedRegs > Queue.MaxFootprint / 8) &&
               Queue.CurFootprint + Near >= Queue.MaxFootprint;
    }
  }
  // A unit that costs more than two registers brings the limit forward: 40 becomes 20, and a gain
  // of -4 makes it 16. This has to come before the next test, which takes an eighth of the new
  // limit.
  if (Gain < -2 && Limit < int(SmallBudget))
    Limit = std::max(0, Limit / 2 + Gain);
  if (Mode.MaskKindStage1or7 && Mode.PhiEdgeLiveness && !IsLarge &&
      int(Queue.LongLivedRegs) > Limit / 8)
    return false;
  // With a limit of 96 the pressure rules begin at 80 registers. The comparison is signed like the
  // limit, which may have been cut down to 0.
  return int(Queue.CurFootprint + Near) >= Limit;
}

/// In the preamble and in marked blocks, which run once for many waves, registers count more.
Path BottomUpSelector::compareLadderRules(C L, C R, bool &UnderPressure) {
  constexpr unsigned SomeRegs = 21, MoreRegs = 25, MostRegs = 33;
  const unsigned Live = Queue.CurFootprintPacked, Peak = Queue.MaxFootprint;
  if (Queue.InPreamble) {
    // Outside of the preamble and of marked blocks the flag stays as weighLatency() left it, which
    // is false.
    UnderPressure = FreeQuads < 2 && Peak != 4;
    if (getMode().EarlyPreamble && Live >= SomeRegs) {
      if (getMode().StoreHeavy)
        if (Path Choice = preferUnless(L.Unit->IsStore, R.Unit->IsStore))
          return Choice;
      // Seen from below, placing a load ends the life of its result. That is why loads with
      // results are preferred once 25 registers are live, while a store only makes its inputs
      // live.
      auto IsLoad = [](C X) {
        return X.Unit->IsLoadStore && !X.Unit->IsStore && X.Unit->NumDefRegs;
      };
      if (Live >= MoreRegs)
        if (Path Choice = preferIf(IsLoad(L), IsLoad(R)))
          return Choice;
      // This replaces the value from above: with EarlyPreamble and 21 live registers it takes
      // either a large region with 33 of them, or a footprint within one register of the peak.
      UnderPressure =
          (getMode().LargeRegion && Live >= MostRegs) || (FreeQuads < 2 && Live + 1 >= Peak);
    }
  } else if (Queue.MarkedBlock) {
    // Marked blocks are under pressure from 8 registers below the peak on, and only with fewer
    // than 3 free quads.
    UnderPressure = FreeQuads < 3 && Live + 8 >= Peak;
  }
  return NONE_SELECT;
}

Path BottomUpSelector::compareLadderAndGroups(C L, C R) {
  constexpr unsigned FewReady = 4;
  if (Path Choice = compareLadderRules(L, R, UnderPressure))
    return Choice;
  // Near the limit the groups aren't looked at. In the preamble and in marked blocks it takes
  // UnderPressure as well, otherwise the pair goes on to the groups.
  if (isPressureLadderOK(getSmallerGain(L, R)) &&
      (UnderPressure || !(Queue.InPreamble || Queue.MarkedBlock))) {
    // Registers are more urgent now than the first interpolation, and with the flag cleared
    // compareLadderOrder() may judge this pair.
    InterpolationPending = false;
    if (!UnderPressure || L.IsLongSync == R.IsLongSync)
      return NONE_SELECT;
    C Access = L.IsLongSync ? L : R, Other = L.IsLongSync ? R : L;
    // A long-latency unit wins under pressure if its group frees more than the other unit, or if
    // at least four such units are ready. Otherwise the later rules decide.
    if (Access.GroupGain <= Other.GroupGain && ReadyLongSync < FewReady)
      return NONE_SELECT;
    return L.IsLongSync ? PICK_LHS : PICK_RHS;
  }

  const bool NothingWaits = Queue.InterpSeen || !Queue.PendingSyConsumers;
  // The kill is put off and so comes earlier in the program than the other unit. With Unified that
  // isn't decided against an interpolation while readers of long-latency results are pending.
  if (L.IsKill != R.IsKill &&
      (!getMode().Unified || !(L.IsKill ? R : L).Unit->IsInterpolation || NothingWaits))
    return L.IsKill ? PICK_RHS : PICK_LHS;
  if (!NothingWaits) {
    // The reader is placed first from below, so the interpolation ends up above it and doesn't
    // have to sit behind its wait.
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
// Groups of long-latency units
//===----------------------------------------------------------------------===//

Path BottomUpSelector::compareGroups(C L, C R) {
  const ZGPUSchedMode &Mode = getMode();
  if (!Mode.ComponentWeights) {
    // A fresh group waits only while something can still join it. With a size of 8 and a ready
    // weight of 3 it waits if the remaining weight is 5, but not if it is 3.
    bool Wait = IsFresh && Queue.ReadyLongSyncWeight < Mode.TexGroupSize &&
                Queue.ReadyLongSyncWeight < Queue.RemainingLongSyncWeight;
    return Wait ? preferUnless(L.IsLongSync, R.IsLongSync) : preferIf(L.IsLongSync, R.IsLongSync);
  }
  if (Mode.HighPressureBlock)
    return L.Unit->NodeNum >= R.Unit->NodeNum ? PICK_RHS : PICK_LHS;
  // With both switches on and a grouped region, the pressure and colouring rules are left out, and
  // only the preferences among long-latency units below remain.
  if (!(Queue.Feature218Active && RemoveGroupHeur && Queue.GroupedLongSync))
    if (Path Choice = compareBottomUpPressure(L, R))
      return Choice;
  if (!L.IsLongSync || !R.IsLongSync)
    return NONE_SELECT;
  if (Mode.GroupLongSyncChains)
    if (Path Choice = preferIf(L.Unit->GroupRoot, R.Unit->GroupRoot))
      return Choice;
  if (Path Choice = preferIf(L.Unit->IsTreeTraversal, R.Unit->IsTreeTraversal))
    return Choice;
  if (Mode.BudgetMode)
    return preferSmaller(L.RegNeed, R.RegNeed);
  if (Path Choice = preferLarger(L.GroupGain, R.GroupGain))
    return Choice;
  // At equal group gain the better companions decide. A unit with -4 of its own and +2 from the
  // others beats one with -2 and 0, since what follows it will free registers.
  return preferLarger(L.OthersGain, R.OthersGain);
}

Path BottomUpSelector::compareBottomUpPressure(C L, C R) {
  // Grouped regions are treated as fresh throughout, so they never get to the rules for an open
  // group. The colouring is asked only when these rules have no opinion.
  if (IsFresh || Queue.GroupedLongSync) {
    if (Path Choice = compareFreshGroup(L, R))
      return Choice;
    return Coloring.compareLongSync(*L.Unit, *R.Unit, false);
  }
  if (Path Choice = compareOpenGroup(L, R))
    return Choice;
  return Coloring.compareLongSync(*L.Unit, *R.Unit, true);
}

/// Are long-latency units held back until more of them are ready?
bool BottomUpSelector::isHeld() const {
  const ZGPUSchedMode &Mode = getMode();
  unsigned Ready = Queue.ReadyLongSyncWeight, Window = Queue.GroupWindow;
  if (Ready < Window)
    return true;
  if (!Mode.MixedA1Values || Mode.GroupLongSyncChains)
    return false;
  // With mixed a1 values the early groups wait longer. For a window of 8 the weight has to be 9
  // when one group has been seen and 17 when two have; otherwise 8 will do.
  return (Queue.NumGroupsSeen == 1 && Ready <= Window) ||
         (Queue.NumGroupsSeen == 2 && Ready <= 2 * Window);
}

Path BottomUpSelector::compareFreshGroup(C L, C R) {
  constexpr unsigned HighRegs = 90, ManyReady = 41, HighGain = 52;
  const ZGPUSchedMode &Mode = getMode();
  const unsigned Ready = Queue.ReadyLongSyncWeight;
  if (PressureLastLadder && Mode.Unified && Mode.ComponentWeights &&
      Queue.CurFootprintPacked >= HighRegs && Ready >= ManyReady &&
      L.Unit->IsTexture != R.Unit->IsTexture && Queue.syncQueueGroupGain() >= int(HighGain))
    return L.Unit->IsTexture ? PICK_LHS : PICK_RHS;
  // When a full group is ready, a reader of long-latency results gives way so that the group can
  // begin before it.
  if (!Queue.NoGroupSize && Ready >= Mode.TexGroupSize)
    if (Path Choice = preferUnless(L.Unit->SyConsumer, R.Unit->SyConsumer))
      return Choice;

  // With GroupLongSyncChains a sufficient weight isn't enough: the whole group has to be ready,
  // too.
  if (isHeld() || (Mode.GroupLongSyncChains && !Queue.GroupAllReady)) {
    bool Skip = false;
    if (Path Choice = compareHeldBack(L, R, Skip))
      return Choice;
    if (!Skip && Mode.TexIdGrouping)
      if (Path Choice = compareTexturesHeldBack(L, R))
        return Choice;
  }

  if (Mode.Unified) {
    // Placing a reader can make further long-latency units ready. So it goes before such a unit
    // whose group costs no registers, and with waves to spare before any unit that isn't a reader
    // itself.
    auto ComesLater = [&](C X, C Other) {
      return (X.IsLongSync && X.GroupGain >= 0 && Other.Unit->SyConsumer) ||
             (AboveTarget && Other.Unit->SyConsumer && !X.Unit->SyConsumer);
    };
    if (ComesLater(L, R))
      return PICK_RHS;
    if (ComesLater(R, L))
      return PICK_LHS;
    // While fewer long-latency units than SplitLongSync are ready, these loads are left for later.
    if (Mode.SplitLongSync && ReadyLongSync < unsigned(Mode.SplitLongSync))
      if (Path Choice = preferUnless(L.Unit->getInstr()->getOpcode() == ZGPU::LDCArr,
                                     R.Unit->getInstr()->getOpcode() == ZGPU::LDCArr))
        return Choice;
  }

  if (L.IsLongSync != R.IsLongSync) {
    C Access = L.IsLongSync ? L : R, Other = L.IsLongSync ? R : L;
    // A group begins for its size alone, or because it frees more than the other unit. The second
    // way also needs that the other unit costs a wave or that the group is large enough, and it is
    // closed when there are more waves than needed.
    bool GroupReady = Mode.GroupLongSyncChains ? Ready >= Queue.GroupWindow
                                               : !AboveFloor && ReadyLongSync >= MostHeld;
    bool AllReady =
        (Mode.TexGrouping && Ready >= Mode.TexGroupSize) || ReadyLongSync >= Mode.LongSyncCount;
    bool FreesMore = Access.GroupGain > Other.GroupGain && !AboveTarget;
    if (GroupReady || (FreesMore && (Other.CostsWave || AllReady)))
      return L.IsLongSync ? PICK_LHS : PICK_RHS;
  } else if (L.IsLongSync && Queue.GroupedLongSync) {
    // In a grouped region a unit that frees registers goes before one that costs some. Otherwise
    // the smaller place wins and a tie goes to RHS, so two long-latency units are decided here in
    // any case.
    if (L.Gain >= 1 && R.Gain < 0)
      return PICK_LHS;
    if (L.Gain < 0 && R.Gain > 0)
      return PICK_RHS;
    auto GetPlace = [](C X) {
      return X.Unit->ProgramOrder == Unknown ? int(X.Unit->NodeNum) : X.Unit->ProgramOrder;
    };
    return GetPlace(L) >= GetPlace(R) ? PICK_RHS : PICK_LHS;
  }
  if (!Mode.Unified)
    return NONE_SELECT;
  // What is still undecided between a long-latency unit and another goes to the other one, so that
  // the group can grow further.
  if (Mode.LargeTexGroups && (L.IsLongSync || R.IsLongSync))
    return L.IsLongSync ? PICK_RHS : PICK_LHS;
  if (!Mode.LargeTexGroups && Mode.SplitLongSync && AboveTarget)
    return preferUnless(L.IsLongSync, R.IsLongSync);
  return NONE_SELECT;
}

/// A long-latency unit gives way to another one while its group isn't complete. Skip: the textures
/// aren't looked at again.
Path BottomUpSelector::compareHeldBack(C L, C R, bool &Skip) {
  const ZGPUSchedMode &Mode = getMode();
  const unsigned Ready = Queue.ReadyLongSyncWeight;
  // Enough ready units end the waiting, here by their number and below also by their weight. With
  // AboveFloor neither does, because the waves allow a longer wait.
  if (ReadyLongSync >= (Queue.NoGroupSize ? MostHeld : Mode.TexGroupSize) && !AboveFloor)
    return NONE_SELECT;
  if ((InterpolationPending && Mode.InterpolationOrder) ||
      ZGPUGrouping::isTextureDelayDisabled(Queue.GroupedLongSync))
    return NONE_SELECT;
  if (!AboveFloor && (Ready >= Mode.TexGroupSize || ReadyLongSync >= Queue.GroupSize))
    return NONE_SELECT;
  // From here on the textures count as dealt with, even if the tests below find no winner.
  // Returning earlier leaves them to compareTexturesHeldBack().
  Skip = true;
  if (L.IsLongSync == R.IsLongSync)
    return NONE_SELECT;
  C Access = L.IsLongSync ? L : R, Other = L.IsLongSync ? R : L;
  Path OtherWins = L.IsLongSync ? PICK_RHS : PICK_LHS;
  // An interpolation doesn't profit from the waiting when it would be the first one placed, or
  // when more units are ready than a group holds.
  if (Other.Unit->IsInterpolation) {
    if (Mode.Unified && !Queue.InterpSeen)
      return NONE_SELECT;
    if (Mode.PendingInterpolation && ReadyLongSync > Queue.GroupSize)
      return NONE_SELECT;
  }
  // Where registers are short, one that frees some doesn't wait.
  if (Mode.Unified && Access.Gain >= 1 && Other.Gain < 1 &&
      Queue.CurFootprintPacked > SeveralRegs && !AboveFloor)
    return NONE_SELECT;
  return OtherWins;
}

Path BottomUpSelector::compareTexturesHeldBack(C L, C R) {
  const ZGPUSchedMode &Mode = getMode();
  if (L.Unit->IsTexture == R.Unit->IsTexture)
    return NONE_SELECT;
  C Texture = L.Unit->IsTexture ? L : R, Other = L.Unit->IsTexture ? R : L;
  // Without Unified a texture that frees more than the other unit isn't held back when a wave is
  // at stake.
  if ((L.CostsWave || R.CostsWave) && Texture.Gain != 0 && Texture.Gain > Other.Gain &&
      !Mode.Unified)
    return NONE_SELECT;
  if (Other.Unit->IsInterpolation &&
      ((Mode.Unified && !Queue.InterpSeen) ||
       (Mode.PendingInterpolation && ReadyLongSync > Queue.GroupSize)))
    return NONE_SELECT;
  return L.Unit->IsTexture ? PICK_RHS : PICK_LHS;
}

/// Textures that the last one has something in common with continue its group.
Path BottomUpSelector::compareGroupMember(C L, C R, int SchedUnit::*Mark, int Current) {
  constexpr unsigned HighRegs = 96;
  if (Current == Unknown)
    return NONE_SELECT;
  int MarkL = L.Unit->*Mark, MarkR = R.Unit->*Mark;
  // When both units carry a mark, only equality with the current one counts and registers play no
  // part. The tests below are for a pair in which one has no mark.
  if (MarkL != Unknown && MarkR != Unknown)
    return preferIf(MarkL == Current, MarkR == Current);
  if (MarkL != Current && MarkR != Current)
    return NONE_SELECT;
  C Member = MarkL == Current ? L : R, Other = MarkL == Current ? R : L;
  // The group is given up for registers when its member alone costs a wave, makes registers live
  // and leaves 93 or more of them.
  if (Member.CostsWave && Member.Gain < 0 && !Other.CostsWave && Member.After + 3 >= HighRegs)
    return NONE_SELECT;
  bool GrowsQuads =
      getMode().ShapeHint && (L.Quads > QuadsNow || R.Quads > QuadsNow) && FreeQuads < 3;
  // With few free quads the member also loses its preference if it doesn't bring the quads below
  // the present number.
  if (GrowsQuads && Member.Quads >= QuadsNow)
    return NONE_SELECT;
  return MarkL == Current ? PICK_LHS : PICK_RHS;
}

Path BottomUpSelector::compareOpenGroup(C L, C R) {
  const ZGPUSchedMode &Mode = getMode();
  if (ReadyLongSync) {
    unsigned Scale = Mode.ComponentWeights ? 4 : 1;
    // With ComponentWeights four weights make one unit, and both parts are cut off separately: 10
    // and 7 give 2 + 1 = 3.
    unsigned Done = Queue.ReadyLongSyncWeight / Scale + Queue.RunWeight / Scale;
    // At most one unit is missing. The first comparison protects the unsigned difference.
    bool NearlyDone = Mode.LongSyncCount >= Done && Mode.LongSyncCount - Done < 2;
    // After a load from memory, with only textures left in the queue and the count nearly reached,
    // a reader may close the group. In the other cases it waits, because it would split the group.
    if (Queue.LastTexId == Unknown && Queue.LastPicked && Queue.LastPicked->IsGlobalLoad &&
        NearlyDone && Queue.syncQueueAllTextures())
      if (Path Choice = preferIf(L.Unit->SyConsumer, R.Unit->SyConsumer))
        return Choice;
    if (Path Choice = preferUnless(L.Unit->SyConsumer, R.Unit->SyConsumer))
      return Choice;
  }
  // The a1 value is asked before the texture id, so samples that can share a move stay together
  // even across textures.
  if (GroupA1Sams && Mode.MixedA1Values)
    if (Path Choice = compareGroupMember(L, R, &SchedUnit::A1Value, Queue.LastTexA1))
      return Choice;
  if (Mode.TexIdGrouping)
    if (Path Choice = compareGroupMember(L, R, &SchedUnit::TexId, Queue.LastTexId))
      return Choice;
  if (Mode.Unified && Mode.SplitLongSync && L.IsLongSync != R.IsLongSync) {
    // Between a long-latency unit and another the open group goes on, if that costs no more
    // registers or if there are waves to spare.
    C Access = L.IsLongSync ? L : R, Other = L.IsLongSync ? R : L;
    if (Access.GroupGain >= Other.GroupGain || AboveTarget || Mode.LargeTexGroups)
      return L.IsLongSync ? PICK_LHS : PICK_RHS;
  }
  return NONE_SELECT;
}

//===----------------------------------------------------------------------===//
// Stores, interpolations, short latencies, the address register
//===----------------------------------------------------------------------===//

Path BottomUpSelector::compareStoreStalls(C L, C R) {
  const ZGPUSchedMode &Mode = getMode();
  // A run of stores is continued only while registers are plentiful, that is below 161 live ones
  // and with more waves than the limit asks for.
  if (!Mode.Unified || !Mode.LimitedStores || Queue.CurFootprintPacked >= ManyRegs ||
      !Queue.LastPicked || !Queue.LastPicked->IsStore || Waves <= Queue.PerFiberLimit)
    return NONE_SELECT;
  auto IsWork = [](C X) { return X.Unit->IsEFU || X.Unit->IsMovOrALU; };
  if (L.Stall < R.Stall && L.Unit->IsStore && IsWork(R))
    return PICK_LHS;
  return R.Stall < L.Stall && R.Unit->IsStore && IsWork(L) ? PICK_RHS : NONE_SELECT;
}

/// Interpolations come late in this order, that is early in the program: their inputs are released
/// when the last one is through.
Path BottomUpSelector::compareInterpolationPairs(C L, C R) {
  const ZGPUSchedMode &Mode = getMode();
  bool InterpL = L.Unit->IsInterpolation, InterpR = R.Unit->IsInterpolation;
  if (!Mode.PendingInterpolation || (!InterpL && !InterpR))
    return NONE_SELECT;
  if (InterpL && InterpR)
    return preferSmaller(L.Stall, R.Stall);
  C Interp = InterpL ? L : R, Other = InterpL ? R : L;
  Path OtherWins = InterpL ? PICK_RHS : PICK_LHS;
  const unsigned Live = Queue.CurFootprintPacked;
  // Usually the other unit wins below 85 registers. Past this line the interpolation frees more
  // and the other unit costs a wave, so the limits become much tighter.
  if (Other.Gain >= Interp.Gain || Mode.InterpolationOrder || !Other.CostsWave)
    return Live < SeveralRegs ? OtherWins : NONE_SELECT;
  if (!Queue.GroupedLongSync)
    return NONE_SELECT;
  constexpr unsigned ForTextures = 42;
  const unsigned ForOthers = InterpL ? 44 : 37;
  // The limits are wider with the interpolation on the left. A gain of -2 against -4 is a
  // difference of 2, which is small enough there but not on the right.
  const int SmallLoss = InterpL ? 2 : 1;
  if ((Interp.Gain < 0 || Interp.CostsWave) && Other.Unit->IsTexture && Live < ForTextures)
    return OtherWins;
  if ((Interp.CostsWave || (Interp.Gain < 0 && Interp.Gain - Other.Gain <= SmallLoss)) &&
      Live < ForOthers)
    return OtherWins;
  return NONE_SELECT;
}

/// Is the only unit that still keeps the producer of a short wait this one?
bool BottomUpSelector::hasShortSyncProducerReady(const SchedUnit &Unit) {
  assert(Unit.SsConsumer && "SU->consumeShortSync");
  return any_of(Unit.Preds, [](const SDep &Edge) {
    // Unit itself is a successor that isn't placed yet. A count of one therefore means that
    // placing it makes the producer ready.
    return getUnit(Edge).SsProducer && Edge.getSUnit()->NumSuccsLeft == 1;
  });
}

Path BottomUpSelector::compareShortSyncGroups(C L, C R) {
  constexpr unsigned SmallStall = 2;
  const ZGPUSchedMode &Mode = getMode();
  // With TightRegisters compareShortSyncPairs() takes over, which looks at the last unit instead
  // of counting a group.
  if (Mode.TightRegisters || !Mode.SyncGroupBySize)
    return NONE_SELECT;
  bool MakesL = L.Unit->SsProducer, MakesR = R.Unit->SsProducer;
  bool ReadsL = L.Unit->SsConsumer, ReadsR = R.Unit->SsConsumer;
  // A group is open. Readers would end it and are put off, producers continue it, but a
  // long-latency unit isn't preferred on these grounds.
  if (Queue.SsCountdown && Queue.SsCountdown != int(Mode.SsGroupSize)) {
    if (ReadsL != ReadsR && !(ReadsL ? R : L).IsLongSync)
      return ReadsL ? PICK_RHS : PICK_LHS;
    return MakesL != MakesR && !(MakesL ? L : R).IsLongSync ? preferIf(MakesL, MakesR)
                                                            : NONE_SELECT;
  }
  if (MakesL != MakesR) {
    C Maker = MakesL ? L : R, Other = MakesL ? R : L;
    Path MakerWins = MakesL ? PICK_LHS : PICK_RHS, OtherWins = MakesL ? PICK_RHS : PICK_LHS;
    // With enough producers ready the group begins, if the producer stalls no longer than the
    // other unit or 2 cycles. A stall of 4 against 1 is too much; then the other unit wins, unless
    // it is a reader that would release one more producer, which is settled below.
    if (Queue.ReadySsProducers >= Mode.SsGroupSize) {
      if (Maker.Stall <= std::max(Other.Stall, SmallStall))
        return MakerWins;
      if (!Other.Unit->SsConsumer || !hasShortSyncProducerReady(*Other.Unit))
        return OtherWins;
    } else if (!Other.IsLongSync) {
      return OtherWins;
    }
  }
  if (ReadsL != ReadsR) {
    C Reader = ReadsL ? L : R;
    // Written out for both sides, the reader wins exactly when it makes a producer ready, and the
    // other unit wins if not.
    if (!Reader.IsLongSync)
      return hasShortSyncProducerReady(*Reader.Unit) == ReadsL ? PICK_LHS : PICK_RHS;
  }
  return NONE_SELECT;
}

Path BottomUpSelector::compareTightPressure(C L, C R) {
  const ZGPUSchedMode &Mode = getMode();
  if (!Mode.Unified || Mode.BudgetMode)
    return NONE_SELECT;
  bool GrowsQuads = Mode.ShapeHint && (L.Quads > QuadsNow || R.Quads > QuadsNow) && FreeQuads < 3;
  // The flag comes from compareLadderAndGroups() in this same comparison, so this rule has to
  // stand behind it in the table.
  if (UnderPressure || GrowsQuads)
    if (Path Choice = preferLarger(L.Gain, R.Gain))
      return Choice;
  const unsigned Live = Queue.CurFootprintPacked, Peak = Queue.MaxFootprint;
  bool IsTight = Live >= ManyRegs || (Mode.Stage7Kind7Unified && FreeQuads <= 1 &&
                                      !Queue.InPreamble && Waves <= Queue.PerFiberLimit);
  // With 170 live and a gain of -8 halves 174 are reached, which matters for a peak of 174 but not
  // for one of 175.
  auto ReachesPeak = [&](C X) {
    int Full = toFullRegs(X.Gain);
    return Full < 0 && Live - Full >= Peak;
  };
  // Below the peak new registers cost nothing more, so the rule is silent unless one of the units
  // gets there.
  if (!IsTight || (Peak != Live && !ReachesPeak(L) && !ReachesPeak(R)))
    return NONE_SELECT;
  if (L.Gain < 0 && R.Gain < 0)
    if (Path Choice = comparePressureWithPreds(L, R))
      return Choice;
  return preferLarger(L.Gain, R.Gain);
}

Path BottomUpSelector::comparePressureWithPreds(C L, C R) {
  return preferLarger(Queue.gainWithPreds(*L.Unit), Queue.gainWithPreds(*R.Unit));
}

Path BottomUpSelector::compareShortSyncPairs(C L, C R) {
  constexpr unsigned FewRegs = 31, MostRegs = 96;
  const ZGPUSchedMode &Mode = getMode();
  const unsigned Live = Queue.CurFootprintPacked;
  // In the Stage7Kind7Unified case the rule works outside of the preamble and only with 31 to 96
  // live registers.
  if (!Mode.Unified || !Mode.TightRegisters ||
      (Mode.Stage7Kind7Unified && (Queue.InPreamble || Live < FewRegs || Live > MostRegs)))
    return NONE_SELECT;
  bool MakesL = L.Unit->SsProducer, MakesR = R.Unit->SsProducer;
  // Producers follow each other directly, so that one wait can serve them all.
  if (Queue.LastPicked && Queue.LastPicked->SsProducer && MakesL != MakesR &&
      !(MakesL ? L : R).IsLongSync)
    return preferIf(MakesL, MakesR);
  // The reader goes first from below, and the producer can then move further away from it upwards.
  if (L.Unit->SsConsumer && MakesR && !L.IsLongSync)
    return PICK_LHS;
  if (R.Unit->SsConsumer && MakesL && !R.IsLongSync)
    return PICK_RHS;
  if (L.Stall != R.Stall && !(L.Stall < R.Stall ? L : R).IsLongSync)
    return preferSmaller(L.Stall, R.Stall);
  if (L.Unit->IsMovOrALU && MakesR)
    return PICK_LHS;
  return MakesL && R.Unit->IsMovOrALU ? PICK_RHS : NONE_SELECT;
}

/// The readers of one value of a0 stay together, with the move that makes it above them. Then the
/// elementary functions, which share a unit, and the moves themselves.
Path BottomUpSelector::compareAddressRegister(C L, C R) {
  if (!getMode().Unified)
    return NONE_SELECT;
  const SchedUnit &A = *L.Unit, &B = *R.Unit;
  if (!Queue.A0ReadPending) {
    // No value of a0 is being read, so placing a reader makes one live. It waits until the other
    // readers are released, because a0 would otherwise stay occupied until they come.
    if (A.ReadsA0 != B.ReadsA0 && !(A.ReadsA0 ? A : B).A0ReadersReleased)
      return A.ReadsA0 ? PICK_RHS : PICK_LHS;
    if (B.ReadsA0 && A.IsSubgroupArith)
      return PICK_RHS;
    if (A.ReadsA0 && B.IsSubgroupArith)
      return PICK_LHS;
  } else {
    // A value of a0 is live. Its readers go first, and then the move that makes it, before
    // subgroup arithmetic, to end its life soon.
    if (Path Choice = preferIf(A.ReadsA0, B.ReadsA0))
      return Choice;
    if (A.WritesA0 && B.IsSubgroupArith)
      return PICK_LHS;
    if (B.WritesA0 && A.IsSubgroupArith)
      return PICK_RHS;
  }
  // A run of elementary functions is continued, and the last one left is taken when it can be.
  if (Queue.LastPicked && (Queue.LastPicked->IsEFU || Queue.EfuLeft == 1))
    if (Path Choice = preferIf(A.IsEFU, B.IsEFU))
      return Choice;
  if (A.WritesA0 != B.WritesA0) {
    C Move = A.WritesA0 ? L : R, Other = A.WritesA0 ? R : L;
    // The move is preferred only if it needs no longer wait than the other unit.
    if (!Move.Stall || Move.Stall <= Other.Stall)
      return A.WritesA0 ? PICK_LHS : PICK_RHS;
  }
  return NONE_SELECT;
}

//===----------------------------------------------------------------------===//
// Latency against registers
//===----------------------------------------------------------------------===//

/// Units that nobody else waits for once this one is scheduled.
unsigned BottomUpSelector::countFreedSuccessors(const SchedUnit &Unit, bool Extended,
                                                unsigned Depth) const {
  // Long edge lists are cut after 16 entries to bound the work, so the result is a lower estimate
  // there.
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
    // This unit is the only reader left, so its operand's maker becomes ready with it.
    if (Maker.NumSuccsLeft < 2) {
      ++Count;
      continue;
    }
    // No reader of this value is placed yet, so this unit is the one that makes it live. Other
    // ready readers can follow without paying for it again, and the makers that they would release
    // are counted as well.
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
      // The plain count is a rough measure and is believed only if it agrees with the order that
      // compareRest() falls back to. The extended count stands for itself.
      if (Choice &&
          (Extended ||
           Choice == (preferProgramOrder(*L.Unit, *R.Unit) == PICK_LHS ? PICK_RHS : PICK_LHS)))
        return Choice;
    }
    // Near the limit only the sign counts: a unit that costs registers loses against one that
    // doesn't.
    return (L.Gain < 0) != (R.Gain < 0) ? preferLarger(L.Gain, R.Gain) : NONE_SELECT;
  }

  if (L.Stall == R.Stall)
    return getMode().ComponentWeights && (L.Gain < 0) != (R.Gain < 0) ? preferLarger(L.Gain, R.Gain)
                                                                      : NONE_SELECT;
  C Early = L.Stall < R.Stall ? L : R, Late = L.Stall < R.Stall ? R : L;
  Path EarlyWins = L.Stall < R.Stall ? PICK_LHS : PICK_RHS;
  // An early unit without latency or stall that makes registers live gains no time by being placed
  // now.
  if (!Early.Unit->Latency && !Early.IsAccess && Early.Gain < 0 && !Early.Stall)
    return NONE_SELECT;
  if (!getMode().ComponentWeights)
    return EarlyWins;
  constexpr unsigned VectorWeight = 4;
  if (Early.CostsWave && !Late.CostsWave)
    return NONE_SELECT;
  // Less stall wins, except against a long-latency unit with a weight of 4 when the early one has
  // no better gain.
  return Early.Gain > Late.Gain || !Late.IsLongSync || Late.Unit->RegWeight != VectorWeight
             ? EarlyWins
             : NONE_SELECT;
}

Path BottomUpSelector::compareComponents(C L, C R) {
  if (!getMode().Unified)
    return NONE_SELECT;
  // An interpolation placed below pending readers would have to wait with them, so it is left for
  // later.
  if (!Queue.InterpSeen && Queue.PendingSyConsumers)
    if (Path Choice = preferUnless(L.Unit->IsInterpolation, R.Unit->IsInterpolation))
      return Choice;
  // The colouring comes before the plain gain, which is only the next best measure if it has no
  // opinion.
  if (Path Choice = Coloring.compareComponents(*L.Unit, *R.Unit))
    return Choice;
  if (getMode().BudgetMode)
    return preferSmaller(L.RegNeed, R.RegNeed);
  if (L.GroupGain == R.GroupGain)
    return NONE_SELECT;
  C Better = L.GroupGain > R.GroupGain ? L : R;
  // The first interpolation wins by its group gain only if it changes the registers itself or free
  // quads are few, and not when the waves are exactly at the limit.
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
  // A path of 90 is due when less than 60 of other work remains and the ready work is shorter than
  // the path. The products are in 64 bits so that they can't overflow. Otherwise only a first
  // interpolation in the pair keeps the question open.
  if (!(Queue.ReadyLatency < Path && 3 * uint64_t(Queue.RemainingLatency) < 2 * uint64_t(Path)) &&
      (Queue.InterpSeen || !(L.Unit->IsInterpolation || R.Unit->IsInterpolation)))
    return false;
  // Remaining work that is shorter than the path can't fill it, so it counts as nothing.
  const unsigned Work = Queue.RemainingLatency < Path ? 0 : Queue.ReadyLatency;
  auto IsDue = [&](C X, C Other) { return Other.Unit->Latency && Path - X.Score > Work; };
  return IsDue(L, R) || IsDue(R, L);
}

Path BottomUpSelector::compareLatency(C L, C R) {
  constexpr uint64_t FarAway = 250;
  const bool StoresWait = getMode().StoreHeavy || Queue.StoreRun > 3;
  if ((L.Gain >= 0 && R.Gain >= 0 && StoresWait) || isLongLatencyDue(L, R))
    return preferLarger(L.Score, R.Score);
  // When latency isn't pressing, the order is kept roughly: a key smaller by 250 or more wins. A
  // store doesn't get this advantage while stores wait.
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
      // The choice agrees with the fallback in compareRest(), which turns the program order round.
      bool IsLater = (preferProgramOrder(*L.Unit, *R.Unit) == PICK_LHS) == (Choice == PICK_RHS);
      // After a run of stores the count decides only in a short queue: with 3 freed units fewer
      // than 6 may be available.
      if (StoresWait ? Queue.Available.size() < 2 * std::max(FreedL, FreedR) : IsLater)
        return Choice;
    }
  }
  if (!Mode.ScenarioEnabled)
    return NONE_SELECT;
  if (!Mode.ComponentWeights)
    return preferLarger(L.Gain, R.Gain);
  if (!BothCost || !Mode.PendingInterpolation)
    return NONE_SELECT;
  // The open group still has more ready units than it takes. Its members go before an
  // interpolation although they cost registers.
  auto HasGroup = [&](C X) {
    return X.IsLongSync && X.GroupGain < 0 && ReadyLongSync > Queue.GroupSize && !IsFresh;
  };
  if (HasGroup(R) && L.Unit->IsInterpolation)
    return PICK_RHS;
  if (HasGroup(L) && R.Unit->IsInterpolation)
    return PICK_LHS;
  if (L.Gain == R.Gain)
    return NONE_SELECT;
  C Better = L.Gain > R.Gain ? L : R, Other = L.Gain > R.Gain ? R : L;
  // An interpolation with the better gain wins only if the other unit costs a wave and doesn't
  // belong to such a group.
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
    // An interpolation needs more than a better sum here: the other unit has to cost a wave, too.
    return !Winner.Unit->IsInterpolation || Other.CostsWave ? Choice : NONE_SELECT;
  };
  if (L.Gain < 0 && R.Gain < 0 && isPressureLadderOK(getSmallerGain(L, R))) {
    if (Path Choice = CompareWithPreds())
      return Choice;
    // The predecessors gave no answer, and asking them again further down would give the same.
    PressureTieSeen = true;
  }
  if (L.Stall != R.Stall) {
    C Early = L.Stall < R.Stall ? L : R;
    // A unit that makes registers live gets nothing from a shorter stall if it has neither stall
    // nor latency, so this pair goes on to the registers.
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
    // A long-latency unit that defines several registers ends more lives at once than a unit with
    // a single result.
    if (L.IsLongSync && L.Unit->NumDefRegs > 1 && R.Unit->NumDefRegs == 1)
      return PICK_LHS;
    if (R.IsLongSync && R.Unit->NumDefRegs > 1 && L.Unit->NumDefRegs == 1)
      return PICK_RHS;
  }
  // The preference is reversed because the schedule grows from below. One side is named in any
  // case, so a comparison that comes this far is decided here.
  return preferProgramOrder(*L.Unit, *R.Unit) == PICK_LHS ? PICK_RHS : PICK_LHS;
}

} // namespace

// The selector keeps a reference to the colouring, which has to outlive it.
std::unique_ptr<ZGPUListSchedulingSelector> createBottomUpSelector(ZGPUReadyQueue &Queue,
                                                                   ZGPUGraphColoring &Coloring) {
  return std::make_unique<BottomUpSelector>(Queue, Coloring);
}

} // namespace zgpu
