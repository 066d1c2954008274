//===- UniformityAnalysis.cpp - Which values do many fibers share? --------===//
//
// Every instruction begins with the level that it has by itself. Then levels fall,
// in this order:
//
//   1. what is computed from a less uniform value becomes as little uniform;
//   2. a counter of a loop that fibers leave at different times is shared only by
//      those that are still inside, and by nobody afterwards;
//   3. a PHI node is no more uniform than the branches that choose its value.
//
// Levels never rise, so the order inside a step makes no difference.
//
//===----------------------------------------------------------------------===//

#include "Analysis/UniformityAnalysis.h"
#include "Analysis/ControlDependency.h"
#include "Foundation/Chips.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "llvm/ADT/DepthFirstIterator.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/ADT/Statistic.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/PostDominators.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/IR/Module.h"
#include "llvm/Support/CommandLine.h"

#define DEBUG_TYPE "uniformity"

using namespace llvm;

namespace zgpu {

using Level = UniformityLevel;

cl::opt<bool> EnableUniform("enable-uniform", cl::init(true),
                            cl::desc("Enable instruction uniformity analysis"));
static cl::opt<bool> PickAllPerShader("pick-all-pershader", cl::init(true), cl::Hidden,
                                      cl::ZeroOrMore, cl::desc("Pick all per shader scalars"));
static cl::opt<bool>
    EnableEnhanceOclUniform("enable-enhance-ocl-uniform", cl::init(true),
                            cl::desc("Enable enhance OpenCL instruction uniformity analysis"));

STATISTIC(NumUniform, "Number of uniform instructions");

void UniformityAnalysis::getAnalysisUsage(AnalysisUsage &AU) const {
  AU.setPreservesAll();
  AU.addRequired<CtrlDepGraph>();
  AU.addRequired<PostDominatorTreeWrapperPass>();
  AU.addRequired<LoopInfoWrapperPass>();
}

bool UniformityAnalysis::runOnFunction(Function &Function) {
  if (!begin(Function))
    return false;
  Flow Known;
  if (getResolver()) {
    Known.Loops = &getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
    Known.Dependencies = &getAnalysis<CtrlDepGraph>();
    Known.Joins = &getAnalysis<PostDominatorTreeWrapperPass>().getPostDomTree();
  }
  analyse(Known);
  return any_of(Levels, [](auto &Entry) { return Entry.second == Level::PerShader; });
}

bool UniformityAnalysis::begin(Function &Function) {
  Levels.clear();
  Marked.clear();
  UniformRegion.clear();
  DemotedBlocks.clear();
  UniformLoopPhis.clear();
  NotUniformByLoop.clear();
  LevelOfPhis = Level::PerShader;
  if (!EnableUniform || Function.isDeclaration())
    return false;

  F = &Function;
  EnhancedLocalLoads = EnableEnhanceOclUniform && isKernelModule(F->getParent()) &&
                       getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_LOCAL_MEMORY_OPERANDS);
  readModuleInputs(*F->getParent());
  return true;
}

void UniformityAnalysis::analyse(const Flow &Known) {
  collectPreamble(F->getEntryBlock());
  classifyInstructions();
  spreadAll(Level::PerWave);
  spreadAll(Level::PerQuad);

  LI = Known.Loops;
  CDG = Known.Dependencies;
  if (LI) {
    BlockPositions.clear();
    for (const BasicBlock &Block : *F)
      BlockPositions[&Block] = BlockPositions.size();
    for (const Loop *L : *LI)
      processLoop(*L);
  }
  buildPhiIncomingMap();
  propagateFromBranches(Level::PerWave);
  propagateFromBranches(Level::NotUniform);
  if (LI)
    demoteResultsOfDivergentLoops();
  computeUniformRegion(Known.Joins);

  // Nobody says how long the other analyses live.
  CDG = nullptr;
  LI = nullptr;
  NumUniform = count_if(Levels, [](auto &Entry) { return Entry.second == Level::PerShader; });
}

/// V has another level from now on, so the next change to it must be spread again.
void UniformityAnalysis::setLevel(const Value *V, UniformityLevel Level) {
  Marked.erase(V);
  if (Level == Level::NotUniform)
    Levels.erase(V);
  else
    Levels[V] = Level;
}

