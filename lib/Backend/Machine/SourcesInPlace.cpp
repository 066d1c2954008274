//===- SourcesInPlace.cpp - Values are read where they are ----------------===//
//
//   %1:fullrc = COPY %0:ugprc           %2:fullrc = ISHLri %0, 3
//   %2:fullrc = ISHLri %1, 3       =>
//
//   %3:fullrc = COPY $c20_x             %4:fullrc = UADDrr $c20_x, %2
//   %4:fullrc = UADDrr %3, %2      =>
//
//   %5:fullrc = IMOVri @shared          %6:fullrc = COPY %2      where @shared lies at address 0
//   %6:fullrc = UADDrr %5, %2      =>
//
//   %7:halfrc = HANDri %8, 255          %9:halfrc = HANDri %8, 15
//   %9:halfrc = HANDri %7, 15      =>
//
// Each would cost a register, a cycle, and the three that its reader waits.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/Passes.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/PassEntry.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

namespace zgpu {

namespace {

class SourcesInPlace : public MachineFunctionPass {
public:
  static char ID;
  SourcesInPlace() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "Sources in place"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesCFG();
    MachineFunctionPass::getAnalysisUsage(AU);
  }
  bool runOnMachineFunction(MachineFunction &Function) override;

private:
  const TargetRegisterClass *getClass(Register Reg) const {
    return Reg.isVirtual() ? MRI->getRegClass(Reg) : ZGPURegisterInfo::getPhysRegClass(Reg);
  }
  bool isShared(const TargetRegisterClass *RC) const {
    return ZGPURegisterInfo::isUGPRRegisterClass(RC) || ZGPURegisterInfo::isConstRegisterClass(RC);
  }
  bool isFree(Register Reg) const {
    return ZGPURI::getRegAllocationHint(*MF, Reg).first == ZGPURI::RegNone;
  }
  bool takesShared(const MachineOperand &Use, bool IsConstant) const;
  bool readThroughCopy(MachineInstr &Copy);
  bool dropZeroAddress(MachineInstr &Add);
  bool joinMasks(MachineInstr &And);
  void eraseIfDead(Register Reg) {
    if (MRI->use_empty(Reg))
      MRI->getVRegDef(Reg)->eraseFromParent();
  }

  MachineFunction *MF = nullptr;
  MachineRegisterInfo *MRI = nullptr;
};

} // namespace

/// Is the operand a source of plain arithmetic whose other sources leave room for a register that
/// all fibers share?
bool SourcesInPlace::takesShared(const MachineOperand &Use, bool IsConstant) const {
  const MachineInstr &MI = *Use.getParent();
  const bool HasThree = isClass(MI, ZGPU::ZIC_ALU3);
  const unsigned NumSources = HasThree ? 3 : 2;
  if (!(HasThree || isClass(MI, ZGPU::ZIC_ALU2)) || ZGPUInstrInfo::isRelativeAddressing(MI) ||
      ZGPUInstrInfo::hasLocalMemoryOperand(MI) || MI.getNumOperands() < NumSources + 1)
    return false;
  constexpr unsigned FirstShift = 24, LastShift = 28; // shifts that merge or mask
  const unsigned ISAOpcode = ZGPUInstrInfo::getISAOpcode(MI), OpNum = MI.getOperandNo(&Use);
  const bool IsShift = HasThree && ISAOpcode >= FirstShift && ISAOpcode <= LastShift;
  if (OpNum < 1 || OpNum > NumSources || (HasThree && (!IsShift || IsConstant)))
    return false;
  for (unsigned Other = 1; Other <= NumSources; ++Other) {
    const MachineOperand &Source = MI.getOperand(Other);
    if (Other == OpNum)
      continue;
    if (!Source.isReg()) {
      if (!HasThree && !getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_CONST_WITH_IMMEDIATE))
        return false;
    } else if (!Source.getReg().isVirtual() || Source.getReg() == Use.getReg() ||
               isShared(getClass(Source.getReg()))) {
      return false;
    }
  }
  return true;
}

