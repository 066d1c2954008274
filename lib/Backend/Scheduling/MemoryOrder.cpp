//===- MemoryOrder.cpp - Accesses that must keep their order --------------===//
//
// Reads of one kind of memory may change places, a write keeps its place among all accesses. What
// orders memory by itself, such as a barrier, ends a region, so it isn't seen here.
//
//===----------------------------------------------------------------------===//

#include "Backend/Scheduling/SchedGraphBuilder.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"

using namespace llvm;

namespace zgpu {

void AccessOrder::addRead(SchedUnit &Unit) {
  if (Write)
    ZGPUScheduleDAG::addOrderDep(Unit, *Write);
  Reads.push_back(&Unit);
}

void AccessOrder::addWrite(SchedUnit &Unit) {
  for (SchedUnit *Read : Reads)
    ZGPUScheduleDAG::addOrderDep(Unit, *Read);
  if (Write && Reads.empty())
    ZGPUScheduleDAG::addOrderDep(Unit, *Write);
  Reads.clear();
  Write = &Unit;
}

void AddressOrder::add(SchedUnit &Unit, bool IsWrite) {
  constexpr unsigned MostCompared = 16;
  if (Barrier)
    ZGPUScheduleDAG::addOrderDep(Unit, *Barrier);
  if (Reads.size() + Writes.size() >= MostCompared) {
    // Too many to compare with. Everything above now only has to come before this one.
    for (auto *List : {&Reads, &Writes})
      for (SchedUnit *Below : *List)
        ZGPUScheduleDAG::addOrderDep(Unit, *Below);
    clear();
    Barrier = &Unit;
    return;
  }
  auto ComesBefore = [&](SchedUnit &Below) {
    auto Answer = ZGPUInstrInfo::getLocalMemoryDependence(*Unit.getInstr(), *Below.getInstr());
    if (Answer != ZGPUInstrInfo::Independent)
      ZGPUScheduleDAG::addOrderDep(Unit, Below);
    return Answer == ZGPUInstrInfo::SamePlace && IsWrite;
  };
  // What a write to the same place comes before needn't be compared with others any more.
  erase_if(Writes, [&](SchedUnit *Below) { return ComesBefore(*Below); });
  if (IsWrite)
    erase_if(Reads, [&](SchedUnit *Below) { return ComesBefore(*Below); });
  (IsWrite ? Writes : Reads).push_back(&Unit);
}

void SchedGraphBuilder::addMemoryOrder(SchedUnit &Unit, const MachineInstr &MI) {
  auto AddTo = [&](AccessOrder &Order, bool IsWrite) {
    IsWrite ? Order.addWrite(Unit) : Order.addRead(Unit);
  };
  auto AddToLocal = [&](bool IsWrite) {
    // Behind register allocation equal address registers needn't hold the same value.
    if (DAG.IsPostRA)
      AddTo(LocalChain, IsWrite);
    else
      Local.add(Unit, IsWrite);
  };

  if (ZGPUInstrInfo::isKill(MI)) {
    // Stores keep their side of a kill. Killed fibers still load, for their neighbours.
    Kills.push_back(&Unit);
    Global.addRead(Unit);
    AddToLocal(false);
    return;
  }
  if (TEXInstrInfo::isISAMInst(MI)) // images that the shader may write elsewhere
    Global.addRead(Unit);
  if (ZGPUInstrInfo::hasLocalMemoryOperand(MI))
    AddToLocal(false);
  if (!Unit.IsLoadStore)
    return;

  const bool IsWrite = Unit.IsStore || ZGPUInstrInfo::isAtomicInstruction(MI) ||
                       !ZGPUInstrInfo::isMemoryReadInstruction(MI);
  const AddressKind Kind = ZGPUInstrInfo::getAddressSpace(MI);
  if (Kind == GlobalAddress || Kind == GenericAddress)
    AddTo(Global, IsWrite);
  if (Kind == PrivateAddress || Kind == GenericAddress)
    AddTo(Private, IsWrite);
  if (Kind == LocalAddress || Kind == GenericAddress)
    AddToLocal(IsWrite);
}

/// On some chips nothing can be interpolated behind a kill, unless the kill decides what.
void SchedGraphBuilder::orderInterpolations() {
  if (Kills.empty() || !DAG.Stats.NumInterp)
    return;
  BitVector BehindKill(DAG.SUnits.size());
  SmallVector<SchedUnit *, 16> Worklist(Kills.begin(), Kills.end());
  while (!Worklist.empty())
    for (const SDep &Edge : Worklist.pop_back_val()->Succs)
      if (!Edge.getSUnit()->isBoundaryNode() && !BehindKill.test(Edge.getSUnit()->NodeNum)) {
        BehindKill.set(Edge.getSUnit()->NodeNum);
        Worklist.push_back(&getUnit(Edge));
      }
  for (SchedUnit &Unit : DAG.SUnits)
    if (Unit.IsInterpolation && !BehindKill.test(Unit.NodeNum))
      for (SchedUnit *Kill : Kills)
        ZGPUScheduleDAG::addOrderDep(Unit, *Kill);
}

} // namespace zgpu
