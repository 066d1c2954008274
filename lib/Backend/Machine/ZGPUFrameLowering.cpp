#include "Backend/Machine/ZGPUFrameLowering.h"
#include "Backend/Description/ZGPUSubtarget.h"

using namespace llvm;

namespace zgpu {

MachineBasicBlock::iterator
ZGPUFrameLowering::eliminateCallFramePseudoInstr(MachineFunction &MF, MachineBasicBlock &MBB,
                                                 MachineBasicBlock::iterator I) const {
  MachineBasicBlock::iterator Next = std::next(I);
  static_cast<const ZGPUSubtarget &>(MF.getSubtarget())
      .getRegisterInfo()
      ->eliminateCallFramePseudoInstr(MF, MBB, I);
  return Next;
}

} // namespace zgpu
