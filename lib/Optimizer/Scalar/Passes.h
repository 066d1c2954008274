//===- Passes.h - Arithmetic in the form that costs the GPU least ---------===//

#ifndef ZGPU_OPTIMIZER_SCALAR_PASSES_H
#define ZGPU_OPTIMIZER_SCALAR_PASSES_H

namespace llvm {
class FunctionPass;
class ModulePass;
} // namespace llvm

namespace zgpu {

/// Divisions and upper halves of products of 64-bit integers become code of the runtime library.
llvm::ModulePass *createReplaceIDIVPass();

/// Copies of shared arrays go when nobody writes to them; see ArrayCopies.cpp.
llvm::FunctionPass *createArrayCopyElisionPass();

/// Accesses of neighbouring words in a buffer become one.
llvm::FunctionPass *createResourceVectorizerPass();

} // namespace zgpu

#endif
