//===- Passes.h - 64-bit integers on a 32-bit machine ---------------------===//

#ifndef ZGPU_BACKEND_INT64_PASSES_H
#define ZGPU_BACKEND_INT64_PASSES_H

namespace llvm {
class FunctionPass;
} // namespace llvm

namespace zgpu {

/// Carries 64-bit integers as pairs of words; see ZGPUEmulate.h. What SelectableTypes leaves must
/// go through it.
llvm::FunctionPass *createZGPUEmulatePass();

} // namespace zgpu

#endif
