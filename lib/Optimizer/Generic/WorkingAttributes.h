//===- WorkingAttributes.h - How LLVM's passes see our intrinsics ---------===//

#ifndef ZGPU_OPTIMIZER_GENERIC_WORKINGATTRIBUTES_H
#define ZGPU_OPTIMIZER_GENERIC_WORKINGATTRIBUTES_H

namespace llvm {
class Module;
}

namespace zgpu {

/// Gives the GPU's intrinsics attributes under which LLVM's passes treat them rightly.
void setWorkingAttributes(llvm::Module &M);
/// Puts those of the catalogue back.
void restoreCatalogueAttributes(llvm::Module &M);

} // namespace zgpu

#endif
