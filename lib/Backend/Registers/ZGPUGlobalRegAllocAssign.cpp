//===- ZGPUGlobalRegAllocAssign.cpp - Finding a free register -------------===//
//
// The allocation loop takes the intervals by priority and gives each the first free
// registers that suit it, or others that save moves (...Moves). Registers of a group
// that an instruction reads or writes together are placed together. Where nothing is
// free, room is made (...Spill), and uniform values become general ones (...Uniform).
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/InstrQueries.h"
#include "Backend/Registers/GlobalAllocatorOptions.h"
#include "Backend/Registers/ZGPUGlobalRegAlloc.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/RegisterBudget.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/Support/Debug.h"

#define DEBUG_TYPE "zgpu-regalloc"

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// The loop
//===----------------------------------------------------------------------===//

void ZGPUGlobalRegAlloc::allocateUnhandled() {
  /// From here on a class counts as crowded, and its intervals wait for the others once.
  constexpr unsigned CrowdedClass = 160;
  while (!Unhandled.empty()) {
    GRALiveInterval &Cur = *Unhandled.pop();
    // An interval can wait several times; its place may have come from another entry or from its
    // group.
    if (Cur.location() || Cur.IsAssigned || Cur.StackFrameIdx != InvalidFrameIndex ||
        Cur.Segments.empty())
      continue;
    const RegClass *RC = MRI->getRegClass(Cur.Reg);
    if (UsedRegCount[getAllocClassID(RC)] >= CrowdedClass && !Cur.IsDeferred) {
      Cur.IsDeferred = true;
      Cur.Priority >>= 1;
      Unhandled.push(Cur.Priority, &Cur);
      continue;
    }

    PerAllocCtx Ctx = buildAllocContext(Cur);
    if (PrintActive)
      printActive(Cur);
    if (applyAliasOrPrefHint(Ctx, Cur))
      continue;
    splitForVectorContext(Ctx, Cur);
    if (letOthersPass(Ctx, Cur))
      continue;
    if (tryAssignFreeReg(Ctx, Cur)) {
      Cur.SpillStatus = GRALiveInterval::InRegister;
      continue;
    }
    if (ZGPURegisterInfo::isUGPRRegisterClass(RC) &&
        Cur.UniformState != GRALiveInterval::InEarlyPreamble) {
      if (GRALiveInterval *Other = Cur.IsMustUGPR ? findDemotableFor(Cur) : nullptr) {
        demoteUniformInterval(*Other);
        enqueue(Cur, /*RelAddrBoost=*/true);
        continue;
      }
      demoteUniformInterval(Cur);
      continue;
    }
    if (Cur.SpillStatus == GRALiveInterval::RegisterOrStack) {
      assignStackSlot(Cur);
      continue;
    }
    auto [Reg, IsQueuedAgain] = allocateBySpilling(Ctx, Cur);
    if (IsQueuedAgain)
      enqueue(Cur, /*RelAddrBoost=*/true);
    else
      assert(Reg && "No available register after spill?");
  }
  resolveAliases();
}

/// The interval alone, or those members of its group that must be there when it begins.
PerAllocCtx ZGPUGlobalRegAlloc::buildAllocContext(GRALiveInterval &Cur) const {
  PerAllocCtx Ctx;
  unsigned Hint = hintType(Cur.Reg);
  assert(Hint != ZGPURI::RegAgg && "Aggregate cannot reach here");
  if (!ZGPURI::isMustVecHint(Hint)) {
    Ctx.LIs = {&Cur};
    return Ctx;
  }

  ZGPURI::VecRegHint Group = vectorHint(Cur.Reg);
  Register First = Cur.Reg - Group.VecHeadDistance();
  GRASlot Begin = Cur.beginSlotIdx();
  GRASlot Before = isSplitSlot(Begin) ? Begin : Begin - std::min(Begin, 2u);
  bool HasOffset = false, SeenCur = false;
  for (unsigned K = 0; K < Group.getNumRegs(); ++K) {
    GRALiveInterval *LI = First + K == Cur.Reg ? &Cur : findLiveInterval(First + K, Begin);
    if (LI && !LI->Segments.empty() && LI->endSlotIdx() > Before) {
      if (!HasOffset)
        Ctx.OrderOffset = Group.getStartComponent() + K;
      HasOffset = true;
      if (LI == &Cur) {
        SeenCur = true;
        Ctx.CurIdx = Ctx.LIs.size();
      }
      Ctx.LIs.push_back(LI);
    } else if (SeenCur) {
      break;
    } else {
      Ctx.LIs.clear();
    }
  }
  assert(SeenCur && Ctx.LIs[Ctx.CurIdx] == &Cur && "Unexpected live interval.");
  return Ctx;
}

