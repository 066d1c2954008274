//===- CarriedValues.cpp - Long values are frozen in front of loop passes -===//
//
// They ask ScalarEvolution; see LongValues.h. Pass managers run this in front of each pass that
// does.
//
//===----------------------------------------------------------------------===//

#include "Analysis/LongValues.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/Passes.h"

using namespace llvm;

namespace zgpu {

namespace {

class CarriedValues : public FunctionPass {
public:
  static char ID;
  CarriedValues() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<LoopInfoWrapperPass>();
    AU.setPreservesAll(); // what somebody knows about a value is also true of the frozen one
  }
  bool runOnFunction(Function &F) override {
    return !freezeLongValues(F, getAnalysis<LoopInfoWrapperPass>().getLoopInfo()).empty();
  }
};

} // namespace

char CarriedValues::ID = 0;
static PassEntry<CarriedValues> Entry("carried-values", "Values that take too long to be followed");

FunctionPass *createCarriedValuesPass() { return new CarriedValues; }

} // namespace zgpu
