//===- TypePromotion.cpp - Counters of 16 bits get 32 ---------------------===//
//
// A loop that counts in 16 bits, but extends its counter for each address, counts in 32 bits:
//
//   %i = phi i16 [ 0, %entry ], [ %next, %loop ]       %i.pmt = phi i32 ...
//   %index = sext i16 %i to i32                   =>   (uses of %index take %i.pmt)
//   %next = add i16 %i, 1                              %next.pmt = add i32 %i.pmt, 1
//   %again = icmp slt i16 %next, 100                   %again.pmt = icmp slt i32 %next.pmt, 100
//
// Acts when all of these hold:
//   1. the counter is a PHI of two values in the header of a loop in simplified form;
//   2. all that is computed from it are sums, differences, signed comparisons and extensions to 32
//      bits, of the counter, each other, and values from outside the loop;
//   3. no sum or difference leaves 16 bits. It would wrap there, and not in 32 bits.
//
//===----------------------------------------------------------------------===//

#include "Foundation/PassEntry.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ScalarEvolution.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/Support/CommandLine.h"

using namespace llvm;

namespace zgpu {

static cl::opt<bool> Disable("disable-idxvar-promotion", cl::Hidden, cl::init(false),
                             cl::desc("Disable induction variable type promotion."));

namespace {

/// A counter and what is computed from it.
class CounterGroup {
public:
  CounterGroup(PHINode &Root, const Loop &L, ScalarEvolution &SE) : Root(Root), L(L), SE(SE) {}

  /// Finds all members. Returns false when one of them needs 16 bits.
  bool collect() { return collectUsers(Root) && Members.size() > 1; }
  void promote();

private:
  bool collectUsers(Instruction &I);
  bool collectUser(Instruction &I);
  bool staysWithin16Bits(Instruction &Sum) const;
  Value *getPromoted(Value *V);
  Value *promoteMember(Instruction &I);

  PHINode &Root;
  const Loop &L;
  ScalarEvolution &SE;
  SmallSetVector<Instruction *, 8> Members; // in the order in which they were accepted
  DenseMap<Value *, Value *> Promoted;
};

class TypePromotion : public FunctionPass {
public:
  static char ID;
  TypePromotion() : FunctionPass(ID) {}

