#include "Backend/Machine/WaitingSides.h"
#include "Analysis/GpuPredicates.h"
#include "Backend/Machine/WaysOut.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/CodeGen/MachineDominators.h"
#include "llvm/CodeGen/MachineLoopInfo.h"
#include "llvm/IR/CFG.h"

using namespace llvm;

namespace zgpu {

using IRBlocks = SmallSetVector<const BasicBlock *, 8>;

/// The blocks from which another round begins.
static IRBlocks findRound(const MachineLoop &Loop) {
  IRBlocks Round;
  SmallSetVector<MachineBasicBlock *, 8> Latest;
  Latest.insert(Loop.getHeader());
  for (unsigned N = 0; N != Latest.size(); ++N)
    for (MachineBasicBlock *Before : Latest[N]->predecessors())
      if (Loop.contains(Before) && !comesFromWayOut(*Before, *Latest[N])) {
        Latest.insert(Before);
        Round.insert(Before->getBasicBlock());
      }
  return Round;
}

/// All that I is computed from in a round, itself included.
static SmallSetVector<const Instruction *, 16> getSources(const Instruction &I,
                                                          const IRBlocks &Round) {
  SmallSetVector<const Instruction *, 16> Sources;
  Sources.insert(&I);
  for (unsigned N = 0; N != Sources.size(); ++N)
    for (const Value *V : Sources[N]->operands())
      if (auto *Source = dyn_cast<Instruction>(V); Source && Round.count(Source->getParent()))
        Sources.insert(Source);
  return Sources;
}

/// Rounds that write nothing wait for others when each is like the last one, or reads the same
/// place to see whether it may be the last. They may count how long.
static bool waitsForMemory(const MachineLoop &Loop) {
  const IRBlocks Round = findRound(Loop);
  auto Writes = [](const Instruction &I) { return writesGlobalMemory(&I) && !isAtomicRead(I); };
  if (Round.count(nullptr) || any_of(Round, [&](auto *Block) { return any_of(*Block, Writes); }))
    return false;
  auto ReadsSamePlace = [&](const Instruction *I) {
    return I->mayReadFromMemory() &&
           none_of(getSources(*I, Round), [](auto *Source) { return isa<PHINode>(Source); });
  };
  return Loop.getHeader()->getBasicBlock()->phis().empty() ||
         any_of(Round, [&](const BasicBlock *Block) {
           return any_of(successors(Block), [&](auto *Next) { return !Round.count(Next); }) &&
                  any_of(getSources(*Block->getTerminator(), Round), ReadsSamePlace);
         });
}

SmallPtrSet<const MachineBasicBlock *, 4> findWaitingSides(MachineDominatorTree &Dominators,
                                                           MachineLoopInfo &Loops) {
  SmallPtrSet<const MachineBasicBlock *, 4> Waiting;
  for (const MachineLoop *Loop : Loops.getBase().getLoopsInPreorder()) {
    if (!waitsForMemory(*Loop))
      continue;
    const MachineDomTreeNode *Node = Dominators.getBase().getNode(Loop->getHeader());
    const MachineBasicBlock *From = Loop->getLoopPredecessor();
    while (const MachineDomTreeNode *Before = Node->getIDom()) {
      if (From == Before->getBlock())
        Waiting.insert(Node->getBlock());
      Node = Before;
      From = Node->getBlock()->pred_size() == 1 ? *Node->getBlock()->pred_begin() : nullptr;
    }
  }
  return Waiting;
}

} // namespace zgpu
