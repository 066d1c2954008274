//===- FLOWInstrInfo.h - Questions about branches and combinations --------===//

#ifndef ZGPU_BACKEND_TARGET_DESCRIPTION_FLOWINSTRINFO_H
#define ZGPU_BACKEND_TARGET_DESCRIPTION_FLOWINSTRINFO_H

#include "Backend/Target/Description/OpcodeFlags.h"

namespace zgpu {

// Holds no state: the methods are static and only read a const instruction.
struct FLOWInstrInfo {
  using MachineInstr = llvm::MachineInstr;

  static bool isBranch(const MachineInstr &MI);
  static bool isJump(const MachineInstr &MI) { return MI.getOpcode() == llvm::ZGPU::JUMP; }
  static bool isConditionalBranch(const MachineInstr &MI);
  // Covers the plain and the _MULTI opcode. isGetOneOrLast asks it too, so an opcode added here
  // counts in both answers.
  static bool isGETLAST(const MachineInstr &MI) {
    return MI.getOpcode() == llvm::ZGPU::GETLAST || MI.getOpcode() == llvm::ZGPU::GETLAST_MULTI;
  }
  static bool isGetOneOrLast(const MachineInstr &MI) {
    return MI.getOpcode() == llvm::ZGPU::GETONE || isGETLAST(MI);
  }
  /// Null for what is no branch.
  static llvm::MachineBasicBlock *getBranchTargetMBB(const MachineInstr &MI);
};

// The size doubles as a yes-or-no answer, since a COMBINEVEC gives at least 2 and 0 is left for
// the rest.
struct FakeInstrInfo {
  /// 2, 3 or 4 for a COMBINEVEC, else 0.
  static unsigned getCOMBINESize(const llvm::MachineInstr &MI);
};

} // namespace zgpu

#endif
