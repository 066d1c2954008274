//===- WaitingLoops.h - Loops in which invocations wait -------------------===//
//
// They ask memory in each round, for a lock or for what somebody else will write there, or ask for
// their turn with `getone`. HeldLocks.cpp lets who gets it go on.
//
//===----------------------------------------------------------------------===//

#ifndef ZGPU_OPTIMIZER_PIPELINE_WAITINGLOOPS_H
#define ZGPU_OPTIMIZER_PIPELINE_WAITINGLOOPS_H

#include "Analysis/GpuPredicates.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/CFG.h"

namespace zgpu {

using Blocks = llvm::SmallSetVector<llvm::BasicBlock *, 8>;

struct Wait {
  const llvm::Loop *L;
  /// Where ways out lead; some only away from another's lock.
  llvm::SmallVector<llvm::BasicBlock *, 2> Behind;
  AccessedPlace Asked;    ///< by the rounds; null when they ask for their turn
  bool Takes = false;     ///< Do the rounds change it?
  bool IsAnother = false; ///< Does each round try another place, until one is free?
};

/// None when nobody waits in the loop.
llvm::Optional<Wait> findWait(const llvm::Loop &L);

/// The blocks that come next. Nobody takes the way back of a way out.
llvm::iterator_range<llvm::succ_iterator> getNext(llvm::BasicBlock &Block);
/// The blocks from which another round begins. Others only lead out of the loop.
Blocks findRound(const llvm::Loop &L);
/// The places whose answers decide where these blocks of a loop lead. That may be in front of the
/// way out, or where a flag is set.
llvm::SmallVector<AccessedPlace, 2> findAsked(const Blocks &Tests, const llvm::Loop &L);
/// Does a round only fail when somebody else was faster? So sums of floats grow, by a swap that
/// expects what the same round has read. Nobody holds them.
bool changesWhatItRead(const llvm::Loop &L);

/// The place of an atomic or volatile access; null for any other instruction.
AccessedPlace getSharedPlace(const llvm::Instruction &I);
/// Does such an access leave memory as it is?
bool isSharedRead(const llvm::Instruction &I);
/// Does I change memory and need no answer? Such atomic operations are stores, too.
bool isStore(const llvm::Instruction &I);
/// Does it matter how often I runs? What a round stores may differ from the last one. Of questions
/// only sums grow: `atomicOr(lock, 0u)` and `atomicMax(lock, 0)` do nothing more the second time.
bool counts(const llvm::Instruction &I);
/// Where branches meet, A may also be the place that other branches have for B.
bool isSamePlace(const AccessedPlace &A, const AccessedPlace &B);
bool isInSameVariable(const AccessedPlace &A, const AccessedPlace &B);
/// A barrier, a vote, a derivative, or a call of which nobody knows.
bool needsOthers(const llvm::Instruction &I);

} // namespace zgpu

#endif