//===----------------------------------------------------------------------===//
// Levels by themselves
//===----------------------------------------------------------------------===//

/// What the compiler has put between the two markers of the preamble runs once for the whole
/// shader. Only the block's terminator may follow the second one.
void UniformityAnalysis::collectPreamble(const BasicBlock &Entry) {
  if (F->size() == 1)
    return;
  bool IsInside = false;
  unsigned NumBehind = 0;
  for (const Instruction &I : reverse(Entry)) {
    unsigned ID = getIntrinsicID(&I);
    if (ID == Intrinsic::zgpu_preamble_begin)
      return;
    if (ID == Intrinsic::zgpu_preamble_end)
      IsInside = true;
    else if (IsInside)
      Levels[&I] = Level::PerShader;
    else if (++NumBehind > 1)
      return;
  }
}

void UniformityAnalysis::classifyInstructions() {
  // Callers of an ordinary function pass what they like, each fiber another value.
  if (F->getName() != ModuleName::Main && !isKernel(*F))
    for (const Argument &A : F->args())
      markNotUniform(&A);

  for (const Instruction &I : instructions(*F)) {
    if (Marked.count(&I) || Levels.count(&I) || isa<DbgDeclareInst>(I) || isa<DbgValueInst>(I))
      continue;
    Level Own = getOwnLevel(I);
    if (Own == Level::NotUniform)
      markNotUniform(&I);
    else
      Levels[&I] = Own;
  }
  Marked.clear();
}

void UniformityAnalysis::markNotUniform(const Value *V) {
  Worklist List = {V};
  Marked.insert(V);
  while (!List.empty()) {
    V = List.pop_back_val();
    Levels.erase(V);
    for (const User *U : V->users()) {
      auto *I = dyn_cast<Instruction>(U);
      if (I && !Marked.count(I) && propagatesNonUniformity(*I, V)) {
        Marked.insert(I);
        List.push_back(I);
      }
    }
  }
}

//===----------------------------------------------------------------------===//
// Levels that fall
//===----------------------------------------------------------------------===//

/// Follows fibers that Branch has sent different ways, up to Last. Those that go on to the next
/// round of a loop come to its exits later. With a loop, only the rest of its round counts, and
/// ends at its head. None when there are too many blocks to look at.
Optional<UniformityAnalysis::Ways> UniformityAnalysis::followWays(const BasicBlock &Branch,
                                                                  const BasicBlock *Last,
                                                                  const Loop *Round) const {
  constexpr unsigned MostBlocks = 500; // each branch has its own
  auto GetNext = [&](const BasicBlock &BB) {
    SmallVector<BasicBlock *, 4> Next;
    if (&BB == Last || (Round && (&BB == Round->getHeader() || !Round->contains(&BB))))
      return Next;
    const Loop *L = LI->getLoopFor(&BB);
    if (L && L->getHeader() == &BB && L->contains(&Branch))
      L->getExitBlocks(Next);
    else
      append_range(Next, successors(const_cast<BasicBlock *>(&BB)));
    return Next;
  };

  struct Visit {
    const BasicBlock *BB;
    SmallVector<BasicBlock *, 4> Next;
  };
  Ways Found;
  SmallVector<Visit, 8> Stack;
  SmallVector<const BasicBlock *, 16> Order; // the last ones first
  auto Enter = [&](const BasicBlock *BB) {
    if (Found.LastJoin.insert({BB, nullptr}).second)
      Stack.push_back({BB, GetNext(*BB)});
  };
  for (const BasicBlock *First : successors(&Branch)) {
    Enter(First);
    while (!Stack.empty()) {
      if (Found.LastJoin.size() > MostBlocks)
        return None;
      if (!Stack.back().Next.empty()) {
        Enter(Stack.back().Next.pop_back_val());
        continue;
      }
      Order.push_back(Stack.back().BB);
      Stack.pop_back();
    }
  }

  auto Come = [&](const BasicBlock *To, const BasicBlock *From) {
    const BasicBlock *&Known = Found.LastJoin[To];
    if (!Known)
      Known = From;
    if (Known == From)
      return;
    Known = To;
    Found.Joins.insert(To);
  };
  for (const BasicBlock *First : successors(&Branch))
    Come(First, First);
  for (const BasicBlock *BB : reverse(Order))
    for (const BasicBlock *Next : GetNext(*BB))
      Come(Next, Found.LastJoin[BB]);
  return Found;
}

