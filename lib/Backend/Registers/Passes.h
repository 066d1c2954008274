//===- Passes.h - The passes of register allocation -----------------------===//

#ifndef ZGPU_BACKEND_REGISTERS_PASSES_H
#define ZGPU_BACKEND_REGISTERS_PASSES_H

namespace llvm {
class MachineFunctionPass;
}

namespace zgpu {

/// Right before the allocator.
llvm::MachineFunctionPass *createZGPUVectorHintSetting();
llvm::MachineFunctionPass *createZGPUGlobalRegAlloc();
/// The greedy allocator. The indexed uses have to come before LiveVariables, LLVM's VirtRegRewriter
/// and then the finish behind the allocator.
llvm::MachineFunctionPass *createZGPUIndexedUses();
llvm::MachineFunctionPass *createZGPURegAlloc();
llvm::MachineFunctionPass *createZGPURegAllocFinish();
/// Behind the register rewriter.
llvm::MachineFunctionPass *createZGPULMSpillerPass();

} // namespace zgpu

#endif
