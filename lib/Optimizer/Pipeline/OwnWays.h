//===- OwnWays.h - Who has a lock gets blocks of his own ------------------===//
//
// Where a lock is taken in a branch, others come by its release, too:
//
//   if (needsIt) lock();                        if (needsIt) { lock();   work;   unlock(); }
//   work;                                 =>    else work;
//   if (needsIt) unlock();
//
// The loop that waits for the lock goes on up to the release, so nobody else may come by there.
// Optimisers also let two branches share what both end with.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_OPTIMIZER_PIPELINE_OWNWAYS_H
#define ZGPU_OPTIMIZER_PIPELINE_OWNWAYS_H

#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/Instructions.h"

namespace zgpu {

/// A loop in which invocations wait, and the blocks behind it that it goes on over.
struct Lock {
  llvm::BasicBlock *First = nullptr; ///< of the loop
  llvm::SmallSetVector<llvm::BasicBlock *, 16> Held;
  llvm::SmallPtrSet<const llvm::BasicBlock *, 16> GoOn; ///< those that lead to others
  llvm::SmallMapVector<llvm::BasicBlock *, llvm::Instruction *, 4>
      Changes; ///< the last one in each block
};

/// Do others come by on the way to the release?
bool isShared(const Lock &L, const llvm::DominatorTree &Dominators);

class OwnWays {
public:
  OwnWays(llvm::Function &F, llvm::DominatorTree &Dominators, const llvm::LoopInfo &Loops)
      : F(F), Dominators(Dominators), Loops(Loops) {}

  /// Lets nobody else come by where a lock is held. What that changes for other locks waits for the
  /// next time. Returns whether there was any such lock.
  bool separate(llvm::ArrayRef<Lock> Locks);
  /// Has the lock its own ways, whose loop begins with First?
  bool has(const llvm::BasicBlock *First) const { return Separated.count(First); }

private:
  bool computeBefore(llvm::Instruction &Branch, const llvm::BasicBlock *First) const;
  bool enterWithLock(const Lock &L);
  void copyWay(const Lock &L);

  llvm::Function &F;
  llvm::DominatorTree &Dominators;
  const llvm::LoopInfo &Loops;
  llvm::SmallVector<llvm::AllocaInst *, 8> Variables; ///< for what comes from one of two ways
  /// Blocks that have been copied or lead elsewhere now.
  llvm::SmallPtrSet<const llvm::BasicBlock *, 16> Copied, Redirected;
  unsigned CopiedBlocks = 0;
  llvm::SmallPtrSet<const llvm::BasicBlock *, 16> Separated; ///< the first blocks of their loops
};

} // namespace zgpu

#endif
