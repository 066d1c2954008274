//===- Passes.h - The peephole passes -------------------------------------===//

#ifndef ZGPU_BACKEND_PEEPHOLE_PASSES_H
#define ZGPU_BACKEND_PEEPHOLE_PASSES_H

namespace llvm {
class FunctionPass;
} // namespace llvm

namespace zgpu {

/// Behind the scheduler, on code in SSA form.
llvm::FunctionPass *createZGPUPostSchedPeephole();

} // namespace zgpu

#endif