/// Returns whether that has changed something.
bool UniformityAnalysis::demote(const Value *V, UniformityLevel To) {
  // The rule for loops leaves the users of such a value alone; here they get to know it.
  if (To == Level::NotUniform && NotUniformByLoop.erase(V))
    return true;
  if (getLevel(V) >= To)
    return false;
  if (To == Level::NotUniform)
    Levels.erase(V);
  else
    Levels[V] = To;
  return true;
}

/// Makes what depends on From no more uniform than To. Demoted gets what has changed.
void UniformityAnalysis::propagateLevel(const Value *From, UniformityLevel To, Worklist &Demoted) {
  for (const User *V : From->users())
    if (auto *I = dyn_cast<Instruction>(V)) {
      if (propagatesNonUniformity(*I, From) && demote(I, To))
        Demoted.push_back(I);
    } else
      assert(isa<Constant>(V) && "Unexpected instruction");

  auto *Branch = dyn_cast<Instruction>(From);
  if (!CDG || !Branch || !Branch->isTerminator() || Branch->getNumSuccessors() < 2)
    return;
  auto DemotePhi = [&](const PHINode &Phi) {
    if (!UniformLoopPhis.count(&Phi) && demote(&Phi, To))
      Demoted.push_back(&Phi);
  };
  // The ways may come there from other branches, which all fibers on them take together.
  const BasicBlock &Parting = *Branch->getParent();
  if (const auto Found = followWays(Parting, CDG->getJoin(&Parting))) {
    for (const BasicBlock *Join : Found->Joins)
      for (const PHINode &Phi : Join->phis())
        DemotePhi(Phi);
  } else if (LevelOfPhis < To) {
    LevelOfPhis = To;
    for (const BasicBlock &BB : *F)
      for (const PHINode &Phi : BB.phis())
        DemotePhi(Phi);
  }
  const std::vector<BasicBlock *> *Dependents = CDG->getControlDependents(Branch->getParent());
  if (!Dependents)
    return;
  for (const BasicBlock *BB : *Dependents) {
    assert(BB && "Missing BB in dependence edge");
    auto Phis = PhisByIncomingBlock.find(BB);
    if (Phis != PhisByIncomingBlock.end())
      for (const PHINode *Phi : Phis->second)
        DemotePhi(*Phi);
    if (PickAllPerShader)
      continue;
    for (const Instruction &I : *BB)
      if (!isa<DbgDeclareInst>(I) && !isa<DbgValueInst>(I) && demote(&I, To))
        Demoted.push_back(&I);
  }
}

void UniformityAnalysis::spread(Worklist &List, UniformityLevel To) {
  while (!List.empty())
    propagateLevel(List.pop_back_val(), To, List);
}

/// Spreads a level from all values that have it.
void UniformityAnalysis::spreadAll(UniformityLevel To) {
  Worklist List;
  for (const Instruction &I : instructions(*F))
    if (getLevel(&I) == To)
      List.push_back(&I);
  spread(List, To);
}

void UniformityAnalysis::buildPhiIncomingMap() {
  PhisByIncomingBlock.clear();
  for (const BasicBlock &Block : *F)
    for (const PHINode &Phi : Block.phis())
      for (const BasicBlock *BB : Phi.blocks()) {
        assert(BB && "Missing BB in PHI Node?");
        PhisByIncomingBlock[BB].push_back(&Phi);
      }
}

/// Begins with the branches that have this level. One that only a quad shares counts as not
/// uniform.
void UniformityAnalysis::propagateFromBranches(UniformityLevel To) {
  Worklist List;
  for (const BasicBlock &Block : *F) {
    const Instruction *Terminator = Block.getTerminator();
    if (Terminator->getNumSuccessors() < 2)
      continue;
    if (To == Level::PerWave ? getLevel(Terminator) == To : isNotUniform(Terminator))
      List.push_back(Terminator);
  }
  spread(List, To);
}

//===----------------------------------------------------------------------===//
// Loops
//===----------------------------------------------------------------------===//