void ZGPUGlobalRegAlloc::printActive(const GRALiveInterval &Cur) const {
  for (unsigned ID = 0; ID < NumRCs; ++ID)
    for (unsigned I = 0; I < getAllocClass(ID)->getNumRegs(); ++I)
      if (const GRALiveInterval *LI = Unions->get({ID, I}).getIntervalAt(Cur.beginSlotIdx())) {
        LI->dump(dbgs(), *ZRI);
        dbgs() << '\n';
      }
}

bool ZGPUGlobalRegAlloc::applyAliasOrPrefHint(const PerAllocCtx &Ctx, GRALiveInterval &Cur) {
  if (ZGPURI::hasRegAliasHint(*MF, Cur.Reg)) {
    assert(!Ctx.isVectorReg && "Must be scalar");
    Cur.IsAssigned = true;
    AliasIntervals.push_back(&Cur);
    return true;
  }
  auto [Type, Word] = ZGPURI::getRegAllocationHint(*MF, Cur.Reg);
  if (Type != ZGPURI::RegPref || !Word)
    return false;
  if (!Register::isVirtualRegister(Word)) {
    if (unsigned Preferred = ZGPU::fromStableReg(Word);
        MRI->getRegClass(Cur.Reg)->contains(Preferred))
      Cur.PreferredStart = Preferred;
    return false;
  }
  assert(!Ctx.isVectorReg && "Must be scalar");
  const GRALiveInterval *Partner = findLiveInterval(Word, FirstPiece);
  return Partner && Partner->location() && tryPlaceAt(Cur, *Partner);
}

bool ZGPUGlobalRegAlloc::tryPlaceAt(GRALiveInterval &LI, const GRALiveInterval &Partner) {
  const RegClass *RC = MRI->getRegClass(LI.Reg);
  if (MRI->getRegClass(Partner.Reg) != RC)
    return false;
  GRAPhysReg R = Unions->decompose(Partner.location());
  if (R.Index < LI.MinOrderPos || isRegOutOfRange(Partner.location(), RC, LI) ||
      Unions->isInterfering(&LI, R))
    return false;
  assignRegister(LI, Partner.location());
  return true;
}

//===----------------------------------------------------------------------===//
// Registers and their intervals
//===----------------------------------------------------------------------===//

ArrayRef<MCPhysReg> ZGPUGlobalRegAlloc::getAllocationOrder(const RegClass *RC) const {
  return {RC->begin(), RC->getNumRegs()};
}

void ZGPUGlobalRegAlloc::assignRegister(GRALiveInterval &LI, unsigned PhysReg) {
  assert(LI.StackFrameIdx == InvalidFrameIndex && "FrameIdx is already assigned");
  LI.AssignedPhyReg = PhysReg;
  Unions->assign(LI);
  if (auto Windows = LatencyWindowsOf.find(&LI);
      Windows != LatencyWindowsOf.end() &&
      (LatencyGroupingMode == 2 ||
       ZGPURegisterInfo::isUGPRRegisterClass(ZRI->getPhysRegClass(PhysReg))))
    for (const LatencyWindow &W : Windows->second)
      LatencyWindowMap[PhysReg].add(W);
}

void ZGPUGlobalRegAlloc::unassignRegister(GRALiveInterval &LI) {
  if (LI.location())
    Unions->remove(LI);
  LI.AssignedPhyReg = LI.AssignedSubReg = 0;
  LI.IsAssigned = false;
}

void ZGPUGlobalRegAlloc::requeue(GRALiveInterval &LI) {
  unassignRegister(LI);
  enqueue(LI, /*RelAddrBoost=*/true);
}

void ZGPUGlobalRegAlloc::noteUsedReg(GRAPhysReg Last) {
  UsedRegCount[Last.RCID] = std::max(UsedRegCount[Last.RCID], Last.Index + 1);
}

bool ZGPUGlobalRegAlloc::fitsRegFileLimits(GRAPhysReg R) const {
  if (R.RCID == UGPRCID || R.RCID == HUGPRCID || R.RCID == PredRCID)
    return true;
  RegUsageRecord WithR = Usage;
  WithR.First[R.RCID] = R.Index + 1;
  WithR.ExtendedClass = R.RCID;
  return ZGPURegisterInfo::fitsRegFileLimits(WithR, *ZTM, RegisterBudget);
}

