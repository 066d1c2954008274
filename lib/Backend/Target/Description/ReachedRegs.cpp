/*
 * Works out how far an operand indexed through a0 can reach, from the range in the modifier word,
 * and adds that span to the instruction as implicit operands.
 */
#include "Backend/Target/Description/ReachedRegs.h"
#include "Backend/Target/Description/ZGPUInstrInfo.h"

using namespace llvm;

namespace zgpu {

unsigned getLastReached(const MachineInstr &MI, unsigned OpNum) {
  const unsigned Reg = MI.getOperand(OpNum).getReg();
  const unsigned Range = ZGPUInstrInfo::isIndexedOperand(MI, OpNum)
                             ? Mod::RelativeRange.get(ZGPUInstrInfo::getInstrModifiers(MI))
                             : 0;
  // Ranges 0 and 1 both mean the register itself; range 3 from r0.x ends at r0.z.
  return Reg + std::max(Range, 1u) - 1;
}

void nameReachedRegs(MachineInstr &MI) {
  if (ZGPUInstrInfo::isInsert(MI)) // it names its whole vector
    return;
  MachineFunction &MF = *MI.getMF();
  for (unsigned OpNum = 0; OpNum != MI.getNumExplicitOperands(); ++OpNum) {
    const MachineOperand &Named = MI.getOperand(OpNum);
    if (!Named.isReg() || !ZGPUInstrInfo::isIndexedOperand(MI, OpNum) ||
        !ZGPURegisterInfo::isGeneralPurposeRegister(MF, Named.getReg()))
      continue;
    // Copied before the loop, since addOperand may move the operand list and leave Named dangling.
    const bool IsWrite = Named.isDef();
    const unsigned First = Named.getReg(), Last = getLastReached(MI, OpNum);
    for (unsigned Reg = First; Reg <= Last; ++Reg) {
      if (IsWrite && Reg != First)
        MI.addOperand(MF, MachineOperand::CreateReg(Reg, /*isDef=*/true, /*isImp=*/true));
      if (IsWrite || Reg != First)
        MI.addOperand(MF, MachineOperand::CreateReg(Reg, /*isDef=*/false, /*isImp=*/true));
    }
  }
}

} // namespace zgpu