/// Follows the uses of one counter of a loop. Inside the loop, before the first exit, all fibers
/// that are there have the same count. Behind an exit they are at different ones.
class UniformityAnalysis::LoopWalk {
public:
  LoopWalk(UniformityAnalysis &UA, const Loop &L, const SmallPtrSetImpl<const BasicBlock *> &Late)
      : UA(UA), L(L), Late(Late) {}

  void run(const PHINode &Counter, Level ExitLevel) {
    Steps = {{&Counter, &Counter, ExitLevel, true}};
    while (!Steps.empty())
      visit(Steps.pop_back_val());
  }

private:
  struct Step {
    const Instruction *I, *From;
    Level ExitLevel;
    bool IsFirstRound; // false once the walk has come back to the head from outside
  };

  void visit(Step S) {
    const BasicBlock *Block = S.I->getParent();
    if (Late.count(Block))
      S.ExitLevel = Level::NotUniform;
    bool ComesFromOutside = S.IsFirstRound && S.ExitLevel == Level::NotUniform &&
                            UA.UniformLoopPhis.count(S.I) && UA.LI->getLoopFor(Block) == &L &&
                            !L.contains(S.From);
    if (ComesFromOutside) {
      Visited.clear();
      S.IsFirstRound = false;
    } else if (Visited.count(S.I))
      return;
    if (!apply(S))
      return;
    Visited.insert(S.I);
    // The last one is next, so the users come in their own order.
    SmallVector<Step, 8> Next;
    for (const User *U : S.I->users())
      if (auto *I = dyn_cast<Instruction>(U))
        Next.push_back({I, S.I, S.ExitLevel, S.IsFirstRound});
    append_range(Steps, reverse(Next));
  }

  /// Returns whether the users of S.I have to be visited.
  bool apply(const Step &S) {
    Level Old = UA.getLevel(S.I);
    bool IsWaveUniform = Old <= Level::PerWave;
    if (S.ExitLevel == Level::PerWave) {
      if (Old == Level::PerShader)
        UA.Levels[S.I] = Level::PerWave;
      return Old == Level::PerShader || !Late.empty();
    }
    if (!IsWaveUniform)
      return false;
    if (S.IsFirstRound && L.contains(S.I) && !Late.count(S.I->getParent()))
      UA.Levels[S.I] = Level::PerWave;
    else {
      UA.Levels.erase(S.I);
      UA.NotUniformByLoop.insert(S.I);
    }
    return true;
  }

  UniformityAnalysis &UA;
  const Loop &L;
  const SmallPtrSetImpl<const BasicBlock *> &Late;
  SmallPtrSet<const Value *, 32> Visited;
  SmallVector<Step, 32> Steps;
};

/// Do some of the fibers that Branch divides leave the loop while others go on to its next round?
/// They haven't met in between then.
bool UniformityAnalysis::dividesRounds(const BasicBlock &Branch, const Loop &L,
                                       ArrayRef<BasicBlock *> Exiting) const {
  auto Found = followWays(Branch, CDG->getJoin(&Branch), &L);
  if (Found && !Found->LastJoin.count(L.getHeader()))
    return false; // nobody ends the round before all are together again
  Found = followWays(Branch, /*Last=*/nullptr, &L);
  return !Found || any_of(Exiting, [&](const BasicBlock *Exit) {
    const BasicBlock *Way = Found->LastJoin.lookup(Exit);
    return Way && Way != Found->LastJoin.lookup(L.getHeader());
  });
}

/// Do fibers leave the loop in different rounds? They do when a branch that leads out divides them,
/// and also when not all of them come to one.
bool UniformityAnalysis::hasNotUniformExit(const Loop &L) const {
  SmallVector<BasicBlock *, 4> Exiting;
  L.getExitingBlocks(Exiting);
  auto Divides = [&](const BasicBlock *B) { return isNotUniform(B->getTerminator()); };
  return any_of(Exiting, Divides) || any_of(L.blocks(), [&](const BasicBlock *B) {
           return B->getTerminator()->getNumSuccessors() > 1 && Divides(B) &&
                  dividesRounds(*B, L, Exiting);
         });
}

