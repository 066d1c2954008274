//===- TidyBlocks.cpp - As few blocks as the shader needs -----------------===//
//
// Unrolled loops leave branches that always go the same way, and loops that were rewritten leave
// blocks with nothing in them. Selection sees one block at a time, so:
//
//   1. a branch that always goes the same way becomes a jump, and what nobody reaches goes;
//   2. a block joins the only one in front of it when that leads nowhere else;
//   3. a block that only jumps goes, unless it leads into a loop from outside.
//
// Without optimisation only the first. Behind a branch that is never taken lies no code, but the
// fibers would wait for each other there.
//
// Such a branch may be all that led back from what some rounds of a loop do last:
//
//   if (got the lock) {                              if (got the lock) {
//     release it                                       release it
//     if (true) break;                      =>         way out
//   }                                                }
//
// The work must stay in the loop (Foundation/Meetings.h): the others wait for the lock.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/Passes.h"
#include "Foundation/Meetings.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/Analysis/CFG.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/Function.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Pass.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;

namespace zgpu {

namespace {

/// Removes blocks that only jump. Thousands of them may lead to one block, the end of a switch, so
/// its PHIs are searched once and not for each.
class JumpRemover {
public:
  /// Lets those who come to Block go where it jumps to, unless the PHIs there would need two values
  /// for one of them.
  bool remove(BasicBlock &Block);

private:
  /// Where a PHI has the value of a block in front of it.
  using Places = DenseMap<const BasicBlock *, unsigned>;
  enum Answer { Yes, No, Unknown };

  void findPlaces(BasicBlock &Target);
  Answer canRemove(BasicBlock &Block, BasicBlock &Target);
  void moveValues(const BasicBlock &Block, BasicBlock &Target, ArrayRef<BasicBlock *> Before);

  DenseMap<const BasicBlock *, SmallVector<Places, 2>> PlacesOf; ///< for each PHI of a block
};

class TidyBlocks : public FunctionPass {
public:
  static char ID;
  explicit TidyBlocks(bool JoinsBlocks = true) : FunctionPass(ID), JoinsBlocks(JoinsBlocks) {}

  bool runOnFunction(Function &F) override {
    if (F.size() == 1)
      return false;
    bool Changed = foldBranches(F);
    Changed |= removeUnreachableBlocks(F);
    if (!JoinsBlocks)
      return Changed;
    Changed |= joinBlocks(F);
    if (!removeJumps(F))
      return Changed;
    // Now both ways of a branch may lead to one block.
    if (foldBranches(F))
      joinBlocks(F);
    return true;
  }

private:
  static bool foldBranches(Function &F) {
    LoopInfo Loops;
    if (any_of(F, isDecided) && any_of(instructions(F), mayMeet))
      Loops.analyze(DominatorTree(F));
    bool Changed = false;
    for (BasicBlock &BB : F)
      Changed |= ConstantFoldTerminator(&BB, /*DeleteDeadConditions=*/true);
    if (!Loops.empty())
      keepInside(F, Loops);
    return Changed;
  }

  static bool joinBlocks(Function &F) {
    bool Changed = false;
    for (BasicBlock &BB : make_early_inc_range(drop_begin(F)))
      Changed |= MergeBlockIntoPredecessor(&BB);
    return Changed;
  }

  static bool removeJumps(Function &F) {
    SmallVector<std::pair<const BasicBlock *, const BasicBlock *>, 32> BackEdges;
    FindFunctionBackedges(F, BackEdges);
    SmallPtrSet<const BasicBlock *, 32> Headers, Latches;
    for (auto [Latch, Header] : BackEdges) {
      Headers.insert(Header);
      Latches.insert(Latch);
    }
    JumpRemover Remover;
    bool Changed = false;
    for (BasicBlock &BB : make_early_inc_range(drop_begin(F))) {
      auto *Jump = dyn_cast<BranchInst>(BB.getFirstNonPHIOrDbg());
      if (Jump && Jump->isUnconditional() && !Jump->getMetadata(ModuleName::PreserveCfg) &&
          (!Headers.count(Jump->getSuccessor(0)) || Latches.count(&BB)))
        Changed |= Remover.remove(BB);
    }
    return Changed;
  }

