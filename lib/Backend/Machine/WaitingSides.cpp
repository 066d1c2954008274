#include "Backend/Machine/WaitingSides.h"
#include "Analysis/GpuPredicates.h"
#include "Backend/Machine/WaysOut.h"
#include "llvm/ADT/SetVector.h"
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

static bool writes(const Instruction &I) { return writesGlobalMemory(&I) && !isAtomicRead(I); }

/// Blocks that write memory. Loops ask for those of the loops inside again and again.
static DenseSet<const BasicBlock *> findWriters(const MachineFunction &MF) {
  DenseSet<const BasicBlock *> Writers;
  for (const BasicBlock &Block : MF.getFunction())
    if (any_of(Block, writes))
      Writers.insert(&Block);
  return Writers;
}

/// Does only memory tell when the rounds end, at places that none of them writes?
static bool areEndedByOthers(const IRBlocks &Round, const DenseSet<const BasicBlock *> &Writers) {
  SmallVector<AccessedPlace, 4> Asked;
  for (const BasicBlock *Block : Round) {
    if (all_of(successors(Block), [&](auto *Next) { return Round.count(Next); }))
      continue;
    for (const Instruction *Source : getSources(*Block->getTerminator(), Round)) {
      if (isa<PHINode>(Source) || writes(*Source))
        return false;
      if (Source->mayReadFromMemory())
        Asked.push_back(getAccessedPlace(*Source));
    }
  }
  return !Asked.empty() && none_of(Round, [&](const BasicBlock *Block) {
    return Writers.count(Block) && any_of(*Block, [&](auto &I) {
             return writes(I) && is_contained(Asked, getAccessedPlace(I));
           });
  });
}

/// Rounds wait for others when each is like the last one, or reads the same place to see whether it
/// may be the last. They may count how long. Those that write something must have no other end.
static bool waitsForMemory(const MachineLoop &Loop, const DenseSet<const BasicBlock *> &Writers) {
  const IRBlocks Round = findRound(Loop);
  if (Round.count(nullptr))
    return false;
  if (any_of(Round, [&](const BasicBlock *Block) { return Writers.count(Block); }))
    return areEndedByOthers(Round, Writers);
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

/// Does another round of a loop begin on the way from one block to the next one?
static bool leadsBack(const MachineBasicBlock &From, const MachineBasicBlock &To,
                      const MachineLoopInfo &Loops) {
  const MachineLoop *Loop = Loops.getLoopFor(&To);
  return Loop && Loop->getHeader() == &To && Loop->contains(&From);
}

WaitingSides findWaitingSides(MachineLoopInfo &Loops) {
  WaitingSides Waiting;
  if (Loops.getBase().empty())
    return Waiting;
  const auto Writers = findWriters(*(*Loops.getBase().begin())->getHeader()->getParent());
  for (const MachineLoop *Loop : Loops.getBase().getLoopsInPreorder()) {
    if (!waitsForMemory(*Loop, Writers))
      continue;
    SmallSetVector<const MachineBasicBlock *, 16> Leading; // to the loop, in the same round
    Leading.insert(Loop->getHeader());
    for (unsigned N = 0; N != Leading.size(); ++N)
      for (const MachineBasicBlock *Before : Leading[N]->predecessors())
        if (!leadsBack(*Before, *Leading[N], Loops))
          Leading.insert(Before);
    for (const MachineBasicBlock *Branch : Leading) {
      // Who leaves a loop waits behind it anyway, until all others have left.
      const MachineLoop *Around = Loops.getLoopFor(Branch);
      if (Around && !Around->contains(Loop))
        continue;
      auto IsLeading = [&](const MachineBasicBlock *Side) {
        return Leading.count(Side) && !leadsBack(*Branch, *Side, Loops);
      };
      if (!all_of(Branch->successors(), IsLeading))
        for (const MachineBasicBlock *Side : make_filter_range(Branch->successors(), IsLeading))
          Waiting.insert({Branch, Side});
    }
  }
  return Waiting;
}

} // namespace zgpu