void UniformityAnalysis::processLoop(const Loop &L) {
  for (const Loop *Inner : L)
    processLoop(*Inner);
  if (!L.getLoopPredecessor() || !L.getLoopLatch())
    return;

  SmallVector<BasicBlock *, 4> Exiting;
  L.getExitingBlocks(Exiting);
  Level ExitLevel = hasNotUniformExit(L) ? Level::NotUniform : Level::PerShader;
  for (const BasicBlock *Block : Exiting)
    if (ExitLevel == Level::PerShader)
      ExitLevel = getLevel(Block->getTerminator());

  // Behind the first exit, in the order in which the blocks stand in the function.
  SmallPtrSet<const BasicBlock *, 16> Late;
  unsigned FirstExit = BlockPositions.lookup(L.getLoopLatch());
  for (const BasicBlock *Block : Exiting)
    FirstExit = std::min(FirstExit, BlockPositions.lookup(Block));
  for (const BasicBlock *Block : L.blocks())
    if (BlockPositions.lookup(Block) > FirstExit)
      Late.insert(Block);

  for (const PHINode &Phi : L.getHeader()->phis()) {
    if (!isUniform(&Phi) || !Phi.getType()->isIntegerTy())
      continue;
    UniformLoopPhis.insert(&Phi);
    if (ExitLevel != Level::PerShader)
      LoopWalk(*this, L, Late).run(Phi, ExitLevel);
  }
}

/// Fibers leave such a loop in different rounds, so what they take with them differs, even if it
/// was the same for all of them inside.
void UniformityAnalysis::demoteResultsOfDivergentLoops() {
  Worklist List;
  do {
    spread(List, Level::NotUniform);
    for (const Loop *L : LI->getLoopsInPreorder()) {
      if (!hasNotUniformExit(*L))
        continue;
      for (const BasicBlock *Block : L->blocks())
        for (const Instruction &I : *Block) {
          auto IsOutside = [&](const User *U) { return !L->contains(cast<Instruction>(U)); };
          if (any_of(I.users(), IsOutside) && demote(&I, Level::NotUniform))
            List.push_back(&I);
        }
    }
  } while (!List.empty());
}

//===----------------------------------------------------------------------===//
// Blocks that all fibers reach together
//===----------------------------------------------------------------------===//

/// All blocks between a branch and the point where its ways meet again.
static SmallVector<const BasicBlock *, 16> collectRegionBlocks(const BasicBlock &Branch,
                                                               const BasicBlock *Join) {
  SmallPtrSet<const BasicBlock *, 16> Seen = {Join};
  SmallVector<const BasicBlock *, 16> Region, List(successors(&Branch));
  while (!List.empty()) {
    const BasicBlock *Block = List.pop_back_val();
    if (!Seen.insert(Block).second)
      continue;
    Region.push_back(Block);
    append_range(List, successors(Block));
  }
  return Region;
}

/// The largest loop whose next round some fibers begin before they come to the join. So they come
/// there in a later round than the others.
static const Loop *findLoopAround(const BasicBlock &Branch, const BasicBlock &Join,
                                  ArrayRef<const BasicBlock *> Region, const LoopInfo &Loops) {
  const Loop *Largest = nullptr;
  for (const BasicBlock *Block : Region) {
    const Loop *L = Loops.getLoopFor(Block);
    if (L && L->getHeader() == Block && L->contains(&Branch) && L->contains(&Join) &&
        !(Largest && Largest->contains(L)))
      Largest = L;
  }
  return Largest;
}

