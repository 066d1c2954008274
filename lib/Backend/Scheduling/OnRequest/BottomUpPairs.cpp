//===- BottomUpPairs.cpp - Units that belong to a neighbour ---------------===//
//
// Stores, interpolations, short latencies, the address register.
//
//===----------------------------------------------------------------------===//

#include "Backend/Scheduling/OnRequest/BottomUpSelector.h"

using namespace llvm;

namespace zgpu {

// Keeps a run of stores going: it acts only after a store was picked, with registers and waves to
// spare, and lets the next store beat elementary functions and ALU work if it stalls less. Equal
// stalls leave the pair open.
Path BottomUpSelector::compareStoreStalls(C L, C R) {
  const ZGPUSchedMode &Mode = getMode();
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
  // Past this test the interpolation has the larger gain and the other unit costs a wave. Pairs
  // that end here let the interpolation wait only while fewer than SeveralRegs are live.
  if (Other.Gain >= Interp.Gain || Mode.InterpolationOrder || !Other.CostsWave)
    return Live < SeveralRegs ? OtherWins : NONE_SELECT;
  if (!Queue.GroupedLongSync)
    return NONE_SELECT;
  constexpr unsigned ForTextures = 42;
  const unsigned ForOthers = InterpL ? 44 : 37;
  const int SmallLoss = InterpL ? 2 : 1;
  if ((Interp.Gain < 0 || Interp.CostsWave) && Other.Unit->IsTexture && Live < ForTextures)
    return OtherWins;
  // With the interpolation as L, gains of -1 and -3 differ by 2, a small loss, so it still waits
  // below 44 live registers. A gain of 0 makes it wait only if it costs a wave.
  if ((Interp.CostsWave || (Interp.Gain < 0 && Interp.Gain - Other.Gain <= SmallLoss)) &&
      Live < ForOthers)
    return OtherWins;
  return NONE_SELECT;
}

/// Is the only unit that still keeps the producer of a short wait this one?
bool BottomUpSelector::hasShortSyncProducerReady(const SchedUnit &Unit) {
  assert(Unit.SsConsumer && "SU->consumeShortSync");
  return any_of(Unit.Preds, [](const SDep &Edge) {
    // Unit hasn't been picked yet and is itself among the successors left, so a count of 1 means
    // that it is the last.
    return getUnit(Edge).SsProducer && Edge.getSUnit()->NumSuccsLeft == 1;
  });
}

// Decides only without TightRegisters. compareShortSyncPairs needs that mode, so the two never
// decide under the same settings.
Path BottomUpSelector::compareShortSyncGroups(C L, C R) {
  constexpr unsigned SmallStall = 2;
  const ZGPUSchedMode &Mode = getMode();
  if (Mode.TightRegisters || !Mode.SyncGroupBySize)
    return NONE_SELECT;
  bool MakesL = L.Unit->SsProducer, MakesR = R.Unit->SsProducer;
  bool ReadsL = L.Unit->SsConsumer, ReadsR = R.Unit->SsConsumer;
  // While a countdown is under way, a reader gives way and a maker goes first, unless the one to
  // be preferred is a long-latency unit. The rules for starting a group aren't reached then.
  if (Queue.SsCountdown && Queue.SsCountdown != int(Mode.SsGroupSize)) {
    if (ReadsL != ReadsR && !(ReadsL ? R : L).IsLongSync)
      return ReadsL ? PICK_RHS : PICK_LHS;
    return MakesL != MakesR && !(MakesL ? L : R).IsLongSync ? preferIf(MakesL, MakesR)
                                                            : NONE_SELECT;
  }
  if (MakesL != MakesR) {
    C Maker = MakesL ? L : R, Other = MakesL ? R : L;
    Path MakerWins = MakesL ? PICK_LHS : PICK_RHS, OtherWins = MakesL ? PICK_RHS : PICK_LHS;
    if (Queue.ReadySsProducers >= Mode.SsGroupSize) {
      // A stall of up to 2 is accepted even against none: 2 against 0 wins, 5 against 3 doesn't. A
      // maker that stalls longer loses, unless the other unit is the last reader that keeps a
      // producer back.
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
    // Comparing with ReadsL turns the answer to the right side, so the reader wins exactly if it
    // is the last to keep a producer back. With the reader as R and a true answer, true == false
    // gives PICK_RHS.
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
  if (UnderPressure || GrowsQuads)
    if (Path Choice = preferLarger(L.Gain, R.Gain))
      return Choice;
  const unsigned Live = Queue.CurFootprintPacked, Peak = Queue.MaxFootprint;
  bool IsTight = Live >= ManyRegs || (Mode.Stage7Kind7Unified && FreeQuads <= 1 &&
                                      !Queue.InPreamble && Waves <= Queue.PerFiberLimit);
  // A loss is a negative gain, so subtracting it raises the count: 40 live registers and -3 give
  // 43, which reaches a peak of 43.
  auto ReachesPeak = [&](C X) {
    int Full = toFullRegs(X.Gain);
    return Full < 0 && Live - Full >= Peak;
  };
  // Even when registers are tight, gains matter only if the peak is at stake: it is reached
  // already, or one of the two would reach it.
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
  if (!Mode.Unified || !Mode.TightRegisters ||
      (Mode.Stage7Kind7Unified && (Queue.InPreamble || Live < FewRegs || Live > MostRegs)))
    return NONE_SELECT;
  bool MakesL = L.Unit->SsProducer, MakesR = R.Unit->SsProducer;
  if (Queue.LastPicked && Queue.LastPicked->SsProducer && MakesL != MakesR &&
      !(MakesL ? L : R).IsLongSync)
    return preferIf(MakesL, MakesR);
  // Units are picked from the bottom up, so taking the reader first places it below the maker.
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
    // A reader isn't started before A0ReadersReleased is set; until then the unit that doesn't
    // read a0 wins.
    if (A.ReadsA0 != B.ReadsA0 && !(A.ReadsA0 ? A : B).A0ReadersReleased)
      return A.ReadsA0 ? PICK_RHS : PICK_LHS;
    if (B.ReadsA0 && A.IsSubgroupArith)
      return PICK_RHS;
    if (A.ReadsA0 && B.IsSubgroupArith)
      return PICK_LHS;
  } else {
    if (Path Choice = preferIf(A.ReadsA0, B.ReadsA0))
      return Choice;
    if (A.WritesA0 && B.IsSubgroupArith)
      return PICK_LHS;
    if (B.WritesA0 && A.IsSubgroupArith)
      return PICK_RHS;
  }
  if (Queue.LastPicked && (Queue.LastPicked->IsEFU || Queue.EfuLeft == 1))
    if (Path Choice = preferIf(A.IsEFU, B.IsEFU))
      return Choice;
  // The move may stall no longer than its rival: 1 against 3 wins, 3 against 1 is left open.
  if (A.WritesA0 != B.WritesA0) {
    C Move = A.WritesA0 ? L : R, Other = A.WritesA0 ? R : L;
    if (!Move.Stall || Move.Stall <= Other.Stall)
      return A.WritesA0 ? PICK_LHS : PICK_RHS;
  }
  return NONE_SELECT;
}

} // namespace zgpu
