//===- ZGPUMCObject.h - What LLVM's assembler layer asks of a target ------===//
//
// Our shaders are encoded from machine functions (lib/Backend/Encoding). These two only make LLVM's
// own assembler layer work, with room for each instruction: it measures code and writes data
// sections.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_BACKEND_TARGET_DESCRIPTION_ZGPUMCOBJECT_H
#define ZGPU_BACKEND_TARGET_DESCRIPTION_ZGPUMCOBJECT_H

namespace llvm {
class MCAsmBackend;
class MCCodeEmitter;
class MCContext;
class MCInstrInfo;
class MCRegisterInfo;
class MCSubtargetInfo;
class MCTargetOptions;
class Target;
} // namespace llvm

namespace zgpu {

llvm::MCCodeEmitter *createZGPUMCCodeEmitter(const llvm::MCInstrInfo &MII,
                                             const llvm::MCRegisterInfo &MRI,
                                             llvm::MCContext &Context);

llvm::MCAsmBackend *createZGPUAsmBackend(const llvm::Target &T, const llvm::MCSubtargetInfo &STI,
                                         const llvm::MCRegisterInfo &MRI,
                                         const llvm::MCTargetOptions &Options);

} // namespace zgpu

#endif