void ZGPUGlobalRegAlloc::RegisterWindows::add(const LatencyWindow &New) {
  Windows.insert(partition_point(Windows, [&](auto &W) { return W.Begin <= New.Begin; }), New);
  Longest = std::max(Longest, New.End - New.Begin);
}

void ZGPUGlobalRegAlloc::RegisterWindows::forEachAt(
    GRASlot Slot, function_ref<void(const LatencyWindow &)> Visit) const {
  auto W = partition_point(Windows, [&](auto &W) { return W.Begin + Longest <= Slot; });
  for (; W != Windows.end() && W->Begin <= Slot; ++W)
    if (W->contains(Slot))
      Visit(*W);
}

/// What a result costs that is still to come, in values that have to be read.
static constexpr unsigned WaitForResult = 1000;
/// Nobody misses a wave while others wait, as long as no more registers are in use.
static constexpr unsigned RegsWithManyWaves = 24;

/// May LI's group begin in R and those behind it? Counts the values that long-latency instructions
/// still read from R then, and the results that they write to one of the registers, unless waves
/// are worth more than the wait. The texture unit itself never overwrites what it has to read.
bool ZGPUGlobalRegAlloc::isFreeOfLatencyWindows(const GRALiveInterval &LI, GRAPhysReg R,
                                                unsigned NumRegs, unsigned &Wait) const {
  Wait = 0;
  bool IsUniformReg = R.RCID == UGPRCID || R.RCID == HUGPRCID;
  if (LatencyGroupingMode == 0 || (LatencyGroupingMode == 1 && !IsUniformReg))
    return true;
  const GRASlot Begin = LI.beginSlotIdx();
  auto IsSample = [&](GRASlot Slot) {
    return ZGPUInstrInfo::isTextureInstruction(*getInstr(Slot & ~1u));
  };
  const bool StartsAsSample = !IsUniformReg && IsSample(Begin);
  // Memory and textures write their results in order, so LI's own comes last. All others are waited
  // for, but not long.
  auto IsWaitedFor = [&](const MachineInstr &Access) {
    return ZGPUInstrInfo::isNonLocalMemoryAccess(&Access)
               ? haveSeparateQueues(Access, *getInstr(Begin & ~1u))
               : UsedRegCount[R.RCID] <= RegsWithManyWaves;
  };
  auto AddWindows = [&](GRAPhysReg P, bool IsFirst) {
    auto It = LatencyWindowMap.find(getAllocClass(P.RCID)->getRegister(P.Index));
    if (It == LatencyWindowMap.end())
      return;
    It->second.forEachAt(Begin, [&](const LatencyWindow &W) {
      if (W.IsResult)
        Wait += IsWaitedFor(*getInstr(W.Begin - 2)) ? WaitForResult : 0;
      else
        Wait += IsFirst && !(StartsAsSample && IsSample(W.Begin - 2));
    });
  };
  for (unsigned I = 0; I != NumRegs; ++I) {
    const GRAPhysReg P = {R.RCID, R.Index + I};
    AddWindows(P, I == 0);
    for (GRAPhysReg O : Unions->overlaps(P))
      AddWindows(O, I == 0);
  }
  return Wait == 0;
}

//===----------------------------------------------------------------------===//
// The search
//===----------------------------------------------------------------------===//

bool ZGPUGlobalRegAlloc::tryAssignFreeReg(PerAllocCtx &Ctx, GRALiveInterval &Cur) {
  // Once something has been spilled, such a piece costs more in a register than on the stack.
  if (Cur.SpillStatus == GRALiveInterval::RegisterOrStack && !Mode2Output)
    return false;
  const RegClass *RC = MRI->getRegClass(Cur.Reg);
  unsigned ID = getAllocClassID(RC);
  ArrayRef<MCPhysReg> Order = getAllocationOrder(RC);
  unsigned First = Ctx.firstElement(), N = Ctx.numElements();
  for (unsigned I = 0; I < N; ++I) {
    const GRALiveInterval &E = *Ctx.LIs[First + I];
    assert(!E.location() && E.StackFrameIdx == InvalidFrameIndex &&
           "Interval is assigned a storage");
  }
  if (AllowPHICoalescing)
    computeCopyHint(Ctx, Cur);

  // Groups get their registers before the values that are moved into them.
  SmallVector<GRALiveInterval *, 4> MovedValues;
  if (ZGPURI::isMustVecHint(hintType(Cur.Reg)))
    for (unsigned I = 0; I < N; ++I)
      MovedValues.push_back(findMovedValue(*Ctx.LIs[First + I]));
  Optional<unsigned> Index = chooseFreeReg(Ctx, Cur, MovedValues);
  if (!Index)
    return false;
  for (unsigned I = 0; I < N; ++I) {
    GRALiveInterval &E = *Ctx.LIs[First + I];
    assignRegister(E, Order[*Index + I]);
    E.IsAssigned = &E != &Cur;
  }
  placeMovedValues(MovedValues, {ID, *Index});
  noteUsedReg({ID, *Index + N - 1});
  return true;
}