  StringRef getPassName() const override { return "type promotion"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<LoopInfoWrapperPass>();
    AU.addRequired<ScalarEvolutionWrapperPass>();
  }
  bool runOnFunction(Function &F) override;
};

} // namespace

bool CounterGroup::staysWithin16Bits(Instruction &Sum) const {
  Type *Wide = Type::getInt32Ty(Sum.getContext());
  const SCEV *Left = SE.getSignExtendExpr(SE.getSCEV(Sum.getOperand(0)), Wide);
  const SCEV *Right = SE.getSignExtendExpr(SE.getSCEV(Sum.getOperand(1)), Wide);
  return SE.getSignExtendExpr(SE.getSCEV(&Sum), Wide) ==
         (Sum.getOpcode() == Instruction::Add ? SE.getAddExpr(Left, Right)
                                              : SE.getMinusSCEV(Left, Right));
}

bool CounterGroup::collectUsers(Instruction &I) {
  Members.insert(&I);
  return all_of(I.users(), [&](User *U) {
    auto *Next = cast<Instruction>(U);
    return Members.count(Next) || collectUser(*Next);
  });
}

bool CounterGroup::collectUser(Instruction &I) {
  const bool IsSum = I.getOpcode() == Instruction::Add || I.getOpcode() == Instruction::Sub;
  const bool IsEnd = (isa<SExtInst>(I) && I.getType()->isIntegerTy(32)) ||
                     (isa<ICmpInst>(I) && cast<ICmpInst>(I).isSigned());
  if (!IsSum && !IsEnd)
    return false;
  for (Value *Operand : I.operands())
    if (auto *Source = dyn_cast<Instruction>(Operand);
        Source && L.contains(Source) && !Members.count(Source))
      return false;
  if (IsEnd) {
    Members.insert(&I);
    return true;
  }
  return staysWithin16Bits(I) && collectUsers(I);
}

/// V in 32 bits. What isn't a member is extended where it is defined, outside the loop if possible.
Value *CounterGroup::getPromoted(Value *V) {
  IRBuilder<> Builder(V->getContext());
  if (auto *Number = dyn_cast<ConstantInt>(V))
    return Builder.getInt32(Number->getSExtValue());
  Value *&Wide = Promoted[V];
  if (Wide)
    return Wide;
  if (auto *PHI = dyn_cast<PHINode>(V))
    Builder.SetInsertPoint(PHI->getParent(), PHI->getParent()->getFirstInsertionPt());
  else if (auto *I = dyn_cast<Instruction>(V))
    Builder.SetInsertPoint(I->getNextNode());
  else
    Builder.SetInsertPoint(Root.getFunction()->getEntryBlock().getTerminator());
  return Wide = Builder.CreateSExt(V, Builder.getInt32Ty(), V->getName() + ".pmt");
}

Value *CounterGroup::promoteMember(Instruction &I) {
  IRBuilder<> Builder(&I);
  if (&I == &Root)
    return Builder.CreatePHI(Builder.getInt32Ty(), 2, I.getName() + ".pmt");
  Value *Left = getPromoted(I.getOperand(0));
  if (isa<SExtInst>(I))
    return Left;
  Value *Right = getPromoted(I.getOperand(1));
  if (auto *Compare = dyn_cast<ICmpInst>(&I))
    return Builder.CreateICmp(Compare->getPredicate(), Left, Right, I.getName() + ".pmt");
  return Builder.CreateBinOp(cast<BinaryOperator>(I).getOpcode(), Left, Right,
                             I.getName() + ".pmt");
}

void CounterGroup::promote() {
  for (Instruction *I : Members)
    Promoted[I] = promoteMember(*I);
  auto *Counter = cast<PHINode>(Promoted[&Root]);
  for (unsigned I : {0, 1})
    Counter->addIncoming(getPromoted(Root.getIncomingValue(I)), Root.getIncomingBlock(I));

  for (Instruction *I : Members) {
    if (isa<SExtInst>(I) || isa<ICmpInst>(I)) {
      I->replaceAllUsesWith(Promoted[I]);
      continue;
    }
    // Behind the loop, a member may have been extended for another one before its own turn came.
    for (User *U : make_early_inc_range(I->users()))
      if (!Members.count(cast<Instruction>(U))) {
        U->replaceAllUsesWith(Promoted[I]);
        cast<Instruction>(U)->eraseFromParent();
      }
  }
  // The old members only use each other, in a circle.
  for (Instruction *I : Members)
    I->dropAllReferences();
  for (Instruction *I : Members)
    I->eraseFromParent();
}

bool TypePromotion::runOnFunction(Function &F) {
  if (Disable)
    return false;
  auto &SE = getAnalysis<ScalarEvolutionWrapperPass>().getSE();
  bool Changed = false;
  for (Loop *L : getAnalysis<LoopInfoWrapperPass>().getLoopInfo().getLoopsInPreorder()) {
    if (!L->isLoopSimplifyForm())
      continue;
    for (PHINode &Root : make_early_inc_range(L->getHeader()->phis())) {
      if (Root.getNumIncomingValues() != 2 || !Root.getType()->isIntegerTy(16))
        continue;
      CounterGroup Group(Root, *L, SE);
      if (!Group.collect())
        continue;
      Group.promote();
      SE.forgetLoop(L);
      Changed = true;
    }
  }
  return Changed;
}

char TypePromotion::ID = 0;
static PassEntry<TypePromotion> Entry("promote-type", "type promotion");

} // namespace zgpu
