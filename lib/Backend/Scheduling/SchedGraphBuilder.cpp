/*
 * Turns a region into the nodes of a SchedGraph and starts the search for their edges. build walks
 * upwards and hands each instruction to addNode, which either sets it aside as a follower or makes
 * a node, classifies it and then adds register and memory edges. Classification must come first,
 * because the edge latencies depend on its flags. The lists of what stands below are shared by all
 * these steps and are emptied after each region, so one builder serves a whole function.
 */
#include "Backend/Scheduling/SchedGraphBuilder.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"

using namespace llvm;

namespace zgpu {

SchedGraphBuilder::SchedGraphBuilder(const MachineFunction &MF, bool IsPostRA)
    : MF(MF), MRI(MF.getRegInfo()), TM(getTargetMachine(MF)), TRI(*TM.getRegisterInfo()),
      IsPostRA(IsPostRA), NumRegUnits(TRI.getNumRegUnits()) {
  // Behind register allocation the places are register units alone.
  const unsigned NumVirtRegs = IsPostRA ? 0 : MRI.getNumVirtRegs();
  Defs.setNumPlaces(NumRegUnits + NumVirtRegs);
  Uses.setNumPlaces(NumRegUnits + NumVirtRegs);
  // Stops at the first hint found. Without any, forEachTouched needs no look at hints.
  for (unsigned Index = 0; Index != NumVirtRegs && !HasAliases; ++Index)
    HasAliases = ZGPURI::hasRegAliasHint(MF, Register::index2VirtReg(Index));
  // The first entry must always be there and be AnyBuffer; build restores it after each region.
  Global.assign(1, {AnyBuffer, AddressOrder()});
  UnaliasedBuffers = getUnaliasedBuffers(*MF.getFunction().getParent());
}

void SchedGraphBuilder::build(SchedGraph &Result, MachineBasicBlock::iterator Begin,
                              MachineBasicBlock::iterator End) {
  Graph = &Result;
  Graph->clear();
  while (End != Begin)
    addNode(*--End);
  assert(Extensions.empty() && "nothing is kept alive at the start of a region");
  // Waits for the end of the walk, when Kills has all kills of the region.
  if (!Kills.empty() && !getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_BARY_AFTER_KILL))
    orderInterpolations();

  // The next graph numbers its nodes from 0 again, so a number left here would lead to edges to
  // the wrong node.
  Defs.clear();
  Uses.clear();
  LocalChain = AccessOrder();
  Global.assign(1, {AnyBuffer, AddressOrder()});
  Local = Private = AddressOrder();
  Kills.clear();
  Questions.clear();
  NextMOVS.reset();
}

bool SchedGraphBuilder::followsAnother(const MachineInstr &MI) {
  return ZGPUInstrInfo::isExtendRegUseInstruction(MI) || MI.isDebugInstr();
}

bool SchedGraphBuilder::isBarrier(const MachineInstr &MI) {
  return hasISAOpcode(MI, 0) && isClass(MI, ZGPU::ZIC_SYNC);
}

// Narrower than SchedNode::IsFence, which classify sets for the whole class, barriers included.
bool SchedGraphBuilder::isFence(const MachineInstr &MI) {
  return hasISAOpcode(MI, 1) && isClass(MI, ZGPU::ZIC_SYNC);
}

void SchedGraphBuilder::addNode(MachineInstr &MI) {
  if (followsAnother(MI)) {
    Extensions.push_back(&MI);
    return;
  }
  // The size before adding is the new node's number. Later steps take the number, not a reference,
  // since Nodes may move when it grows.
  const unsigned Node = Graph->size();
  Graph->Nodes.emplace_back(&MI);
  classify(getNode(Node));
  // Definitions come first: they end what the reads below wanted, but not what MI reads itself.
  if (IsPostRA) {
    keepAboveMOVS(Node);
    addPhysicalDeps(Node);
  } else {
    addVirtualDeps(Node);
  }
  if (!Extensions.empty())
    addFollowers(Node);
  addMemoryOrder(Node);
}