/// A shader gets its registers in fours. How many can it have for the waves that it leaves room for
/// when it needs so many?
unsigned ZGPUGlobalRegAlloc::countFreeRegs(unsigned RCID, unsigned Needed) const {
  const unsigned Quads = divideCeil(std::max(UsedRegCount[RCID], Needed), 4);
  if (getAllocClass(RCID) != FullGPRC || Quads > RegisterBudget / 4)
    return 4 * Quads;
  return 4 * (Quads + getFreeQuads(*ZTM, Quads, getExpectedWaveMode(*MF)));
}

/// Where in the allocation order the first register for Cur's group is.
Optional<unsigned> ZGPUGlobalRegAlloc::chooseFreeReg(PerAllocCtx &Ctx, GRALiveInterval &Cur,
                                                     ArrayRef<GRALiveInterval *> MovedValues) {
  const RegClass *RC = MRI->getRegClass(Cur.Reg);
  unsigned ID = getAllocClassID(RC);
  ArrayRef<MCPhysReg> Order = getAllocationOrder(RC);
  unsigned First = Ctx.firstElement(), N = Ctx.numElements();
  unsigned AlignMask = (1u << vectorHint(Cur.Reg).getAlignment()) - 1;

  // Where a register fits, all in front of it do. Most registers that are tried are in use already.
  unsigned FittingRegs = UsedRegCount[ID];
  if (FittingRegs && !fitsRegFileLimits({ID, FittingRegs - 1}))
    FittingRegs = 0;

  enum Answer { Free, Taken, BeyondLimit };
  auto TryStart = [&](unsigned Index) {
    if (Index + N > Order.size())
      return BeyondLimit;
    for (unsigned I = 0; I < N; ++I) {
      if (isRegOutOfRange(Order[Index + I], RC, *Ctx.LIs[First + I]))
        return BeyondLimit;
      if (Index + I >= FittingRegs && !fitsRegFileLimits({ID, Index + I})) {
        Ctx.RegLimit = Order[0] + Index + I - 1;
        return BeyondLimit;
      }
      FittingRegs = std::max(FittingRegs, Index + I + 1);
    }
    if (Index & AlignMask)
      return Taken;
    for (unsigned I = 0; I < N; ++I)
      if (Unions->isInterfering(Ctx.LIs[First + I], {ID, Index + I}))
        return Taken;
    return Free;
  };

  unsigned Start = std::max<unsigned>(Ctx.OrderOffset + First, Cur.MinOrderPos);
  if (unsigned Preferred = std::exchange(Cur.PreferredStart, 0)) {
    unsigned Index = Preferred - Order[0], Wait;
    if (Index >= Start && TryStart(Index) == Free &&
        isFreeOfLatencyWindows(Cur, {ID, Index}, N, Wait))
      return Index;
    Ctx.RegLimit = 0;
  }

  // Of registers whose old values somebody still has to read, the one with the fewest such readers.
  unsigned Best = ~0u, ShortestWait = ~0u, FewestMoves = ~0u;
  const GRASlot Begin = Ctx.LIs[First]->beginSlotIdx();
  // A later place may save moves. It costs nothing among the registers that are used anyway.
  unsigned End = Order.size();
  for (unsigned Index = Start; Index + N <= End; ++Index) {
    if (const unsigned Known = std::min(End, FittingRegs) + 1; Index + N < Known)
      Index = Unions->findFree({ID, Index}, Known - N, Begin);
    if (Index + N > End)
      break;
    Answer Result = TryStart(Index);
    if (Result == BeyondLimit)
      break;
    if (Result == Taken)
      continue;
    unsigned Wait;
    if (isFreeOfLatencyWindows(Cur, {ID, Index}, N, Wait)) {
      const unsigned Moves = countMoves(MovedValues, {ID, Index});
      if (!Moves)
        return Index;
      if (FewestMoves == ~0u)
        End = std::min(End, countFreeRegs(ID, Index + N));
      if (Moves < FewestMoves) {
        FewestMoves = Moves;
        Best = Index;
      }
      continue;
    }
    if (FewestMoves != ~0u)
      continue;
    if (Wait < ShortestWait) {
      ShortestWait = Wait;
      Best = Index;
    }
    // A new register costs more than waiting does, but for results while there are waves enough.
    if (!ZGPURegisterInfo::isUGPRRegisterClass(RC) && Index + 1 >= UsedRegCount[ID])
      End = std::min(End, ShortestWait < WaitForResult ? Index + N : RegsWithManyWaves);
  }
  return Best != ~0u ? Optional<unsigned>(Best) : None;
}

