//===- IndicesInRange.cpp - No register beside an array is touched --------===//
//
// An array in registers is a vector, and the GPU finds the element by counting registers from the
// first one. Behind the last one lie other values, also those of other waves. LLVM takes it for
// granted that an access with a wrong index does nothing but give a useless value, and lets it run
// without the test that the shader had put in front:
//
//   if (n < 8) a[n] = 1;   =>   a' = insertelement <8 x i32> a, 1, n      writes any register
//                               a = n < 8 ? a' : a
//
// So an index that may be too large becomes the last one. The ranges of loop counters and the tests
// that are still there save most of the work.
//
// A loop that goes a round too far leaves the array, too. When it is unrolled, LLVM takes such an
// element for undefined, and with a branch on it all that the shader writes. So the counters of
// these loops get their limit before, and the last element isn't written for one that is missing.
//
//===----------------------------------------------------------------------===//

#include "Analysis/KnownBits.h"
#include "Analysis/LoopRounds.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/Analysis/ScalarEvolutionExpressions.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace zgpu {

namespace {

class IndicesInRange : public FunctionPass {
public:
  static char ID;
  explicit IndicesInRange(bool OnlyCounters = false)
      : FunctionPass(ID), OnlyCounters(OnlyCounters) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    preserveCFG(AU);
    AU.addRequired<LoopInfoWrapperPass>();
    AU.addRequired<ScalarEvolutionOnDemand>();
  }
  bool runOnFunction(Function &F) override;

private:
  const bool OnlyCounters;
};

} // namespace

/// The operand with the index of an element, when only run time knows it; else null. The vector may
/// be a constant: short ones are written to registers, too.
static Use *getIndex(Instruction &I) {
  const bool IsAccess = isa<InsertElementInst, ExtractElementInst>(I);
  Use *Index = IsAccess ? &I.getOperandUse(I.getNumOperands() - 1) : nullptr;
  return Index && !isa<Constant>(Index) ? Index : nullptr;
}

static bool isKnownWhenUnrolled(Value *Index, ScalarEvolution &SE) {
  auto *Counter = dyn_cast<SCEVAddRecExpr>(SE.getSCEV(Index));
  return Counter && SE.getSmallConstantMaxTripCount(Counter->getLoop());
}

bool IndicesInRange::runOnFunction(Function &F) {
  if (OnlyCounters && getAnalysis<LoopInfoWrapperPass>().getLoopInfo().empty())
    return false;
  auto &Evolution = getAnalysis<ScalarEvolutionOnDemand>();
  bool Changed = false;
  for (Instruction &I : instructions(F)) {
    Use *Index = getIndex(I);
    auto *Vector = Index ? dyn_cast<FixedVectorType>(I.getOperand(0)->getType()) : nullptr;
    if (!Vector)
      continue;
    Type *Ty = Index->get()->getType();
    const uint64_t Count = Vector->getNumElements();
    // Bits are known at less cost than ranges.
    if (!isUIntN(Ty->getIntegerBitWidth(), Count) ||
        gpuKnownBits(*Index, F.getParent()->getDataLayout()).getMaxValue().ult(Count))
      continue;
    ScalarEvolution &SE = Evolution.get();
    if (OnlyCounters && !isKnownWhenUnrolled(*Index, SE))
      continue;
    if (SE.isKnownPredicateAt(CmpInst::ICMP_ULT, SE.getSCEV(*Index), SE.getConstant(Ty, Count), &I))
      continue;
    Function *Min = Intrinsic::getDeclaration(F.getParent(), Intrinsic::zgpu_umin, {Ty});
    IRBuilder<> Builder(&I);
    Value *Last = Builder.CreateCall(Min, {*Index, ConstantInt::get(Ty, Count - 1)});
    if (OnlyCounters && isa<InsertElementInst>(I)) {
      Value *Exists = Builder.CreateICmpULT(*Index, ConstantInt::get(Ty, Count));
      Value *Old = Builder.CreateExtractElement(I.getOperand(0), Last);
      I.setOperand(1, Builder.CreateSelect(Exists, I.getOperand(1), Old));
    }
    Index->set(Last);
    Changed = true;
  }
  return Changed;
}

char IndicesInRange::ID = 0;

static PassEntry<IndicesInRange> Entry("IndicesInRange", "Indices of arrays in registers");

FunctionPass *createIndicesInRangePass(bool OnlyCounters) {
  return new IndicesInRange(OnlyCounters);
}

} // namespace zgpu
