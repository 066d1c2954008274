//===- Passes.h - Operations that the GPU does in several steps -----------===//

#ifndef ZGPU_OPTIMIZER_UNIFIED_PASSES_H
#define ZGPU_OPTIMIZER_UNIFIED_PASSES_H

namespace llvm {
class ModulePass;
} // namespace llvm

namespace zgpu {

/// Replaces what the GPU has no instruction for. Runs late: what it makes is no longer optimised.
llvm::ModulePass *createUnifiedExpansionPass();

} // namespace zgpu

#endif
