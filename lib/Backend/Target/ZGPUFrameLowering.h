//===- ZGPUFrameLowering.h - Stack frames ---------------------------------===//
//
// The stack grows up, and HW_SP points behind the frame of the running function:
//
//   main      HW_SP = size of its frame
//   callee    HW_SP += size of its frame ... HW_SP -= size of its frame
//
// The first words of a called function's frame keep the temporaries of its caller. A function that
// needs nothing else on the stack has no frame.
//

#ifndef ZGPU_BACKEND_TARGET_ZGPUFRAMELOWERING_H
#define ZGPU_BACKEND_TARGET_ZGPUFRAMELOWERING_H

#include "llvm/CodeGen/MachineFrameInfo.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/TargetFrameLowering.h"

namespace zgpu {

class ZGPUFrameLowering : public llvm::TargetFrameLowering {
public:
  ZGPUFrameLowering() : TargetFrameLowering(StackGrowsUp, llvm::Align(16), 0) {}

  void emitPrologue(llvm::MachineFunction &MF, llvm::MachineBasicBlock &MBB) const override;
  void emitEpilogue(llvm::MachineFunction &MF, llvm::MachineBasicBlock &MBB) const override;
  void determineCalleeSaves(llvm::MachineFunction &MF, llvm::BitVector &SavedRegs,
                            llvm::RegScavenger *RS) const override;
  /// A function whose frame holds nothing but the caller's mark names no place in it.
  bool needsFrameIndexResolution(const llvm::MachineFunction &MF) const override {
    const llvm::MachineFrameInfo &Frame = MF.getFrameInfo();
    return Frame.getObjectIndexEnd() > 0 || Frame.getNumFixedObjects() > 1;
  }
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
