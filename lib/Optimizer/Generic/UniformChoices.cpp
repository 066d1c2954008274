//===- UniformChoices.cpp - What uniforms decide is decided once ----------===//
//
//   for (i = 0; i < n; ++i)              if (soft)
//     if (soft)                            for (i = 0; i < n; ++i)
//       sum += f(i);              =>         sum += f(i);
//     else                               else
//       sum += g(i);                       for (i = 0; i < n; ++i)
//                                            sum += g(i);
//
//   if (soft) x = f(a);                  if (soft)
//   y = h(b);                     =>       x = f(a), y = h(b), z = f(c);
//   if (soft) z = f(c);                  else
//                                          y = h(b);
//
// All fibers take the same of these ways. Without branches between them, rounds and calls can run
// side by side.
//
// Acts when all of these hold:
//   1. the whole draw has one value for the condition, so that neighbours stay together;
//   2. there is something to do on one of its ways. A select does as well for less;
//   3. the code is short. A long way hardly notices a branch, and has no room in the cache twice;
//   4. when a loop asks, it has no others inside: a round with loops hardly notices a branch
//   either.
//
//===----------------------------------------------------------------------===//

#include "Analysis/UniformityAnalysis.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/Passes.h"
#include "Optimizer/Support/BlockCopies.h"
#include "Optimizer/Support/DecidedBranches.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/PostDominators.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"
#include "llvm/Transforms/Utils/Local.h"
#include "llvm/Transforms/Utils/LoopSimplify.h"
#include "llvm/Transforms/Utils/LoopUtils.h"

using namespace llvm;

namespace zgpu {

/// All copies of a function's code.
static constexpr size_t MostInstructions = 400;
/// One of them and the way on.
static constexpr size_t ShortWay = 2;

using Blocks = SmallSetVector<BasicBlock *, 16>;

static size_t countInstructions(const Blocks &Region) {
  size_t Number = 0;
  for (const BasicBlock *Block : Region)
    Number += Block->size();
  return Number;
}

namespace {

class UniformChoices : public FunctionPass {
public:
  static char ID;
  explicit UniformChoices(bool LeavesLoops = false) : FunctionPass(ID), LeavesLoops(LeavesLoops) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<LazyUniformityAnalysis>();
  }
  bool runOnFunction(Function &F) override;

private:
  Value *getCondition(const BasicBlock &Block);
  Instruction *findChoice(const Loop &L, const LoopInfo &Loops, size_t Size);
  bool divideLoop(LoopInfo &Loops, DominatorTree &Dominators);
  bool divideRow(Function &F, const DominatorTree &Dominators);

  const bool LeavesLoops;
  size_t Copied = 0; ///< instructions
  bool Changed = false;
};

} // namespace

/// What decides where Block goes on, when that is the same for the whole draw and there is
/// something to do on one of the ways; else null.
Value *UniformChoices::getCondition(const BasicBlock &Block) {
  const Instruction *Choice = Block.getTerminator();
  if (Choice->getNumSuccessors() < 2 || !isa<BranchInst, SwitchInst>(Choice) ||
      Choice->getMetadata(ModuleName::PreserveCfg))
    return nullptr;
  Value *Condition = Choice->getOperand(0);
  auto HasWork = [](const BasicBlock *Way) {
    return Way->getUniquePredecessor() && Way->size() > ShortWay;
  };
  return !isa<Constant>(Condition) && any_of(successors(&Block), HasWork) &&
                 getAnalysis<LazyUniformityAnalysis>().isPerShaderUniform(Condition)
             ? Condition
             : nullptr;
}

/// Who reads a texture must know which one, not choose it by a PHI. So its place is asked for in
/// front of Region.
static void hoistPlaces(const Blocks &Region, Instruction &Before) {
  for (BasicBlock *Block : Region)
    for (Instruction &I : make_early_inc_range(*Block))
      if (getIntrinsicID(&I) == Intrinsic::zgpu_get_sym_loc_by_enum &&
          all_of(cast<CallInst>(I).args(), [](const Use &U) { return isa<Constant>(U); }))
        I.moveBefore(&Before);
}

