//===- InstrQueries.h - What passes ask about instructions ----------------===//

#ifndef ZGPU_BACKEND_MACHINE_INSTRQUERIES_H
#define ZGPU_BACKEND_MACHINE_INSTRQUERIES_H

#include "Backend/Target/Description/TEXInstrInfo.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"

namespace zgpu {

/// Does a register that all fibers share get the value of one of them?
inline bool sharesValue(const llvm::MachineInstr &MI) {
  if (MI.getOpcode() == llvm::ZGPU::WRITE_REG)
    return true;
  const llvm::MachineFunction &MF = *MI.getMF();
  auto IsShared = [&](const llvm::MachineOperand &MO) {
    const llvm::Register Reg = MO.isReg() ? MO.getReg() : llvm::Register();
    return Reg.isVirtual() ? ZGPURegisterInfo::isUGPRRegisterClass(MF.getRegInfo().getRegClass(Reg))
                           : Reg && (llvm::ZGPU::UGPRCRegClass.contains(Reg) ||
                                     llvm::ZGPU::HUGPRCRegClass.contains(Reg));
  };
  auto IsOwn = [&](const llvm::MachineOperand &MO) {
    const llvm::Register Reg = MO.isReg() ? MO.getReg() : llvm::Register();
    return Reg.isVirtual()
               ? ZGPURegisterInfo::isAnyGPRRegisterClass(MF.getRegInfo().getRegClass(Reg))
               : Reg && ZGPURegisterInfo::isGeneralPurposeRegister(MF, Reg);
  };
  return llvm::any_of(MI.defs(), IsShared) && llvm::any_of(MI.uses(), IsOwn);
}

/// Does the result depend on which other fibers are here? Derivatives only need the neighbours.
inline bool asksActiveFibers(const llvm::MachineInstr &MI) {
  return sharesValue(MI) ||
         (MI.isConvergent() && MI.getOpcode() != llvm::ZGPU::KILLFIBER &&
          !isFamily(MI, llvm::ZGPU::Family::BAR) && !TEXInstrInfo::isSampleInst(MI) &&
          !TEXInstrInfo::isDerivativeInst(MI));
}

/// Says in which registers the driver leaves a value.
inline bool isSymbolMove(const llvm::MachineInstr &MI) {
  unsigned Opcode = MI.getOpcode();
  return Opcode == llvm::ZGPU::IFAKEMOVri || Opcode == llvm::ZGPU::IFAKEMOV2ri ||
         Opcode == llvm::ZGPU::IFAKEMOV3ri || Opcode == llvm::ZGPU::IFAKEMOV4ri;
}

/// Brings in a value that the shader starts with.
inline bool isInitialOrSymbolMove(const llvm::MachineInstr &MI) {
  return ZGPUInstrInfo::isInitialInstruction(MI.getOpcode()) || isSymbolMove(MI);
}

/// All of them are there when the shader starts, so their registers must be kept apart until the
/// last one. Returns where a value may leave its register.
inline llvm::MachineBasicBlock::iterator
getPlaceBehindInputs(llvm::MachineBasicBlock &MBB, llvm::MachineBasicBlock::iterator At) {
  while (At != MBB.end() && isInitialOrSymbolMove(*At))
    ++At;
  return At;
}

/// Whether the shader is done before its first own instruction: fetches bring its outputs.
inline bool hasOnlyInitialInstructions(const llvm::MachineFunction &MF) {
  for (const llvm::MachineBasicBlock &MBB : MF)
    for (const llvm::MachineInstr &MI : MBB)
      if (!isInitialOrSymbolMove(MI))
        return MI.getOpcode() == llvm::ZGPU::END;
  return false;
}

/// A move of one register into another of the same kind.
inline bool isPlainMove(unsigned Opcode) {
  return Opcode == llvm::ZGPU::FMOVrr || Opcode == llvm::ZGPU::HFMOVrr ||
         Opcode == llvm::ZGPU::IMOVrr || Opcode == llvm::ZGPU::HIMOVrr;
}
inline bool isPlainCopy(const llvm::MachineInstr &MI) {
  return MI.isCopy() || isPlainMove(MI.getOpcode());
}
/// Moves each source register into the result at the same place.
inline bool isPlainMoveGroup(const llvm::MachineInstr &MI) {
  return isPlainMove(MI.getOpcode()) || MI.getOpcode() == llvm::ZGPU::MULTICOPY2rr ||
         MI.getOpcode() == llvm::ZGPU::MULTICOPY3rr || MI.getOpcode() == llvm::ZGPU::MULTICOPY4rr;
}

/// Hands an output of the shader over. Its registers then keep it to the end.
inline bool isOutputInstruction(unsigned Opcode) {
  switch (Opcode) {
  case llvm::ZGPU::FAKESTORE:
  case llvm::ZGPU::FAKESTORE4:
  case llvm::ZGPU::FAKESTOREv1:
  case llvm::ZGPU::FAKESTOREv2:
  case llvm::ZGPU::FAKESTOREv3:
  case llvm::ZGPU::FAKESTOREv4:
    return true;
  }
  return false;
}

/// Outputs keep their registers to the end, so all must be in theirs when the first one is handed
/// over: a value that comes later would take the place of an output. Returns where it has to come.
inline llvm::MachineBasicBlock::iterator
getPlaceBeforeOutputs(llvm::MachineBasicBlock &MBB, llvm::MachineBasicBlock::iterator At) {
  while (At != MBB.begin() && isOutputInstruction(std::prev(At)->getOpcode()))
    --At;
  return At;
}

/// Must the sources 1 and 2 be uniform both or neither?
inline bool readsOnlyOneKind(const llvm::MachineInstr &MI) {
  unsigned Class = ZGPUInstrInfo::getInstrClass(MI);
  return Class == llvm::ZGPU::ZIC_ALU3 ||
         (Class == llvm::ZGPU::ZIC_ALU2 && ZGPUInstrInfo::hasLocalMemoryOperand(MI));
}

/// The load into general registers for one into uniform registers, 0 for other opcodes.
inline unsigned getGeneralLoadOpcode(unsigned Opcode) {
  switch (Opcode) {
  case llvm::ZGPU::LDCAUii:
    return llvm::ZGPU::LDCAii;
  case llvm::ZGPU::LDCAUir:
    return llvm::ZGPU::LDCAir;
  case llvm::ZGPU::LDCAUri:
    return llvm::ZGPU::LDCAri;
  case llvm::ZGPU::LDCAUrr:
    return llvm::ZGPU::LDCArr;
  }
  return 0;
}

/// Does the instruction answer late, so that others wait for it?
inline bool isLongLatency(const llvm::MachineInstr &MI) {
  unsigned Class = ZGPUInstrInfo::getLatencyInstrClass(MI);
  return Class == llvm::ZGPU::ZIC_EFU || Class == llvm::ZGPU::ZIC_TEX ||
         Class == llvm::ZGPU::ZIC_LDST;
}

/// Do the units that run A and B answer in an order of their own? What the same unit writes later
/// also arrives later.
inline bool haveSeparateQueues(const llvm::MachineInstr &A, const llvm::MachineInstr &B) {
  if (ZGPUInstrInfo::getLatencyInstrClass(A) != ZGPUInstrInfo::getLatencyInstrClass(B))
    return true;
  if (ZGPUInstrInfo::isLoadStoreInstruction(A))
    return ZGPUInstrInfo::mayAccessLocalMemory(A) != ZGPUInstrInfo::mayAccessLocalMemory(B);
  return TEXInstrInfo::isDerivOrInfoInst(A) != TEXInstrInfo::isDerivOrInfoInst(B);
}

} // namespace zgpu

#endif
