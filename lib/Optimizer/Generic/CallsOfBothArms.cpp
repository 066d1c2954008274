//===- CallsOfBothArms.cpp - What both arms of a branch ask for -----------===//
//
//   if (c) x = sample(t, p) * a;          s = sample(t, p);
//   else   x = sample(t, p) * b;    =>    if (c) x = s * a;
//                                         else   x = s * b;
//
// Fibers of one wave often take both arms, and then the wave would wait twice. LLVM's `gvn-hoist`
// looks at all instructions for this, which takes longer than the others are worth. Here only
// texture accesses and elementary functions move, with what computes their operands, when
//
//   1. both arms are entered from this branch only, and always come to the call,
//   2. the call doesn't exchange values with other fibers, but for those of its quad,
//   3. nothing is written to memory before it.
//
//===----------------------------------------------------------------------===//

#include "Analysis/GpuPredicates.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/ADT/MapVector.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/IntrinsicInst.h"

using namespace llvm;

namespace zgpu {

/// Calls of an arm that are compared, and instructions that move with one.
static constexpr unsigned MostCalls = 16, MostMoving = 32;

namespace {

/// An instruction of the first arm, and the one of the second arm that does the same. Each stands
/// behind its operands.
using Pairs = SmallMapVector<Instruction *, Instruction *, 8>;

class CallsOfBothArms : public FunctionPass {
public:
  static char ID;
  CallsOfBothArms() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Ask once for both arms of a branch"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override;
};

} // namespace

static bool takesLong(const Instruction &I) {
  switch (getIntrinsicID(&I)) {
  case Intrinsic::zgpu_fsample:
  case Intrinsic::zgpu_fsample16_packed:
  case Intrinsic::zgpu_isample:
  case Intrinsic::cos:
  case Intrinsic::sin:
  case Intrinsic::exp:
  case Intrinsic::exp2:
  case Intrinsic::log:
  case Intrinsic::log2:
  case Intrinsic::pow:
  case Intrinsic::sqrt:
    return true;
  default:
    return false;
  }
}

/// Does it give the same in front of the branch? What compares neighbours gives more there: in an
/// arm some of them may be missing.
static bool isFreeOfPlace(const Instruction &I) {
  auto *Call = dyn_cast<CallInst>(&I);
  if (isDerivativeIntrinsicCall(&I))
    return true;
  return !isa<PHINode, AllocaInst>(I) && !I.isTerminator() && !I.mayHaveSideEffects() &&
         !(Call && Call->isConvergent());
}

/// Those that nothing in Arm has written before.
static SmallVector<Instruction *, MostCalls> findCalls(BasicBlock &Arm) {
  SmallVector<Instruction *, MostCalls> Calls;
  for (Instruction &I : Arm) {
    if (takesLong(I) && isFreeOfPlace(I))
      Calls.push_back(&I);
    else if (I.mayHaveSideEffects() && !isDerivativeIntrinsicCall(&I))
      break;
    if (Calls.size() == MostCalls)
      break;
  }
  return Calls;
}

static bool hasEqualMarks(const Instruction &A, const Instruction &B) {
  SmallVector<std::pair<unsigned, MDNode *>, 4> OfA, OfB;
  A.getAllMetadataOtherThanDebugLoc(OfA);
  B.getAllMetadataOtherThanDebugLoc(OfB);
  return OfA == OfB;
}

/// Do A, in the block First, and B, in Second, give the same? Adds what must move to Moving.
static bool areEqual(Value *A, Value *B, const BasicBlock &First, const BasicBlock &Second,
                     Pairs &Moving) {
  if (A == B) // it is known in front of the branch
    return true;
  auto *I = dyn_cast<Instruction>(A), *Other = dyn_cast<Instruction>(B);
  if (!I || !Other || I->getParent() != &First || Other->getParent() != &Second)
    return false;
  if (auto Known = Moving.find(I); Known != Moving.end())
    return Known->second == Other;
  if (Moving.size() == MostMoving || !isFreeOfPlace(*I) || !I->isSameOperationAs(Other) ||
      !hasEqualMarks(*I, *Other) ||
      any_of(Moving, [&](auto &Pair) { return Pair.second == Other; }))
    return false;
  for (unsigned N = 0; N != I->getNumOperands(); ++N)
    if (!areEqual(I->getOperand(N), Other->getOperand(N), First, Second, Moving))
      return false;
  Moving.insert({I, Other});
  return true;
}

static void moveUp(const Pairs &Moving, Instruction &Branch) {
  for (const auto &[I, Other] : Moving) {
    I->moveBefore(&Branch);
    I->andIRFlags(Other);
    I->applyMergedLocation(I->getDebugLoc(), Other->getDebugLoc());
    Other->replaceAllUsesWith(I);
    Other->eraseFromParent();
  }
}

static bool mergeArms(BasicBlock &Block) {
  auto *Branch = dyn_cast<BranchInst>(Block.getTerminator());
  if (!Branch || !Branch->isConditional())
    return false;
  BasicBlock &First = *Branch->getSuccessor(0), &Second = *Branch->getSuccessor(1);
  if (!First.getSinglePredecessor() || !Second.getSinglePredecessor())
    return false;
  const auto Calls = findCalls(First);
  auto Others = Calls.empty() ? Calls : findCalls(Second);
  bool Changed = false;
  for (Instruction *Call : Calls) {
    if (Call->getParent() == &Block) // another one needed it
      continue;
    for (Instruction *&Other : Others) {
      Pairs Moving;
      if (!Other || !areEqual(Call, Other, First, Second, Moving))
        continue;
      for (const auto &[I, Same] : Moving)
        std::replace(Others.begin(), Others.end(), Same, static_cast<Instruction *>(nullptr));
      moveUp(Moving, *Branch);
      Changed = true;
      break;
    }
  }
  return Changed;
}

bool CallsOfBothArms::runOnFunction(Function &F) {
  constexpr size_t FewestBlocks = 3; // a branch with two arms
  if (F.size() < FewestBlocks)
    return false;
  bool Changed = false;
  for (BasicBlock *Block : post_order(&F)) // what leaves inner arms can leave outer ones, too
    Changed |= mergeArms(*Block);
  return Changed;
}

char CallsOfBothArms::ID = 0;

static PassEntry<CallsOfBothArms> Entry("calls-of-both-arms", "Ask once for both arms of a branch");

FunctionPass *createCallsOfBothArmsPass() { return new CallsOfBothArms; }

} // namespace zgpu