//===----------------------------------------------------------------------===//
// Groups
//===----------------------------------------------------------------------===//

/// Decides whether Cur's group is placed together, and cuts the members so that they begin
/// together.
void ZGPUGlobalRegAlloc::splitForVectorContext(PerAllocCtx &Ctx, GRALiveInterval &Cur) {
  if (all_of(Ctx.LIs, [](GRALiveInterval *LI) {
        return !LI->isChild() && !LI->Child && !LI->location() &&
               LI->StackFrameIdx == InvalidFrameIndex;
      })) {
    Ctx.isVectorReg = Ctx.LIs.size() >= 2;
    return;
  }

  GRASlot Begin = Cur.beginSlotIdx(), SplitSlotIdx = getSplitSlotBefore(Begin);
  GRASlot InstSlot = advanceToInstSlot(Begin);
  // Which members does the instruction at the start access as a vector?
  int First = -1, Last = -1;
  for (unsigned I = 0; I < Ctx.LIs.size(); ++I) {
    const GRAUse *U = Ctx.LIs[I]->firstUseFrom(Begin);
    if (U && U->slot() == InstSlot && U->has(GRAUse::Vector)) {
      First = First < 0 ? I : First;
      Last = I;
    }
  }
  if (First == Last || int(Ctx.CurIdx) < First || int(Ctx.CurIdx) > Last) {
    splitBeforeVectorUse(Cur);
    return;
  }

  const bool HasOthers = Last - First + 1 != int(Ctx.LIs.size());
  Ctx.isVectorReg = true;
  Ctx.OrderOffset += First;
  Ctx.CurIdx -= First;
  Ctx.LIs = SmallVector<GRALiveInterval *, 4>(Ctx.LIs.begin() + First, Ctx.LIs.begin() + Last + 1);
  for (GRALiveInterval *&LI : Ctx.LIs) {
    if (LI == &Cur)
      continue;
    if (LI->IsHalfRegAlias)
      LI->IsSpillableKnown = LI->IsSpillable = true;
    if (LI->beginSlotIdx() >= SplitSlotIdx) {
      unassignRegister(*LI);
      LI->StackFrameIdx = InvalidFrameIndex;
      LI->SpillStatus = GRALiveInterval::InRegister;
      continue;
    }
    assert(LI->endSlotIdx() > SplitSlotIdx && "Interval doesn't exist at the current slot");
    unsigned PhysReg = LI->location();
    if (PhysReg)
      Unions->remove(*LI);
    GRALiveInterval *Piece = splitAt(*LI, SplitSlotIdx);
    assert(Piece && "No child interval");
    if (PhysReg)
      Unions->assign(*LI);
    LI = Piece;
  }
  // The next instruction may read the others as well, which are somewhere else now.
  if (HasOthers)
    for (GRALiveInterval *LI : Ctx.LIs)
      splitBeforeVectorUse(*LI);
}

/// Later Cur will be needed together with its group. It gets a new place then. Returns whether
/// there is such an instruction.
bool ZGPUGlobalRegAlloc::splitBeforeVectorUse(GRALiveInterval &Cur) {
  for (GRAUse U : Cur.uses()) {
    if (!U.has(GRAUse::Vector) || U.slot() < Cur.beginSlotIdx() + 2)
      continue;
    assert(isInstSlot(U.slot()) && "SlotIdx must be an instruction slot.");
    if (Cur.IsHalfRegAlias)
      Cur.IsSpillableKnown = Cur.IsSpillable = true;
    GRALiveInterval *LI_Child = splitAt(Cur, getSplitSlotBefore(U.slot()));
    assert(LI_Child && "Result of LI split cannot be NULL");
    if (LI_Child == &Cur)
      return false;
    enqueue(*LI_Child, /*RelAddrBoost=*/false);
    return true;
  }
  return false;
}

