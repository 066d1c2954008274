//===- Passes.h - Vectors of machine instructions -------------------------===//

#ifndef ZGPU_BACKEND_VECTORS_PASSES_H
#define ZGPU_BACKEND_VECTORS_PASSES_H

namespace llvm {
class FunctionPass;
}

namespace zgpu {

/// Reads the components of a vector at once; see ZGPUMemoryVectorizer.cpp.
llvm::FunctionPass *createZGPUMemoryVectorizerPass();

/// Makes one instruction of those whose results want to lie in a row; see ZGPUCombiner.cpp.
llvm::FunctionPass *createZGPUCombinerPass();
/// Gives vectors hardware registers; see ZGPUPostRAVectorize.cpp.
llvm::FunctionPass *createZGPUPostRAVectorizePass();
/// The same with temporary registers that are always saved.
llvm::FunctionPass *createZGPUPostRACombinerPass();

} // namespace zgpu

#endif
