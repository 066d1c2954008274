//===- CountersThatMeet.cpp - Loops that end by several counters ----------===//
//
//   for (int i = 0, j = 7; i < j; ++i, --j)     =>     for (int i = 0, j = 7; i != 4; ++i, --j)
//
// LLVM only counts the rounds of a loop that compares a counter with something that stays the same.
// Here the test is computed from several, all of which begin with known numbers. So the pass plays
// the rounds, and one of the counters tells the last.
//
//===----------------------------------------------------------------------===//

#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/Analysis/ConstantFolding.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

static constexpr unsigned MostRounds = 128; ///< A longer loop isn't written out.
static constexpr unsigned MostOperations = 16;

namespace {

/// What decides in each round whether a loop goes on.
class Test {
public:
  Test(const Loop &L, BranchInst &Branch);
  /// Not when it depends on anything but known numbers, or on a single counter.
  bool hasSeveralCounters() const { return Counters.size() > 1; }
  /// The round that leaves the loop, from 0 on; MostRounds when none of the first ones does.
  unsigned findLastRound() const;
  /// Makes a single counter say so.
  bool replace(unsigned LastRound);

private:
  bool add(Value &V);
  Constant *compute(const Instruction &I, DenseMap<const Value *, Constant *> &Known) const;

  const Loop &L;
  BranchInst &Branch;
  SmallSetVector<Instruction *, MostOperations> Operations;
  SmallVector<PHINode *, 4> Counters;
};

class CountersThatMeet : public FunctionPass {
public:
  static char ID;
  CountersThatMeet() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    preserveLoopForms(AU);
    AU.addRequired<DominatorTreeWrapperPass>();
    AU.addRequired<LoopInfoWrapperPass>();
  }
  bool runOnFunction(Function &F) override;
};

} // namespace

Test::Test(const Loop &L, BranchInst &Branch) : L(L), Branch(Branch) {
  bool IsKnown = add(*Branch.getCondition());
  for (unsigned N = 0; IsKnown && N != Operations.size(); ++N) {
    Instruction &I = *Operations[N];
    if (auto *Counter = dyn_cast<PHINode>(&I)) {
      Counters.push_back(Counter);
      IsKnown = Counter->getParent() == L.getHeader() &&
                isa<ConstantInt>(Counter->getIncomingValueForBlock(L.getLoopPreheader())) &&
                add(*Counter->getIncomingValueForBlock(L.getLoopLatch()));
    } else {
      IsKnown = isa<BinaryOperator, ICmpInst, CastInst, SelectInst>(I) &&
                all_of(I.operand_values(), [&](Value *V) { return add(*V); });
    }
  }
  if (!IsKnown)
    Counters.clear();
}

bool Test::add(Value &V) {
  if (isa<ConstantInt>(V))
    return true;
  auto *I = dyn_cast<Instruction>(&V);
  if (!I || !I->getType()->isIntegerTy() || !L.contains(I))
    return false;
  Operations.insert(I);
  return Operations.size() <= MostOperations;
}

/// Null when I has no result, as for a shift by too much.
Constant *Test::compute(const Instruction &I, DenseMap<const Value *, Constant *> &Known) const {
  if (Constant *Done = Known.lookup(&I))
    return Done;
  SmallVector<Constant *, 3> Operands;
  for (const Use &U : I.operands()) {
    auto *Operand = dyn_cast<Constant>(U);
    if (!Operand)
      Operand = compute(*cast<Instruction>(U), Known);
    if (!Operand)
      return nullptr;
    Operands.push_back(Operand);
  }
  const DataLayout &DL = I.getModule()->getDataLayout();
  auto *Compare = dyn_cast<ICmpInst>(&I);
  Constant *Result =
      Compare
          ? ConstantFoldCompareInstOperands(Compare->getPredicate(), Operands[0], Operands[1], DL)
          : ConstantFoldInstOperands(const_cast<Instruction *>(&I), Operands, DL);
  return Known[&I] = dyn_cast_or_null<ConstantInt>(Result);
}

unsigned Test::findLastRound() const {
  const bool EndsIfTrue = !L.contains(Branch.getSuccessor(0));
  DenseMap<const Value *, Constant *> Known;
  for (const PHINode *Counter : Counters)
    Known[Counter] = cast<Constant>(Counter->getIncomingValueForBlock(L.getLoopPreheader()));
  for (unsigned Round = 0; Round != MostRounds; ++Round) {
    const Constant *Result = compute(*cast<Instruction>(Branch.getCondition()), Known);
    if (!Result)
      break;
    if (Result->isOneValue() == EndsIfTrue)
      return Round;
    DenseMap<const Value *, Constant *> Next;
    for (const PHINode *Counter : Counters) {
      Value *V = Counter->getIncomingValueForBlock(L.getLoopLatch());
      auto *I = dyn_cast<Instruction>(V);
      if (!(Next[Counter] = I ? compute(*I, Known) : cast<Constant>(V)))
        return MostRounds;
    }
    Known = std::move(Next);
  }
  return MostRounds;
}

bool Test::replace(unsigned LastRound) {
  for (PHINode *Counter : Counters) {
    const APInt *Step;
    if (!match(Counter->getIncomingValueForBlock(L.getLoopLatch()),
               m_Add(m_Specific(Counter), m_APInt(Step))) ||
        Step->getBitWidth() - Step->countTrailingZeros() < Log2_32(MostRounds))
      continue; // it may have the same number in two rounds
    const APInt &First =
        cast<ConstantInt>(Counter->getIncomingValueForBlock(L.getLoopPreheader()))->getValue();
    IRBuilder<> Builder(&Branch);
    Constant *Last = Builder.getInt(First + *Step * LastRound);
    Branch.setCondition(L.contains(Branch.getSuccessor(0)) ? Builder.CreateICmpNE(Counter, Last)
                                                           : Builder.CreateICmpEQ(Counter, Last));
    return true;
  }
  return false;
}

bool CountersThatMeet::runOnFunction(Function &F) {
  const auto &Dominators = getAnalysis<DominatorTreeWrapperPass>().getDomTree();
  bool Changed = false;
  for (const Loop *L : getAnalysis<LoopInfoWrapperPass>().getLoopInfo().getLoopsInPreorder()) {
    if (!L->getLoopPreheader() || !L->getLoopLatch())
      continue;
    SmallVector<BasicBlock *, 4> Exiting;
    L->getExitingBlocks(Exiting);
    for (BasicBlock *Block : Exiting) {
      auto *Branch = dyn_cast<BranchInst>(Block->getTerminator());
      if (!Branch || !Dominators.dominates(Block, L->getLoopLatch()))
        continue;
      Test Ends(*L, *Branch);
      const unsigned LastRound = Ends.hasSeveralCounters() ? Ends.findLastRound() : MostRounds;
      Changed |= LastRound != MostRounds && Ends.replace(LastRound);
    }
  }
  return Changed;
}

char CountersThatMeet::ID = 0;
static PassEntry<CountersThatMeet> Entry("counters-that-meet", "Count loops by several counters");

FunctionPass *createCountersThatMeetPass() { return new CountersThatMeet; }

} // namespace zgpu
