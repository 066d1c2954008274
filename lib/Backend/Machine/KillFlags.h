//===- KillFlags.h - Kill flags of what moves -----------------------------===//

#ifndef ZGPU_BACKEND_MACHINE_KILLFLAGS_H
#define ZGPU_BACKEND_MACHINE_KILLFLAGS_H

#include "llvm/ADT/DenseSet.h"
#include "llvm/CodeGen/MachineInstr.h"
#include "llvm/CodeGen/MachineRegisterInfo.h"

namespace zgpu {

/// Clears the kill flags of virtual registers whose readers move. To clear them looks at all
/// readers of a register, and thousands of those may move one by one: each register has its turn
/// once. So nobody may set kill flags in the meantime.
class KillFlagCleaner {
public:
  explicit KillFlagCleaner(llvm::MachineRegisterInfo &MRI) : MRI(MRI) {}

  void clear(llvm::Register Reg) {
    if (Done.insert(Reg).second)
      MRI.clearKillFlags(Reg);
  }
  void clearUses(const llvm::MachineInstr &MI) {
    for (const llvm::MachineOperand &Op : MI.uses())
      if (Op.isReg() && Op.getReg().isVirtual())
        clear(Op.getReg());
  }

private:
  llvm::MachineRegisterInfo &MRI;
  llvm::DenseSet<unsigned> Done;
};

} // namespace zgpu

#endif
