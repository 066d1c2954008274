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

} // namespace zgpu

#endif
