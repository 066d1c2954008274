//===- ControlDependency.h - Which branch decides whether a block runs ----===//
//
// A block depends on a branch when one way out of the branch always leads to the
// block and another one can pass it by:
//
//   A: br %c, T, J      getControlDependents(A)  = [T]
//   T: br J             getControllingBlock(T)   = A
//   J: ...              getControllingBlock(J)   = null
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_ANALYSIS_CONTROLDEPENDENCY_H
#define ZGPU_ANALYSIS_CONTROLDEPENDENCY_H

#include "llvm/ADT/DenseMap.h"
#include "llvm/Pass.h"
#include <vector>

namespace llvm {
class PostDominatorTree;
} // namespace llvm

namespace zgpu {

class CtrlDepGraph : public llvm::FunctionPass {
public:
  static char ID;
  CtrlDepGraph() : FunctionPass(ID) {}

  void getAnalysisUsage(llvm::AnalysisUsage &AU) const override;
  bool runOnFunction(llvm::Function &F) override;
  /// The same for somebody who has no pass manager.
  void build(llvm::Function &F, const llvm::PostDominatorTree &Tree);

  /// The blocks that depend on the branch at the end of Branch, in the order in which they were
  /// found; null when there are none. A block can be named twice, and Branch itself in a loop.
  const std::vector<llvm::BasicBlock *> *getControlDependents(const llvm::BasicBlock *Branch) const;

  /// The branch block on which Block depends, or null. Of several it is the one found last.
  llvm::BasicBlock *getControllingBlock(const llvm::BasicBlock *Block) const;

  /// Where all ways from the branch at the end of Branch meet again; null when they don't.
  llvm::BasicBlock *getJoin(const llvm::BasicBlock *Branch) const { return Joins.lookup(Branch); }

  void addControlDependence(llvm::BasicBlock *Branch, llvm::BasicBlock *Dependent);

private:
  llvm::DenseMap<const llvm::BasicBlock *, std::vector<llvm::BasicBlock *>> Dependents;
  llvm::DenseMap<const llvm::BasicBlock *, llvm::BasicBlock *> Controllers;
  llvm::DenseMap<const llvm::BasicBlock *, llvm::BasicBlock *> Joins;
};

} // namespace zgpu

#endif
