//===- Passes.h - The machine passes around register allocation -----------===//

#ifndef ZGPU_BACKEND_MACHINE_PASSES_H
#define ZGPU_BACKEND_MACHINE_PASSES_H

namespace llvm {
class FunctionPass;
}

namespace zgpu {

/// Deletes instructions whose results nobody reads; see DeadMI.cpp.
llvm::FunctionPass *createDeadMI();

} // namespace zgpu

#endif
