//===- SchedGraph.cpp - Makes units of the instructions of a region -------===//

#include "Backend/Scheduling/SchedGraphBuilder.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"

using namespace llvm;

namespace zgpu {

SchedGraphBuilder::SchedGraphBuilder(ZGPUScheduleDAG &DAG)
    : DAG(DAG), TII(DAG.TII), TRI(TII.getRegisterInfo()), MRI(DAG.MRI),
      NumRegUnits(TRI.getNumRegUnits()) {
  // A place is a register unit or, behind all units, a virtual register: with 500 units, virtual
  // register 5 has place 505. Both lists need the same size, as forEachPlace gives one number for
  // both.
  Defs.setNumPlaces(NumRegUnits + MRI.getNumVirtRegs());
  Uses.setNumPlaces(NumRegUnits + MRI.getNumVirtRegs());
}

void SchedGraphBuilder::build() {
  // Edges point at units, so SUnits must not move while it grows. The reserve covers one unit for
  // each instruction and RoomForGroups more.
  DAG.SUnits.reserve(DAG.NumRegionInstrs + ZGPUScheduleDAG::RoomForGroups);
  // RegionEnd is exclusive, so the iterator steps back before it is read. Going upwards, Defs and
  // Uses hold just what stands below the unit being added.
  for (ZGPUScheduleDAG::Iterator I = DAG.RegionEnd; I != DAG.RegionBegin;)
    addUnit(*--I);
  assert(Extensions.empty() && "nothing is kept alive at the start of a region");
  if (!getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_BARY_AFTER_KILL))
    orderInterpolations();
  if (DAG.IsPostRA) {
    colourWindows();
  } else {
    // Uses still has the reads here that no definition in the region stands above, as
    // addDefinition clears the others. So this comes before the lists are emptied.
    addLiveIns();
    findConsumers();
  }

  // Unit numbers mean nothing in the next region, so whatever remembers them is emptied.
  Defs.clear();
  Uses.clear();
  for (AccessOrder *Order : {&Global, &Private, &LocalChain})
    Order->clear();
  Local.clear();
  Kills.clear();
}

void SchedGraphBuilder::addUnit(MachineInstr &MI) {
  // Such an instruction gets no unit of its own. It waits in Extensions for the next one that
  // does, which stands above it because the walk goes upwards.
  if (ZGPUScheduleDAG::followsAnother(MI)) {
    Extensions.push_back(&MI);
    return;
  }
  SchedUnit &Unit = DAG.newSUnit(&MI);
  // Must come before count and the dependencies, which read the flags set here.
  classify(Unit);
  count(Unit);
  // Definitions come first: they end what the reads below wanted, but not what MI reads itself.
  if (DAG.IsPostRA)
    addPhysicalDeps(Unit, MI);
  else
    addVirtualDeps(Unit, MI);
  // Extensions were collected from the bottom up; reversed, they join the unit in program order.
  // What they read counts as read by the unit, except registers that MI defines: a use of those
  // would tie the unit to an older writer whose value MI replaces.
  for (MachineInstr *Extension : reverse(Extensions)) {
    Unit.GroupedInstrs.push_back(Extension);
    if (!Extension->isDebugInstr())
      for (const MachineOperand &Op : Extension->operands())
        if (Op.isReg() && Op.getReg() && !MI.definesRegister(Op.getReg()))
          addUse(Unit, Op.getReg());
  }
  Extensions.clear();
  addMemoryOrder(Unit, MI);
}

//===----------------------------------------------------------------------===//
// What is it?
//===----------------------------------------------------------------------===//

