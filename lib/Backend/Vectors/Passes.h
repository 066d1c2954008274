//===- Passes.h - Vectors of machine instructions -------------------------===//

#ifndef ZGPU_BACKEND_VECTORS_PASSES_H
#define ZGPU_BACKEND_VECTORS_PASSES_H

namespace llvm {
class FunctionPass;
}

namespace zgpu {

/// Reads the components of a vector at once; see ZGPUMemoryVectorizer.cpp.
llvm::FunctionPass *createZGPUMemoryVectorizerPass();

} // namespace zgpu

#endif
