//===- Passes.h - Arrays that a work group shares -------------------------===//

#ifndef ZGPU_OPTIMIZER_TRANSPOSE_PASSES_H
#define ZGPU_OPTIMIZER_TRANSPOSE_PASSES_H

namespace llvm {
class FunctionPass;
}

namespace zgpu {

llvm::FunctionPass *createMemoryAccessTransposePass();

} // namespace zgpu

#endif
