//===- GroupUnits.cpp - Several units become one --------------------------===//
//
// The first member takes over the instructions of the others and every edge that leaves the group.
// The others keep no edge.
//
//===----------------------------------------------------------------------===//

#include "Backend/Scheduling/OnRequest/SelectorScheduleDAG.h"
#include "Backend/Scheduling/OnRequest/ZGPUGrouping.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"

using namespace llvm;

namespace zgpu {

/// The instructions of a unit in the order in which they are emitted.
static void appendInstrs(SmallVectorImpl<MachineInstr *> &Instrs, const SchedUnit &Unit) {
  if (Unit.isCloned) {
    Instrs.append(Unit.GroupedInstrs.begin(), Unit.GroupedInstrs.end());
    return;
  }
  // The members of a COMBINEVEC come before it, what keeps registers alive behind.
  unsigned Combined = std::min<unsigned>(FakeInstrInfo::getCOMBINESize(*Unit.getInstr()),
                                         Unit.GroupedInstrs.size());
  auto Members = ArrayRef<MachineInstr *>(Unit.GroupedInstrs).take_front(Combined);
  Instrs.append(Members.begin(), Members.end());
  Instrs.push_back(Unit.getInstr());
  for (MachineInstr *MI :
       reverse(ArrayRef<MachineInstr *>(Unit.GroupedInstrs).drop_front(Combined)))
    Instrs.push_back(MI);
}

void mergeUnits(SchedUnit &First, ArrayRef<SchedUnit *> Others) {
  SmallPtrSet<const SUnit *, 16> Members(Others.begin(), Others.end());
  Members.insert(&First);
  SmallVector<SDep, 4> Preds, Succs;
  SmallSetVector<SUnit *, 16> Neighbours;
  auto Collect = [&](SchedUnit &Member) {
    for (auto [From, To] : {std::pair(&Member.Preds, &Preds), std::pair(&Member.Succs, &Succs)}) {
      for (const SDep &Edge : *From)
        if (!Members.count(Edge.getSUnit())) {
          To->push_back(Edge);
          Neighbours.insert(Edge.getSUnit());
        }
      From->clear();
    }
  };
  Collect(First);
  for (SchedUnit *Member : Others) {
    Collect(*Member);
    Member->isCommutable = true;
    Member->IsTexture = false;
    Member->NumPreds = Member->NumSuccs = Member->NumPredsLeft = Member->NumSuccsLeft = 0;
  }
  for (SUnit *Neighbour : Neighbours)
    for (auto *Edges : {&Neighbour->Preds, &Neighbour->Succs})
      for (SDep &Edge : *Edges)
        if (Members.count(Edge.getSUnit()))
          Edge.setSUnit(&First);

  auto CountData = [](ArrayRef<SDep> Edges) {
    return count_if(Edges, [](const SDep &Edge) { return Edge.getKind() == SDep::Data; });
  };
  First.Preds = std::move(Preds);
  First.Succs = std::move(Succs);
  First.NumPreds = CountData(First.Preds);
  First.NumSuccs = CountData(First.Succs);
  First.NumPredsLeft = First.Preds.size();
  First.NumSuccsLeft = First.Succs.size();
  First.setDepthDirty();
  First.setHeightDirty();
}

bool dependOnEachOther(ArrayRef<SchedUnit *> Units) {
  SmallPtrSet<const SUnit *, 16> Members(Units.begin(), Units.end());
  SmallPtrSet<const SUnit *, 32> Visited;
  SmallVector<const SUnit *, 32> Stack(Units.begin(), Units.end());
  while (!Stack.empty())
    for (const SDep &Edge : Stack.pop_back_val()->Succs) {
      if (Members.count(Edge.getSUnit()))
        return true;
      if (Visited.insert(Edge.getSUnit()).second)
        Stack.push_back(Edge.getSUnit());
    }
  return false;
}

void ZGPUGrouping::createGroupUnit(ArrayRef<SchedUnit *> Members) {
  if (Members.size() < 2)
    return;
  SchedUnit &Unit = *Members.front();
  SmallVector<MachineInstr *, 2> Instrs;
  unsigned Weight = 0, Defs = 0, DefRegs = 0, Last = Unit.NodeNum;
  for (const SchedUnit *Member : Members) {
    assert(!Member->isCloned && "a group can't join another one");
    appendInstrs(Instrs, *Member);
    Weight += Member->RegWeight;
    Defs += Member->NumRegDefsLeft;
    DefRegs += Member->NumDefRegs;
    Last = std::min(Last, Member->NodeNum);
  }
  mergeUnits(Unit, Members.drop_front());
  Unit.isCloned = true;
  Unit.GroupedInstrs = std::move(Instrs);
  Unit.RegWeight = Weight;
  Unit.SlotCount = Members.size();
  Unit.NumRegDefsLeft = Defs;
  Unit.NumDefRegs = DefRegs;
  Unit.ProgramOrder = Last;
  Unit.TexId = Unit.OffsetBaseReg = Unit.ImmOffset = Unknown;
}

//===----------------------------------------------------------------------===//
// Runs that the first scheduler has formed
//===----------------------------------------------------------------------===//

template <typename Function> void ZGPUGrouping::bundleRuns(Function GetKey) {
  std::vector<SchedUnit *> Run;
  int KeyOfRun = Unknown;
  for (SchedUnit &Unit : reverse(DAG.SUnits)) {
    const int Key = Unit.isCloned || Unit.isCommutable ? Unknown : GetKey(Unit);
    if (Key != KeyOfRun) {
      createGroupUnit(Run);
      Run.clear();
    }
    KeyOfRun = Key;
    if (Key != Unknown)
      Run.push_back(&Unit);
  }
  createGroupUnit(Run);
}

void ZGPUGrouping::bundleLongSyncRuns() {
  bundleRuns([](const SchedUnit &Unit) { return Unit.isLongSync(true) ? 1 : Unknown; });
}

void ZGPUGrouping::bundleSameTextureRuns(unsigned Opcode) {
  bundleRuns([&](const SchedUnit &Unit) {
    return Unit.getInstr()->getOpcode() == Opcode ? Unit.TexId : Unknown;
  });
}

void ZGPUGrouping::bundleNotedRuns() {
  const LongSyncNotes::BlockNotes *Noted = Notes.find(*DAG.BB);
  if (!Noted)
    return;
  for (unsigned Opcode : Noted->Opcodes)
    bundleSameTextureRuns(Opcode);
  if (Noted->KeepsOrder && Noted->Opcodes.empty())
    bundleLongSyncRuns();
}

//===----------------------------------------------------------------------===//
// Staples
//===----------------------------------------------------------------------===//

void ZGPUGrouping::createStapledUnit(ArrayRef<SchedUnit *> Members) {
  constexpr unsigned FewestMembers = 8;
  if (Members.size() < FewestMembers || dependOnEachOther(Members))
    return;
  auto CreateBracket = [&](std::array<int64_t, 5> Operands) {
    MachineInstrBuilder Bracket =
        BuildMI(DAG.MF, Members.front()->getInstr()->getDebugLoc(), DAG.TII.get(ZGPU::AVGS));
    for (int64_t Operand : Operands)
      Bracket.addImm(Operand);
    DAG.FakeInstrs.push_back(Bracket);
    return Bracket.getInstr();
  };
  MachineInstr *Begin = CreateBracket({0, 1, 0, 1, 0}), *End = CreateBracket({1, 1, 0, 0, 0});
  // Half results first.
  std::vector<SchedUnit *> Order(Members.begin(), Members.end());
  std::stable_partition(Order.begin(), Order.end(), [](const SchedUnit *Member) {
    return ZGPUInstrInfo::isHalfPrecisionDst(*Member->getInstr());
  });
  createGroupUnit(Order);
  SchedUnit &Unit = *Order.front();
  Unit.GroupedInstrs.insert(Unit.GroupedInstrs.begin(), Begin);
  Unit.GroupedInstrs.push_back(End);
  for (const SDep &Edge : Unit.Succs)
    if (!Edge.getSUnit()->isBoundaryNode())
      getUnit(Edge).ClusterLeader = Unit.NodeNum;
}

} // namespace zgpu
