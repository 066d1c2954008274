//===- ModuleReader.h - Modules from bytes that nobody has checked --------===//

#ifndef ZGPU_FOUNDATION_MODULEREADER_H
#define ZGPU_FOUNDATION_MODULEREADER_H

#include "llvm/Support/MemoryBufferRef.h"
#include <memory>

namespace llvm {
class LLVMContext;
class Module;
class SMDiagnostic;
} // namespace llvm

namespace zgpu {

/// Reads bitcode or text. Null when that isn't possible, with the reason in Problem. Then Context
/// can be null as well: one that the bytes have damaged is neither used nor destroyed.
/// Instructions have their names only when Context keeps names. It does from now on when the module
/// is text or a kernel.
std::unique_ptr<llvm::Module> readModule(llvm::MemoryBufferRef Bytes,
                                         std::unique_ptr<llvm::LLVMContext> &Context,
                                         llvm::SMDiagnostic &Problem);

/// For programs of ours, at their start: a bad access of LLVM's reader is damage, too. Takes the
/// process's signal handlers.
void handleBadAccessesOfReader();

} // namespace zgpu

#endif
