//===- DeadCode.h - What nobody reads goes --------------------------------===//

#ifndef ZGPU_OPTIMIZER_GENERIC_DEADCODE_H
#define ZGPU_OPTIMIZER_GENERIC_DEADCODE_H

namespace llvm {
class FunctionPass;
}

namespace zgpu {

/// In the place of LLVM's `adce`.
llvm::FunctionPass *createDeadCodePass();

} // namespace zgpu

#endif
