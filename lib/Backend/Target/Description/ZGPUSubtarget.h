//===- ZGPUSubtarget.h - The descriptions that LLVM asks for --------------===//
//
// Owns the descriptions of instructions, registers and frames. All functions of a module are
// compiled for the same chip, so a target machine has one subtarget.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_DESCRIPTION_ZGPUSUBTARGET_H
#define ZGPU_BACKEND_TARGET_DESCRIPTION_ZGPUSUBTARGET_H

#include "Backend/Target/Description/ZGPUInstrInfo.h"
#include "Backend/Target/ZGPUFrameLowering.h"
#include "Backend/Target/ZGPUISelLowering.h"
#include "llvm/ADT/ArrayRef.h"
#include "llvm/CodeGen/MachineFunction.h"
#include "llvm/CodeGen/TargetSubtargetInfo.h"

namespace zgpu {

class ZGPUTargetMachine;

/// The features and the processors that LLVM's options can name.
llvm::ArrayRef<llvm::SubtargetFeatureKV> getSubtargetFeatures();
llvm::ArrayRef<llvm::SubtargetSubTypeKV> getProcessors();

class ZGPUSubtarget : public llvm::TargetSubtargetInfo {
public:
  explicit ZGPUSubtarget(const ZGPUTargetMachine &TM);

  const ZGPUInstrInfo *getInstrInfo() const override { return &InstrInfo; }
  const ZGPURegisterInfo *getRegisterInfo() const override { return &InstrInfo.getRegisterInfo(); }
  const ZGPUFrameLowering *getFrameLowering() const override { return &FrameLowering; }
  const ZGPUTargetLowering *getTargetLowering() const override { return &Lowering; }

  /// Forgets what passes have noted about a module.
  void reset() const {
    InstrInfo.setShaderLangCode(0);
    InstrInfo.getRegisterInfo().reset();
    Lowering.ZGPULoweringFuncArgsCount = 0;
    Lowering.SelectionFailure = nullptr;
  }

private:
  ZGPUInstrInfo InstrInfo;
  ZGPUFrameLowering FrameLowering;
  ZGPUTargetLowering Lowering;
};

/// What the passes of MF ask, without a cast.
inline const ZGPUInstrInfo &getInstrInfo(const llvm::MachineFunction &MF) {
  return *static_cast<const ZGPUSubtarget &>(MF.getSubtarget()).getInstrInfo();
}
inline const ZGPURegisterInfo &getRegisterInfo(const llvm::MachineFunction &MF) {
  return getInstrInfo(MF).getRegisterInfo();
}

} // namespace zgpu

#endif
