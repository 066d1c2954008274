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
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/Passes.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Support/DecidedBranches.h"
#include "llvm/Analysis/CFG.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/Function.h"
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
    bool Changed = foldDecidedBranches(F);
    Changed |= removeUnreachableBlocks(F);
    if (!JoinsBlocks)
      return Changed;
    Changed |= joinBlocks(F);
    if (!removeJumps(F))
      return Changed;
    // Now both ways of a branch may lead to one block.
    if (foldDecidedBranches(F))
      joinBlocks(F);
    return true;
  }

private:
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


  const bool JoinsBlocks;
};

} // namespace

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