/// Aggregates keep their registers for the whole function.
void ZGPUGlobalRegAlloc::reserveAggregateGroup(GRALiveInterval &L) {
  if (L.location())
    return;
  ZGPURI::VecRegHint Group = vectorHint(L.Reg);
  Register FirstMember = L.Reg - Group.VecHeadDistance();
  unsigned N = Group.getNumRegs(), ID = getRCIDOfReg(FirstMember);
  ArrayRef<MCPhysReg> Order = getAllocationOrder(getAllocClass(ID));
  for (unsigned Start = 0; Start + N <= Order.size(); ++Start) {
    auto IsFree = [&](unsigned K) {
      GRALiveInterval *LI = findLiveInterval(FirstMember + K, FirstPiece);
      return !LI || !Unions->isInterfering(LI, {ID, Start + K});
    };
    if (!all_of(seq(0u, N), IsFree))
      continue;
    for (unsigned K = 0; K < N; ++K) {
      if (GRALiveInterval *LI = findLiveInterval(FirstMember + K, FirstPiece))
        LI->AssignedPhyReg = Order[Start + K];
      Unions->reserve({ID, Start + K});
    }
    noteUsedReg({ID, Start + N - 1});
    return;
  }
  failOutOfRegisters("No registers for an aggregate");
}

/// Inputs and outputs get their registers first, outputs where most of their values can be
/// computed.
void ZGPUGlobalRegAlloc::preassignVectorGroup(GRALiveInterval &L) {
  if (L.location() || L.Segments.empty())
    return;
  ZGPURI::VecRegHint Group = vectorHint(L.Reg);
  Register FirstMember = L.Reg - Group.VecHeadDistance();
  unsigned N = Group.getNumRegs(), ID = getRCIDOfReg(FirstMember);
  unsigned AlignMask = (1u << Group.getAlignment()) - 1;
  ArrayRef<MCPhysReg> Order = getAllocationOrder(getAllocClass(ID));

  SmallVector<GRALiveInterval *, 4> Members, MovedValues;
  for (unsigned K = 0; K < N; ++K) {
    GRALiveInterval *LI = findLiveInterval(FirstMember + K, FirstPiece);
    Members.push_back(LI && !LI->Segments.empty() ? LI : nullptr);
    MovedValues.push_back(Members[K] ? findMovedValue(*Members[K]) : nullptr);
  }
  auto IsFree = [&](unsigned Start, unsigned K) {
    return !Unions->isReserved({ID, Start + K}) &&
           (!Members[K] || (!isRegOutOfRange(Order[Start + K], getAllocClass(ID), *Members[K]) &&
                            !Unions->isInterfering(Members[K], {ID, Start + K})));
  };

  // A whole group that is computed elsewhere takes a move for each member. No wave is given for it.
  const SmallVector<GRALiveInterval *, 4> MovedGroup = findMovedGroup(Members);
  unsigned Best = ~0u, FewestMoves = ~0u, End = Order.size();
  for (unsigned Start = Group.getStartComponent(); Start + N <= End; ++Start) {
    if (Start & AlignMask)
      continue;
    if (!fitsRegFileLimits({ID, Start + N - 1}))
      break; // the allocation loop makes room
    if (!all_of(seq(0u, N), [&](unsigned K) { return IsFree(Start, K); }))
      continue;
    unsigned Moves = countMoves(MovedValues, {ID, Start});
    if (!MovedGroup.empty() && !suitsMovedGroup(MovedGroup, {ID, Start})) {
      Moves += N;
      End = std::min(End, countFreeRegs(ID, Start + N));
    }
    if (Moves < FewestMoves) {
      FewestMoves = Moves;
      Best = Start;
    }
    if (!Moves)
      break;
  }
  if (Best == ~0u)
    return;
  for (unsigned K = 0; K < N; ++K)
    if (Members[K])
      assignRegister(*Members[K], Order[Best + K]);
  placeMovedValues(MovedValues, {ID, Best});
  if (!MovedGroup.empty() && suitsMovedGroup(MovedGroup, {ID, Best}))
    for (unsigned K = 0; K < N; ++K)
      assignRegister(*MovedGroup[K], Order[Best + K]);
  noteUsedReg({ID, Best + N - 1});
}

} // namespace zgpu
