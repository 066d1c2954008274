//===- ReadableVariables.h - Variables that can be read at any time -------===//
//
// The driver always provides a shader's inputs and the uniforms outside of blocks, and blocks when
// it promises to bind all resources. What reads one of them at a known place may run in front of
// the branch that leads there, and in front of a loop.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_OPTIMIZER_GENERIC_READABLEVARIABLES_H
#define ZGPU_OPTIMIZER_GENERIC_READABLEVARIABLES_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/SmallPtrSet.h"

namespace llvm {
class GlobalVariable;
class Instruction;
class Module;
class NamedMDNode;
class Type;
} // namespace llvm

namespace zgpu {

class ReadableVariables {
public:
  explicit ReadableVariables(const llvm::Module &M);

  /// The variable that such pointers lead to, also when it isn't always there.
  const llvm::GlobalVariable *getVariable(const llvm::Type *Pointer) const;
  /// The variable that I reads at a known place, when it is always there; else null.
  const llvm::GlobalVariable *getReadBy(const llvm::Instruction &I) const;
  /// Do constant registers hold it?
  bool isUniform(const llvm::GlobalVariable *Variable) const { return Uniforms.count(Variable); }

private:
  llvm::DenseMap<const llvm::GlobalVariable *, uint64_t> Sizes; ///< in bytes
  llvm::SmallPtrSet<const llvm::GlobalVariable *, 4> Uniforms;
  const llvm::NamedMDNode *Bases = nullptr;
};

} // namespace zgpu

#endif
