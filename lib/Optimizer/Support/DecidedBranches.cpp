#include "Optimizer/Support/DecidedBranches.h"
#include "Foundation/Meetings.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;

namespace zgpu {

/// LLVM builds up much before it asks this.
static bool isDecided(const BasicBlock &Block) {
  const Instruction *Last = Block.getTerminator();
  if (auto *Branch = dyn_cast<BranchInst>(Last))
    return Branch->isConditional() && (isa<ConstantInt>(Branch->getCondition()) ||
                                       Branch->getSuccessor(0) == Branch->getSuccessor(1));
  return isa<SwitchInst>(Last);
}

/// Puts ways out behind what no longer leads back, unless the loop has ended.
static void keepInside(Function &F, LoopInfo &Former) {
  SmallVector<Loop *, 8> Loops(Former.begin(), Former.end());
  for (unsigned N = 0; N != Loops.size(); ++N)
    Loops.append(Loops[N]->begin(), Loops[N]->end());
  DominatorTree Tree(F);
  LoopInfo Left(Tree);
  unsigned ChangedDepth = 0;
  for (Loop *L : reverse(Loops)) { // inner ones first
    if (ChangedDepth > L->getLoopDepth()) {
      Tree.recalculate(F);
      Left.releaseMemory();
      Left.analyze(Tree);
      ChangedDepth = 0;
    }
    BasicBlock *First = L->getHeader();
    if (!Left.isLoopHeader(First))
      continue;
    SmallSetVector<BasicBlock *, 8> Lost, Behind;
    for (BasicBlock *BB : L->blocks())
      if (Tree.isReachableFromEntry(BB) && !Left.getLoopFor(First)->contains(BB))
        Lost.insert(BB);
    if (none_of(Lost, [](const BasicBlock *BB) { return any_of(*BB, mayMeet); }))
      continue;
    for (BasicBlock *BB : Lost)
      for (BasicBlock *Next : successors(BB))
        if (!L->contains(Next))
          Behind.insert(Next);
    for (BasicBlock *Next : Behind) {
      SmallSetVector<BasicBlock *, 4> Last;
      for (BasicBlock *BB : predecessors(Next))
        if (Lost.count(BB))
          Last.insert(BB);
      BasicBlock *WayOut = SplitBlockPredecessors(Next, Last.getArrayRef(), ".out");
      WayOut->getTerminator()->eraseFromParent();
      createWayOut(*WayOut, *Next, *First);
      if (Loop *Around = L->getParentLoop())
        Around->addBasicBlockToLoop(WayOut, Former);
      ChangedDepth = L->getLoopDepth();
    }
  }
}

bool foldDecidedBranches(Function &F) {
  SmallVector<BasicBlock *, 8> Decided;
  for (BasicBlock &Block : F)
    if (isDecided(Block))
      Decided.push_back(&Block);
  LoopInfo Loops;
  if (!Decided.empty() && any_of(instructions(F), mayMeet))
    Loops.analyze(DominatorTree(F));
  bool Changed = false;
  for (BasicBlock *Block : Decided)
    Changed |= ConstantFoldTerminator(Block, /*DeleteDeadConditions=*/true);
  if (Changed && !Loops.empty())
    keepInside(F, Loops);
  return Changed;
}

} // namespace zgpu
