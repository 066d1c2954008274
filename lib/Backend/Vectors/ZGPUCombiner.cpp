//===- ZGPUCombiner.cpp - Vectors before register allocation --------------===//
//
// A COMBINEVEC names values that want to be neighbours. When the instructions right before it
// compute these, up to four of them become one:
//
//   %4 = FADDrr %0, %2, 1
//   %5 = FADDrr %1, %2, 1            %4, %5 = VECTORr (%0, %1), (%2, %2), 2, FADDrr
//   COMBINEVEC2 %4, %5         =>
//
// The allocator then hears that %4 and %5, and %0 and %1, lie in a row, so that behind it one
// repeat does. A vector is made
//
//   1. where kernels do little but arithmetic, and in shaders of other languages from what they
//   load
//      from shared memory; with combine-lanes=2 in all of them;
//   2. from instructions with one result and registers as sources, each of which is the same for
//   all
//      lanes or advances with them;
//   3. when it needs no more registers than it sets free. A vector of the same sources, which costs
//      some, is made when its results have to be neighbours anyway.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/ZGPUVectorize.h"
#include "Backend/Target/BackendSwitches.h"
#include "Backend/Target/Description/LDSTInstrInfo.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Backend/Vectors/Passes.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

namespace zgpu {

static constexpr unsigned VECTOR_LIMIT = ZGPUVectorize::VECTOR_LIMIT;

namespace {

class ZGPUCombiner : public MachineFunctionPass {
public:
  using Group = SmallVector<MachineInstr *, VECTOR_LIMIT>;

  static char ID;
  ZGPUCombiner() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "pre-RA Combiner for ZGPU"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    preserveCFG(AU);
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &Function) override;

private:
  bool combine(MachineInstr &Combine);
  /// The instructions right before Combine that define its registers, in the order of these.
  Group collectCombineSources(const MachineInstr &Combine) const;
  /// Makes vectors of Lanes. Returns how many of them are in one.
  unsigned combineLanes(ArrayRef<MachineInstr *> Lanes);
  bool canLead(const MachineInstr &Head) const;
  bool isWorthIt(ArrayRef<MachineInstr *> Lanes, const ZGPUVectorize::Increments &Advances) const;
  void buildVectorInstr(ArrayRef<MachineInstr *> Lanes, const ZGPUVectorize::Increments &Advances);
  bool canBeVectorGroup(Register First, unsigned Count) const;
  void makeVectorGroup(Register First, unsigned Count);

  unsigned getHintType(Register Reg) const { return ZGPURI::getRegAllocationHint(*MF, Reg).first; }

  MachineFunction *MF = nullptr;
  MachineRegisterInfo *MRI = nullptr;
  const ZGPUInstrInfo *TII = nullptr;
  RepeatHazards *Hazards = nullptr;
  bool KeepsCombines = false; ///< the allocator forms groups by them
  bool TakesAll = false;      ///< also what isn't from shared memory
};

} // namespace

bool ZGPUCombiner::runOnMachineFunction(MachineFunction &Function) {
  MF = &Function;
  MRI = &MF->getRegInfo();
  const ZGPUTargetMachine &TM = getTargetMachine(*MF);
  TII = TM.getInstrInfo();
  const Module *M = MF->getFunction().getParent();
  const bool Everywhere = BackendSwitch::CombineLanes > 1;
  KeepsCombines = isKernelModule(M) && TM.Facts.isALUDominated();
  TakesAll = Everywhere || !isForeignModule(M);
  if (isKernelModule(M) && !KeepsCombines && !Everywhere)
    return false;

  RepeatHazards Anywhere(*MF);
  Hazards = &Anywhere;
  bool Changed = false;
  for (MachineBasicBlock &MBB : *MF)
    for (MachineInstr &MI : make_early_inc_range(MBB))
      if (ZGPUInstrInfo::isCombineInstruction(MI))
        Changed |= combine(MI);
  return Changed;
}

