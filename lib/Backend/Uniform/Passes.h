//===- Passes.h - The way into uniform registers --------------------------===//

#ifndef ZGPU_BACKEND_UNIFORM_PASSES_H
#define ZGPU_BACKEND_UNIFORM_PASSES_H

namespace llvm {
class FunctionPass;
}

namespace zgpu {

/// Lets the scalar ALU compute what a whole wave shares; see ZGPUUGPRPromote.h.
llvm::FunctionPass *createZGPUUGPRPromotePass();

} // namespace zgpu

#endif
