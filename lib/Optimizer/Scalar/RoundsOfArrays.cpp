//===- RoundsOfArrays.cpp - An array says how often a loop runs -----------===//
//
//   float w[6];                                  for (i = 1; i < 6; ++i) {
//   for (i = 1; i <= n; ++i)               =>      next = sum + texture(t, p * i) * w[i];
//     sum += texture(t, p * i) * w[i];             sum = i <= n ? next : sum;
//                                                }
//
// Only run time knows n, but an index must be inside its array. So the loop can be unrolled, and
// its samples wait together. A filter that declares a short array uses most of it, as a rule.
//
// A loop gets a fixed number of rounds when
//
// 1. it counts up to a number that it doesn't change, and ends there only,
// 2. it takes samples, with little work beside them: the rounds behind n cost that in vain,
// 3. each round reads a short array at the counter,
// 4. the other rounds disturb nobody: they write nothing, and all that they read is there.
//
//===----------------------------------------------------------------------===//

#include "Analysis/GpuPredicates.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Scalar/Passes.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/PatternMatch.h"
#include <optional>

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

static constexpr uint64_t MostRounds = 8;
static constexpr unsigned MostOperations = 48; ///< of a round

namespace {

/// for (Counter = Start; Test; ++Counter), with one block behind the test.
struct CountedLoop {
  PHINode *Counter;
  uint64_t Start;
  BranchInst *Branch; ///< where the test decides
  bool EndsIfTrue;
  BasicBlock *Body;
};

class RoundsOfArrays : public FunctionPass {
public:
  static char ID;
  RoundsOfArrays() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    preserveCFG(AU);
    AU.addRequired<LoopInfoWrapperPass>();
  }
  bool runOnFunction(Function &F) override;
};

} // namespace

/// A number that stays what it is in a loop that writes nothing.
static bool isFixed(const Value *V, const Loop &L) {
  auto *Load = dyn_cast<LoadInst>(V);
  return L.isLoopInvariant(V) || (Load && isa<Constant>(Load->getPointerOperand()));
}

static std::optional<CountedLoop> findCounter(const Loop &L) {
  BasicBlock *Header = L.getHeader(), *Body = L.getLoopLatch();
  auto *Branch = dyn_cast<BranchInst>(Header->getTerminator());
  auto *Test =
      Branch && Branch->isConditional() ? dyn_cast<ICmpInst>(Branch->getCondition()) : nullptr;
  if (L.getNumBlocks() != 2 || !Test || !Body || !Body->getSingleSuccessor())
    return {};
  const bool EndsIfTrue = Branch->getSuccessor(0) != Body;
  const auto Stays = EndsIfTrue ? Test->getInversePredicate() : Test->getPredicate();
  auto *Counter = dyn_cast<PHINode>(Test->getOperand(0));
  if (!(ICmpInst::isLT(Stays) || ICmpInst::isLE(Stays)) || isa<Constant>(Test->getOperand(1)) ||
      !isFixed(Test->getOperand(1), L) || !Counter || Counter->getParent() != Header ||
      Counter->getNumIncomingValues() != 2 ||
      !match(Counter->getIncomingValueForBlock(Body), m_Add(m_Specific(Counter), m_One())))
    return {};
  auto *Start = dyn_cast<ConstantInt>(
      Counter->getIncomingValue(Counter->getIncomingBlock(0) == Body ? 1 : 0));
  if (!Start || Start->getValue().uge(MostRounds))
    return {};
  return CountedLoop{Counter, Start->getZExtValue(), Branch, EndsIfTrue, Body};
}

/// Rounds until Index leaves an array of Count elements; 0 when nobody knows.
static uint64_t countRounds(const Value *Index, uint64_t Count, const CountedLoop &L) {
  match(Index, m_ZExtOrSExt(m_Value(Index)));
  ConstantInt *More = nullptr;
  if (Index != L.Counter && !match(Index, m_Add(m_Specific(L.Counter), m_ConstantInt(More))))
    return 0;
  const uint64_t First = L.Start + (More ? More->getSExtValue() : 0);
  return First < Count ? Count - First : 0;
}

