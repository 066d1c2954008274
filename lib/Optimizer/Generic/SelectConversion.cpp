//===- SelectConversion.cpp - One store in place of two ways --------------===//
//
//   if (c)                       v = select c, x, y
//     store x, %p           =>   store v, %p
//   else
//     store y, %p
//
// Both ways must do nothing but store to the same places, in the same order, and compute what they
// store. Their arithmetic runs for all fibers then.
//
//===----------------------------------------------------------------------===//

#include "Foundation/PassEntry.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/IntrinsicInst.h"
#include "llvm/Pass.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;

static cl::opt<bool> Disable("disable-sel-conv", cl::Hidden, cl::init(false),
                             cl::desc("Disable Select Conversion"));

namespace zgpu {

namespace {

class SelectConversion : public FunctionPass {
public:
  static char ID;
  SelectConversion() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Selection Conversion"; }
  bool runOnFunction(Function &F) override;
};

/// A branch whose two ways meet again behind one block each.
struct Diamond {
  BranchInst *Branch;
  BasicBlock *IfTrue, *IfFalse, *Join;
};

using Stores = SmallVector<StoreInst *, 4>;

} // namespace

static Optional<Diamond> findDiamond(BasicBlock &Head) {
  auto *Branch = dyn_cast<BranchInst>(Head.getTerminator());
  if (!Branch || !Branch->isConditional())
    return None;
  BasicBlock *IfTrue = Branch->getSuccessor(0), *IfFalse = Branch->getSuccessor(1);
  BasicBlock *Join = IfTrue->getSingleSuccessor();
  if (IfTrue == IfFalse || !Join || Join != IfFalse->getSingleSuccessor() || Join == &Head ||
      !IfTrue->getSinglePredecessor() || !IfFalse->getSinglePredecessor())
    return None;
  return Diamond{Branch, IfTrue, IfFalse, Join};
}

/// Do both compute the same, from values that both ways can see?
static bool areIdentical(const Value *A, const Value *B, unsigned Depth = 0) {
  constexpr unsigned MaxDepth = 6;
  if (A == B)
    return true;
  auto *I = dyn_cast<Instruction>(A), *J = dyn_cast<Instruction>(B);
  if (!I || !J || Depth == MaxDepth || I->mayReadOrWriteMemory() || isa<PHINode>(I) ||
      isa<AllocaInst>(I) || isa<CallInst>(I) || !I->isSameOperationAs(J))
    return false;
  for (unsigned N = 0; N != I->getNumOperands(); ++N)
    if (!areIdentical(I->getOperand(N), J->getOperand(N), Depth + 1))
      return false;
  return true;
}

/// The stores of a way; none when it does more than that.
static Stores findStores(BasicBlock &Way) {
  Stores Found;
  SmallPtrSet<const Instruction *, 16> Needed;
  for (Instruction &I : reverse(Way)) {
    auto *Store = dyn_cast<StoreInst>(&I);
    if (I.isTerminator() || isa<DbgInfoIntrinsic>(I))
      continue;
    const bool IsHarmless = Store ? Store->isSimple()
                                  : Needed.count(&I) && isSafeToSpeculativelyExecute(&I) &&
                                        all_of(I.users(), [&](const User *U) {
                                          return cast<Instruction>(U)->getParent() == &Way;
                                        });
    if (!IsHarmless)
      return {};
    if (Store)
      Found.insert(Found.begin(), Store);
    for (const Value *Operand : I.operands())
      if (auto *Source = dyn_cast<Instruction>(Operand))
        Needed.insert(Source);
  }
  return Found;
}

static bool isSamePlace(const StoreInst *A, const StoreInst *B) {
  return A->getValueOperand()->getType() == B->getValueOperand()->getType() &&
         A->getAlign() == B->getAlign() &&
         areIdentical(A->getPointerOperand(), B->getPointerOperand());
}

static void convert(const Diamond &D, const Stores &True, const Stores &False) {
  IRBuilder<> B(D.Branch);
  Value *Condition = D.Branch->getCondition();
  auto MoveUntil = [&](StoreInst *End) {
    for (Instruction &I : make_early_inc_range(*End->getParent())) {
      if (&I == End)
        break;
      I.moveBefore(D.Branch);
    }
  };
  for (unsigned N = 0; N != True.size(); ++N) {
    MoveUntil(True[N]);
    MoveUntil(False[N]);
    Value *Chosen =
        B.CreateSelect(Condition, True[N]->getValueOperand(), False[N]->getValueOperand(), "selv");
    B.CreateAlignedStore(Chosen, True[N]->getPointerOperand(), True[N]->getAlign());
    True[N]->eraseFromParent();
    False[N]->eraseFromParent();
  }
  BasicBlock *Head = D.Branch->getParent();
  for (PHINode &Phi : D.Join->phis()) {
    Value *IfTrue = Phi.getIncomingValueForBlock(D.IfTrue);
    Value *IfFalse = Phi.getIncomingValueForBlock(D.IfFalse);
    Phi.addIncoming(IfTrue == IfFalse ? IfTrue : B.CreateSelect(Condition, IfTrue, IfFalse), Head);
  }
  B.CreateBr(D.Join);
  D.Branch->eraseFromParent();
  DeleteDeadBlocks({D.IfTrue, D.IfFalse});
  MergeBlockIntoPredecessor(D.Join);
}

bool SelectConversion::runOnFunction(Function &F) {
  if (Disable)
    return false;
  bool Changed = false;
  // What lies inside or behind comes first, so nobody visits a block that is gone.
  const SmallVector<BasicBlock *, 16> Order(post_order(&F));
  for (BasicBlock *Head : Order) {
    Optional<Diamond> D = findDiamond(*Head);
    if (!D)
      continue;
    const Stores True = findStores(*D->IfTrue), False = findStores(*D->IfFalse);
    if (True.empty() || True.size() != False.size() ||
        !std::equal(True.begin(), True.end(), False.begin(), isSamePlace))
      continue;
    convert(*D, True, False);
    Changed = true;
  }
  return Changed;
}

char SelectConversion::ID = 0;

static PassEntry<SelectConversion> Entry("select-conversion", "Target Independent If Conversion");

} // namespace zgpu
