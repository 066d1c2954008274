//===- PointerQueries.h - Pointers that may point into several buffers ------===//
//
// A shader of Vulkan can keep pointers in variables. Front ends then ask for the parts of
// a pointer, its descriptor and its offset, and build the accesses themselves. Here the
// answers are filled in.
//
//===----------------------------------------------------------------------===//

#ifndef ZCC_PROGRAM_NAMEDPOINTERS_POINTERQUERIES_H
#define ZCC_PROGRAM_NAMEDPOINTERS_POINTERQUERIES_H

#include "Program/NamedPointers/SharedVariables.h"

namespace zcc {

class PointerQueries {
public:
  PointerQueries(LoweringState &State, const BlockIndices &Blocks, const Descriptors &Resources,
                 SharedVariables &Shared)
      : State(State), Blocks(Blocks), Resources(Resources), Shared(Shared) {}

  static bool isQuery(const llvm::Instruction *I);
  /// Replaces a query.
  void lower(llvm::CallInst *Query);

private:
  llvm::Value *getAnswer(llvm::CallInst *Query, llvm::IRBuilder<> &Builder);
  llvm::Value *castToWorkGroup(llvm::CallInst *Query, llvm::IRBuilder<> &Builder);
  void setDescriptorFlag(llvm::Instruction *Query);
  void recordUsage(llvm::CallInst *Query, llvm::GlobalVariable *Buffer, llvm::Value *Binding) const;

  LoweringState &State;
  const BlockIndices &Blocks;
  const Descriptors &Resources;
  SharedVariables &Shared;
};

} // namespace zcc

#endif
