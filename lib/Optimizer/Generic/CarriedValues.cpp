//===- CarriedValues.cpp - Rounds that are too long for ScalarEvolution ---===//
//
//   loop: %a = phi i32 [ 1, %entry ], [ %next, %loop ]   =>   ... [ %f, %loop ]
//         ...                                                 ...
//         %next = add i32 %x, %y                              %next = add i32 %x, %y
//                                                             %f = freeze i32 %next
//
// ScalarEvolution follows a PHI back through a whole round to the next PHI, and from there through
// the round again, and on into the loop before. Forty integers that depend on one another in 200
// lines overflow the stack so, and so do four loops in a row with a few of them. It doesn't look
// behind a `freeze`. What it could know of such values is nothing; counters keep their way.
//
//===----------------------------------------------------------------------===//

#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;

namespace zgpu {

/// A level takes some 500 bytes of the stack, and drivers' threads may have 1 MB.
static constexpr size_t MostLevels = 1000;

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

namespace {

class CarriedValues : public FunctionPass {
public:
  static char ID;
  CarriedValues() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    preserveLoopForms(AU);
    AU.addRequired<LoopInfoWrapperPass>();
  }
  bool runOnFunction(Function &F) override {
    bool Changed = false;
    size_t Levels = 0; // from the last loop on: its values begin with those of the loop before
    for (Loop *Outermost : getAnalysis<LoopInfoWrapperPass>().getLoopInfo())
      Changed |= shorten(*Outermost, Levels);
    return Changed;
  }

private:
  static bool shorten(Loop &Outermost, size_t &Levels) {
    SmallVector<PHINode *, 32> Carried;
    for (Loop *L : Outermost.getLoopsInPreorder())
      findCarried(*L, Carried);
    if (Carried.empty())
      return false;
    size_t Computations = 0;
    for (const BasicBlock *Block : Outermost.blocks())
      for (const Instruction &I : *Block)
        Computations += I.getType()->isIntegerTy() && isa<BinaryOperator, CastInst>(I);
    Levels += (Carried.size() + 1) * Computations; // back to a PHI, and around for each
    if (Levels <= MostLevels)
      return false;
    Levels = 0;
    for (PHINode *PHI : Carried)
      for (BasicBlock *From : PHI->blocks()) { // also from outside, where a loop before may lie
        Value *Next = PHI->getIncomingValueForBlock(From);
        if (isComputed(Next, *PHI->getParent()))
          PHI->setIncomingValueForBlock(From, new FreezeInst(Next, "", From->getTerminator()));
      }
    return true;
  }
};

} // namespace

char CarriedValues::ID = 0;
static PassEntry<CarriedValues> Entry("carried-values", "Rounds that are too long to be followed");

FunctionPass *createCarriedValuesPass() { return new CarriedValues; }

} // namespace zgpu