/// Copies Region, which Before leads to, and lets Condition decide between both.
static Blocks copy(const Blocks &Region, BasicBlock &Before, Value *Condition) {
  BasicBlock *Entry = Before.getSingleSuccessor();
  ValueToValueMapTy Copies;
  const auto New = copyBlocks(Region.getArrayRef(), ".other", Copies);
  ReplaceInstWithInst(Before.getTerminator(),
                      BranchInst::Create(cast<BasicBlock>(Copies.lookup(Entry)), Entry, Condition));
  return Blocks(New.begin(), New.end());
}

static void replaceIn(const Blocks &Region, Value &Known, Constant *Number) {
  Known.replaceUsesWithIf(Number, [&](const Use &U) {
    return Region.count(cast<Instruction>(U.getUser())->getParent());
  });
}

static void foldBranches(Function &F) {
  foldDecidedBranches(F);
  removeUnreachableBlocks(F);
}

//===----------------------------------------------------------------------===//
// Loops
//===----------------------------------------------------------------------===//

/// The branch or switch of L that shall stand in front of it.
Instruction *UniformChoices::findChoice(const Loop &L, const LoopInfo &Loops, size_t Size) {
  for (BasicBlock *Block : L.blocks()) {
    Instruction *Choice = Block->getTerminator();
    if (Copied + Size * (Choice->getNumSuccessors() - 1) > MostInstructions ||
        !Loops.getLoopFor(Block)->isInnermost() ||
        !all_of(successors(Block), [&](const BasicBlock *Way) { return L.contains(Way); }))
      continue;
    const Value *Condition = getCondition(*Block);
    if (Condition && L.isLoopInvariant(Condition))
      return Choice;
  }
  return nullptr;
}

/// Gives one of the outermost loops that can be divided a copy.
bool UniformChoices::divideLoop(LoopInfo &Loops, DominatorTree &Dominators) {
  if (LeavesLoops)
    return false;
  for (Loop *L : Loops)
    Changed |= simplifyLoop(L, &Dominators, &Loops, nullptr, nullptr, nullptr,
                            /*PreserveLCSSA=*/false);
  for (Loop *L : Loops.getLoopsInPreorder()) {
    const Blocks Region(L->block_begin(), L->block_end());
    const size_t Size = countInstructions(Region);
    Instruction *Choice =
        L->isLoopSimplifyForm() && L->isSafeToClone() ? findChoice(*L, Loops, Size) : nullptr;
    if (!Choice)
      continue;
    BasicBlock &Before = *L->getLoopPreheader();
    hoistPlaces(Region, *Before.getTerminator());
    formLCSSARecursively(*L, Dominators, &Loops, nullptr);
    LLVMContext &Context = Choice->getContext();
    if (auto *Switch = dyn_cast<SwitchInst>(Choice)) {
      const SwitchInst::CaseIt Case = Switch->case_begin();
      Value *Asked = Switch->getCondition();
      ConstantInt *Number = Case->getCaseValue();
      Value *IsCase = IRBuilder<>(Before.getTerminator()).CreateICmpEQ(Asked, Number);
      replaceIn(copy(Region, Before, IsCase), *Asked, Number);
      Case->getCaseSuccessor()->removePredecessor(Switch->getParent());
      Switch->removeCase(Case);
    } else {
      Value *Asked = cast<BranchInst>(Choice)->getCondition();
      replaceIn(copy(Region, Before, Asked), *Asked, ConstantInt::getTrue(Context));
      replaceIn(Region, *Asked, ConstantInt::getFalse(Context));
    }
    Copied += Size;
    return true;
  }
  return false;
}

//===----------------------------------------------------------------------===//
// Rows of branches
//===----------------------------------------------------------------------===//

/// What lies between First and End; nothing when that is too much, or something else leads there.
static Blocks getRegion(BasicBlock &First, const BasicBlock *End, const DominatorTree &Dominators,
                        size_t Most) {
  Blocks Region;
  auto AddWays = [&](BasicBlock &Block) {
    for (BasicBlock *Way : successors(&Block))
      if (Way != End)
        Region.insert(Way);
  };
  AddWays(First);
  auto MustBeAlone = [](const Instruction &I) {
    auto *Call = dyn_cast<CallInst>(&I);
    return Call && Call->cannotDuplicate();
  };
  size_t Size = 0;
  for (size_t N = 0; N != Region.size(); ++N) {
    Size += Region[N]->size();
    if (Size > Most || !Dominators.properlyDominates(&First, Region[N]) ||
        any_of(*Region[N], MustBeAlone))
      return {};
    AddWays(*Region[N]);
  }
  // End may lead back into a loop that begins in front of it.
  auto IsEntered = [&](BasicBlock *Block) {
    return any_of(predecessors(Block),
                  [&](BasicBlock *Way) { return Way != &First && !Region.count(Way); });
  };
  return any_of(Region, IsEntered) ? Blocks() : Region;
}

