#include "Backend/Machine/ZGPUEarlyPreamble.h"
#include "Backend/Machine/MADSplits.h"
#include "Backend/Machine/Passes.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Preamble.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Foundation/Chips.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "llvm/ADT/DepthFirstIterator.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/Debug.h"

using namespace llvm;

namespace zgpu {

bool ZGPUEarlyPreamble::runOnMachineFunction(MachineFunction &Function) {
  initialise(Function);
  checkBinning();
  if (MF->getName() == ModuleName::PreallocRegisterFunc)
    return false;
  const bool IsEarly = isEligible(/*Apply=*/true, /*CountFreeConstants=*/true);
  MF->getInfo<ZGPUMachineFunctionInfo>()->HasEarlyPreamble = IsEarly;
  if (!IsEarly)
    return true;
  hoistBeforeSHPS();
  retargetBody();
  return true;
}

void ZGPUEarlyPreamble::initialise(MachineFunction &Function) {
  MF = &Function;
  MRI = &MF->getRegInfo();
  TM = &getTargetMachine(*MF);
  TII = TM->getInstrInfo();
  PreambleBlocks.clear();
  MADs.clear();
}

void ZGPUEarlyPreamble::collectPreambleBlocks() {
  PreambleBlocks.clear();
  for (const MachineBasicBlock *MBB : inverse_depth_first(getPreamble(*MF)))
    PreambleBlocks.insert(MBB);
}

/// On some chips the early preamble of a binning shader can't read constants.
void ZGPUEarlyPreamble::checkBinning() {
  const Module &M = *MF->getFunction().getParent();
  if (!getTargetFeatures().getWorkarounds().has(Workaround::BinningChecksEarlyPreamble) ||
      !TM->getCompileOptions().EnableEarlyPreamble || !getPreamble(*MF) ||
      (!M.getNamedMetadata(ModuleName::Binning) &&
       !M.getNamedMetadata(ModuleName::RenderSameAsBinning)))
    return;
  collectPreambleBlocks();
  for (const MachineBasicBlock *MBB : PreambleBlocks)
    for (const MachineInstr &MI : *MBB)
      for (const MachineOperand &Op : MI.uses())
        if (Op.isReg() && Op.getReg() &&
            ZGPURegisterInfo::isConstRegisterClass(
                ZGPUInstrInfo::getRegClassOfReg(MI, Op.getReg()))) {
          TM->getCompileOptions().EnableEarlyPreamble = false;
          return;
        }
}

//===----------------------------------------------------------------------===//
// Can the scalar pipe run it?
//===----------------------------------------------------------------------===//

bool ZGPUEarlyPreamble::isInstructionEligible(const MachineInstr &MI) const {
  const bool IsMAD = ZGPUInstrInfo::isMADInstruction(MI);
  if (IsMAD ? !canSplitMAD(MI.getOpcode()) : !ZGPUInstrInfo::isPreambleCandidateOp(MI))
    return false;
  if (ZGPUInstrInfo::isMoveToAddrReg(MI) &&
      getTargetFeatures().getWorkarounds().has(Workaround::NoAddressMoveInEarlyPreamble))
    return false;
  return all_of(MI.operands(), [](const MachineOperand &Op) {
    if (!Op.isReg() || !Op.getReg().isPhysical())
      return true;
    const TargetRegisterClass *RC = ZGPURegisterInfo::getPhysRegClass(Op.getReg());
    return ZGPURegisterInfo::isUGPRRegisterClass(RC) ||
           ZGPURegisterInfo::isConstRegisterClass(RC) || RC == &ZGPU::HWRCRegClass;
  });
}

/// Also finds the multiply-adds.
bool ZGPUEarlyPreamble::areInstructionsEligible() {
  MADs.clear();
  unsigned ShaderBlocks = 0;
  for (MachineBasicBlock &MBB : *MF) {
    if (!isBody(MBB)) {
      ShaderBlocks += !PreambleBlocks.count(&MBB);
      continue;
    }
    for (MachineInstr &MI : MBB) {
      const bool OnlyKeepsPhysical = ZGPUInstrInfo::isExtendRegUseInstruction(MI) &&
                                     all_of(MI.operands(), [](const MachineOperand &Op) {
                                       return !Op.isReg() || Op.getReg().isPhysical();
                                     });
      if (OnlyKeepsPhysical)
        continue;
      if (!isInstructionEligible(MI))
        return false;
      if (ZGPUInstrInfo::isMADInstruction(MI))
        MADs.push_back(&MI);
    }
  }
  return ShaderBlocks <= 1 || !TM->getCompileOptions().IsVulkan ||
         !getTargetFeatureFlag(ChipFlag::ZF_EARLY_PREAMBLE_NEEDS_ONE_BLOCK);
}

/// Counts, from the end of the preamble's last block on, how many values live at once.
bool ZGPUEarlyPreamble::fitsUniformRegisters(bool CountFreeConstants) const {
  constexpr unsigned NumConstComponents = 2048;
  const unsigned NextConst = std::min(TM->Constants.getConstSlotCursor().next, NumConstComponents);
  const unsigned Limit = ZGPU::UGPRCRegClass.getNumRegs() +
                         (CountFreeConstants ? (NumConstComponents - NextConst) / 4 : 0);

  DenseSet<unsigned> Live;
  unsigned Full = 0, Half = 0, MaxFull = 0, MaxHalf = 0;
  auto Count = [&](const MachineOperand &Op, bool IsLive) {
    if (!Op.isReg() || !Op.getReg().isVirtual())
      return;
    const TargetRegisterClass *RC = MRI->getRegClass(Op.getReg());
    if (!ZGPURegisterInfo::isAnyGPRRegisterClass(RC) ||
        (IsLive ? !Live.insert(Op.getReg()).second : !Live.erase(Op.getReg())))
      return;
    (ZGPURegisterInfo::isFullPrecisionRegisterClass(RC) ? Full : Half) += IsLive ? 1 : -1;
  };
  const MachineBasicBlock &End = *getPreamble(*MF);
  for (const MachineInstr &MI : drop_begin(reverse(End))) {
    const unsigned NumDefs = ZGPUInstrInfo::getNumDefs(MI);
    for (const MachineOperand &Op : drop_begin(MI.operands(), NumDefs))
      Count(Op, true);
    if (Full + (Half + 1) / 2 >= Limit || Half >= Limit)
      return false;
    MaxFull = std::max(MaxFull, Full);
    MaxHalf = std::max(MaxHalf, Half);
    // What loads and stores of constants write stays until the end.
    if (!LDSTInstrInfo::isLDC(MI) && !LDSTInstrInfo::isLDGK(MI) && !LDSTInstrInfo::isSTOREsc(MI))
      for (const MachineOperand &Op :
           make_range(MI.operands_begin(), MI.operands_begin() + NumDefs))
        Count(Op, false);
  }
  const unsigned Most = MaxFull + (MaxHalf + 1) / 2;
  return Most <= Limit && (Most < ZGPU::UGPRCRegClass.getNumRegs() || fitsConstants());
}

/// Values without a register wait in constants, each in its own. The stage may have few of them.
bool ZGPUEarlyPreamble::fitsConstants() const {
  const std::optional<uint32_t> Rows =
      getNamedInt(*MF->getFunction().getParent(), ModuleName::ConstantStoreLimits);
  if (!Rows)
    return true;
  unsigned Values = MADs.size(); // splitting one makes another
  for (const MachineBasicBlock *MBB : PreambleBlocks)
    for (const MachineInstr &MI : *MBB)
      Values += count_if(MI.defs(), [](const MachineOperand &Op) {
        return Op.isReg() && Op.getReg().isVirtual();
      });
  return TM->Constants.getConstSlotCursor().next + Values <= uint64_t(*Rows) * 4;
}

bool ZGPUEarlyPreamble::isEligible(bool Apply, bool CountFreeConstants) {
  if (!TM->getCompileOptions().EnableEarlyPreamble || !getPreamble(*MF))
    return false;
  const bool HasStart =
      any_of(MF->front(), [](const MachineInstr &MI) { return MI.getOpcode() == ZGPU::SHPS; });
  if (Apply && !HasStart) {
    MF->print(dbgs());
    llvm_unreachable("function has preamble but doesn't start with SHPS");
  }
  collectPreambleBlocks();
  // The greedy allocator uses the stack and general registers. The scalar pipe has neither.
  const bool IsEligible = TM->getRegAllocKind() != GreedyAllocator && areInstructionsEligible() &&
                          fitsUniformRegisters(CountFreeConstants);
  if (!Apply)
    return IsEligible;
  if (IsEligible)
    for (MachineInstr *MAD : MADs)
      splitMAD(*MAD, ZGPU::FullRCRegClass, ZGPU::HalfRCRegClass);
  else
    TM->getCompileOptions().EnableEarlyPreamble = false;
  return IsEligible;
}

//===----------------------------------------------------------------------===//
// Rewriting
//===----------------------------------------------------------------------===//

/// Stand for values that are there at the start, and stay there.
static bool isLeading(const MachineInstr &MI) {
  using namespace ZGPU::Family;
  return ZGPUInstrInfo::isInitialInstruction(MI.getOpcode()) ||
         isFamily(MI, IFAKEMOV, IFAKEMOV2, IFAKEMOV3, IFAKEMOV4);
}

/// Nothing runs before an early preamble. What the entry computes goes to where it is needed.
void ZGPUEarlyPreamble::hoistBeforeSHPS() {
  MachineBasicBlock &Entry = MF->front();
  SmallVector<MachineInstr *, 8> Before;
  bool HasRealInstrs = false;
  for (MachineInstr &MI : Entry) {
    if (MI.getOpcode() == ZGPU::SHPS)
      break;
    if (isLeading(MI))
      continue;
    Before.push_back(&MI);
    HasRealInstrs |= !ZGPUInstrInfo::isExtendRegUseInstruction(MI);
  }
  if (HasRealInstrs)
    for (MachineInstr *MI : reverse(Before))
      moveOutOfEntry(*MI);
}

/// The walk goes backwards, and each instruction goes before those that are there already. So they
/// keep their order.
void ZGPUEarlyPreamble::moveOutOfEntry(MachineInstr &MI) {
  MachineBasicBlock &Entry = MF->front();
  MachineBasicBlock &Shader = *getFirstBlockAfterPreamble(*MF);
  MachineBasicBlock &Preamble = *Entry.getNextNode();
  auto MoveTo = [](MachineBasicBlock &MBB, MachineInstr &Moved) {
    MBB.splice(MBB.getFirstNonPHI(), Moved.getParent(), Moved);
  };

  SmallVector<MachineOperand *, 8> PreambleUses;
  bool HasShaderUses = false, HasResults = false;
  for (const MachineOperand &Def : MI.defs()) {
    assert(Def.getReg().isVirtual() && "FakeInstrInfo::isIFAKEMOV(MI->getOpcode())");
    HasResults = true;
    for (MachineOperand &Use : MRI->use_nodbg_operands(Def.getReg())) {
      const MachineBasicBlock &MBB = *Use.getParent()->getParent();
      assert(&MBB != &Entry && " Cannot have remaining uses in entry block");
      if (isBody(MBB))
        PreambleUses.push_back(&Use);
      else
        HasShaderUses = true;
    }
  }
  if (!HasResults) {
    HasShaderUses = true; // a store only has to happen once
    if (!MI.mayStore())
      Preamble.insert(Preamble.getFirstNonPHI(), MF->CloneMachineInstr(&MI));
  }

  if (!PreambleUses.empty()) {
    MachineInstr *Mine = &MI;
    if (HasShaderUses) {
      Mine = MF->CloneMachineInstr(&MI);
      Entry.insertAfter(MI.getIterator(), Mine);
      for (MachineOperand &Def : Mine->defs()) {
        const Register Old = Def.getReg(), New = MRI->cloneVirtualRegister(Old);
        ZGPURI::copyRegAllocationHint(*MF, Old, New);
        Def.setReg(New);
        for (MachineOperand *Use : PreambleUses)
          if (Use->getReg() == Old)
            Use->setReg(New);
      }
    }
    MoveTo(Preamble, *Mine);
  }
  if (HasShaderUses)
    MoveTo(Shader, MI);
}

/// The preamble's values move into uniform registers.
void ZGPUEarlyPreamble::retargetBody() {
  for (MachineBasicBlock &MBB : *MF) {
    if (!isBody(MBB))
      continue;
    for (MachineInstr &MI : MBB) {
      if (isFamily(MI, ZGPU::Family::LDCA))
        MI.setDesc(TII->get(ZGPU::getOpcode(ZGPU::Family::LDCAU, ZGPU::getForm(MI.getOpcode()))));
      for (const MachineOperand &Op : MI.operands()) {
        if (!Op.isReg() || !Op.getReg().isVirtual())
          continue;
        const TargetRegisterClass *RC = MRI->getRegClass(Op.getReg());
        if (ZGPURegisterInfo::isAnyGPRRegisterClass(RC))
          MRI->setRegClass(Op.getReg(), ZGPURegisterInfo::isFullPrecisionRegisterClass(RC)
                                            ? &ZGPU::UGPRCRegClass
                                            : &ZGPU::HUGPRCRegClass);
      }
    }
  }
}

char ZGPUEarlyPreamble::ID = 0;

static PassEntry<ZGPUEarlyPreamble> Entry("ZGPUEarlyPreamble", "ZGPU Early Preamble Pass");

FunctionPass *createZGPUEarlyPreamble() { return new ZGPUEarlyPreamble; }

} // namespace zgpu
