//===- ResourceHandles.h - How matrices reach their memory ------------------===//
//
// Loads and stores of cooperative matrices name their buffer by a handle. For a buffer
// that is a chain of descriptors, one for each width that the matrix may be read in:
//
//   16 bits  <-  32 bits  <-  8 bits  <-  pairs of words
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_PROGRAM_NAMEDPOINTERS_RESOURCEHANDLES_H
#define ZCC_PROGRAM_NAMEDPOINTERS_RESOURCEHANDLES_H

#include "Program/NamedPointers/SharedVariables.h"

namespace zcc {

class ResourceHandles {
public:
  ResourceHandles(LoweringState &State, const BlockIndices &Blocks, const Descriptors &Resources,
                  SharedVariables &Shared)
      : State(State), Blocks(Blocks), Resources(Resources), Shared(Shared) {}

  /// Replaces a handle of Variable, and the loads and stores that use it.
  void lower(llvm::CallInst *Handle, llvm::GlobalVariable *Variable, bool IsReadOnly);

private:
  llvm::CallInst *createBufferHandles(llvm::CallInst *Handle, llvm::GlobalVariable *Buffer,
                                      bool IsReadOnly);
  llvm::CallInst *createLocalHandle(llvm::CallInst *Handle, llvm::GlobalVariable *Variable);
  void replaceHandle(llvm::CallInst *Old, llvm::CallInst *New);

  LoweringState &State;
  const BlockIndices &Blocks;
  const Descriptors &Resources;
  SharedVariables &Shared;
};

} // namespace zcc

#endif