/// A move out of a uniform register doesn't pass a MOVS, which fills them.
void SchedGraphBuilder::keepAboveMOVS(unsigned Node) {
  const MachineInstr &MI = *getNode(Node).MI;
  // The walk goes upwards, so the MOVS met last is the nearest one below the moves still to come.
  if (ZGPUInstrInfo::isMOVS(MI)) {
    NextMOVS = Node;
    return;
  }
  if (!NextMOVS || !isClass(MI, ZGPU::ZIC_MOV) || ZGPUInstrInfo::isRelativeAddressing(MI) ||
      MI.getNumOperands() < 2 || !MI.getOperand(1).isReg() || !MI.getOperand(1).getReg())
    return;
  // The class may be null, and then no edge is added.
  const TargetRegisterClass *RC = ZGPURegisterInfo::getPhysRegClass(MI.getOperand(1).getReg());
  if (RC && ZGPURegisterInfo::isUGPRRegisterClass(RC))
    Graph->addOrder(Node, *NextMOVS);
}

void SchedGraphBuilder::addFollowers(unsigned Node) {
  getNode(Node).HasFollowers = true;
  // Reversing restores program order within a node. As nodes come with rising numbers, Followers
  // stays sorted by node, which the binary search in forEachFollower needs.
  for (MachineInstr *Extension : reverse(Extensions)) {
    Graph->Followers.push_back({Node, Extension});
    if (!Extension->isDebugInstr())
      for (const MachineOperand &Op : Extension->operands())
        if (Op.isReg() && Op.getReg() && !getNode(Node).MI->definesRegister(Op.getReg()))
          addUse(Node, Op.getReg());
  }
  Extensions.clear();
}

void SchedGraphBuilder::classify(SchedNode &Node) const {
  const MachineInstr &MI = *Node.MI;
  switch (ZGPUInstrInfo::getInstrClass(MI)) {
  case ZGPU::ZIC_MOV:
  case ZGPU::ZIC_ALU2:
  case ZGPU::ZIC_ALU3: {
    // Read without a check, so instructions of these classes must have an operand.
    const MachineOperand &Result = MI.getOperand(0);
    Node.IsMovOrALU = true;
    Node.WritesPredicate =
        ZGPUInstrInfo::isCompareInstruction(MI) ||
        (Result.isReg() && Result.isDef() && Result.getReg().isVirtual() &&
         ZGPURegisterInfo::isPredRegisterClass(MRI.getRegClass(Result.getReg())));
    break;
  }
  case ZGPU::ZIC_EFU:
    Node.IsEFU = true;
    break;
  case ZGPU::ZIC_TEX:
    Node.IsTexture = true;
    break;
  case ZGPU::ZIC_LDST:
    Node.IsLoadStore = true;
    Node.IsStore = ZGPUInstrInfo::isStoreInstruction(MI);
    // Any load outside LocalAddress counts. Behind register allocation its readers get an edge of
    // 47 cycles, those of a local load 10.
    Node.IsGlobalLoad = !Node.IsStore && ZGPUInstrInfo::getAddressSpace(MI) != LocalAddress;
    break;
  case ZGPU::ZIC_SYNC:
    Node.IsFence = true;
    Node.IsBarrier = isBarrier(MI);
    break;
  default:
    Node.IsKill = ZGPUInstrInfo::isKill(MI);
  }
  Node.Latency = getLatency(Node);
}

/// The cycles until the next instruction can be issued.
unsigned SchedGraphBuilder::getLatency(const SchedNode &Node) const {
  const MachineInstr &MI = *Node.MI;
  // Comes before the test for pseudo instructions, so the immediate, fourth from the end of the
  // explicit operands, wins if both apply.
  if (ZGPUInstrInfo::isVectorR(MI))
    return MI.getOperand(MI.getNumExplicitOperands() - 4).getImm();
  if (ZGPUInstrInfo::isPseudoInstruction(MI))
    return 0;
  // A move with several results takes a cycle for each destination register, unless UnitMovLatency
  // is set.
  if (ZGPUInstrInfo::isMovInstruction(MI) && MI.getNumExplicitDefs() > 1 &&
      !TM.getCompileOptions().UnitMovLatency)
    return ZGPUInstrInfo::getNumDstRegs(MI);
  // The value counts repeats after the first issue: 0 gives 1 cycle, 3 gives 4.
  return ZGPUInstrInfo::getDestRptVal(MI) + 1;
}

} // namespace zgpu
