//===- OpcodeFlags.h - Reading the target flags ---------------------------===//
//
// What the questions of ZGPUInstrInfo and its companions are made of.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_DESCRIPTION_OPCODEFLAGS_H
#define ZGPU_BACKEND_TARGET_DESCRIPTION_OPCODEFLAGS_H

#include "Backend/Target/Description/Opcodes.h"
#include "llvm/CodeGen/MachineInstr.h"

namespace llvm {
extern const MCInstrDesc ZGPUInsts[];
}

namespace zgpu {

inline uint64_t getTSFlags(unsigned Opcode) { return llvm::ZGPUInsts[Opcode].TSFlags; }
inline uint64_t getTSFlags(const llvm::MachineInstr &MI) { return MI.getDesc().TSFlags; }

/// Generic opcodes have no flags, so they belong to no class but ZIC_FLOW, which is 0.
inline bool isClass(const llvm::MachineInstr &MI, llvm::ZGPU::ZGPUInstrClass Class) {
  return (getTSFlags(MI) >> 6 & 15) == Class;
}

/// Most flags mean something within one class only: ask isClass first.
inline bool hasFlag(const llvm::MachineInstr &MI, llvm::ZGPU::TargetFlag Flag) {
  return getTSFlags(MI) >> Flag & 1;
}
template <typename... Ts> bool hasAnyFlag(const llvm::MachineInstr &MI, Ts... Flags) {
  return getTSFlags(MI) & ((1ull << Flags) | ...);
}

/// Is the hardware opcode one of these?
template <typename... Ts> bool hasISAOpcode(const llvm::MachineInstr &MI, Ts... Numbers) {
  return ((1ull << Numbers) | ...) >> (getTSFlags(MI) & 0x3F) & 1;
}

template <typename... Ts> bool isFamily(unsigned Opcode, Ts... Families) {
  unsigned Family = llvm::ZGPU::getFamily(Opcode);
  return ((Family == Families) || ...);
}
template <typename... Ts> bool isFamily(const llvm::MachineInstr &MI, Ts... Families) {
  return isFamily(MI.getOpcode(), Families...);
}

} // namespace zgpu

#endif
