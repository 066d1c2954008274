//===- DefinedResults.cpp - What LLVM takes for undefined has a result ----===//
//
//   shl i32 %x, %n   =>   shl i32 %x, (and %n, 31)
//
// The GPU reads no more bits of the distance. LLVM takes a shift by 32 for undefined, and all that
// depends on it, when the distance turns out to be constant. So this comes before the inliner and
// the loop passes. The back end takes the masks away.
//
// The same walk freezes other results of that kind; see FrozenValues.cpp.
//
//===----------------------------------------------------------------------===//

#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/PatternMatch.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

bool limitShiftDistance(Instruction &Shift) {
  if (!Shift.isShift())
    return false;
  const unsigned Bits = Shift.getType()->getScalarSizeInBits();
  Value *Distance = Shift.getOperand(1);
  Constant *Mask = ConstantInt::get(Distance->getType(), Bits - 1);
  const APInt *Known;
  if (!isPowerOf2_32(Bits) || (match(Distance, m_APInt(Known)) && Known->ult(Bits)) ||
      match(Distance, m_And(m_Value(), m_Specific(Mask))))
    return false;
  Shift.setOperand(1, IRBuilder<>(&Shift).CreateAnd(Distance, Mask));
  return true;
}

namespace {

class DefinedResults : public FunctionPass {
public:
  static char ID;
  DefinedResults() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override {
    bool Changed = false;
    for (Instruction &I : instructions(F))
      Changed |= limitShiftDistance(I) || freezeValue(I, /*WithElements=*/true);
    return Changed;
  }
};

} // namespace

char DefinedResults::ID = 0;
static PassEntry<DefinedResults> Entry("defined-results",
                                       "Shifts, quotients and conversions have a result");

FunctionPass *createDefinedResultsPass() { return new DefinedResults(); }

} // namespace zgpu
