//===- ZGPUFrameLowering.h - Stack frames ---------------------------------===//

#ifndef ZGPU_BACKEND_MACHINE_ZGPUFRAMELOWERING_H
#define ZGPU_BACKEND_MACHINE_ZGPUFRAMELOWERING_H

#include "llvm/CodeGen/TargetFrameLowering.h"

namespace zgpu {

class ZGPUFrameLowering : public llvm::TargetFrameLowering {
public:
  ZGPUFrameLowering() : TargetFrameLowering(StackGrowsUp, llvm::Align(16), 0) {}

  void emitPrologue(llvm::MachineFunction &, llvm::MachineBasicBlock &) const override {}
  void emitEpilogue(llvm::MachineFunction &, llvm::MachineBasicBlock &) const override {}
  bool hasFP(const llvm::MachineFunction &) const override { return false; }
  llvm::MachineBasicBlock::iterator
  eliminateCallFramePseudoInstr(llvm::MachineFunction &MF, llvm::MachineBasicBlock &MBB,
                                llvm::MachineBasicBlock::iterator I) const override;
};

/// A stack slot whose place is agreed on with the caller or the hardware. LLVM would align it to 16
/// bytes, and a frame read from a .mir file would become larger than before.
int createFixedSlot(llvm::MachineFunction &MF, unsigned Size, int Offset);

} // namespace zgpu

#endif
