//===- PostRASelector.cpp - The choice behind register allocation ---------===//
//
// Registers are given, so only time counts. The rules come in this order: what others can't be
// scheduled without (kills, interpolations, the values in a0), waits that serve several units at
// once, latency, and instructions that become one repeated instruction.
//
//===----------------------------------------------------------------------===//

#include "Backend/Latency/Passes.h"
#include "Backend/Scheduling/OnRequest/ZGPUReadyQueue.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

namespace zgpu {

static cl::opt<int> PostSchedCombining("post-sched-combining", cl::desc("post sched combining"),
                                       cl::init(15), cl::Hidden);
static cl::opt<int> PostSchedKillExp("post-sched-kill-exp", cl::desc("after kill exp"), cl::init(1),
                                     cl::Hidden);

namespace {

class PostRASelector : public ZGPUListSchedulingSelector {
public:
  explicit PostRASelector(ZGPUReadyQueue &Queue);

private:
  struct Candidate {
    SchedUnit &Unit;
    unsigned Stall;
    bool IsKill, IsSyncNop;
  };
  using Rule = Path (PostRASelector::*)(const Candidate &L, const Candidate &R);

  void startStep() override;
  bool pick(SchedUnit &LHS, SchedUnit &RHS) override;
  Candidate describe(SchedUnit &Unit) const;
  unsigned getColour(const Candidate &X, SyncWindow Window) const {
    return Queue.getColour(X.Unit, Window);
  }
  bool shouldYield(const Candidate &X, const Candidate &To, SyncWindow Window) {
    return Queue.compareSyncWindow(X.Unit, To.Unit, Window);
  }
  /// The first one yields to the second one, or the other way round.
  Path yield(bool L, bool R, const Candidate &LHS, const Candidate &RHS, SyncWindow Window) {
    if (L && shouldYield(LHS, RHS, Window))
      return PICK_RHS;
    return R && shouldYield(RHS, LHS, Window) ? PICK_LHS : NONE_SELECT;
  }

  bool readsMemory(const Candidate &X) const;
  bool isUniformPrecision(const Candidate &X) const;
  bool isDeferrable(const Candidate &X) const;

  Path compareUniformPrecision(const Candidate &L, const Candidate &R);
  Path compareKills(const Candidate &L, const Candidate &R);
  Path compareInterpolations(const Candidate &L, const Candidate &R);
  Path compareWhatWaits(const Candidate &L, const Candidate &R);
  Path compareA0(const Candidate &L, const Candidate &R);
  Path compareLongSyncGroup(const Candidate &L, const Candidate &R);
  Path compareShortSyncWindow(const Candidate &L, const Candidate &R);
  Path compareShortSyncStart(const Candidate &L, const Candidate &R);
  Path compareRepeats(const Candidate &L, const Candidate &R);
  Path compareStalls(const Candidate &L, const Candidate &R);
  Path compareTextureOffsets(const Candidate &L, const Candidate &R);

