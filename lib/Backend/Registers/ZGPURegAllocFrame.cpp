//===- ZGPURegAllocFrame.cpp - What the greedy allocator needs around it --===//
//
// LLVM only knows that an operand is read when an instruction names it. An access
// through a0 names one member of a group and may read any, so before LLVM looks at
// liveness it names them all:
//
//   %9 = IMOVra %4, a0        %9 = IMOVra %4, a0, implicit %5, implicit %6
//
// Behind the rewriter it names what it reaches by then.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/PhysRegLiveness.h"
#include "Backend/Registers/Passes.h"
#include "Backend/Target/Description/ReachedRegs.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/PassEntry.h"
#include "llvm/CodeGen/MachineFunctionPass.h"

using namespace llvm;

namespace zgpu {
namespace {

/// The register in front of a0, 0 when MI doesn't use a0 as an index.
Register getIndexedReg(const MachineInstr &MI) {
  for (unsigned I = 1; I < MI.getNumExplicitOperands(); ++I)
    if (MI.getOperand(I).isReg() && MI.getOperand(I).getReg() == ZGPU::HW_A0)
      return MI.getOperand(I - 1).isReg() ? MI.getOperand(I - 1).getReg() : Register();
  return Register();
}

struct ZGPUIndexedUses : MachineFunctionPass {
  static char ID;
  ZGPUIndexedUses() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "Group members that a0 reaches"; }

  bool runOnMachineFunction(MachineFunction &MF) override {
    for (MachineBasicBlock &MBB : MF)
      for (MachineInstr &MI : MBB) {
        Register Reg = getIndexedReg(MI);
        if (!Reg.isVirtual() || ZGPUInstrInfo::isInsert(MI))
          continue;
        auto [Type, Word] = ZGPURI::getRegAllocationHint(MF, Reg);
        if (!ZGPURI::isMustVecHint(Type))
          continue;
        ZGPURI::VecRegHint Place{Word};
        for (unsigned I = 0; I < Place.getNumRegs(); ++I)
          if (Register Member = Reg - Place.VecHeadDistance() + I; Member != Reg)
            MI.addOperand(MF, MachineOperand::CreateReg(Member, false, /*isImp=*/true));
        MachineOperand &Modifiers = MI.getOperand(MI.getNumExplicitOperands() - 1);
        if (!Mod::RelativeRange.get(Modifiers.getImm()))
          Modifiers.setImm(
              Mod::RelativeRange.with(Modifiers.getImm(), Place.VecTailDistance() + 1));
      }
    return true;
  }
};

struct ZGPURegAllocFinish : MachineFunctionPass {
  static char ID;
  ZGPURegAllocFinish() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "Liveness after the greedy allocator"; }

  bool runOnMachineFunction(MachineFunction &MF) override {
    for (MachineBasicBlock &MBB : MF)
      for (MachineInstr &MI : MBB)
        if (getIndexedReg(MI)) {
          for (unsigned I = MI.getNumOperands(); I-- > MI.getNumExplicitOperands();)
            if (MI.getOperand(I).isReg() &&
                ZGPURegisterInfo::isGeneralPurposeRegister(MF, MI.getOperand(I).getReg()))
              MI.RemoveOperand(I);
          nameReachedRegs(MI);
        }
    // The rewriter sets kill flags without regard to operands that stand for several registers.
    recomputeLiveIns(MF);
    return true;
  }
};

char ZGPUIndexedUses::ID = 0;
char ZGPURegAllocFinish::ID = 0;

} // namespace

MachineFunctionPass *createZGPUIndexedUses() { return new ZGPUIndexedUses(); }
MachineFunctionPass *createZGPURegAllocFinish() { return new ZGPURegAllocFinish(); }

static PassEntry<ZGPUIndexedUses> UsesEntry("zgpu-indexed-uses", "Group members that a0 reaches");
static PassEntry<ZGPURegAllocFinish> FinishEntry("zgpu-regalloc-finish",
                                                 "Liveness after the greedy allocator");

} // namespace zgpu
