//===- FastKillFlags.cpp - Where a register is read for the last time -----===//
//
// Whoever joins instructions wants to know whether a source is free behind them.
// LLVM's analysis of live variables answers that for every register, and takes its
// time. This answers it for those that live in a single block, in one walk backwards:
//
//   %2 = FADDrr %0, %1             %2 = FADDrr %0, killed %1
//   %3 = FMULrr %0, %2       =>    %3 = FMULrr killed %0, killed %2
//
// Only arithmetic instructions get flags.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/Passes.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "llvm/ADT/BitVector.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

namespace zgpu {

namespace {

class FastKillFlags : public MachineFunctionPass {
public:
  static char ID;
  FastKillFlags() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "fast live variables analysis for ZGPU"; }
  bool runOnMachineFunction(MachineFunction &MF) override;
};

} // namespace

static bool isArithmetic(const MachineInstr &MI) {
  const unsigned Class = ZGPUInstrInfo::getInstrClass(MI);
  return Class == ZGPU::ZIC_ALU2 || Class == ZGPU::ZIC_ALU3 || Class == ZGPU::ZIC_EFU;
}

/// Does the register live in MBB alone? One that a PHI reads may go round a loop.
static bool livesOnlyIn(const MachineBasicBlock &MBB, Register Reg,
                        const MachineRegisterInfo &MRI) {
  return all_of(MRI.reg_nodbg_operands(Reg), [&](const MachineOperand &MO) {
    const MachineInstr &MI = *MO.getParent();
    return MI.getParent() == &MBB && !(MO.isUse() && MI.isPHI());
  });
}

bool FastKillFlags::runOnMachineFunction(MachineFunction &MF) {
  if (isKernelModule(MF.getFunction().getParent()))
    return false;
  const MachineRegisterInfo &MRI = MF.getRegInfo();
  BitVector IsReadLater(MRI.getNumVirtRegs());
  for (MachineBasicBlock &MBB : MF)
    for (MachineInstr &MI : reverse(MBB)) {
      if (MI.isPHI() || MI.isDebugInstr())
        continue;
      for (const MachineOperand &MO : MI.uses()) {
        if (!MO.isReg() || !MO.getReg().isVirtual())
          continue;
        const unsigned Index = Register::virtReg2Index(MO.getReg());
        if (IsReadLater.test(Index))
          continue;
        IsReadLater.set(Index);
        if (isArithmetic(MI) && livesOnlyIn(MBB, MO.getReg(), MRI))
          MI.addRegisterKilled(MO.getReg(), MRI.getTargetRegisterInfo());
      }
    }
  return true;
}

char FastKillFlags::ID = 0;

static PassEntry<FastKillFlags> Entry("zgpu-fast-kill-flags",
                                      "fast live variables analysis for ZGPU");

FunctionPass *createFastKillFlags() { return new FastKillFlags; }

} // namespace zgpu