  const bool UniformPrecisionMode, KnowsUniformPrecision;
  bool GroupOpen = false;       ///< long-latency units are being issued
  bool ShortWindowOpen = false; ///< short-latency ones
  bool OnlyKillsReady = false;  ///< and interpolations, and few of them
};

PostRASelector::PostRASelector(ZGPUReadyQueue &Queue)
    : ZGPUListSchedulingSelector(Queue),
      UniformPrecisionMode(getTargetFeatures().getWorkarounds().PostSchedA0Workaround()),
      KnowsUniformPrecision(UniformPrecisionMode ||
                            Queue.TargetMachine.getCompileOptions().EnableAliasTP ||
                            Queue.TargetMachine.getCompileOptions().EnableLDSTAlias) {}

void PostRASelector::startStep() {
  constexpr unsigned FewReady = 10;
  const ZGPUSchedMode &Mode = getMode();
  GroupOpen = Queue.TexGroupCountdown && Queue.TexGroupCountdown != Mode.TexGroupSize;
  ShortWindowOpen =
      Queue.SsCountdown &&
      Queue.SsCountdown != int(Mode.SyncGroupBySize ? Mode.SsGroupSize : Mode.TexGroupSize);
  OnlyKillsReady =
      Queue.Available.size() <= FewReady && all_of(Queue.Available, [](const SchedUnit *Unit) {
        return Unit->IsInterpolation || Unit->getInstr()->getOpcode() == ZGPU::KILLFIBER;
      });
}

PostRASelector::Candidate PostRASelector::describe(SchedUnit &Unit) const {
  const MachineInstr &MI = *Unit.getInstr();
  return {Unit, std::max(Unit.getDepth(), Queue.PickCycle) - Queue.PickCycle,
          MI.getOpcode() == ZGPU::KILLFIBER,
          MI.getOpcode() == ZGPU::NOP && ZGPUInstrInfo::getInstrModifiers(MI) & Mod::LongSync};
}

bool PostRASelector::pick(SchedUnit &LHS, SchedUnit &RHS) {
  static constexpr Rule Rules[] = {
      &PostRASelector::compareUniformPrecision,
      &PostRASelector::compareKills,
      &PostRASelector::compareInterpolations,
      &PostRASelector::compareWhatWaits,
      &PostRASelector::compareA0,
      &PostRASelector::compareLongSyncGroup,
      &PostRASelector::compareShortSyncWindow,
      &PostRASelector::compareShortSyncStart,
      &PostRASelector::compareStalls,
      &PostRASelector::compareRepeats,
      &PostRASelector::compareTextureOffsets,
  };
  Candidate L = describe(LHS), R = describe(RHS);
  for (Rule R1 : Rules)
    if (Path Choice = (this->*R1)(L, R))
      return Choice == PICK_RHS;
  if (LHS.getHeight() != RHS.getHeight())
    return LHS.getHeight() < RHS.getHeight();
  return LHS.NodeNum < RHS.NodeNum;
}

bool PostRASelector::readsMemory(const Candidate &X) const {
  return !X.Unit.IsStore &&
         (X.Unit.IsGlobalLoad || ZGPUInstrInfo::isNonLocalMemoryAccess(X.Unit.getInstr()));
}

bool PostRASelector::isUniformPrecision(const Candidate &X) const {
  return KnowsUniformPrecision && ZGPUInstrInfo::hasUniformRegPrecision(*X.Unit.getInstr());
}

Path PostRASelector::compareUniformPrecision(const Candidate &L, const Candidate &R) {
  if (!UniformPrecisionMode || !Queue.PendingA0Readers)
    return NONE_SELECT;
  return preferUnless(isUniformPrecision(L), isUniformPrecision(R));
}

/// A kill comes as soon as it can: from then on its pixels cost nothing.
Path PostRASelector::compareKills(const Candidate &L, const Candidate &R) {
  if (L.IsKill && R.IsKill)
    return preferLarger(L.Unit.NodeNum, R.Unit.NodeNum);
  if (L.IsKill == R.IsKill)
    return NONE_SELECT;
  if (!OnlyKillsReady)
    return L.IsKill ? PICK_LHS : PICK_RHS;
  const Candidate &Kill = L.IsKill ? L : R, &Other = L.IsKill ? R : L;
  if (Kill.Stall >= Other.Unit.Latency && !Other.Stall)
    return L.IsKill ? PICK_RHS : PICK_LHS;
  return NONE_SELECT;
}

Path PostRASelector::compareInterpolations(const Candidate &L, const Candidate &R) {
  constexpr unsigned FewLeft = 4;
  bool InterpL = L.Unit.IsInterpolation, InterpR = R.Unit.IsInterpolation;
  if (InterpL && InterpR && Queue.NumInterp <= FewLeft)
    if (Path Choice = preferUnless(L.Unit.SyConsumer, R.Unit.SyConsumer))
      return Choice;
  if (Queue.NumInterp == 1) {
    if (L.Unit.SyConsumer && InterpR)
      return PICK_RHS;
    if (R.Unit.SyConsumer && InterpL)
      return PICK_LHS;
  }
  return NONE_SELECT;
}

/// Units that an interpolation or a kill depends on, and waits that they should come before.
Path PostRASelector::compareWhatWaits(const Candidate &L, const Candidate &R) {
  bool WaitsL = L.Unit.SyConsumer, WaitsR = R.Unit.SyConsumer;
  if (Path Choice = yield(WaitsL, WaitsR, L, R, InterpolationWindow))
    return Choice;
  auto LeadsTo = [&](SyncWindow Window) {
    Path Choice = preferLarger(getColour(L, Window), getColour(R, Window));
    if (Choice == PICK_LHS)
      return L.Stall <= R.Stall ? PICK_LHS : NONE_SELECT;
    return Choice && R.Stall <= L.Stall ? PICK_RHS : NONE_SELECT;
  };
  if (WaitsL == WaitsR)
    if (Path Choice = LeadsTo(InterpolationWindow))
      return Choice;
  if (L.Unit.IsTexture == R.Unit.IsTexture && !WaitsL && !WaitsR)
    if (Path Choice = LeadsTo(KillWindow))
      return Choice;
  auto HoldsUpKills = [&](const Candidate &X) {
    return PostSchedKillExp || X.Unit.SsProducer || readsMemory(X) ||
           ZGPUInstrInfo::isUniformCapable(*X.Unit.getInstr(), false);
  };
  if (Queue.SyncColourCounts[KillWindow].empty())
    return NONE_SELECT;
  return yield(HoldsUpKills(L), HoldsUpKills(R), L, R, KillWindow);
}

/// Can the unit stand between a write of a0 and its readers?
bool PostRASelector::isDeferrable(const Candidate &X) const {
  const bool ReadersWait = Queue.PendingA0Kinds & ZGPUReadyQueue::A0ReaderWaitsForSy;
  if (X.Unit.ReadsA0 || getColour(X, A0Window) >= Queue.A0Colour)
    return false;
  if ((X.Unit.SyConsumer && !ReadersWait) ||
      (X.Unit.SsConsumer && !(Queue.PendingA0Kinds & ZGPUReadyQueue::A0ReaderWaitsForSs)))
    return true;
  bool IsUniform = isUniformPrecision(X);
  if (readsMemory(X) ? IsUniform || !ReadersWait : IsUniform)
    return true;
  return ZGPUInstrInfo::isUniformCapable(*X.Unit.getInstr(), false);
}

/// There is one a0: its next value waits until the last one has been read.
Path PostRASelector::compareA0(const Candidate &L, const Candidate &R) {
  if (!Queue.PendingA0Readers) {
    const auto &Ready = Queue.SyncColourCounts[A0Window];
    if (!L.Unit.WritesA0 && !R.Unit.WritesA0)
      return NONE_SELECT;
    const Candidate &Move = L.Unit.WritesA0 ? L : R;
    if (!Ready.empty() && Ready.rbegin()->first > getColour(Move, A0Window))
      return L.Unit.WritesA0 ? PICK_RHS : PICK_LHS;
    return NONE_SELECT;
  }
  if (!UniformPrecisionMode && !Queue.SyConsumerSet.empty()) {
    if (L.Unit.SyConsumer && getColour(L, A0Window) >= Queue.A0Colour)
      return PICK_RHS;
    if (R.Unit.SyConsumer && getColour(R, A0Window) >= Queue.A0Colour)
      return PICK_LHS;
  }
  if (Path Choice = preferUnless(isDeferrable(L), isDeferrable(R)))
    return Choice;
  return L.Stall == R.Stall ? preferLarger(getColour(L, A0Window), getColour(R, A0Window))
                            : NONE_SELECT;
}

/// While textures and loads are issued, everything that waits for one stays behind them: a wait is
/// for all of them.
Path PostRASelector::compareLongSyncGroup(const Candidate &L, const Candidate &R) {
  if (!GroupOpen)
    return NONE_SELECT;
  const SchedUnit &A = L.Unit, &B = R.Unit;
  if (A.IsTexture && B.IsTexture) {
    if (A.TexId != B.TexId || A.TexId == Unknown) {
      if (A.TexId == Queue.LastTexId)
        return PICK_LHS;
      if (B.TexId == Queue.LastTexId)
        return PICK_RHS;
    } else {
      if (A.OffsetBaseReg == B.OffsetBaseReg && A.OffsetBaseReg != Unknown)
        return A.ImmOffset < B.ImmOffset ? PICK_LHS : PICK_RHS;
      if (B.OffsetBaseReg != Unknown && B.OffsetBaseReg == Queue.LastOffsetBase)
        return PICK_RHS;
      if (A.OffsetBaseReg != Unknown && A.OffsetBaseReg == Queue.LastOffsetBase)
        return PICK_LHS;
    }
    return preferLarger(A.NodeNum, B.NodeNum);
  }
  if (A.IsTexture != B.IsTexture && Queue.HasTreeTraversal) {
    int TexId = A.IsTexture ? A.TexId : B.TexId;
    if (TexId != Unknown && TexId == Queue.LastTexId)
      return A.IsTexture ? PICK_LHS : PICK_RHS;
  }
  if (L.IsSyncNop != R.IsSyncNop && (L.IsSyncNop ? B : A).SyConsumer)
    return L.IsSyncNop ? PICK_LHS : PICK_RHS;
  if (A.SyConsumer != B.SyConsumer)
    return yield(A.SyConsumer, B.SyConsumer, L, R, SyWindow);
  return NONE_SELECT;
}

/// The same for units with a short latency.
Path PostRASelector::compareShortSyncWindow(const Candidate &L, const Candidate &R) {
  bool WaitsL = L.Unit.SsConsumer, WaitsR = R.Unit.SsConsumer;
  if (ShortWindowOpen) {
    if (WaitsL != WaitsR)
      if (Path Choice = yield(WaitsL, WaitsR, L, R, SsWindow))
        return Choice;
    if (getMode().SyncGroupBySize) {
      if (WaitsL != WaitsR && !readsMemory(WaitsL ? R : L))
        return WaitsL ? PICK_RHS : PICK_LHS;
      if (Path Choice = preferIf(L.Unit.SsProducer, R.Unit.SsProducer))
        return Choice;
    }
  }
  if (!GroupOpen && L.IsSyncNop != R.IsSyncNop && !Queue.SyncColourCounts[SyWindow].empty())
    return L.IsSyncNop ? PICK_RHS : PICK_LHS;
  return NONE_SELECT;
}

/// Starts a window of short-latency units only when there are enough of them.
Path PostRASelector::compareShortSyncStart(const Candidate &L, const Candidate &R) {
  constexpr unsigned SmallStall = 2;
  if (ShortWindowOpen || !getMode().SyncGroupBySize)
    return NONE_SELECT;
  bool MakesL = L.Unit.SsProducer, MakesR = R.Unit.SsProducer;
  if (Queue.ReadySsProducers < getMode().SsGroupSize && MakesL != MakesR &&
      !readsMemory(MakesL ? R : L))
    return MakesL ? PICK_RHS : PICK_LHS;
  bool WaitsL = L.Unit.SsConsumer, WaitsR = R.Unit.SsConsumer;
  if (!WaitsL && WaitsR && !readsMemory(R))
    return R.Stall <= std::max(L.Stall, SmallStall) || readsMemory(L) || MakesL ? PICK_RHS
                                                                                : PICK_LHS;
  if (WaitsL && !WaitsR && !readsMemory(L))
    return L.Stall <= std::max(R.Stall, SmallStall) || MakesR || readsMemory(R) ? PICK_LHS
                                                                                : PICK_RHS;
  return NONE_SELECT;
}

/// Instructions for consecutive registers become one when nothing stands between them.
Path PostRASelector::compareRepeats(const Candidate &L, const Candidate &R) {
  const MachineInstr &A = *L.Unit.getInstr(), &B = *R.Unit.getInstr();
  const unsigned Class = ZGPUInstrInfo::getInstrClass(A); // the option has a bit for each
  if (Class < ZGPU::ZIC_MOV || Class > ZGPU::ZIC_ALU3 ||
      !(PostSchedCombining >> (Class - ZGPU::ZIC_MOV) & 1))
    return NONE_SELECT;
  if (Queue.LastPicked) {
    const MachineInstr &Last = *Queue.LastPicked->getInstr();
    if (canFormRepeat(Last, A))
      return PICK_LHS;
    if (canFormRepeat(Last, B))
      return PICK_RHS;
  }
  if (canFormRepeat(A, B))
    return PICK_LHS;
  return canFormRepeat(B, A) ? PICK_RHS : NONE_SELECT;
}

Path PostRASelector::compareStalls(const Candidate &L, const Candidate &R) {
  constexpr unsigned FewReady = 3;
  if (L.Unit.SyConsumer != R.Unit.SyConsumer) {
    bool Other = L.Unit.SyConsumer ? R.Unit.getHeight() > L.Unit.getHeight()
                                   : L.Unit.getHeight() > R.Unit.getHeight();
    if (Other)
      return L.Unit.SyConsumer ? PICK_RHS : PICK_LHS;
  }
  if (!Queue.InPreamble && !Queue.MarkedBlock) {
    auto StartsEarly = [&](const Candidate &X, const Candidate &Other) {
      return X.Unit.IsEFU && X.Unit.SsProducer &&
             !ZGPUInstrInfo::isNonLocalMemoryAccess(Other.Unit.getInstr()) &&
             !getColour(Other, SsWindow);
    };
    if (StartsEarly(R, L) && Queue.Available.size() < FewReady)
      return PICK_RHS;
    if (StartsEarly(L, R) && (Queue.Available.size() < FewReady || L.Stall < R.Stall))
      return PICK_LHS;
  }
  return preferSmaller(L.Stall, R.Stall);
}

Path PostRASelector::compareTextureOffsets(const Candidate &L, const Candidate &R) {
  const SchedUnit &A = L.Unit, &B = R.Unit;
  if (!A.IsTexture || !B.IsTexture || A.TexId == Unknown || A.TexId != B.TexId ||
      A.OffsetBaseReg == Unknown || A.OffsetBaseReg != B.OffsetBaseReg)
    return NONE_SELECT;
  return A.ImmOffset < B.ImmOffset ? PICK_LHS : PICK_RHS;
}

} // namespace

std::unique_ptr<ZGPUListSchedulingSelector> createPostRASelector(ZGPUReadyQueue &Queue) {
  return std::make_unique<PostRASelector>(Queue);
}

} // namespace zgpu
