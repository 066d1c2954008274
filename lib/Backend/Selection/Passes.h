//===- Passes.h - The passes that select instructions ---------------------===//

#ifndef ZGPU_BACKEND_SELECTION_PASSES_H
#define ZGPU_BACKEND_SELECTION_PASSES_H

namespace llvm {
class FunctionPass;
class MachineFunctionPass;
} // namespace llvm

namespace zgpu {

class ZGPUTargetMachine;

/// Turns IR into machine code in SSA form. The last pass that reads the IR.
llvm::MachineFunctionPass *createZGPUISel();

/// The same with LLVM's selection pass, which drives our selector and does itself what that
/// declines.
llvm::FunctionPass *createZGPUISelDag(ZGPUTargetMachine &TM);

} // namespace zgpu

#endif