void SchedGraphBuilder::classify(SchedUnit &Unit) const {
  const MachineInstr &MI = *Unit.getInstr();
  const unsigned Class = ZGPUInstrInfo::getInstrClass(MI);
  // ITEX and ITEXMUL count as textures whatever isTextureInstruction says of them.
  Unit.IsTexture = ZGPUInstrInfo::isTextureInstruction(MI) || MI.getOpcode() == ZGPU::ITEX ||
                   MI.getOpcode() == ZGPU::ITEXMUL;
  Unit.IsLoadStore = Class == ZGPU::ZIC_LDST;
  Unit.IsStore = Unit.IsLoadStore && ZGPUInstrInfo::isStoreInstruction(MI);
  Unit.IsEFU = Class == ZGPU::ZIC_EFU;
  Unit.IsMove = Class == ZGPU::ZIC_MOV || MI.isCopy();
  Unit.IsMovOrALU = ZGPUInstrInfo::isMovOrALUInstruction(MI);
  Unit.IsInterpolation = ZGPUInstrInfo::isInterpolationInstr(MI);
  Unit.IsSubgroupArith = ZGPUInstrInfo::isSubgroupArithPseudo(MI);
  Unit.IsTreeTraversal = LDSTInstrInfo::isTTUInstruction(MI);
  // Later flags build on earlier ones, so the order matters. In unified mode a store outside local
  // memory is no SyProducer; a load there is, and becomes IsGlobalLoad.
  Unit.SyProducer =
      ZGPUInstrInfo::isNonLocalMemoryAccess(&MI) && !(Unit.IsStore && DAG.Mode.Unified);
  Unit.IsGlobalLoad = Unit.SyProducer && Unit.IsLoadStore && !Unit.IsStore;
  Unit.isScheduleHigh = Unit.BeforeKill = ZGPUInstrInfo::isKill(MI);

  // A comparison counts whatever its result is. Other moves and ALU instructions need a virtual
  // result of a predicate class; getRegClass takes virtual registers only, so that test stands
  // before it.
  const MachineOperand *Result = ZGPUInstrInfo::getFirstDefOperand(MI);
  Unit.WritesPredicate =
      Unit.IsMovOrALU &&
      (ZGPUInstrInfo::isCompareInstruction(MI) ||
       (Result && Result->isReg() && Result->getReg().isVirtual() &&
        ZGPURegisterInfo::isPredRegisterClass(MRI.getRegClass(Result->getReg()))));
  Unit.WritesA0 = ZGPUInstrInfo::isMoveToAddrReg(MI);
  Unit.ReadsA0 = !Unit.WritesA0 && !ZGPUInstrInfo::isMoveToA1(MI) &&
                 (ZGPUInstrInfo::isRelativeAddressing(MI) || ZGPUInstrInfo::isMOVS(MI) ||
                  ZGPUInstrInfo::isInsert(MI));

  Unit.NumDefRegs = Unit.NumRegDefsLeft = DAG.countDefRegs(MI);
  // An ALU instruction with one result register weighs 2. A texture with one result weighs 4, and
  // so does a unit with none or several.
  if (DAG.Mode.ComponentWeights)
    Unit.RegWeight = Unit.IsTexture || Unit.NumDefRegs != 1 ? 4 : 2;
  if (Unit.IsTexture) {
    const MachineOperand *Texture = ZGPUInstrInfo::getTexIDOperand(MI);
    // A virtual register has its top bit set; INT_MAX drops it, so virtual register 7 gives 7 and
    // the number is never negative.
    if (Texture && Texture->isImm())
      Unit.TexId = Texture->getImm();
    else if (Texture && Texture->isReg())
      Unit.TexId = Texture->getReg() & INT_MAX;
    // The a1 operand is found from the end, where a predicate takes one more place: of 8 explicit
    // operands it is number 6, or 5 when predicated. If it is no immediate, the value is Unknown.
    if (TEXInstrInfo::isA1Form(MI)) {
      const unsigned FromEnd = TEXInstrInfo::isPredicated(MI) ? 3 : 2;
      const MachineOperand &A1 = MI.getOperand(MI.getNumExplicitOperands() - FromEnd);
      Unit.A1Value = A1.isImm() ? A1.getImm() : Unknown;
    }
    // -1 stands for an instruction without such an offset and fails the test below.
    const int Offset = ZGPUInstrInfo::isISamWithImmOffset(MI.getOpcode())
                           ? TEXInstrInfo::getISamImmOffsetOpIdx(MI.getOpcode())
                           : -1;
    if (Offset >= 0 && MI.getOperand(Offset).isImm()) {
      Unit.ImmOffset = MI.getOperand(Offset).getImm();
      ZGPUOpdSet Coordinates;
      ZGPUInstrInfo::getSrcOpdSet(Coordinates, MI, 0);
      // Coordinates that aren't in registers leave OffsetBaseReg as it was.
      if (Coordinates.isRegisters())
        Unit.OffsetBaseReg = Coordinates.getRegister(0) & INT_MAX;
    }
  }
  Unit.Latency = DAG.getUnitLatency(MI);
}

// Runs once for each unit, so instructions grouped behind another aren't counted. Flags are added
// as 0 or 1.
void SchedGraphBuilder::count(const SchedUnit &Unit) {
  const MachineInstr &MI = *Unit.getInstr();
  RegionStats &Stats = DAG.Stats;
  ++Stats.NumClassified;
  Stats.SumLatency += Unit.Latency;
  Stats.SumRegDefs += Unit.NumRegDefsLeft;
  Stats.NumLongSync += Unit.SyProducer;
  DAG.Mode.HasLongSync |= Unit.SyProducer;
  // The branches exclude one another: a unit that passes isLongSync is counted with the textures,
  // even if it is a load. In unified mode such a global load raises both NumTexNodes and
  // NumLoadStores.
  if (Unit.isLongSync(DAG.Mode.GlobalLoadsLongSync)) {
    Stats.TexWeight += Unit.RegWeight;
    ++Stats.NumTexNodes;
    ++Stats.TexNodesSeen;
    Stats.NumLoadStores += DAG.Mode.Unified && Unit.IsGlobalLoad;
  } else if (Unit.IsLoadStore) {
    ++Stats.NumLoadStores;
    Stats.NumLocalLoadStores += !Unit.IsStore && !Unit.IsGlobalLoad;
  } else {
    Stats.NumEFU += Unit.IsEFU;
  }
  Stats.NumStores += Unit.IsStore;
  DAG.StoresSeen += Unit.IsStore;
  Stats.NumInterp += Unit.IsInterpolation;
  Stats.HasTreeTraversal |= Unit.IsTreeTraversal;
  Stats.HasIMGhof |= MI.getOpcode() == ZGPU::IMGhof;
  // Stays true once a unit has touched a0.
  DAG.HasRelAddr |= Unit.WritesA0 || Unit.ReadsA0;
}

} // namespace zgpu