bool ZGPUCombiner::combine(MachineInstr &Combine) {
  const unsigned Count = Combine.getNumExplicitOperands() - 1;
  const unsigned NumConstants =
      count_if(Combine.explicit_operands(), [&](const MachineOperand &MO) {
        return MO.isReg() &&
               ZGPURegisterInfo::isConstRegisterClass(
                   MO.getReg().isVirtual() ? MRI->getRegClass(MO.getReg())
                                           : ZGPURegisterInfo::getPhysRegClass(MO.getReg()));
      });
  if (NumConstants && NumConstants < Count) { // they can't lie in a row
    Combine.eraseFromParent();
    return true;
  }
  const Group Lanes = collectCombineSources(Combine);
  if (Lanes.empty() || (!TakesAll && !(ZGPUInstrInfo::isMemoryReadInstruction(*Lanes.front()) &&
                                       LDSTInstrInfo::isLocalOrGenericReadNotLw(*Lanes.front()))))
    return false;
  const unsigned NumCombined = combineLanes(Lanes);
  if (NumCombined == Lanes.size() && !KeepsCombines)
    Combine.eraseFromParent();
  return NumCombined;
}

ZGPUCombiner::Group ZGPUCombiner::collectCombineSources(const MachineInstr &Combine) const {
  const unsigned Count = Combine.getNumExplicitOperands() - 1;
  Group Lanes(Count);
  const MachineInstr *MI = &Combine;
  for (unsigned I = 0; I != Count; ++I) {
    MI = MI->getPrevNode();
    if (!MI || !MI->getNumOperands() || !MI->getOperand(0).isReg() || !MI->getOperand(0).isDef())
      return {};
    const int Place = Combine.findRegisterUseOperandIdx(MI->getOperand(0).getReg());
    if (Place < 0 || Lanes[Place])
      return {};
    Lanes[Place] = const_cast<MachineInstr *>(MI);
  }
  // None may need another one's result, so their order doesn't matter.
  for (const MachineInstr *Lane : Lanes)
    for (const MachineInstr *Other : Lanes)
      if (Lane->readsRegister(Other->getOperand(0).getReg()))
        return {};
  return Lanes;
}

//===----------------------------------------------------------------------===//
// Which lanes
//===----------------------------------------------------------------------===//

unsigned ZGPUCombiner::combineLanes(ArrayRef<MachineInstr *> Lanes) {
  unsigned NumCombined = 0;
  while (Lanes.size() > 1) {
    unsigned Count = 1;
    const MachineInstr &Head = *Lanes.front();
    ZGPUVectorize::Increments Advances = {};
    if (ZGPUVectorize::canVectorizeLoad(Head, Head, 0)) {
      while (Count != Lanes.size() && ZGPUVectorize::canVectorizeLoad(Head, *Lanes[Count], Count))
        ++Count;
    } else if (canLead(Head)) {
      while (Count != Lanes.size() &&
             ZGPUVectorize::canVectorizeALU(Head, *Lanes[Count], Count, Advances))
        ++Count;
    }
    const ArrayRef<MachineInstr *> Found = Lanes.take_front(Count);
    Lanes = Lanes.drop_front(Count);
    if (Count == 1 || !isWorthIt(Found, Advances))
      continue;
    buildVectorInstr(Found, Advances);
    NumCombined += Count;
  }
  return NumCombined;
}

bool ZGPUCombiner::canLead(const MachineInstr &Head) const {
  // Moves are left to the allocator, which makes most of them needless.
  if (!ZGPUVectorize::isRepeatable(Head) || ZGPUInstrInfo::isMovInstruction(Head) ||
      (ZGPUInstrInfo::isMAD32x16Form(Head) && ZGPUInstrInfo::allSourcesAreRegisters(Head)) ||
      (Hazards->HalvesAtRisk && ZGPUInstrInfo::isHalfPrecisionDst(Head)))
    return false;
  const unsigned NumSources = Head.getNumExplicitOperands() - 2;
  return NumSources <= 3 && Head.getOperand(0).getReg().isVirtual() &&
         all_of(make_range(Head.operands_begin() + 1, Head.operands_begin() + 1 + NumSources),
                [](const MachineOperand &MO) {
                  return MO.isReg() && MO.getReg() && !MO.getSubReg() &&
                         (MO.getReg().isVirtual() ||
                          ZGPURegisterInfo::isConstantRegister(MO.getReg()));
                });
}

