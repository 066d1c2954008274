//===- RegisterPressure.cpp - What does a unit do to the live registers? --===//
//
// From below, a unit frees what it defines and makes live what it reads. The number is wanted for
// every ready unit at every step, so it is kept up to date instead of computed: a ready unit waits
// at each register that isn't live yet, and when that becomes live, by whichever unit, all who wait
// there gain one. A register becomes live once in a region, so this takes linear time.
//
//===----------------------------------------------------------------------===//

#include "Backend/Scheduling/OnRequest/ZGPUReadyQueue.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include <set>

using namespace llvm;

namespace zgpu {

/// The instructions that a unit stands for, from the last to the first. A COMBINEVEC only names the
/// results of those that it combines, and a group names its first member twice.
template <typename Function> static void forEachInstr(const SchedUnit &Unit, Function Visit) {
  const MachineInstr *MI = Unit.getInstr(), *Last = nullptr;
  for (const MachineInstr *Grouped : reverse(Unit.GroupedInstrs)) {
    if (Grouped && Grouped != Last && !ZGPUInstrInfo::isCombineInstruction(*Grouped))
      Visit(*Grouped);
    Last = Grouped;
  }
  if (MI && !Unit.isCloned && !ZGPUInstrInfo::isCombineInstruction(*MI))
    Visit(*MI);
}

template <typename Function> static void forEachReg(const MachineInstr &MI, Function Visit) {
  for (const MachineOperand &Op : MI.operands())
    if (Op.isReg() && Op.getReg().isVirtual())
      Visit(Op.getReg(), Op.isDef());
}

//===----------------------------------------------------------------------===//
// From below
//===----------------------------------------------------------------------===//

int ZGPUReadyQueue::toGain(int Full, int Half) const {
  if (!Mode->PackHalfRegs)
    return Full + Half;
  if (TargetMachine.getCompileOptions().HalfRegsCountHalf)
    return Full + ((Half + 1) >> 1);
  return 2 * Full + Half;
}

int ZGPUReadyQueue::toGain(const RegEffect &Effect) const {
  if (Mode->PackHalfRegs && TargetMachine.getCompileOptions().HalfRegsCountHalf)
    return Effect.FreedFull + (Effect.FreedHalf + 1) / 2 - Effect.NewFull -
           (Effect.NewHalf + 1) / 2;
  return toGain(Effect.FreedFull - Effect.NewFull, Effect.FreedHalf - Effect.NewHalf);
}

void ZGPUReadyQueue::startGain(SchedUnit &Unit) {
  Unit.FullGain = Unit.HalfGain = 0;
  forEachInstr(Unit, [&](const MachineInstr &MI) {
    forEachReg(MI, [&](Register Reg, bool IsDef) {
      if (!Live.isCounted(Reg))
        return;
      int &Gain = Live.isFull(Reg) ? Unit.FullGain : Unit.HalfGain;
      if (Live.contains(Reg)) {
        Gain += IsDef;
        return;
      }
      unsigned &First = FirstWaiter[Register::virtReg2Index(Reg)];
      if (First && Waiters[First - 1].Unit == &Unit)
        return; // reads it twice
      Gain -= !IsDef;
      Waiters.push_back({&Unit, First, Reg});
      First = Waiters.size();
    });
  });
}

void ZGPUReadyQueue::makeLive(Register Reg) {
  if (!Live.isCounted(Reg) || Live.contains(Reg))
    return;
  Live.insert(Reg);
  if (FirstWaiter.empty())
    return;
  bool IsFull = Live.isFull(Reg);
  unsigned &First = FirstWaiter[Register::virtReg2Index(Reg)];
  for (unsigned Number = First; Number; Number = Waiters[Number - 1].Next) {
    SchedUnit &Unit = *Waiters[Number - 1].Unit;
    ++(IsFull ? Unit.FullGain : Unit.HalfGain);
  }
  First = 0;
}

void ZGPUReadyQueue::applyBottomUp(const MachineInstr &MI) {
  forEachReg(MI, [&](Register Reg, bool IsDef) {
    if (IsDef)
      Live.erase(Reg);
  });
  for (unsigned Number = 0, End = MI.getNumOperands(); Number != End; ++Number) {
    const MachineOperand &Op = MI.getOperand(Number);
    if (!Op.isReg() || Op.isDef() || !Op.getReg().isVirtual())
      continue;
    if (Mode->PhiEdgeLiveness && MI.isPHI())
      Live.addPHIUse(*MI.getOperand(Number + 1).getMBB(), Op.getReg());
    else
      makeLive(Op.getReg());
  }
}

void ZGPUReadyQueue::applyBottomUp(const SchedUnit &Unit) {
  forEachInstr(Unit, [&](const MachineInstr &MI) { applyBottomUp(MI); });
  updateFootprint();
}

void ZGPUReadyQueue::updateFootprint() {
  unsigned Full = Live.getNumFull(), Half = Live.getNumHalf();
  CurFootprintPacked = Full + (Half + 1) / 2;
  CurFootprint = Mode->PackHalfRegs ? CurFootprintPacked : Full + Half;
}

void ZGPUReadyQueue::finishRegionLiveAges() {
  LiveAges.resize(RegInfo.getNumVirtRegs());
  ++RegionNumber;
  unsigned Old[2] = {};
  auto Count = [&](const LiveVRegs::Set &Regs, unsigned &NumOld) {
    for (Register Reg : Regs) {
      LiveAge &Age = LiveAges[Register::virtReg2Index(Reg)];
      Age.Regions = Age.LastRegion + 1 == RegionNumber ? Age.Regions + 1 : 1;
      Age.LastRegion = RegionNumber;
      NumOld += Age.Regions > NumBlocks / 4;
    }
  };
  Count(Live.full(), Old[0]);
  Count(Live.half(), Old[1]);
  LongLivedRegs = Old[0] + (Mode->PackHalfRegs ? Old[1] / 2 : Old[1]);
}

//===----------------------------------------------------------------------===//
// Several units at once
//===----------------------------------------------------------------------===//

void ZGPUReadyQueue::startCounting() {
  CountedIn.resize(RegInfo.getNumVirtRegs());
  ++Counting;
}

bool ZGPUReadyQueue::isFirstUse(Register Reg) {
  return std::exchange(CountedIn[Register::virtReg2Index(Reg)], Counting) != Counting;
}

void ZGPUReadyQueue::addEffect(RegEffect &Effect, const SchedUnit &Unit) {
  forEachInstr(Unit, [&](const MachineInstr &MI) {
    forEachReg(MI, [&](Register Reg, bool IsDef) {
      if (!Live.isCounted(Reg) || Live.contains(Reg) != IsDef || !isFirstUse(Reg))
        return;
      if (Live.isFull(Reg))
        ++(IsDef ? Effect.FreedFull : Effect.NewFull);
      else
        ++(IsDef ? Effect.FreedHalf : Effect.NewHalf);
    });
  });
}

int ZGPUReadyQueue::gainWithPreds(const SchedUnit &Unit) {
  constexpr unsigned MostPreds = 16; // a unit with more isn't chosen for its registers
  startCounting();
  RegEffect Effect;
  addEffect(Effect, Unit);
  for (const SDep &Edge : ArrayRef<SDep>(Unit.Preds).take_front(MostPreds))
    if (!Edge.getSUnit()->isBoundaryNode())
      addEffect(Effect, getUnit(Edge));
  return toGain(Effect);
}

int ZGPUReadyQueue::syncQueueGroupGain() {
  for (const SchedUnit *Unit : SyncQueue)
    if (Unit->NodeQueueId != SyncQueue.front()->NodeQueueId)
      return INT_MIN;
  startCounting();
  RegEffect Effect;
  for (const SchedUnit *Unit : SyncQueue)
    addEffect(Effect, *Unit);
  return toGain(Effect);
}

int ZGPUReadyQueue::texIdGroupCost(const SchedUnit &Unit, int Cost) {
  if (!Mode->TexIdGrouping || Unit.TexId == Unknown || !Mode->TexGroupSize)
    return Cost;
  unsigned Most = Mode->TexGroupSize > 1 ? 15 : 1;
  for (const SchedUnit *Other : SyncQueue) {
    if (Other == &Unit || !Other->IsTexture || Other->TexId != Unit.TexId)
      continue;
    Cost += regGain(*Other);
    if (!--Most)
      break;
  }
  return Cost;
}

//===----------------------------------------------------------------------===//
// What it takes to compute a unit
//===----------------------------------------------------------------------===//

/// In halves. What is live anyway costs nothing. Of its operands a unit computes the one that needs
/// most while it holds none of the others yet.
unsigned ZGPUReadyQueue::computeRegNeed(const SchedUnit &Unit) {
  unsigned Read = 0, Written = 0;
  SmallDenseMap<unsigned, unsigned, 8> ReadFrom; // by the number of the unit that defines it
  startCounting();
  forEachInstr(Unit, [&](const MachineInstr &MI) {
    forEachReg(MI, [&](Register Reg, bool IsDef) {
      if (!Live.isCounted(Reg) || Live.contains(Reg) || !isFirstUse(Reg))
        return;
      const unsigned Size = Live.isFull(Reg) ? 2 : 1;
      (IsDef ? Written : Read) += Size;
      if (const auto Maker = Makers.find(Reg); !IsDef && Maker != Makers.end())
        ReadFrom[Maker->second] += Size;
    });
  });
  const unsigned Own = std::max(Read, Written);
  unsigned Least = ReadFrom.empty() ? Own : ~0u, Most = 0;
  for (auto [Maker, Size] : ReadFrom) {
    Least = std::min(Least, std::max(Own, Read - Size + RegNeeds[Maker]));
    Most = std::max(Most, RegNeeds[Maker]);
  }
  return Unit.Preds.empty() ? 0 : std::max(Least, Most);
}

void ZGPUReadyQueue::startRegNeeds() {
  RegNeeds.clear();
  Makers.clear();
  if (!Mode->BudgetMode)
    return;
  RegNeeds.resize(SUnits->size());
  for (SchedUnit &Unit : reverse(*SUnits)) {
    if (Unit.isCommutable)
      continue;
    RegNeeds[Unit.NodeNum] = computeRegNeed(Unit);
    forEachInstr(Unit, [&](const MachineInstr &MI) {
      forEachReg(MI, [&](Register Reg, bool IsDef) {
        if (IsDef)
          Makers[Reg] = Unit.NodeNum;
      });
    });
  }
}

/// What the unit reads is live now. That changes the needs of those who define it, and of others
/// who read it.
void ZGPUReadyQueue::updateRegNeeds(const SchedUnit &Scheduled) {
  constexpr unsigned MostUpdates = 64; // what is far away can wait until it comes closer
  if (RegNeeds.empty())
    return;
  std::set<unsigned, std::greater<unsigned>> Worklist; // operands come before those who read them
  auto Add = [&](const SDep &Edge) {
    if (Edge.getKind() == SDep::Data && !Edge.getSUnit()->isBoundaryNode() &&
        !Edge.getSUnit()->isScheduled)
      Worklist.insert(Edge.getSUnit()->NodeNum);
  };
  for_each(Scheduled.Preds, Add);
  for (unsigned Updates = 0; !Worklist.empty() && Updates != MostUpdates; ++Updates) {
    const SchedUnit &Unit = (*SUnits)[*Worklist.begin()];
    Worklist.erase(Worklist.begin());
    const unsigned Need = computeRegNeed(Unit);
    if (std::exchange(RegNeeds[Unit.NodeNum], Need) != Need)
      for_each(Unit.Succs, Add);
  }
}

//===----------------------------------------------------------------------===//
// From above
//===----------------------------------------------------------------------===//

/// The first register of a group that must be consecutive.
bool ZGPUReadyQueue::isSpecialReg(Register Reg) const {
  auto [Type, Word] = ZGPURI::getRegAllocationHint(MF, Reg);
  return ZGPURI::isMustVecHint(Type) && !ZGPURI::VecRegHint{Word}.VecHeadDistance();
}

static bool namesVirtReg(const SDep &Edge) {
  return Edge.getKind() == SDep::Data && Register(Edge.getReg()).isVirtual();
}

void ZGPUReadyQueue::noteScheduledTopDown(SchedUnit &Unit) {
  noteScheduled(Unit);
  if (IsPostRA || (Mode->Scenario == MinNops && !(Mode->HeavyTexRegion && Mode->TexGrouping)))
    return;
  VRegUses.resize(RegInfo.getNumVirtRegs());
  for (const SDep &Edge : Unit.Preds)
    if (namesVirtReg(Edge) && !--VRegUses[Register::virtReg2Index(Edge.getReg())]) {
      --LiveRegs;
      LiveSpecialRegs -= isSpecialReg(Edge.getReg());
    }
  bool MadeLive = false;
  for (const SDep &Edge : Unit.Succs)
    if (namesVirtReg(Edge) && !VRegUses[Register::virtReg2Index(Edge.getReg())]++) {
      ++LiveRegs;
      LiveSpecialRegs += isSpecialReg(Edge.getReg());
      MadeLive = true;
    }
  if (const MachineInstr *MI = Unit.getInstr(); MI && !MadeLive) {
    unsigned Combined = FakeInstrInfo::getCOMBINESize(*MI);
    LiveRegs += Combined ? Combined : MI->getDesc().getNumDefs();
  }
  MaxLiveRegs = std::max(MaxLiveRegs, LiveRegs);
}

unsigned ZGPUReadyQueue::projectedLiveTopDown(SchedUnit &Unit) {
  if (Unit.ProjectedLive >= 0)
    return Unit.ProjectedLive;
  Unit.KilledRegs = count_if(Unit.Preds, [&](const SDep &Edge) {
    return namesVirtReg(Edge) && Live.isCounted(Edge.getReg()) && !VRegUses.empty() &&
           VRegUses[Register::virtReg2Index(Edge.getReg())] == 1;
  });
  Unit.KilledRegs = std::min(Unit.KilledRegs, LiveRegs);
  const MachineInstr &MI = *Unit.getInstr();
  unsigned Defs = FakeInstrInfo::getCOMBINESize(MI);
  if (!Defs)
    Defs = ZGPUInstrInfo::isTextureInstruction(MI) ? ZGPUInstrInfo::getNumDstRegs(MI)
                                                   : Unit.NumDefRegs;
  if (Defs >= 2 && (Mode->Scenario == Balanced || Mode->Scenario == MinRegs) &&
      MI.getOperand(0).isReg() && Live.isCounted(MI.getOperand(0).getReg())) {
    // They take the places of a vector, which is reserved as a whole.
    unsigned Type = ZGPURI::getRegAllocationHint(MF, MI.getOperand(0).getReg()).first;
    if (Type == ZGPURI::RegMayVec || Type == ZGPURI::RegMustVec)
      Defs = 1;
  }
  return Unit.ProjectedLive = LiveRegs - Unit.KilledRegs + Defs;
}

} // namespace zgpu
