//===- Passes.h - The scheduler's passes ----------------------------------===//

#ifndef ZGPU_BACKEND_SCHEDULING_PASSES_H
#define ZGPU_BACKEND_SCHEDULING_PASSES_H

namespace llvm {
class FunctionPass;
}

namespace zgpu {

/// Orders the instructions inside blocks, before or behind register allocation.
llvm::FunctionPass *createZGPUListScheduler(bool DisableScheduling, bool IsPostRA);

/// Replaces short branches by selects; see ZGPUCrossCFGHoist.cpp.
llvm::FunctionPass *createZGPUCrossCFGHoist();

} // namespace zgpu

#endif