/// Values of Region come to those behind it by PHIs in End.
static void addPHIs(const Blocks &Region, BasicBlock &End) {
  auto IsOutside = [&](const Use &U) {
    auto *Reader = cast<Instruction>(U.getUser());
    auto *Phi = dyn_cast<PHINode>(Reader);
    return !Region.count(Phi ? Phi->getIncomingBlock(U) : Reader->getParent());
  };
  for (BasicBlock *Block : Region)
    for (Instruction &I : *Block) {
      if (none_of(I.uses(), IsOutside))
        continue;
      PHINode *Phi = PHINode::Create(I.getType(), pred_size(&End), "", &End.front());
      I.replaceUsesWithIf(Phi, [&](Use &U) { return IsOutside(U); });
      for (BasicBlock *Way : predecessors(&End))
        Phi->addIncoming(&I, Way);
    }
}

/// Copies what lies between the first and the last branch that ask for the same value.
bool UniformChoices::divideRow(Function &F, const DominatorTree &Dominators) {
  MapVector<Value *, SmallVector<BasicBlock *, 4>> Askers;
  for (BasicBlock *Block : depth_first(&F.getEntryBlock()))
    if (isa<BranchInst>(Block->getTerminator()))
      if (Value *Condition = getCondition(*Block))
        Askers[Condition].push_back(Block);
  if (none_of(Askers, [](const auto &Row) { return Row.second.size() > 1; }))
    return false;
  const PostDominatorTree Joins(F);
  for (const auto &[Condition, Row] : Askers)
    for (BasicBlock *First : Row) {
      BasicBlock *Last = First, *End = nullptr;
      Blocks Region;
      for (BasicBlock *Block : Row) {
        if (Block == Last || !Dominators.dominates(Last, Block) || !Joins.dominates(Block, First))
          continue;
        const DomTreeNode *Join = Joins.getNode(Block)->getIDom();
        BasicBlock *Behind = Join ? Join->getBlock() : nullptr;
        Blocks Longer;
        if (Behind)
          Longer = getRegion(*First, Behind, Dominators, MostInstructions - Copied);
        if (Longer.empty())
          break;
        Region = std::move(Longer);
        End = Behind;
        Last = Block;
      }
      if (!End)
        continue;
      hoistPlaces(Region, *First->getTerminator());
      Copied += countInstructions(Region);
      SmallVector<BasicBlock *, 8> Ways;
      copy_if(predecessors(End), std::back_inserter(Ways),
              [&](BasicBlock *Way) { return Region.count(Way); });
      if (Ways.size() != pred_size(End)) // others come there, too
        End = SplitBlockPredecessors(End, Ways, ".join");
      Region.insert(SplitBlock(First, First->getTerminator()));
      addPHIs(Region, *End);
      replaceIn(copy(Region, *First, Condition), *Condition, ConstantInt::getTrue(F.getContext()));
      replaceIn(Region, *Condition, ConstantInt::getFalse(F.getContext()));
      return true;
    }
  return false;
}

bool UniformChoices::runOnFunction(Function &F) {
  Copied = 0;
  Changed = false;
  while (F.size() > 1) {
    DominatorTree Dominators(F);
    LoopInfo Loops(Dominators);
    if (!divideLoop(Loops, Dominators) && !divideRow(F, DominatorTree(F)))
      break;
    foldBranches(F);
    Changed = true;
  }
  return Changed;
}

char UniformChoices::ID = 0;
static PassEntry<UniformChoices> Entry("uniform-choices", "What uniforms decide is decided once");

FunctionPass *createUniformChoicesPass(bool LeavesLoops) { return new UniformChoices(LeavesLoops); }

} // namespace zgpu
