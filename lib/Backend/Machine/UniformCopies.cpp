//===- UniformCopies.cpp - Uniform registers are read where they are ------===//
//
//   %1:fullrc = COPY %0:ugprc           %2:fullrc = ISHLri %0, 3
//   %2:fullrc = ISHLri %1, 3       =>
//
// Arithmetic with two sources takes a uniform register for one of them. The copy would cost a
// register, a cycle, and the three that its reader waits.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/Passes.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Foundation/Chips.h"
#include "Foundation/PassEntry.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

namespace zgpu {

/// Is the operand a source of plain arithmetic whose other source leaves room for it?
static bool takesUniformReg(const MachineOperand &Use, const MachineRegisterInfo &MRI) {
  const MachineInstr &MI = *Use.getParent();
  // Operand 0 is the result and 1 and 2 are the sources, so fewer than three operands leave no
  // pair to look at.
  if (!isClass(MI, ZGPU::ZIC_ALU2) || ZGPUInstrInfo::isRelativeAddressing(MI) ||
      ZGPUInstrInfo::hasLocalMemoryOperand(MI) || MI.getNumOperands() < 3)
    return false;
  const unsigned OpNum = MI.getOperandNo(&Use);
  if (OpNum != 1 && OpNum != 2)
    return false;
  // 3 - OpNum turns 1 into 2 and 2 into 1.
  const MachineOperand &Other = MI.getOperand(3 - OpNum);
  if (!Other.isReg())
    return getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_CONST_WITH_IMMEDIATE);
  // Only a virtual register can be asked for its class here. When both sources read the same copy,
  // neither gives way, since both would become uniform. The class checks also hold back a second
  // rewrite: once one source of an instruction is uniform, the other one stays as it is.
  return Other.getReg().isVirtual() && Other.getReg() != Use.getReg() &&
         !ZGPURegisterInfo::isUGPRRegisterClass(MRI.getRegClass(Other.getReg())) &&
         !ZGPURegisterInfo::isConstRegisterClass(MRI.getRegClass(Other.getReg()));
}

namespace {

class UniformCopies : public MachineFunctionPass {
public:
  static char ID;
  UniformCopies() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "Uniform registers as sources"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.setPreservesCFG();
    MachineFunctionPass::getAnalysisUsage(AU);
  }

  bool runOnMachineFunction(MachineFunction &MF) override {
    MachineRegisterInfo &MRI = MF.getRegInfo();
    bool Changed = false;
    for (MachineBasicBlock &MBB : MF)
      for (MachineInstr &MI : make_early_inc_range(MBB)) {
        if (!MI.isCopy() || !MI.getOperand(0).getReg().isVirtual() ||
            !MI.getOperand(1).getReg().isVirtual())
          continue;
        const Register Copy = MI.getOperand(0).getReg(), Source = MI.getOperand(1).getReg();
        const TargetRegisterClass *RC = MRI.getRegClass(Copy), *SourceRC = MRI.getRegClass(Source);
        // A copy that changes the precision has work of its own to do, and one with an allocation
        // hint is kept whoever reads it.
        if (!ZGPURegisterInfo::isUGPRRegisterClass(SourceRC) ||
            ZGPURegisterInfo::isUGPRRegisterClass(RC) ||
            !ZGPURegisterInfo::haveSamePrecision(RC, SourceRC) ||
            ZGPURI::getRegAllocationHint(MF, Copy).first != ZGPURI::RegNone)
          continue;
        // setReg moves the operand from the list of Copy's uses to that of Source, so the iterator
        // must be past it already.
        for (MachineOperand &Use : make_early_inc_range(MRI.use_operands(Copy)))
          if (takesUniformReg(Use, MRI)) {
            Use.setReg(Source);
            Use.setIsKill(false);
            Changed = true;
          }
        // Source now lives until the last of its new readers, so a kill flag at the copy or at an
        // earlier read may no longer hold.
        MRI.clearKillFlags(Source);
        // Readers that could not take the uniform register still need the copy.
        if (MRI.use_empty(Copy))
          MI.eraseFromParent();
      }
    return Changed;
  }
};

} // namespace

char UniformCopies::ID = 0;

static PassEntry<UniformCopies> Entry("zgpu-uniform-copies", "Uniform registers as sources");

FunctionPass *createUniformCopies() { return new UniformCopies; }

} // namespace zgpu