  static bool isDecided(const BasicBlock &BB);
  static void keepInside(Function &F, LoopInfo &Former);

  const bool JoinsBlocks;
};

} // namespace

bool TidyBlocks::isDecided(const BasicBlock &BB) {
  auto *Branch = dyn_cast<BranchInst>(BB.getTerminator());
  auto *Switch = dyn_cast<SwitchInst>(BB.getTerminator());
  return (Branch && Branch->isConditional() && isa<ConstantInt>(Branch->getCondition())) ||
         (Switch && isa<ConstantInt>(Switch->getCondition()));
}

/// Puts ways out behind what no longer leads back, unless the loop has ended.
void TidyBlocks::keepInside(Function &F, LoopInfo &Former) {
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

void JumpRemover::findPlaces(BasicBlock &Target) {
  SmallVector<Places, 2> &All = PlacesOf[&Target];
  if (!All.empty())
    return;
  for (const PHINode &Phi : Target.phis()) {
    Places &New = All.emplace_back();
    for (unsigned I = 0, E = Phi.getNumIncomingValues(); I != E; ++I)
      New[Phi.getIncomingBlock(I)] = I;
  }
}

JumpRemover::Answer JumpRemover::canRemove(BasicBlock &Block, BasicBlock &Target) {
  if (isa<PHINode>(Block.front()) || !isa<PHINode>(Target.front()) || Block.hasAddressTaken() ||
      Block.getTerminator()->getMetadata(LLVMContext::MD_loop))
    return Unknown;
  findPlaces(Target);
  Answer Result = Yes;
  for (auto [Phi, Known] : zip(Target.phis(), PlacesOf[&Target])) {
    const Value *Own = Phi.getIncomingValue(Known.lookup(&Block));
    for (const BasicBlock *From : predecessors(&Block)) {
      auto Place = Known.find(From);
      const Value *Other = Place == Known.end() ? Own : Phi.getIncomingValue(Place->second);
      if (Own == Other)
        continue;
      if (!isa<UndefValue>(Own) && !isa<UndefValue>(Other))
        return No;
      Result = Unknown;
    }
  }
  return Result;
}

void JumpRemover::moveValues(const BasicBlock &Block, BasicBlock &Target,
                             ArrayRef<BasicBlock *> Before) {
  for (auto [Phi, Known] : zip(Target.phis(), PlacesOf[&Target])) {
    const unsigned Place = Known.lookup(&Block);
    Known.erase(&Block);
    Phi.setIncomingBlock(Place, Before.front());
    Known[Before.front()] = Place;
    for (BasicBlock *From : drop_begin(Before)) {
      Known[From] = Phi.getNumIncomingValues();
      Phi.addIncoming(Phi.getIncomingValue(Place), From);
    }
  }
}

bool JumpRemover::remove(BasicBlock &Block) {
  BasicBlock &Target = *Block.getSingleSuccessor();
  const Answer Known = &Target == &Block ? No : canRemove(Block, Target);
  if (Known == No)
    return false;
  if (Known == Unknown) {
    PlacesOf.erase(&Block);
    PlacesOf.erase(&Target);
    return TryToSimplifyUncondBranchFromEmptyBlock(&Block);
  }
  moveValues(Block, Target, SmallVector<BasicBlock *, 8>(predecessors(&Block)));
  Block.replaceAllUsesWith(&Target);
  Block.eraseFromParent();
  return true;
}

char TidyBlocks::ID = 0;

static PassEntry<TidyBlocks> Entry("TidyBlocks", "As few blocks as the shader needs");

FunctionPass *createTidyBlocks(bool JoinsBlocks) { return new TidyBlocks(JoinsBlocks); }

} // namespace zgpu
