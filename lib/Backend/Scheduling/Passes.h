//===- Passes.h - The scheduler's passes ----------------------------------===//

#ifndef ZGPU_BACKEND_SCHEDULING_PASSES_H
#define ZGPU_BACKEND_SCHEDULING_PASSES_H

namespace llvm {
class FunctionPass;
}

namespace zgpu {

/// Orders the instructions inside blocks before register allocation. Without scheduling it only
/// decides the register budget.
llvm::FunctionPass *createZGPUListScheduler(bool DisableScheduling);
/// The same behind register allocation.
llvm::FunctionPass *createZGPUPostListScheduler();

/// Reads textures before the branches in front of them; see ZGPUGlobalTexHoist.cpp.
llvm::FunctionPass *createZGPUGlobalTexHoistPass();
/// Replaces short branches by selects; see ZGPUCrossCFGHoist.cpp.
llvm::FunctionPass *createZGPUCrossCFGHoist();
/// Works for the blocks behind a branch while it waits for its condition; see BranchGaps.cpp.
llvm::FunctionPass *createBranchGaps();
/// Do samples share lines of the cache? For the driver's statistics.
llvm::FunctionPass *createZGPULocalityAnalysis();

} // namespace zgpu

#endif
