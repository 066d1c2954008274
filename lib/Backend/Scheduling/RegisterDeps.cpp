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
#include "Backend/Machine/InstrQueries.h"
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

void SchedGraphBuilder::addDefinition(unsigned Node, Register Reg) {
  forEachPlace(Reg, [&](unsigned Place) {
    Uses.forEach(Place, [&](unsigned Reader) {
      if (Reader != Node)
        Graph->addEdge(Node, Reader, SDep::Data, Reg, getDataLatency(Node, Reader, Reg));
    });
    Uses.clear(Place);
    const unsigned Next = Defs.getNearest(Place);
    if (Next == Node)
      return;
    if (Next != NodeLists::None)
      Graph->addEdge(Node, Next, SDep::Output, Reg,
                     getOverwriteLatency(Node, Next, SDep::Output, Reg));
    Defs.clear(Place);
    Defs.add(Place, Node);
  });
}

void SchedGraphBuilder::addUse(unsigned Node, Register Reg) {
  forEachPlace(Reg, [&](unsigned Place) {
    const unsigned Next = Defs.getNearest(Place);
    if (Next != NodeLists::None && Next != Node)
      Graph->addEdge(Node, Next, SDep::Anti, Reg, getOverwriteLatency(Node, Next, SDep::Anti, Reg));
    Uses.add(Place, Node);
  });
}

//===----------------------------------------------------------------------===//
// Before register allocation
//===----------------------------------------------------------------------===//

/// Visits the registers that an operand may touch: with an index in a0, all of the array; and the
/// register that shares the place of another one.
template <typename Function>
void SchedGraphBuilder::forEachTouched(const MachineInstr &MI, unsigned OpNum,
                                       Function Visit) const {
  const Register Reg = MI.getOperand(OpNum).getReg();
  auto VisitWithAlias = [&](Register R) {
    Visit(R);
    if (HasAliases && ZGPURI::hasRegAliasHint(MF, R))
      Visit(ZGPURI::getRegAliasHint(MF, R));
  };
  if (ZGPUInstrInfo::isIndexedOperand(MI, OpNum)) {
    auto [Type, Word] = ZGPURI::getRegAllocationHint(MF, Reg);
    const ZGPURI::VecRegHint Hint{ZGPURI::isMustVecHint(Type) ? Word : 0};
    for (unsigned Member = 0; Member != Hint.getNumRegs(); ++Member)
      VisitWithAlias(Reg - Hint.VecHeadDistance() + Member);
  } else {
    VisitWithAlias(Reg);
  }
}

void SchedGraphBuilder::addVirtualDeps(unsigned Node) {
  const MachineInstr &MI = *getNode(Node).MI;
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
  ForEachReg(true, [&](Register Reg) { addDefinition(Node, Reg); });
  if (ZGPUInstrInfo::isInsert(MI)) // becomes a move through a0
    addDefinition(Node, ZGPU::HW_A0);
  if (MI.getOpcode() == ZGPU::WRITE_REG) // names what it writes among its sources
    addDefinition(Node, MI.getOperand(0).getReg());
  if (LDSTInstrInfo::isTTUInstruction(MI)) { // the unit updates its block of registers
    const ZGPUTDOprnd Block = ZGPUInstrInfo::getSrcOprnd(MI, 0);
    for (unsigned OpNum = Block.First; OpNum != Block.End; ++OpNum)
      addDefinition(Node, MI.getOperand(OpNum).getReg());
  }
  ForEachReg(false, [&](Register Reg) { addUse(Node, Reg); });
  if (getNode(Node).IsTexture && ZGPUInstrInfo::usesA1Register(MI))
    addUse(Node, ZGPU::HW_A1);
}

//===----------------------------------------------------------------------===//
// Behind register allocation
//===----------------------------------------------------------------------===//

static bool touchesUniform(Register Reg) {
  return ZGPURegisterInfo::isUGPRRegisterClass(ZGPURegisterInfo::getPhysRegClass(Reg));
}

unsigned SchedGraphBuilder::getDataLatency(unsigned Node, unsigned Reader, Register Reg) const {
  const SchedNode &Writer = Graph->Nodes[Node];
  const MachineInstr &A = *Writer.MI, &B = *Graph->Nodes[Reader].MI;
  if (IsPostRA) {
    if (Writer.IsTexture || Writer.IsGlobalLoad)
      return SyHazardLatency;
    if (Writer.IsEFU || (Writer.IsLoadStore && !Writer.IsStore) ||
        (touchesUniform(Reg) &&
         !(ZGPUInstrInfo::isUniformCapable(A, false) && ZGPUInstrInfo::isUniformCapable(B, false))))
      return SsHazardLatency;
  }
  return ZGPUInstrInfo::getOperandLatency(&A, &B, Reg);
}

/// The cycles until a register may be written again.
unsigned SchedGraphBuilder::getOverwriteLatency(unsigned Node, unsigned Below, SDep::Kind Kind,
                                                Register Reg) const {
  if (!IsPostRA)
    return 1;
  const SchedNode &First = Graph->Nodes[Node], &Second = Graph->Nodes[Below];
  if (Kind == SDep::Anti) {
    const bool ReadsLate = First.IsEFU || First.IsTexture || First.IsLoadStore;
    return ReadsLate && ZGPUInstrInfo::getLatencyInstrClass(*First.MI) !=
                            ZGPUInstrInfo::getLatencyInstrClass(*Second.MI)
               ? SsHazardLatency
               : 1;
  }
  if ((First.IsTexture || First.IsGlobalLoad) && haveSeparateQueues(*First.MI, *Second.MI))
    return SyHazardLatency;
  if (First.IsEFU || (First.IsLoadStore && !First.IsStore))
    return SsHazardLatency;
  if (First.IsMovOrALU && !Second.IsMovOrALU)
    return ZGPUInstrInfo::getOperandLatency(First.MI, Second.MI, Reg);
  return 1;
}

/// Does the instruction touch the registers that it names, and no others?
static bool namesItsRegs(const SchedNode &Node) {
  return (Node.IsMovOrALU || Node.IsEFU) && !ZGPUInstrInfo::isRelativeAddressing(*Node.MI) &&
         !Mod::RepeatCount.get(ZGPUInstrInfo::getInstrModifiers(*Node.MI));
}

void SchedGraphBuilder::addPhysicalDeps(unsigned Node) {
  const MachineInstr &MI = *getNode(Node).MI;
  auto VisitOperands = [&](auto Operands, bool WantsDefs) {
    for (const MachineOperand &Op : Operands)
      if (Op.isReg() && Op.isDef() == WantsDefs && Op.getReg() &&
          !ZGPURegisterInfo::isNullRegister(Op.getReg()))
        WantsDefs ? addDefinition(Node, Op.getReg()) : addUse(Node, Op.getReg());
  };
  if (namesItsRegs(getNode(Node))) {
    VisitOperands(MI.operands(), true);
    VisitOperands(MI.operands(), false);
    return;
  }
  const LatencyAccesses Accesses(LatencyInstr(MI, /*InEarlyPreamble=*/false));
  for (const LatencyAccess &Access : Accesses.Writes)
    if (Access.Reg.isSimpleReg() && Access.Reg.reg)
      addDefinition(Node, Access.Reg.reg);
  VisitOperands(MI.operands(), true); // also results that a mask leaves out
  for (const LatencyAccess &Access : Accesses.Reads)
    if (Access.Reg.isSimpleReg() && Access.Reg.reg)
      addUse(Node, Access.Reg.reg);
  VisitOperands(MI.implicit_operands(), false);
}

} // namespace zgpu