void UniformityAnalysis::computeUniformRegion(const PostDominatorTree *Joins) {
  const BasicBlock *Entry = &F->getEntryBlock();
  UniformRegion.insert(Entry);
  if (!Joins)
    return;
  const PostDominatorTree &Tree = *Joins;

  SmallPtrSet<const BasicBlock *, 16> Targets; // of branches that divide the fibers
  SmallVector<const BasicBlock *, 16> DivergentBranches;
  auto AddUnlessTarget = [&](const BasicBlock *Block) {
    if (!Targets.count(Block))
      UniformRegion.insert(Block);
  };
  for (const BasicBlock &Block : *F) {
    if (Tree.dominates(&Block, Entry))
      UniformRegion.insert(&Block);
    const Instruction *Terminator = Block.getTerminator();
    if (isa<ReturnInst>(Terminator) || isa<UnreachableInst>(Terminator))
      continue;

    auto *Branch = dyn_cast<BranchInst>(Terminator);
    auto *Switch = dyn_cast<SwitchInst>(Terminator);
    const Value *Condition = Switch                              ? Switch->getCondition()
                             : Branch && Branch->isConditional() ? Branch->getCondition()
                                                                 : nullptr;
    if ((Branch && Branch->isUnconditional()) || (Condition && isPerShaderUniform(Condition))) {
      for (const BasicBlock *Successor : successors(&Block))
        AddUnlessTarget(Successor);
      continue;
    }
    if (Branch && getLevel(Condition) == Level::PerWave)
      continue;
    DivergentBranches.push_back(&Block);
    for (const BasicBlock *Successor : successors(&Block)) {
      Targets.insert(Successor);
      if (Branch)
        UniformRegion.erase(Successor);
    }
  }
  if (UniformRegion.size() < 2 || DivergentBranches.empty())
    return;

  // From where the function can be left. The tree also has blocks of endless loops.
  df_iterator_default_set<const BasicBlock *> CanLeave;
  for (const BasicBlock &Block : *F)
    if (succ_empty(&Block))
      for (const BasicBlock *Before : inverse_depth_first_ext(&Block, CanLeave))
        (void)Before;

  Targets.clear(); // from now on: blocks of regions that weren't uniform anyway
  for (const BasicBlock *Branch : DivergentBranches) {
    if (Targets.count(Branch))
      continue;
    const DomTreeNode *Node = Tree.getNode(Branch);
    const BasicBlock *Join = Node && Node->getIDom() ? Node->getIDom()->getBlock() : nullptr;
    if (!Join || !CanLeave.count(const_cast<BasicBlock *>(Branch))) {
      UniformRegion.clear();
      DemotedBlocks.clear();
      return;
    }
    const SmallVector<const BasicBlock *, 16> Region = collectRegionBlocks(*Branch, Join);
    if (const Loop *L = LI ? findLoopAround(*Branch, *Join, Region, *LI) : nullptr)
      for (const BasicBlock *Block : L->blocks())
        if (UniformRegion.erase(Block))
          DemotedBlocks.insert(Block);
    for (const BasicBlock *Block : Region) {
      if (DemotedBlocks.count(Block))
        continue;
      if (UniformRegion.erase(Block))
        DemotedBlocks.insert(Block);
      else
        Targets.insert(Block);
    }
  }
}

//===----------------------------------------------------------------------===//
// On demand
//===----------------------------------------------------------------------===//

/// Is V computed from what each fiber has for itself? Then no loop and no branch matters. Looks
/// only at the values nearby.
bool UniformityOnDemand::dependsOnFiber(const Value &V) const {
  constexpr unsigned MostValues = 32;
  SmallSetVector<const Value *, MostValues> Values;
  Values.insert(&V);
  for (unsigned Next = 0; Next != Values.size(); ++Next) {
    auto *I = dyn_cast<Instruction>(Values[Next]);
    if (!I)
      continue;
    if (getOwnLevel(*I) == Level::NotUniform)
      return true;
    for (const Value *Operand : I->operands())
      if (Values.size() != MostValues && propagatesNonUniformity(*I, Operand))
        Values.insert(Operand);
  }
  return false;
}

void UniformityOnDemand::analyse() {
  const DominatorTree Tree(*F);
  const LoopInfo Loops(Tree);
  const PostDominatorTree Joins(*F);
  CtrlDepGraph Dependencies;
  Dependencies.build(*F, Joins);
  UniformityAnalysis::analyse({&Loops, &Dependencies, &Joins});
}

Level UniformityOnDemand::ask(const Value &V) {
  if (IsPending && dependsOnFiber(V))
    return Level::NotUniform;
  if (std::exchange(IsPending, false))
    analyse();
  return getLevel(&V);
}

char UniformityAnalysis::ID = 0;
char UniformityOnDemand::ID = 0;
static PassEntry<UniformityAnalysis> Entry("UniformityAnalysis", "Uniformity analysis", false,
                                           true);
static PassEntry<UniformityOnDemand> EntryOnDemand("UniformityOnDemand",
                                                   "Uniformity analysis on demand", false, true);

} // namespace zgpu
