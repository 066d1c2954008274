//===- CarriedValues.cpp - Rounds that are too long for ScalarEvolution ---===//
//
//   loop: %a = phi i32 [ 1, %entry ], [ %next, %loop ]   =>   ... [ %f, %loop ]
//         ...                                                 ...
//         %next = add i32 %x, %y                              %next = add i32 %x, %y
//                                                             %f = freeze i32 %next
//
// ScalarEvolution follows a PHI back through a whole round to the next PHI, and from there through
// the round again. Forty integers that depend on one another in 200 lines overflow the stack so.
// It doesn't look behind a `freeze`. What it could know of such values is nothing; counters keep
// their way.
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

/// The places where a loop's PHIs take integers that its rounds compute.
static void findCarried(Loop &L, SmallVectorImpl<Use *> &Carried) {
  for (PHINode &PHI : L.getHeader()->phis())
    if (PHI.getType()->isIntegerTy())
      for (Use &Next : PHI.incoming_values())
        if (isComputed(Next, *L.getHeader()) && L.contains(PHI.getIncomingBlock(Next)) &&
            !isCount(Next, PHI, L))
          Carried.push_back(&Next);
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
    for (Loop *Outermost : getAnalysis<LoopInfoWrapperPass>().getLoopInfo())
      Changed |= shorten(*Outermost);
    return Changed;
  }

private:
  static bool shorten(Loop &Outermost) {
    SmallVector<Use *, 32> Carried;
    for (Loop *L : Outermost.getLoopsInPreorder())
      findCarried(*L, Carried);
    size_t Computations = 0;
    for (const BasicBlock *Block : Outermost.blocks())
      for (const Instruction &I : *Block)
        Computations += I.getType()->isIntegerTy() && isa<BinaryOperator, CastInst>(I);
    if (Carried.size() * Computations <= MostLevels)
      return false;
    for (Use *Next : Carried) {
      BasicBlock *Before = cast<PHINode>(Next->getUser())->getIncomingBlock(*Next);
      Next->set(new FreezeInst(*Next, "", Before->getTerminator()));
    }
    return true;
  }
};

} // namespace

char CarriedValues::ID = 0;
static PassEntry<CarriedValues> Entry("carried-values", "Rounds that are too long to be followed");

FunctionPass *createCarriedValuesPass() { return new CarriedValues; }

} // namespace zgpu
