//===- AddressWrites.cpp - a0 is written again behind textures ------------===//
//
// On some chips samples and some memory accesses spoil the address register.
//
//   $hw_a0 = IMOVAi %1         %2 = FSAM...                the first reader gets the move itself,
//   %2 = FSAM...           =>  $hw_a0 = IMOVAi %1          later ones get copies of it
//   %3 = FADDar 0, %4          %3 = FADDar 0, %4
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/Passes.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Foundation/Chips.h"
#include "Foundation/PassEntry.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

namespace zgpu {

namespace {

class ZGPUPostSchedFixups : public MachineFunctionPass {
public:
  static char ID;
  ZGPUPostSchedFixups() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "ZGPU Post Scheduler Fixups Pass"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    preserveCFG(AU);
    MachineFunctionPass::getAnalysisUsage(AU);
  }

  bool runOnMachineFunction(MachineFunction &MF) override {
    if (!getTargetFeatures().getWorkarounds().PostSchedA0Workaround())
      return false;
    bool Changed = false;
    for (MachineBasicBlock &MBB : MF)
      Changed |= runOnBlock(MBB);
    return Changed;
  }

private:
  static bool runOnBlock(MachineBasicBlock &MBB) {
    MachineFunction &MF = *MBB.getParent();
    MachineInstr *Write = nullptr;
    bool HasReader = false, IsSpoilt = false, Changed = false;
    for (MachineInstr &MI : make_early_inc_range(MBB)) {
      if (ZGPUInstrInfo::isMoveToAddrReg(MI)) {
        Write = &MI;
        HasReader = IsSpoilt = false;
        continue;
      }
      if (Write && MI.readsRegister(ZGPU::HW_A0)) {
        if (IsSpoilt) {
          for (const MachineOperand &Source : Write->uses())
            if (Source.isReg() && Source.getReg().isVirtual())
              MF.getRegInfo().clearKillFlags(Source.getReg());
          if (HasReader)
            MBB.insert(MI, Write = MF.CloneMachineInstr(Write));
          else
            MBB.splice(MI, &MBB, Write);
          Changed = true;
        }
        HasReader = true;
        IsSpoilt = false;
      }
      IsSpoilt |= ZGPUInstrInfo::hasUniformRegPrecision(MI);
    }
    return Changed;
  }
};

} // namespace

char ZGPUPostSchedFixups::ID = 0;

static PassEntry<ZGPUPostSchedFixups> Entry("zgpu-post-sched-fixups",
                                            "ZGPU Post Scheduler Fixups Pass");

FunctionPass *createZGPUPostSchedFixups() { return new ZGPUPostSchedFixups; }

} // namespace zgpu
