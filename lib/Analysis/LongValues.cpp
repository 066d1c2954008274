#include "Analysis/LongValues.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;

namespace zgpu {

/// Most of what is followed around loops. A level takes some 500 bytes of the stack, and drivers'
/// threads may have 1 MB.
static constexpr unsigned MostLevels = 1000;

/// Most integers that are computed from one another in a row. ScalarEvolution adds up what they
/// begin with, so twice as many take four times as long.
static constexpr unsigned LongestChain = 200;

/// `i + step`, which ScalarEvolution knows without a look at the rest of the round.
static bool isCount(const Value *Next, const PHINode &PHI, const Loop &L) {
  auto *Step = dyn_cast<BinaryOperator>(Next);
  return Step && ((Step->getOperand(0) == &PHI && L.isLoopInvariant(Step->getOperand(1))) ||
                  (Step->getOperand(1) == &PHI && L.isLoopInvariant(Step->getOperand(0))));
}

/// Is there anything to follow? Not where two variables change places.
static bool isComputed(const Value *Next, const BasicBlock &Header) {
  auto *I = dyn_cast<Instruction>(Next);
  return I && !isa<FreezeInst>(I) && !(isa<PHINode>(I) && I->getParent() == &Header);
}

/// The PHIs of integers that the rounds of a loop compute.
static void findCarried(Loop &L, SmallVectorImpl<PHINode *> &Carried) {
  BasicBlock &Header = *L.getHeader();
  for (PHINode &PHI : Header.phis())
    if (PHI.getType()->isIntegerTy() && any_of(PHI.incoming_values(), [&](const Use &Next) {
          return isComputed(Next, Header) && L.contains(PHI.getIncomingBlock(Next)) &&
                 !isCount(Next, PHI, L);
        }))
      Carried.push_back(&PHI);
}

/// Levels: from the last loop on, since values begin with those of the loop before.
static void shortenRounds(Loop &Outermost, size_t &Levels, SmallVectorImpl<WeakVH> &Frozen) {
  SmallVector<PHINode *, 32> Carried;
  for (Loop *L : Outermost.getLoopsInPreorder())
    findCarried(*L, Carried);
  if (Carried.empty())
    return;
  size_t Computations = 0;
  for (const BasicBlock *Block : Outermost.blocks())
    for (const Instruction &I : *Block)
      Computations += I.getType()->isIntegerTy() && isa<BinaryOperator, CastInst>(I);
  Levels += (Carried.size() + 1) * Computations; // back to a PHI, and around for each
  if (Levels <= MostLevels)
    return;
  Levels = 0;
  for (PHINode *PHI : Carried)
    for (BasicBlock *From : PHI->blocks()) { // also from outside, where a loop before may lie
      Value *Next = PHI->getIncomingValueForBlock(From);
      if (isComputed(Next, *PHI->getParent())) {
        Frozen.push_back(new FreezeInst(Next, "", From->getTerminator()));
        PHI->setIncomingValueForBlock(From, Frozen.back());
      }
    }
}

static bool hasFewIntegers(const Function &F) {
  unsigned Integers = 0;
  for (const BasicBlock &Block : F)
    for (const Instruction &I : Block)
      if (I.getType()->isIntegerTy() && ++Integers > LongestChain)
        return false;
  return true;
}

/// Freezes integers that hundreds of computations in a row lead to.
static void shortenChains(Function &F, SmallVectorImpl<WeakVH> &Frozen) {
  if (hasFewIntegers(F))
    return;
  DenseMap<const Value *, unsigned> Levels;
  for (BasicBlock *Block : ReversePostOrderTraversal<Function *>(&F))
    for (Instruction &I : make_early_inc_range(*Block)) {
      const bool IsInteger = I.getType()->isIntegerTy();
      if (!(IsInteger || I.getType()->isPointerTy()) ||
          isa<FreezeInst, LoadInst, ExtractElementInst>(I))
        continue;
      unsigned Level = 1;
      for (const Value *Operand : I.operand_values())
        Level = std::max(Level, Levels.lookup(Operand) + 1);
      if (Level <= LongestChain || !IsInteger) {
        Levels[&I] = Level;
        continue;
      }
      auto *Result = new FreezeInst(
          &I, "", isa<PHINode>(I) ? &*Block->getFirstInsertionPt() : I.getNextNode());
      I.replaceUsesWithIf(Result, [&](const Use &Reader) { return Reader.getUser() != Result; });
      Frozen.push_back(Result);
    }
}

SmallVector<WeakVH, 0> freezeLongValues(Function &F, const LoopInfo &Loops) {
  SmallVector<WeakVH, 0> Frozen;
  size_t Levels = 0;
  for (Loop *Outermost : Loops)
    shortenRounds(*Outermost, Levels, Frozen);
  shortenChains(F, Frozen);
  return Frozen;
}

} // namespace zgpu