bool SourcesInPlace::readThroughCopy(MachineInstr &Copy) {
  const Register Result = Copy.getOperand(0).getReg(), Source = Copy.getOperand(1).getReg();
  if (!Result.isVirtual())
    return false;
  const TargetRegisterClass *RC = getClass(Result), *SourceRC = getClass(Source);
  if (!RC || !SourceRC || !isShared(SourceRC) || isShared(RC) || !isFree(Result) ||
      !ZGPURegisterInfo::haveSamePrecision(RC, SourceRC))
    return false;
  const bool IsConstant = ZGPURegisterInfo::isConstRegisterClass(SourceRC);
  if (IsConstant != Source.isPhysical())
    return false;
  bool Changed = false;
  for (MachineOperand &Use : make_early_inc_range(MRI->use_operands(Result)))
    if (takesShared(Use, IsConstant)) {
      Use.setReg(Source);
      Use.setIsKill(false);
      Changed = true;
    }
  if (Source.isVirtual())
    MRI->clearKillFlags(Source);
  return Changed;
}

/// Addresses in local memory are known now.
bool SourcesInPlace::dropZeroAddress(MachineInstr &Add) {
  const ZGPUTargetMachine &TM = getTargetMachine(*MF);
  for (unsigned OpNum : {1, 2}) {
    const MachineOperand &Address = Add.getOperand(OpNum), &Other = Add.getOperand(3 - OpNum);
    if (!Address.isReg() || !Address.getReg().isVirtual() || !Other.isReg() ||
        !Other.getReg().isVirtual() ||
        getClass(Other.getReg()) != getClass(Add.getOperand(0).getReg()))
      continue;
    const MachineInstr *Move = MRI->getVRegDef(Address.getReg());
    if (!Move || Move->getOpcode() != ZGPU::IMOVri || !Move->getOperand(1).isGlobal() ||
        Move->getOperand(1).getOffset() ||
        Move->getOperand(1).getGlobal()->getAddressSpace() != AddressSpace::Local ||
        TM.getGlobalLMAddress(*Move->getOperand(1).getGlobal()))
      continue;
    const Register Base = Address.getReg(), Index = Other.getReg();
    MRI->clearKillFlags(Index);
    BuildMI(*Add.getParent(), Add, Add.getDebugLoc(), getInstrInfo(*MF).get(TargetOpcode::COPY),
            Add.getOperand(0).getReg())
        .addReg(Index);
    Add.eraseFromParent();
    eraseIfDead(Base);
    return true;
  }
  return false;
}

/// A mask of what is masked already; the inner one goes when nobody else reads it.
bool SourcesInPlace::joinMasks(MachineInstr &And) {
  const MachineInstr *Inner = And.getOperand(1).isReg() && And.getOperand(1).getReg().isVirtual()
                                  ? MRI->getVRegDef(And.getOperand(1).getReg())
                                  : nullptr;
  if (!Inner || Inner->getOpcode() != And.getOpcode() || !Inner->getOperand(1).isReg() ||
      !Inner->getOperand(1).getReg().isVirtual() || !Inner->getOperand(2).isImm() ||
      !And.getOperand(2).isImm() || isShared(getClass(Inner->getOperand(1).getReg())) ||
      ZGPUInstrInfo::getInstrModifiers(*Inner) != Mod::ComponentX)
    return false;
  const int64_t Mask = And.getOperand(2).getImm() & Inner->getOperand(2).getImm();
  And.getOperand(2).setImm(Mask);
  const Register Source = Inner->getOperand(1).getReg(), Masked = And.getOperand(1).getReg();
  MRI->clearKillFlags(Source);
  And.getOperand(1).setReg(Source);
  And.getOperand(1).setIsKill(false);
  eraseIfDead(Masked);
  return true;
}

bool SourcesInPlace::runOnMachineFunction(MachineFunction &Function) {
  MF = &Function;
  MRI = &MF->getRegInfo();
  bool Changed = false;
  for (MachineBasicBlock &MBB : *MF)
    for (MachineInstr &MI : make_early_inc_range(MBB))
      switch (MI.getOpcode()) {
      case TargetOpcode::COPY:
        Changed |= readThroughCopy(MI);
        if (MI.getOperand(0).getReg().isVirtual() && MRI->use_empty(MI.getOperand(0).getReg()))
          MI.eraseFromParent();
        break;
      case ZGPU::UADDrr:
      case ZGPU::IADDrr:
        Changed |= dropZeroAddress(MI);
        break;
      case ZGPU::HANDri:
      case ZGPU::ANDri:
        while (joinMasks(MI))
          Changed = true;
        break;
      default:
        break;
      }
  return Changed;
}

char SourcesInPlace::ID = 0;

static PassEntry<SourcesInPlace> Entry("zgpu-sources-in-place", "Sources in place");

FunctionPass *createSourcesInPlace() { return new SourcesInPlace; }

} // namespace zgpu
