//===- LoopSums.cpp - Sums that loops can step ----------------------------===//
//
// LLVM's combiner makes an `or` of a sum whose numbers have no common bits. Loop strength
// reduction knows sums only, and would leave the product to each round:
//
//   %row = or i32 %tile, %y             %row = add i32 %tile, %y
//   %i = mul i32 %row, %width      =>   %i = mul i32 %row, %width    (which then steps by
//                                                                     8 * %width)
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/Passes.h"
#include "Foundation/PassEntry.h"
#include "llvm/Analysis/ValueTracking.h"
#include "llvm/IR/Function.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace zgpu {

namespace {

class LoopSums : public FunctionPass {
public:
  static char ID;
  LoopSums() : FunctionPass(ID) {}

  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }

  bool runOnFunction(Function &F) override {
    bool Changed = false;
    for (BasicBlock &BB : F)
      for (PHINode &Phi : BB.phis())
        if (isCounter(Phi))
          for (User *U : make_early_inc_range(Phi.users()))
            Changed |= makeSum(cast<Instruction>(*U));
    return Changed;
  }

private:
  static bool isCounter(const PHINode &Phi) {
    BinaryOperator *Step;
    Value *Start, *By;
    return Phi.getType()->isIntegerTy() && matchSimpleRecurrence(&Phi, Step, Start, By) &&
           Step->getOpcode() == Instruction::Add;
  }

  /// Constants are found in an `or`, too.
  static bool makeSum(Instruction &I) {
    if (I.getOpcode() != Instruction::Or || isa<Constant>(I.getOperand(1)) ||
        I.getOperand(0) == I.getOperand(1) ||
        !haveNoCommonBitsSet(I.getOperand(0), I.getOperand(1), I.getModule()->getDataLayout()))
      return false;
    BinaryOperator *Sum = BinaryOperator::CreateAdd(I.getOperand(0), I.getOperand(1), "", &I);
    Sum->takeName(&I);
    I.replaceAllUsesWith(Sum);
    I.eraseFromParent();
    return true;
  }
};

} // namespace

char LoopSums::ID = 0;

static PassEntry<LoopSums> Entry("zgpu-loop-sums", "Sums that loops can step");

FunctionPass *createLoopSums() { return new LoopSums; }

} // namespace zgpu