/// The same for an address. What it is part of must be one variable.
static uint64_t countRounds(const GetElementPtrInst &Address, const CountedLoop &L) {
  if (!isa<Constant, AllocaInst>(Address.getPointerOperand()))
    return 0;
  uint64_t Rounds = ~0ull;
  Type *Ty = nullptr; // the first index is one of the pointer
  for (const Use &Index : Address.indices()) {
    auto *Array = dyn_cast_or_null<ArrayType>(Ty);
    if (!isa<Constant>(Index))
      Rounds = std::min(Rounds, Array ? countRounds(Index, Array->getNumElements(), L) : 0);
    Ty = Ty ? GetElementPtrInst::getTypeAtIndex(Ty, Index) : Address.getSourceElementType();
  }
  return Rounds;
}

/// How often the loop runs at most; 0 when it must stay as it is.
static uint64_t countRounds(const Loop &L, const CountedLoop &Counted) {
  uint64_t Rounds = ~0ull;
  unsigned Operations = 0, Samples = 0;
  for (const BasicBlock *BB : L.blocks())
    for (const Instruction &I : *BB) {
      if ((I.mayHaveSideEffects() && !isRemovableIntrinsicCall(&I)) ||
          isSubgroupIntrinsicCall(&I) || (isa<CallInst>(I) && !getIntrinsicID(&I)))
        return 0;
      Operations += !isa<PHINode, CastInst, GetElementPtrInst, ExtractElementInst,
                         InsertElementInst, BranchInst>(I);
      Samples += getIntrinsicID(&I) == Intrinsic::zgpu_fsample;
      if (auto *Load = dyn_cast<LoadInst>(&I); Load && !isa<Constant>(Load->getPointerOperand())) {
        auto *Address = dyn_cast<GetElementPtrInst>(Load->getPointerOperand());
        Rounds = std::min(Rounds, Address ? countRounds(*Address, Counted) : 0);
      }
      // What stands behind the loop knows the last round by its number.
      const bool IsKept = isa<PHINode>(I) && &I != Counted.Counter;
      if (!IsKept &&
          any_of(I.users(), [&](const User *U) { return !L.contains(cast<Instruction>(U)); }))
        return 0;
    }
  return Samples && Operations <= MostOperations && Rounds > 1 && Rounds <= MostRounds ? Rounds : 0;
}

/// Runs the loop Rounds times. Those behind its end leave everything as it was.
static void fixRounds(const CountedLoop &L, uint64_t Rounds) {
  IRBuilder<> B(L.Body->getTerminator());
  for (PHINode &Phi : L.Counter->getParent()->phis()) {
    Value *const Next = Phi.getIncomingValueForBlock(L.Body);
    if (&Phi == L.Counter || Next == &Phi)
      continue;
    Value *const Test = L.Branch->getCondition();
    Phi.setIncomingValueForBlock(L.Body, L.EndsIfTrue ? B.CreateSelect(Test, &Phi, Next)
                                                      : B.CreateSelect(Test, Next, &Phi));
  }
  B.SetInsertPoint(L.Branch);
  Value *const End = ConstantInt::get(L.Counter->getType(), L.Start + Rounds);
  L.Branch->setCondition(L.EndsIfTrue ? B.CreateICmpUGE(L.Counter, End)
                                      : B.CreateICmpULT(L.Counter, End));
}

bool RoundsOfArrays::runOnFunction(Function &F) {
  bool Changed = false;
  for (const Loop *L : getAnalysis<LoopInfoWrapperPass>().getLoopInfo().getLoopsInPreorder()) {
    const std::optional<CountedLoop> Counted = findCounter(*L);
    const uint64_t Rounds = Counted ? countRounds(*L, *Counted) : 0;
    if (Rounds)
      fixRounds(*Counted, Rounds);
    Changed |= Rounds != 0;
  }
  return Changed;
}

char RoundsOfArrays::ID = 0;

static PassEntry<RoundsOfArrays> Entry("zgpu-rounds-of-arrays", "Count loops by their arrays");

FunctionPass *createRoundsOfArraysPass() { return new RoundsOfArrays; }

} // namespace zgpu
