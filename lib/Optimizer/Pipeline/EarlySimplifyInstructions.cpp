//===- EarlySimplifyInstructions.cpp - Population counts in long form -----===//
//
// Shaders count bits by adding fields of 1, 2, 4, 8 and 16 bits in pairs, since older versions of
// their languages had no function for it:
//
//   x = (x & 0x55555555) + (x >> 1 & 0x55555555)
//   ...                                              =>  ctpop(x)
//   x = (x & 0x0000FFFF) + (x >> 16 & 0x0000FFFF)
//
// This has to come before the first combiner, which takes bits out of the masks that it knows
// to be 0. The combiner itself finds the long forms of bit reversals and byte swaps.
//
//===----------------------------------------------------------------------===//

#include "Foundation/PassEntry.h"
#include "Optimizer/Pipeline/Passes.h"
#include "Optimizer/Support/CallBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

namespace {

class EarlySimplifyInstructions : public FunctionPass {
public:
  static char ID;
  EarlySimplifyInstructions() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Early Simplify Instructions Pass"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override;
};

} // namespace

/// The value whose fields Sum adds in pairs, each field Shift bits wide; null for another sum.
static Value *matchPairwiseSum(Value *Sum, unsigned Shift) {
  const unsigned Width = Sum->getType()->getIntegerBitWidth();
  const APInt Mask = APInt::getSplat(Width, APInt::getLowBitsSet(2 * Shift, Shift));
  Value *Fields;
  return match(Sum,
               m_c_Add(m_c_And(m_LShr(m_Value(Fields), m_SpecificInt(Shift)), m_SpecificInt(Mask)),
                       m_c_And(m_Deferred(Fields), m_SpecificInt(Mask))))
             ? Fields
             : nullptr;
}

/// The value whose bits Sum counts; null when it counts none.
static Value *matchPopulationCount(Instruction &Sum) {
  const auto *Ty = dyn_cast<IntegerType>(Sum.getType());
  if (!Ty || Sum.getOpcode() != Instruction::Add || Ty->getBitWidth() < 8 ||
      Ty->getBitWidth() > 32 || !isPowerOf2_32(Ty->getBitWidth()))
    return nullptr;
  Value *Fields = &Sum;
  for (unsigned Shift = Ty->getBitWidth() / 2; Shift && Fields; Shift /= 2)
    Fields = matchPairwiseSum(Fields, Shift);
  return Fields;
}

bool EarlySimplifyInstructions::runOnFunction(Function &F) {
  SmallVector<WeakTrackingVH, 4> Replaced;
  for (Instruction &I : instructions(F)) {
    Value *Counted = matchPopulationCount(I);
    if (!Counted)
      continue;
    IRBuilder<> Builder(&I);
    I.replaceAllUsesWith(createCall(Builder, Intrinsic::ctpop, {I.getType()}, {Counted}));
    Replaced.push_back(&I);
  }
  RecursivelyDeleteTriviallyDeadInstructions(Replaced);
  return !Replaced.empty();
}

char EarlySimplifyInstructions::ID = 0;
static PassEntry<EarlySimplifyInstructions> Entry("EarlySimplifyInstructions",
                                                  "Early Simplify Instructions");

FunctionPass *createEarlySimplifyInstructionsPass() { return new EarlySimplifyInstructions(); }

} // namespace zgpu
