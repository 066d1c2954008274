//===- RegisterDeps.cpp - Who writes what others read? --------------------===//
//
// A write comes before the reads below that want its value, and before the next write; a read comes
// before the next write. An edge also says how many cycles must pass.
//
// Physical registers are taken apart into their halves, so that a full register and its halves
// depend on each other as far as they overlap.
//
//===----------------------------------------------------------------------===//

#include "Backend/Latency/LatencyAccesses.h"
#include "Backend/Scheduling/SchedGraphBuilder.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"

using namespace llvm;

namespace zgpu {

template <typename Function>
void SchedGraphBuilder::forEachPlace(Register Reg, Function Visit) const {
  if (Reg.isVirtual()) {
    Visit(NumRegUnits + Register::virtReg2Index(Reg));
    return;
  }
  for (MCRegUnitIterator Unit(Reg, &TRI); Unit.isValid(); ++Unit)
    Visit(*Unit);
}

void SchedGraphBuilder::addOverwrite(SchedUnit &Unit, SchedUnit &Below, SDep::Kind Kind,
                                     Register Reg) {
  SDep Edge(&Unit, Kind, Reg);
  Edge.setLatency(DAG.IsPostRA ? getOverwriteLatency(Unit, Below, Kind, Reg) : 1);
  ZGPUScheduleDAG::addEdge(Unit, Below, Edge);
}

void SchedGraphBuilder::addDefinition(SchedUnit &Unit, Register Reg) {
  forEachPlace(Reg, [&](unsigned Place) {
    Uses.forEach(Place, [&](SchedUnit &Reader) {
      if (&Reader == &Unit)
        return;
      SDep Edge(&Unit, SDep::Data, Reg);
      Edge.setLatency(DAG.getDataLatency(Unit, Reader, Reg));
      ZGPUScheduleDAG::addEdge(Unit, Reader, Edge);
      if (DAG.IsPostRA)
        markWait(Unit, Reader, SDep::Data, Reg);
      Unit.isScheduleHigh |= Reader.isScheduleHigh;
      if (!Reader.isBoundaryNode())
        Unit.FirstUserNum = Unit.FirstUserNum == Unit.NodeNum
                                ? Reader.NodeNum
                                : std::max(Unit.FirstUserNum, Reader.NodeNum);
      Reader.HasRegInput = true;
    });
    Uses.clear(Place);
    SchedUnit *Next = Defs.getNearest(Place);
    if (Next && Next != &Unit)
      addOverwrite(Unit, *Next, SDep::Output, Reg);
    Defs.clear(Place);
    Defs.add(Place, Unit);
  });
}

void SchedGraphBuilder::addUse(SchedUnit &Unit, Register Reg) {
  forEachPlace(Reg, [&](unsigned Place) {
    SchedUnit *Next = Defs.getNearest(Place);
    if (Next && Next != &Unit)
      addOverwrite(Unit, *Next, SDep::Anti, Reg);
    Uses.add(Place, Unit);
  });
}

/// The reads that nothing in the region has written for.
void SchedGraphBuilder::addLiveIns() {
  Uses.forEachPlace([&](unsigned Place) {
    Uses.forEach(Place, [&](SchedUnit &Reader) {
      if (Reader.isBoundaryNode() || Place < NumRegUnits)
        return;
      Register Reg = Register::index2VirtReg(Place - NumRegUnits);
      if (ZGPURegisterInfo::isConstRegisterClass(MRI.getRegClass(Reg)))
        return;
      SDep Edge(&DAG.EntrySU, SDep::Data, Reg);
      Edge.setLatency(0);
      ZGPUScheduleDAG::addEdge(DAG.EntrySU, Reader, Edge);
      Reader.HasRegInput = true;
    });
    Uses.clear(Place);
  });
}

//===----------------------------------------------------------------------===//
// Before register allocation
//===----------------------------------------------------------------------===//

/// Visits the registers that an operand may touch: with an index in a0, all of the array; and the
/// register that shares the place of another one.
template <typename Function>
static void forEachTouched(const MachineInstr &MI, unsigned OpNum, Function Visit) {
  const MachineFunction &MF = *MI.getMF();
  const Register Reg = MI.getOperand(OpNum).getReg();
  auto VisitWithAlias = [&](Register R) {
    Visit(R);
    if (ZGPURI::hasRegAliasHint(MF, R))
      Visit(ZGPURI::getRegAliasHint(MF, R));
  };
  const bool IsIndexed = OpNum + 1 < MI.getNumOperands() && MI.getOperand(OpNum + 1).isReg() &&
                         MI.getOperand(OpNum + 1).getReg() == ZGPU::HW_A0;
  auto [Type, Word] = ZGPURI::getRegAllocationHint(MF, Reg);
  if (!IsIndexed || !ZGPURI::isMustVecHint(Type))
    return VisitWithAlias(Reg);
  const ZGPURI::VecRegHint Hint{Word};
  for (unsigned Member = 0; Member != Hint.getNumRegs(); ++Member)
    VisitWithAlias(Reg - Hint.VecHeadDistance() + Member);
}

void SchedGraphBuilder::addVirtualDeps(SchedUnit &Unit, const MachineInstr &MI) {
  auto ForEachReg = [&](bool WantsDefs, auto Visit) {
    for (unsigned OpNum = 0, End = MI.getNumOperands(); OpNum != End; ++OpNum) {
      const MachineOperand &Op = MI.getOperand(OpNum);
      if (!Op.isReg() || !Op.getReg() || Op.isDef() != WantsDefs)
        continue;
      if (Op.getReg().isVirtual())
        forEachTouched(MI, OpNum, Visit);
      else if (!ZGPURegisterInfo::isNullRegister(Op.getReg()))
        Visit(Op.getReg());
    }
  };
  ForEachReg(true, [&](Register Reg) { addDefinition(Unit, Reg); });
  if (ZGPUInstrInfo::isInsert(MI)) // becomes a move through a0
    addDefinition(Unit, ZGPU::HW_A0);
  if (MI.getOpcode() == ZGPU::WRITE_REG) // names what it writes among its sources
    addDefinition(Unit, MI.getOperand(0).getReg());
  if (Unit.IsTreeTraversal) { // the unit updates its block of registers
    const ZGPUTDOprnd Block = ZGPUInstrInfo::getSrcOprnd(MI, 0);
    for (unsigned OpNum = Block.First; OpNum != Block.End; ++OpNum)
      addDefinition(Unit, MI.getOperand(OpNum).getReg());
  }
  ForEachReg(false, [&](Register Reg) { addUse(Unit, Reg); });
  if (ZGPUInstrInfo::usesA1Register(MI))
    addUse(Unit, ZGPU::HW_A1);
}

//===----------------------------------------------------------------------===//
// Behind register allocation
//===----------------------------------------------------------------------===//

static bool isLongLatency(const SchedUnit &Unit) { return Unit.IsTexture || Unit.IsGlobalLoad; }

/// Do the units answer in an order of their own?
static bool haveSeparateQueues(const MachineInstr &A, const MachineInstr &B) {
  if (ZGPUInstrInfo::getLatencyInstrClass(A) != ZGPUInstrInfo::getLatencyInstrClass(B))
    return true;
  if (ZGPUInstrInfo::isLoadStoreInstruction(A))
    return ZGPUInstrInfo::mayAccessLocalMemory(A) != ZGPUInstrInfo::mayAccessLocalMemory(B);
  return TEXInstrInfo::isDerivOrInfoInst(A) != TEXInstrInfo::isDerivOrInfoInst(B);
}

/// Must Second wait for (ss)?
static bool isShortHazard(const SchedUnit &First, const SchedUnit &Second, SDep::Kind Kind,
                          Register Reg) {
  const MachineInstr &A = *First.getInstr(), &B = *Second.getInstr();
  if (Kind == SDep::Anti)
    return (First.IsEFU || First.IsTexture || First.IsLoadStore) &&
           ZGPUInstrInfo::getLatencyInstrClass(A) != ZGPUInstrInfo::getLatencyInstrClass(B);
  if (First.IsEFU || (First.IsLoadStore && !First.IsStore))
    return true;
  return Kind == SDep::Data &&
         ZGPURegisterInfo::isUGPRRegisterClass(ZGPURegisterInfo::getPhysRegClass(Reg)) &&
         !(ZGPUInstrInfo::isUniformCapable(A, false) && ZGPUInstrInfo::isUniformCapable(B, false));
}

/// Notes who waits for whom. Returns the cycles that stand for the wait, 0 without one.
unsigned SchedGraphBuilder::markWait(SchedUnit &First, SchedUnit &Second, SDep::Kind Kind,
                                     Register Reg) {
  if (Kind != SDep::Anti && isLongLatency(First) &&
      (Kind == SDep::Data || haveSeparateQueues(*First.getInstr(), *Second.getInstr()))) {
    First.SyProducer = Second.SyConsumer = true;
    return SyHazardLatency;
  }
  if (!isShortHazard(First, Second, Kind, Reg))
    return 0;
  First.SsProducer = Second.SsConsumer = true;
  return SsHazardLatency;
}

unsigned SchedGraphBuilder::getOverwriteLatency(SchedUnit &Unit, SchedUnit &Below, SDep::Kind Kind,
                                                Register Reg) {
  if (const unsigned Wait = markWait(Unit, Below, Kind, Reg))
    return Wait;
  if (Kind == SDep::Output && Unit.IsMovOrALU && !Below.IsMovOrALU)
    return ZGPUInstrInfo::getOperandLatency(Unit.getInstr(), Below.getInstr(), Reg);
  return 1;
}

void SchedGraphBuilder::addPhysicalDeps(SchedUnit &Unit, const MachineInstr &MI) {
  const LatencyAccesses Accesses(LatencyInstr(MI, /*InEarlyPreamble=*/false));
  auto ForEachReg = [&](ArrayRef<LatencyAccess> List, bool WantsDefs, auto Visit) {
    for (const LatencyAccess &Access : List)
      if (Access.Reg.isSimpleReg() && Access.Reg.reg)
        Visit(Access.Reg.reg);
    for (const MachineOperand &Op : MI.implicit_operands())
      if (Op.isReg() && Op.getReg() && Op.isDef() == WantsDefs &&
          !ZGPURegisterInfo::isNullRegister(Op.getReg()))
        Visit(Op.getReg());
  };
  ForEachReg(Accesses.Writes, true, [&](Register Reg) { addDefinition(Unit, Reg); });
  ForEachReg(Accesses.Reads, false, [&](Register Reg) { addUse(Unit, Reg); });
}

} // namespace zgpu
