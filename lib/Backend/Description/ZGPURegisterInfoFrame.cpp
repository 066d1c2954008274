//===- ZGPURegisterInfoFrame.cpp - Reserved registers and frames ----------===//

#include "Backend/CodeGen/ZGPUTargetMachine.h"
#include "Backend/Description/ZGPURegisterInfo.h"
#include "llvm/CodeGen/MachineFunction.h"

using namespace llvm;

namespace zgpu {

// Gathers the registers listed for this function, unless the caller skips them, and the targets of
// RegMapping. Aliases are not included; getReservedRegs adds them.
BitVector ZGPURegisterInfo::computeReservedRegs(const MachineFunction &MF,
                                                bool SkipFunctionList) const {
  BitVector Reserved(getNumRegs());
  auto Reserve = [&](Register Reg) {
    if (getTargetMachine(MF).getRegFileMode() != RegFile_NotDecided)
      Reg = getRegForRegFileMode(Reg, getTargetMachine(MF), false);
    // The translation for the register file mode can yield 0, which is no register and must not
    // become a bit of the set.
    if (Reg)
      Reserved.set(Reg);
  };
  if (!SkipFunctionList)
    for (uint32_t Reg : FunctionReservedRegs.lookup(&MF))
      Reserve(Reg);
  for (auto [From, To] : RegMapping)
    Reserve(To);
  return Reserved;
}

/// LLVM takes unread writes of other physical registers for dead, so the special registers and the
/// constant file are reserved as well.
BitVector ZGPURegisterInfo::getReservedRegs(const MachineFunction &MF) const {
  BitVector Listed = computeReservedRegs(MF, false), Reserved(getNumRegs());
  // The iterator also visits the register itself. Without the aliases, an overlapping register
  // could still be allocated and overwrite a reserved one.
  for (unsigned Reg : Listed.set_bits())
    for (MCRegAliasIterator Alias(Reg, this, true); Alias.isValid(); ++Alias)
      Reserved.set(*Alias);
  for (const RegClass *RC : {&ZGPU::HWRCRegClass, &ZGPU::FullPWCCRegClass, &ZGPU::HalfPWCCRegClass})
    for (MCPhysReg Reg : *RC)
      Reserved.set(Reg);
  // The range excludes its end. It covers everything from CONST_FULL0 up, so a register numbered
  // after the constants becomes reserved as well.
  Reserved.set(ZGPU::CONST_FULL0, ZGPU::NUM_TARGET_REGS);
  return Reserved;
}

const MCPhysReg *ZGPURegisterInfo::getCalleeSavedRegs(const MachineFunction *) const {
  // LLVM reads the list up to its 0, so this one is empty. It is static because the caller keeps
  // the pointer.
  static const MCPhysReg None[] = {0};
  return None;
}

void ZGPURegisterInfo::eliminateFrameIndex(MachineBasicBlock::iterator, int, unsigned,
                                           RegScavenger *) const {
  llvm_unreachable("frame indices can't be eliminated yet");
}

bool ZGPURegisterInfo::saveScavengerRegister(MachineBasicBlock &, MachineBasicBlock::iterator,
                                             MachineBasicBlock::iterator &, const RegClass *,
                                             Register) const {
  // False tells the scavenger that nothing was saved here, and it falls back on its own spill
  // slot.
  return false;
}

} // namespace zgpu
