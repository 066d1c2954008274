#include "Backend/Machine/A1Moves.h"
#include "Backend/Target/Description/LDSTInstrInfo.h"
#include "Backend/Target/Description/TEXInstrInfo.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/Description/ZGPUSubtarget.h"
#include "llvm/CodeGen/MachineInstrBuilder.h"

using namespace llvm;

namespace zgpu {

/// Others than samples have a move of their own. When a sample has come between, it is repeated.
bool rewriteA1Block(MachineBasicBlock &MBB) {
  std::optional<uint32_t> Current;  // what a sample has left in a1
  MachineInstr *LastMove = nullptr; // that was there before
  bool IsChanged = false;
  MachineFunction &MF = *MBB.getParent();
  const ZGPUInstrInfo &TII = *MF.getSubtarget<ZGPUSubtarget>().getInstrInfo();
  for (MachineInstr &MI : make_early_inc_range(MBB)) {
    if (Current && LastMove && MI.readsRegister(ZGPU::HW_A1) &&
        !ZGPUInstrInfo::isExtendRegUseInstruction(MI)) {
      for (const MachineOperand &Op : LastMove->uses())
        if (Op.isReg() && Op.getReg().isVirtual())
          MF.getRegInfo().clearKillFlags(Op.getReg());
      MBB.insert(MI, MF.CloneMachineInstr(LastMove));
      Current = std::nullopt;
    }
    if (MI.modifiesRegister(ZGPU::HW_A1, &TII.getRegisterInfo())) {
      Current = std::nullopt;
      LastMove = &MI;
    }
    if (!TEXInstrInfo::isA1Form(MI))
      continue;
    unsigned TypeField = TEXInstrInfo::getTexTypeField(MI);
    if (TypeField != 1 && TypeField != 3 && TypeField != 7)
      continue;
    MachineOperand &A1 = MI.getOperand(MI.getNumOperands() - (LDSTInstrInfo::isStore(MI) ? 3 : 2));
    const uint32_t Value = A1.getImm();
    if (Value == ~0u)
      continue; // it has its move
    if (Current != Value)
      BuildMI(MBB, MI, MI.getDebugLoc(), TII.get(ZGPU::IMOVA1i), ZGPU::HW_A1)
          .addImm(Value)
          .addImm(0);
    Current = Value;
    IsChanged = true;
    A1.setImm(-1);
    BuildMI(MBB, std::next(MI.getIterator()), MI.getDebugLoc(), TII.get(ZGPU::EXTENDREGUSE))
        .addReg(ZGPU::HW_A1)
        .addImm(0);
  }
  return IsChanged;
}
} // namespace zgpu
