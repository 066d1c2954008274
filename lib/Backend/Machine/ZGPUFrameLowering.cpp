#include "Backend/Machine/ZGPUFrameLowering.h"
#include "Backend/Description/ZGPUSubtarget.h"
#include "llvm/CodeGen/MachineFrameInfo.h"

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

int createFixedSlot(MachineFunction &MF, unsigned Size, int Offset) {
  MachineFrameInfo &Frame = MF.getFrameInfo();
  const int Slot = Frame.CreateFixedObject(Size, Offset, /*IsImmutable=*/true);
  Frame.setObjectAlignment(Slot, commonAlignment(Align(4), Offset));
  return Slot;
}

} // namespace zgpu
