#include "Optimizer/Pipeline/OwnWays.h"
#include "Foundation/ModuleQueries.h"
#include "Optimizer/Support/BlockCopies.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/CFG.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"
#include "llvm/Transforms/Utils/Local.h"
#include "llvm/Transforms/Utils/PromoteMemToReg.h"

using namespace llvm;

namespace zgpu {

bool isShared(const Lock &L, const DominatorTree &Dominators) {
  return any_of(L.Held, [&](auto *Block) { return !Dominators.dominates(L.First, Block); });
}

/// What PHIs of Block choose goes through variables.
static void demotePHIs(BasicBlock &Block, SmallVectorImpl<AllocaInst *> &Variables) {
  while (auto *Phi = dyn_cast<PHINode>(&Block.front()))
    if (AllocaInst *Variable = DemotePHIToStack(Phi)) // nobody may read it
      Variables.push_back(Variable);
}

/// Moves what is computed on the way from a branch to First in front of the branch. False when
/// First or a block behind it needs something that can't go there.
bool OwnWays::computeBefore(Instruction &Branch, const BasicBlock *First) const {
  SmallVector<BasicBlock *, 4> Way;
  for (auto *Node = Dominators.getNode(First)->getIDom(); Node->getBlock() != Branch.getParent();
       Node = Node->getIDom())
    Way.push_back(Node->getBlock());
  auto IsBehind = [&](const User *U) {
    return Dominators.dominates(First, cast<Instruction>(U)->getParent());
  };
  auto IsLater = [&](const Value *V) {
    auto *I = dyn_cast<Instruction>(V);
    return I && !Dominators.dominates(I, &Branch);
  };
  for (BasicBlock *Block : reverse(Way))
    for (Instruction &I : make_early_inc_range(*Block))
      if (!I.mayReadFromMemory() && isSafeToSpeculativelyExecute(&I) &&
          none_of(I.operand_values(), IsLater))
        I.moveBefore(&Branch);
      else if (any_of(I.users(), IsBehind))
        return false;
  return true;
}

/// An optimiser may have taken the first try out of the loop:
///
///   if (!try()) while (!try());  work;      =>      for (got = try(); !got; got = try());  work;
///
/// Who gets the lock there goes through the loop, too. False when others come by for other reasons.
bool OwnWays::enterWithLock(const Lock &L) {
  BasicBlock *First = L.First, *Behind = Loops.getLoopFor(First)->getUniqueExitBlock();
  if (!Behind || Dominators.dominates(First, Behind))
    return false;
  BasicBlock *FirstTry = nullptr;
  for (BasicBlock *Before : predecessors(Behind))
    if (!Dominators.getNode(Before) ||
        (!Dominators.dominates(First, Before) && std::exchange(FirstTry, Before)))
      return false;
  if (!FirstTry || !Dominators.dominates(FirstTry, First) ||
      !computeBefore(*FirstTry->getTerminator(), First))
    return false;
  demotePHIs(*First, Variables);
  demotePHIs(*Behind, Variables);

  LLVMContext &Context = First->getContext();
  BasicBlock *Entry = BasicBlock::Create(Context, "", First->getParent(), First);
  BasicBlock *WithLock = BasicBlock::Create(Context, "", First->getParent(), Entry);
  PHINode *Got = PHINode::Create(Type::getInt1Ty(Context), 3, "", Entry);
  for (BasicBlock *Before : SmallVector<BasicBlock *, 4>(predecessors(First))) {
    Got->addIncoming(ConstantInt::getFalse(Context), Before);
    Before->getTerminator()->replaceSuccessorWith(First, Entry);
    Redirected.insert(Before);
  }
  Got->addIncoming(ConstantInt::getTrue(Context), WithLock);
  FirstTry->getTerminator()->replaceSuccessorWith(Behind, WithLock);
  Redirected.insert(FirstTry);
  BranchInst::Create(Entry, WithLock);
  BranchInst::Create(Behind, First, Got, Entry);
  return true;
}

/// Who has the lock gets blocks of his own from where others come by up to the release.
void OwnWays::copyWay(const Lock &L) {
  SmallSetVector<BasicBlock *, 16> Way;
  for (BasicBlock *Block : L.Held)
    if (!Dominators.dominates(L.First, Block))
      Way.insert(Block);
  auto IsElsewhere = [&](const BasicBlock *Block) {
    return !Way.count(const_cast<BasicBlock *>(Block));
  };
  // Who leaves the copies may come by the blocks themselves later.
  auto IsUsedLater = [&](const Use &U) {
    auto *Phi = dyn_cast<PHINode>(U.getUser());
    return cast<Instruction>(U)->getParent() !=
           (Phi ? Phi->getIncomingBlock(U) : cast<Instruction>(U.getUser())->getParent());
  };
  auto IsOwn = [&](const BasicBlock *Block) {
    return Dominators.getNode(Block) && Dominators.dominates(L.First, Block);
  };
  if (none_of(Way, [&](BasicBlock *Block) {
        return any_of(predecessors(Block),
                      [&](auto *Before) { return IsElsewhere(Before) && !IsOwn(Before); });
      }))
    return; // all others have copies now
  for (BasicBlock *Block : Way) {
    if (any_of(predecessors(Block), IsElsewhere))
      demotePHIs(*Block, Variables);
    for (Instruction &I : make_early_inc_range(*Block))
      if (any_of(I.uses(), IsUsedLater))
        Variables.push_back(DemoteRegToStack(I));
  }

  ValueToValueMapTy Copies;
  copyBlocks(Way.getArrayRef(), ".held", Copies);
  for (BasicBlock *Block : Way)
    for (BasicBlock *Before : SmallVector<BasicBlock *, 4>(predecessors(Block)))
      if (IsElsewhere(Before) && IsOwn(Before)) {
        Before->getTerminator()->replaceSuccessorWith(Block, cast<BasicBlock>(Copies[Block]));
        Redirected.insert(Before);
      }
  Copied.insert(Way.begin(), Way.end());
  CopiedBlocks += Way.size();
}

/// Locks that are all held at once, each by some, could double the shader again and again.
bool OwnWays::separate(ArrayRef<Lock> Locks) {
  constexpr unsigned MostCopied = 8192;
  Copied.clear();
  Redirected.clear();
  for (const Lock &L : Locks)
    if (CopiedBlocks < MostCopied && isShared(L, Dominators) && !Copied.count(L.First) &&
        none_of(L.Held, [&](const BasicBlock *Block) { return Redirected.count(Block); }))
      // In shaders later passes would take the first try out again.
      if (!isKernel(F) || !enterWithLock(L)) {
        copyWay(L);
        Separated.insert(L.First);
      }
  if (Redirected.empty())
    return false;
  EliminateUnreachableBlocks(F);
  Dominators.recalculate(F);
  PromoteMemToReg(Variables, Dominators);
  Variables.clear();
  return true;
}

} // namespace zgpu
