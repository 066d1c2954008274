//===- BottomUpGroups.cpp - Textures and loads that wait together ---------===//

#include "Backend/Scheduling/OnRequest/BottomUpSelector.h"
#include "Backend/Scheduling/OnRequest/ZGPUGrouping.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

namespace zgpu {

static cl::opt<bool> GroupA1Sams("group-a1-sams",
                                 cl::desc("Group sample instructions with same A1 values togather"),
                                 cl::init(true), cl::Hidden);
static cl::opt<bool> PressureLastLadder("pressure-last-ladder", cl::desc("keep reg pressure at 24"),
                                        cl::init(true), cl::Hidden);
static cl::opt<bool>
    RemoveGroupHeur("remove-group-heur",
                    cl::desc("Remove long sync grouping heuristic from list scheduler"),
                    cl::init(true), cl::Hidden);

// Chooses between two candidates by what they mean for the group of long-latency units. The rules
// run from strongest to weakest; NONE_SELECT tests as false and passes the pair on to the next
// one. Modes without ComponentWeights and high-pressure blocks have short rules of their own that
// end the comparison early.
Path BottomUpSelector::compareGroups(C L, C R) {
  const ZGPUSchedMode &Mode = getMode();
  if (!Mode.ComponentWeights) {
    // Waiting pays while the group has room and more is still to come. With a group size of 8 and
    // a ready weight of 5, a remaining weight of 9 means wait; with 5 remaining nothing more would
    // join, so the group starts.
    bool Wait = IsFresh && Queue.ReadyLongSyncWeight < Mode.TexGroupSize &&
                Queue.ReadyLongSyncWeight < Queue.RemainingLongSyncWeight;
    return Wait ? preferUnless(L.IsLongSync, R.IsLongSync) : preferIf(L.IsLongSync, R.IsLongSync);
  }
  if (Mode.HighPressureBlock)
    return L.Unit->NodeNum >= R.Unit->NodeNum ? PICK_RHS : PICK_LHS;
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
  return preferLarger(L.OthersGain, R.OthersGain);
}

// IsFresh or GroupedLongSync leads to the rules for starting a group, anything else to those for
// continuing one. Coloring settles what they leave open, and its last argument tells it which of
// the two cases it was.
Path BottomUpSelector::compareBottomUpPressure(C L, C R) {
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
  // Ready is at least Window here, so the first test holds only for equality. With a window of 4,
  // one group seen holds back a weight of 4 but not 5, two hold back up to 8, and from three on
  // nothing is held.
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
  if (!Queue.NoGroupSize && Ready >= Mode.TexGroupSize)
    if (Path Choice = preferUnless(L.Unit->SyConsumer, R.Unit->SyConsumer))
      return Choice;
  // One shader is known to gain when half results that free registers don't wait for their group.
  constexpr unsigned SomeRegs = 13, SomeReady = 12, KnownRest = 28;
  if (Ready >= SomeReady && Queue.RemainingLongSyncWeight == KnownRest &&
      Queue.CurFootprintPacked >= SomeRegs) {
    auto FreesHalves = [](C X) {
      return X.Unit->IsTexture && X.Gain >= 1 &&
             ZGPUInstrInfo::isHalfPrecisionDst(*X.Unit->getInstr());
    };
    if (FreesHalves(L))
      return PICK_LHS;
    if (FreesHalves(R))
      return PICK_RHS;
  }

  if (isHeld() || (Mode.GroupLongSyncChains && !Queue.GroupAllReady)) {
    // compareHeldBack sets Skip once it is past its early exits. The textures get their own
    // comparison only when it left through one of those.
    bool Skip = false;
    if (Path Choice = compareHeldBack(L, R, Skip))
      return Choice;
    if (!Skip && Mode.TexIdGrouping)
      if (Path Choice = compareTexturesHeldBack(L, R))
        return Choice;
  }

  if (Mode.Unified) {
    // X loses to a SyConsumer in two cases: X is a long-latency unit and the consumer's GroupGain
    // isn't negative, or AboveTarget is set and X is no consumer itself.
    auto ComesLater = [&](C X, C Other) {
      return Other.Unit->SyConsumer &&
             ((X.IsLongSync && Other.GroupGain >= 0) || (AboveTarget && !X.Unit->SyConsumer));
    };
    if (ComesLater(L, R))
      return PICK_RHS;
    if (ComesLater(R, L))
      return PICK_LHS;
    if (Mode.SplitLongSync && ReadyLongSync < unsigned(Mode.SplitLongSync))
      if (Path Choice = preferUnless(L.Unit->getInstr()->getOpcode() == ZGPU::LDCArr,
                                     R.Unit->getInstr()->getOpcode() == ZGPU::LDCArr))
        return Choice;
  }

  if (L.IsLongSync != R.IsLongSync) {
    C Access = L.IsLongSync ? L : R, Other = L.IsLongSync ? R : L;
    // Chains are ready by weight, others by the number of ready units, and those only while
    // AboveFloor is off. Failing that, the long-latency unit needs the larger GroupGain, and
    // either a rival that costs a wave or enough units ready. Otherwise the pair falls through to
    // the Unified rules.
    bool GroupReady = Mode.GroupLongSyncChains ? Ready >= Queue.GroupWindow
                                               : !AboveFloor && ReadyLongSync >= MostHeld;
    bool AllReady =
        (Mode.TexGrouping && Ready >= Mode.TexGroupSize) || ReadyLongSync >= Mode.LongSyncCount;
    bool FreesMore = Access.GroupGain > Other.GroupGain && !AboveTarget;
    if (GroupReady || (FreesMore && (Other.CostsWave || AllReady)))
      return L.IsLongSync ? PICK_LHS : PICK_RHS;
  } else if (L.IsLongSync && Queue.GroupedLongSync) {
    // A gain against a loss decides at once: 2 and -1 picks L, while 2 and 0 goes on to the order.
    // There the lower place wins, with NodeNum standing in for an unknown ProgramOrder, so no such
    // pair gets past this branch.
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
  // With LargeTexGroups the long-latency unit yields before a group is begun, whereas
  // compareOpenGroup lets it win once the group is open.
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
  if (ReadyLongSync >= (Queue.NoGroupSize ? MostHeld : Mode.TexGroupSize) && !AboveFloor)
    return NONE_SELECT;
  if ((InterpolationPending && Mode.InterpolationOrder) ||
      ZGPUGrouping::isTextureDelayDisabled(Queue.GroupedLongSync))
    return NONE_SELECT;
  if (!AboveFloor && (Ready >= Mode.TexGroupSize || ReadyLongSync >= Queue.GroupSize))
    return NONE_SELECT;
  Skip = true;
  if (L.IsLongSync == R.IsLongSync)
    return NONE_SELECT;
  C Access = L.IsLongSync ? L : R, Other = L.IsLongSync ? R : L;
  Path OtherWins = L.IsLongSync ? PICK_RHS : PICK_LHS;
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
  // A texture with the better gain isn't delayed where waves are at stake, but a gain of zero
  // doesn't qualify: 2 against 1 leaves the pair open, 0 against -1 still delays the texture.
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
  if (MarkL != Unknown && MarkR != Unknown)
    return preferIf(MarkL == Current, MarkR == Current);
  if (MarkL != Current && MarkR != Current)
    return NONE_SELECT;
  // Exactly one of the two matches here: pairs with two known marks have returned above, and an
  // unknown mark can't equal Current.
  C Member = MarkL == Current ? L : R, Other = MarkL == Current ? R : L;
  // Near the limit, staying in the group isn't worth a wave. The margin of 3 makes this start at
  // 93, as 93 + 3 reaches 96 and 92 + 3 doesn't.
  if (Member.CostsWave && Member.Gain < 0 && !Other.CostsWave && Member.After + 3 >= HighRegs)
    return NONE_SELECT;
  bool GrowsQuads =
      getMode().ShapeHint && (L.Quads > QuadsNow || R.Quads > QuadsNow) && FreeQuads < 3;
  if (GrowsQuads && Member.Quads >= QuadsNow)
    return NONE_SELECT;
  return MarkL == Current ? PICK_LHS : PICK_RHS;
}

Path BottomUpSelector::compareOpenGroup(C L, C R) {
  const ZGPUSchedMode &Mode = getMode();
  if (ReadyLongSync) {
    // The two weights are divided separately and lose their remainders: with a scale of 4, 7 and 6
    // make 1 + 1 = 2, not 3.
    unsigned Scale = Mode.ComponentWeights ? 4 : 1;
    unsigned Done = Queue.ReadyLongSyncWeight / Scale + Queue.RunWeight / Scale;
    // The first test keeps the unsigned difference from wrapping when Done exceeds the count. With
    // a count of 8, 7 and 8 are nearly done, 6 and 9 aren't.
    bool NearlyDone = Mode.LongSyncCount >= Done && Mode.LongSyncCount - Done < 2;
    if (Queue.LastTexId == Unknown && Queue.LastPicked && Queue.LastPicked->IsGlobalLoad &&
        NearlyDone && Queue.syncQueueAllTextures())
      if (Path Choice = preferIf(L.Unit->SyConsumer, R.Unit->SyConsumer))
        return Choice;
    if (Path Choice = preferUnless(L.Unit->SyConsumer, R.Unit->SyConsumer))
      return Choice;
  }
  // The a1 value is asked before the texture: a sample that shares a1 with the last one beats
  // another that only shares its TexId.
  if (GroupA1Sams && Mode.MixedA1Values)
    if (Path Choice = compareGroupMember(L, R, &SchedUnit::A1Value, Queue.LastTexA1))
      return Choice;
  if (Mode.TexIdGrouping)
    if (Path Choice = compareGroupMember(L, R, &SchedUnit::TexId, Queue.LastTexId))
      return Choice;
  if (Mode.Unified && Mode.SplitLongSync && L.IsLongSync != R.IsLongSync) {
    C Access = L.IsLongSync ? L : R, Other = L.IsLongSync ? R : L;
    if (Access.GroupGain >= Other.GroupGain || AboveTarget || Mode.LargeTexGroups)
      return L.IsLongSync ? PICK_LHS : PICK_RHS;
  }
  return NONE_SELECT;
}

} // namespace zgpu
