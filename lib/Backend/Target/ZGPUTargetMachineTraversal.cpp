//===- ZGPUTargetMachineTraversal.cpp - Registers of the ray unit ---------===//

#include "Backend/Target/ZGPUMachineFunctionInfo.h"
#include "Backend/Target/ZGPUTargetMachine.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

using namespace llvm;

namespace zgpu {

/// Marks the first register of a group as one of the ray-traversal unit.
static constexpr unsigned TTUGroup = 1;

Register ZGPUTargetMachine::getTTURegisters(MachineFunction &MF, uint64_t Key) {
  MachineRegisterInfo &MRI = MF.getRegInfo();
  auto It = TTURegisters.find(Key);
  // The run is gone when another function has taken its place meanwhile.
  if (It != TTURegisters.end() &&
      Register::virtReg2Index(It->second) < MRI.getNumVirtRegs())
    return It->second;

  // Inline assembly names two groups of 16; otherwise there is one group.
  unsigned GroupSize = TTUFromInlineAsm ? 16 : 12, Groups = TTUFromInlineAsm ? 2 : 1;
  SmallVector<Register, 32> Regs;
  for (unsigned I = 0; I < Groups * GroupSize; ++I)
    Regs.push_back(MRI.createVirtualRegister(&ZGPU::FullRCRegClass));
  for (unsigned Group = 0; Group < Groups; ++Group)
    ZGPURI::setVectorRegHints(MF, Regs[Group * GroupSize], ZGPURI::RegMustVec, GroupSize);
  ZGPURI::setRegHintFlags(MF, Regs.front(), TTUGroup);

  TTURegisters[Key] = Regs.front();
  return Regs.front();
}

} // namespace zgpu
