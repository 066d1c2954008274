//===- Passes.h - IR passes between the optimiser and selection -----------===//

#ifndef ZGPU_BACKEND_PREPARATION_PASSES_H
#define ZGPU_BACKEND_PREPARATION_PASSES_H

namespace llvm {
class FunctionPass;
}

namespace zgpu {

/// The last pass before selection: brings all values into types that have registers.
llvm::FunctionPass *createSelectableTypes();

/// Gives the shader behind a preamble a block of its own again; see SplitPreamble.cpp.
llvm::FunctionPass *createSplitPreamble();

} // namespace zgpu

#endif
