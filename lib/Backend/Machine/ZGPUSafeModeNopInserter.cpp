//===- ZGPUSafeModeNopInserter.cpp - Waits before every instruction -------===//
//
// Takes the place of the latency handler when somebody suspects it: every instruction gets seven
// cycles and waits for everything before it.
//
//===----------------------------------------------------------------------===//

#include "Backend/Machine/Passes.h"
#include "Backend/Target/CompileOptions.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "Foundation/PassEntry.h"
#include "llvm/CodeGen/MachineFunctionPass.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"

using namespace llvm;

namespace zgpu {

namespace {

class ZGPUSafeModeNopInserter : public MachineFunctionPass {
public:
  static char ID;
  ZGPUSafeModeNopInserter() : MachineFunctionPass(ID) {}
  StringRef getPassName() const override { return "Safe Mode Nop Inserter for ZGPU"; }

  bool runOnMachineFunction(MachineFunction &MF) override {
    const ZGPUTargetMachine &TM = getTargetMachine(MF);
    const TargetInstrInfo &TII = *TM.getInstrInfo();
    for (MachineBasicBlock &MBB : MF) {
      MachineInstr *LastReader = nullptr; // of the address register
      bool HasMove = false;
      for (MachineInstr &MI : MBB) {
        if (!needsNops(MI, TM.getCompileOptions()))
          continue;
        constexpr unsigned Cycles = 7;
        uint64_t Mods = Mod::ComponentX | Mod::LongSync | Mod::ShortSync;
        // Who jumps here jumps to the wait.
        if (!MI.isInlineAsm() && ZGPUInstrInfo::getInstrModifiers(MI) & Mod::Jump) {
          ZGPUInstrInfo::clearJumpFlag(MI);
          Mods |= Mod::Jump;
        }
        BuildMI(MBB, MI, MI.getDebugLoc(), TII.get(ZGPU::NOP)).addImm(Cycles - 1).addImm(Mods);
        if (ZGPUInstrInfo::isMoveToAddrReg(MI)) {
          if (LastReader || HasMove)
            ZGPUInstrInfo::setModFlag20(LastReader ? *LastReader : MI);
          LastReader = nullptr;
          HasMove = true;
        } else if (MI.readsRegister(ZGPU::HW_A0)) {
          LastReader = &MI;
        }
      }
      if (LastReader)
        ZGPUInstrInfo::setModFlag20(*LastReader);
    }
    // The encoder writes the initial instructions like all others, behind their NOPs.
    TM.Initial.InitialInstrsOutOfStream = false;
    return true;
  }

private:
  static bool needsNops(const MachineInstr &MI, const CompileOptions &Opts) {
    if (MI.isDebugInstr() || !ZGPUInstrInfo::getNumISAInstrs(MI))
      return false;
    if (MI.getOpcode() == ZGPU::END)
      return &MI != &MI.getParent()->front();
    // Nothing stands between the two branches in front of a preamble, and they read no registers.
    if (const MachineInstr *Before = MI.getPrevNode();
        MI.getOpcode() == ZGPU::GETONE && Before && Before->getOpcode() == ZGPU::SHPS)
      return false;
    return MI.getOpcode() != ZGPU::SHPS || !Opts.EnableEarlyPreamble;
  }
};

} // namespace

char ZGPUSafeModeNopInserter::ID = 0;

static PassEntry<ZGPUSafeModeNopInserter> Entry("ZGPUSafeModeNopInserter",
                                                "Safe Mode Nop Inserter for ZGPU");

FunctionPass *createZGPUSafeModeNopInserter() { return new ZGPUSafeModeNopInserter; }

} // namespace zgpu
