//===- Passes.h - IR passes between the optimiser and selection -----------===//

#ifndef ZGPU_BACKEND_PREPARATION_PASSES_H
#define ZGPU_BACKEND_PREPARATION_PASSES_H

namespace llvm {
class FunctionPass;
}

namespace zgpu {

/// Gives the shader behind a preamble a block of its own again; see SplitPreamble.cpp.
llvm::FunctionPass *createSplitPreamble();

} // namespace zgpu

#endif