bool ZGPUCombiner::isWorthIt(ArrayRef<MachineInstr *> Lanes,
                             const ZGPUVectorize::Increments &Advances) const {
  const MachineInstr &Head = *Lanes.front();
  const unsigned Count = Lanes.size();
  const Register Result = Head.getOperand(0).getReg();
  if (!Result.isVirtual() || !canBeVectorGroup(Result, Count))
    return false;
  if (ZGPUInstrInfo::isMemoryReadInstruction(Head))
    return true;
  for (unsigned I = 0; I != Head.getNumExplicitOperands() - 2; ++I)
    if (const Register Source = Head.getOperand(I + 1).getReg();
        Advances[I] && Source.isVirtual() && !canBeVectorGroup(Source, Count))
      return false;
  if (KeepsCombines || ZGPURI::isMustVecHint(getHintType(Result)))
    return true;
  return all_of(Lanes, [](const MachineInstr *Lane) {
    return any_of(Lane->explicit_uses(),
                  [](const MachineOperand &MO) { return MO.isReg() && MO.isKill(); });
  });
}

//===----------------------------------------------------------------------===//
// The vector
//===----------------------------------------------------------------------===//

void ZGPUCombiner::buildVectorInstr(ArrayRef<MachineInstr *> Lanes,
                                    const ZGPUVectorize::Increments &Advances) {
  MachineInstr &Head = *Lanes.front();
  const unsigned Count = Lanes.size();
  makeVectorGroup(Head.getOperand(0).getReg(), Count);
  if (ZGPUInstrInfo::isMemoryReadInstruction(Head)) {
    ZGPUVectorize::makeVectorLoad(Lanes, Head);
    return;
  }

  // The lanes are neighbours that don't read one another, so any place among them does.
  const unsigned NumSources = Head.getNumExplicitOperands() - 2;
  auto New = BuildMI(*Head.getParent(), Head, Head.getDebugLoc(), TII->get(ZGPU::VECTORr));
  for (unsigned I = 0; I != VECTOR_LIMIT; ++I)
    if (I < Count)
      New.addDef(Lanes[I]->getOperand(0).getReg(),
                 getDeadRegState(Lanes[I]->getOperand(0).isDead()));
    else
      New.addDef(ZGPU::HW_NULL0, RegState::Dead);
  for (unsigned Source = 1; Source != 4; ++Source) {
    if (Source <= NumSources && Advances[Source - 1] &&
        Head.getOperand(Source).getReg().isVirtual())
      makeVectorGroup(Head.getOperand(Source).getReg(), Count);
    for (unsigned I = 0; I != VECTOR_LIMIT; ++I) {
      const bool IsThere = Source <= NumSources && I < Count;
      New.addReg(IsThere ? Lanes[I]->getOperand(Source).getReg() : Register(ZGPU::HW_NULL0),
                 getUndefRegState(IsThere && Lanes[I]->getOperand(Source).isUndef()));
    }
  }
  New.addImm(Count)
      .addImm(Head.getOpcode())
      .addImm(0)
      .addImm(ZGPUInstrInfo::getInstrModifiers(Head));
  New->setFlags(Head.getFlags());
  for (MachineInstr *Lane : Lanes)
    Lane->eraseFromParent();
}

/// Do Count registers from First on form a group, or can they?
bool ZGPUCombiner::canBeVectorGroup(Register First, unsigned Count) const {
  unsigned FirstType = getHintType(First);
  for (unsigned I = 0; I != Count; ++I) {
    const auto [Type, Word] = ZGPURI::getRegAllocationHint(*MF, First + I);
    const ZGPURI::VecRegHint Hint{Word};
    const unsigned FirstPlace =
        ZGPURI::VecRegHint{ZGPURI::getRegAllocationHint(*MF, First).second}.VecHeadDistance();
    if (Type != FirstType || ZGPURI::hasRegAliasHint(*MF, First + I))
      return false;
    if (ZGPURI::isMustVecHint(Type) ? Hint.VecHeadDistance() != FirstPlace + I
        : Type == ZGPURI::RegMayVec ? Hint.VecHeadDistance() != I || Hint.getNumRegs() != Count
                                    : Type != ZGPURI::RegNone && Type != ZGPURI::RegPref)
      return false;
  }
  return true;
}

void ZGPUCombiner::makeVectorGroup(Register First, unsigned Count) {
  if (ZGPURI::isMustVecHint(getHintType(First)))
    return;
  ZGPURI::clearRegAllocationHintRange(*MF, First, Count);
  ZGPURI::setVectorRegHints(*MF, First, KeepsCombines ? ZGPURI::RegMayVec : ZGPURI::RegMustVec,
                            Count);
}

char ZGPUCombiner::ID = 0;

static PassEntry<ZGPUCombiner> Entry("zgpu-combiner", "pre-RA Combiner for ZGPU");

FunctionPass *createZGPUCombinerPass() { return new ZGPUCombiner; }

} // namespace zgpu
