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
// A long sum of integers that a loop hands to its next round is the one thing that moves up: each
// addition goes to what it adds, which needn't be kept until the end of the block.
//
//===----------------------------------------------------------------------===//

#include "Analysis/GpuPredicates.h"
#include "Analysis/UniformityAnalysis.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/PassEntry.h"
#include "Foundation/VectorLength.h"
#include "Optimizer/Scalar/Passes.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/ADT/SmallPtrSet.h"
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

/// Does moving I keep more values alive than it saves?
static bool needsMoreRegisters(const Instruction &I) {
  if (isa<ExtractElementInst>(I) || isa<InsertElementInst>(I))
    return false;
  unsigned Read = 0;
  for (const Value *Operand : I.operands())
    Read += isa<Constant>(Operand) ? 0 : getVectorLength(Operand->getType());
  return Read > getVectorLength(I.getType());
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

//===----------------------------------------------------------------------===//
// Long sums
//===----------------------------------------------------------------------===//

namespace {

/// The sums of one block.
class LongSums {
public:
  explicit LongSums(BasicBlock &BB) : BB(BB) {}
  /// Moves the additions that lead to Last, when it's worth while.
  bool spread(Instruction &Last);

private:
  SmallVector<Instruction *, 16> collect(Instruction &Last);
  unsigned getLives(ArrayRef<Instruction *> Sum);
  Instruction *getStart(const Instruction &First) const;
  void place(Instruction &I, Instruction &Behind);
  bool isBehind(const Instruction &A, const Instruction &B) const;

  BasicBlock &BB;
  SmallPtrSet<const Instruction *, 32> Seen, Moved;
  /// What has moved shares the number of what it stands behind.
  DenseMap<const Instruction *, unsigned> Numbers;
};

} // namespace

static bool isSumForPhis(const Instruction &I) {
  return I.getOpcode() == Instruction::Add &&
         all_of(I.users(), [](const User *U) { return isa<PHINode>(U); });
}

/// Each addition that gives its result to the next one, from the last one up.
SmallVector<Instruction *, 16> LongSums::collect(Instruction &Last) {
  SmallVector<Instruction *, 16> Sum;
  for (auto *I = &Last;
       I && I->getOpcode() == Instruction::Add && I->getParent() == &BB && Seen.insert(I).second;
       I = dyn_cast<Instruction>(I->getOperand(0))) {
    Sum.push_back(I);
    if (auto *Added = dyn_cast<Instruction>(I->getOperand(1)); Added && Added->getParent() != &BB)
      break;
  }
  return Sum;
}

/// How far the additions are from the end of their sum, all together.
unsigned LongSums::getLives(ArrayRef<Instruction *> Sum) {
  if (Numbers.empty())
    for (const auto &I : enumerate(BB))
      Numbers[&I.value()] = I.index();
  unsigned Lives = 0;
  for (const Instruction *I : Sum)
    Lives += Numbers[Sum.front()] - Numbers[I];
  return Lives;
}

/// What First adds to the value from the last round; null when it adds something else.
Instruction *LongSums::getStart(const Instruction &First) const {
  auto *A = dyn_cast<Instruction>(First.getOperand(0));
  auto *B = dyn_cast<Instruction>(First.getOperand(1));
  if (!A || !B || isa<PHINode>(A) == isa<PHINode>(B))
    return nullptr;
  Instruction *Added = isa<PHINode>(A) ? B : A;
  return Added->getParent() == &BB ? Added : nullptr;
}

bool LongSums::isBehind(const Instruction &A, const Instruction &B) const {
  const unsigned NumberA = Numbers.lookup(&A), NumberB = Numbers.lookup(&B);
  if (NumberA != NumberB)
    return NumberA > NumberB;
  return Moved.count(&A) && (!Moved.count(&B) || B.comesBefore(&A));
}

void LongSums::place(Instruction &I, Instruction &Behind) {
  I.moveAfter(&Behind);
  Numbers[&I] = Numbers.lookup(&Behind);
  Moved.insert(&I);
}

bool LongSums::spread(Instruction &Last) {
  constexpr unsigned FewestAdditions = 10, ShortestLives = 500;
  const SmallVector<Instruction *, 16> Sum = collect(Last);
  if (Sum.size() < FewestAdditions || getLives(Sum) < ShortestLives)
    return false;
  Instruction *Behind = getStart(*Sum.back());
  if (!Behind)
    return false;
  for (Instruction *I : reverse(Sum)) {
    auto *Added = dyn_cast<Instruction>(I->getOperand(1));
    place(*I, I != Sum.back() && Added && isBehind(*Added, *Behind) ? *Added : *Behind);
    Behind = I;
  }
  return true;
}

//===----------------------------------------------------------------------===//
// The pass
//===----------------------------------------------------------------------===//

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
    SmallVector<Instruction *, 4> Sums;
    for (Instruction &I : make_early_inc_range(reverse(BB)))
      if (BasicBlock *To = findTarget(I)) {
        I.moveBefore(&*To->getFirstInsertionPt());
        ++NumSunk;
        Changed = true;
      } else if (isSumForPhis(I)) {
        Sums.push_back(&I);
      }
    LongSums Additions(BB);
    for (Instruction *Last : Sums)
      Changed |= Additions.spread(*Last);
  }
  return Changed;
}

char AdvSink::ID = 0;

static PassEntry<AdvSink> Entry("AdvSink", "Advance Code sinking");

FunctionPass *createAdvSinkPass() { return new AdvSink; }

} // namespace zgpu
