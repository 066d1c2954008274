//===- CodeSinking.cpp - Values are computed where they are needed --------===//
//
//   %e = sin(%x) ...                br %c, %then, %end
//   br %c, %then, %end         => then:
//                                   %e = sin(%x) ...
//
// LLVM's combiner does that for values with one user. Here the new place is the last block from
// which all users are reached. An instruction moves when
//   1. it does nothing but give its result, and all that it reads stays as it is;
//   2. some way leads past the new place, or fewer values are alive in between;
//   3. the new place is in no loop;
//   4. neighbours that it compares with get there, too: derivatives, and samples that find their
//      level by one, stay where all fibers go together.
//
//===----------------------------------------------------------------------===//

#include "Analysis/GpuPredicates.h"
#include "Analysis/UniformityAnalysis.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Scalar/Passes.h"
#include "llvm/ADT/Statistic.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/PostDominators.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

#define DEBUG_TYPE "ACS"
STATISTIC(NumSunk, "Number of instructions sunk");

static cl::opt<bool> Disable("disableACS", cl::init(false),
                             cl::desc("Disable Advance Code Sinking."));
static cl::opt<bool>
    DisableNormal("disableACSNI", cl::init(false),
                  cl::desc("Disable Advance Code Sinking for Normal Instruction."));

namespace zgpu {

namespace {

class AdvSink : public FunctionPass {
public:
  static char ID;
  AdvSink() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Advance Code sinking"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    preserveCFG(AU);
    AU.addRequired<DominatorTreeWrapperPass>();
    AU.addRequired<LoopInfoWrapperPass>();
    AU.addRequired<PostDominatorTreeWrapperPass>();
    AU.addRequired<UniformityAnalysis>();
  }
  bool runOnFunction(Function &F) override;

private:
  BasicBlock *findBlockOfUsers(const Instruction &I) const;
  BasicBlock *findUniformBlock(const Instruction &I, BasicBlock *Users) const;
  BasicBlock *findTarget(const Instruction &I) const;

  DominatorTree *DT = nullptr;
  PostDominatorTree *PDT = nullptr;
  LoopInfo *Loops = nullptr;
  UniformityAnalysis *Uniformity = nullptr;
};

} // namespace

/// Textures stay as they are while the shader runs, unless they are images by another name.
static bool readsTexture(const Instruction &I) {
  switch (getIntrinsicID(&I)) {
  case Intrinsic::zgpu_fsample:
  case Intrinsic::zgpu_gather4x:
  case Intrinsic::zgpu_gather_4x:
  case Intrinsic::zgpu_isample:
    return !readsImageAsTexture(&I);
  default:
    return false;
  }
}

static bool mayMove(const Instruction &I) {
  if (I.isTerminator() || I.isEHPad() || isa<PHINode>(I) || isa<AllocaInst>(I) ||
      isSubgroupIntrinsicCall(&I))
    return false;
  if (readsTexture(I))
    return true;
  if (isa<CallInst>(I) && !getIntrinsicID(&I))
    return false;
  return !I.mayReadOrWriteMemory() && !I.mayThrow() && !I.getType()->isVoidTy();
}

static unsigned getWidth(const Value &V) {
  auto *Vector = dyn_cast<FixedVectorType>(V.getType());
  return Vector ? Vector->getNumElements() : 1;
}

/// Does moving I keep more values alive than it saves?
static bool needsMoreRegisters(const Instruction &I) {
  if (isa<ExtractElementInst>(I) || isa<InsertElementInst>(I))
    return false;
  unsigned Read = 0;
  for (const Value *Operand : I.operands())
    Read += isa<Constant>(Operand) ? 0 : getWidth(*Operand);
  return Read > getWidth(I);
}

/// The last block that all users are behind; null when there are none.
BasicBlock *AdvSink::findBlockOfUsers(const Instruction &I) const {
  BasicBlock *Common = nullptr;
  for (const Use &U : I.uses()) {
    auto *User = cast<Instruction>(U.getUser());
    auto *Phi = dyn_cast<PHINode>(User);
    BasicBlock *Block = Phi ? Phi->getIncomingBlock(U) : User->getParent();
    if (!DT->isReachableFromEntry(Block))
      continue;
    Common = Common ? DT->findNearestCommonDominator(Common, Block) : Block;
    if (Common == I.getParent())
      break;
  }
  return Common;
}

/// The block nearest to the users to which all fibers go together.
BasicBlock *AdvSink::findUniformBlock(const Instruction &I, BasicBlock *Users) const {
  for (const DomTreeNode *Node = DT->getNode(Users); Node && Node->getBlock() != I.getParent();
       Node = Node->getIDom())
    if (Uniformity->isInUniformRegion(Node->getBlock()))
      return Node->getBlock();
  return nullptr;
}

/// Null when I stays.
BasicBlock *AdvSink::findTarget(const Instruction &I) const {
  const BasicBlock *From = I.getParent();
  const bool ComparesNeighbours = isDerivativeIntrinsicCall(&I);
  if (!mayMove(I) || (DisableNormal && !ComparesNeighbours))
    return nullptr;
  BasicBlock *To = findBlockOfUsers(I);
  // What a loop needs goes in front of it.
  while (const Loop *Around = To ? Loops->getLoopFor(To) : nullptr) {
    const DomTreeNode *Before = DT->getNode(Around->getHeader())->getIDom();
    To = Before && DT->dominates(From, Before->getBlock()) ? Before->getBlock() : nullptr;
  }
  if (To && ComparesNeighbours)
    To = findUniformBlock(I, To);
  if (!To || To == From || Loops->getLoopFor(To) ||
      all_of(successors(From), [&](const BasicBlock *Next) { return Next == To; }))
    return nullptr;
  if (PDT->dominates(To, From) && (ComparesNeighbours || needsMoreRegisters(I)))
    return nullptr;
  return To;
}

bool AdvSink::runOnFunction(Function &F) {
  if (Disable)
    return false;
  DT = &getAnalysis<DominatorTreeWrapperPass>().getDomTree();
  PDT = &getAnalysis<PostDominatorTreeWrapperPass>().getPostDomTree();
  Loops = &getAnalysis<LoopInfoWrapperPass>().getLoopInfo();
  Uniformity = &getAnalysis<UniformityAnalysis>();
  bool Changed = false;
  for (BasicBlock &BB : reverse(F)) {
    if (!DT->isReachableFromEntry(&BB))
      continue;
    for (Instruction &I : make_early_inc_range(reverse(BB)))
      if (BasicBlock *To = findTarget(I)) {
        I.moveBefore(&*To->getFirstInsertionPt());
        ++NumSunk;
        Changed = true;
      }
  }
  return Changed;
}

char AdvSink::ID = 0;

static PassEntry<AdvSink> Entry("AdvSink", "Advance Code sinking");

FunctionPass *createAdvSinkPass() { return new AdvSink; }

} // namespace zgpu
