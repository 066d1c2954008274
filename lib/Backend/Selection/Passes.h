//===- Passes.h - The passes that select instructions ---------------------===//

#ifndef ZGPU_BACKEND_SELECTION_PASSES_H
#define ZGPU_BACKEND_SELECTION_PASSES_H

namespace llvm {
class MachineFunctionPass;
}

namespace zgpu {

/// Turns IR into machine code in SSA form. The last pass that reads the IR.
llvm::MachineFunctionPass *createZGPUISel();

} // namespace zgpu

#endif
