//===- InstructionsInOrder.cpp - A large shader is read from memory in a row ===//
//
// Each pass leaves holes, and its new instructions fill those of others. Behind the loop passes
// neighbours lie so far apart that each step through a large shader waits for memory, and a hundred
// walks are still to come. So all instructions move once, to where they stand one behind the other.
//
// Nothing else changes. Even the users of a value keep their order, as passes go by it.
//
//===----------------------------------------------------------------------===//

#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/IR/Argument.h"
#include "llvm/IR/Function.h"
#include "llvm/IR/IntrinsicInst.h"
#include <vector>

using namespace llvm;

namespace zgpu {

/// What a core's cache holds needs no order: the move would cost as much as it brings.
static constexpr size_t LeastInstructions = 6000;

/// Gives Copy the place of I in the lists of users that its operands have.
static void takeOperands(Instruction &Copy, Instruction &I, Value &Placeholder) {
  for (auto [New, Old] : zip(Copy.operands(), I.operands())) {
    New.set(&Placeholder); // two uses of the same value wouldn't change places
    New.swap(Old);
    Old.set(nullptr);
  }
}

static void takeUsers(Instruction &Copy, Instruction &I) {
  I.replaceAllUsesWith(&Copy);
  if (Copy.hasNUsesOrMore(2))
    Copy.reverseUseList(); // they were added one by one, each in front of the others
}

namespace {

class InstructionsInOrder : public FunctionPass {
public:
  static char ID;
  InstructionsInOrder() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override;
};

} // namespace

bool InstructionsInOrder::runOnFunction(Function &F) {
  if (hasFewerInstructions(F, LeastInstructions))
    return false;
  Argument Placeholder(Type::getInt32Ty(F.getContext()));
  std::vector<Instruction *> Moved; // keep their memory until the end, so that copies get new one
  for (BasicBlock &Block : F)
    for (Instruction &I : make_early_inc_range(Block)) {
      if (isa<AssumeInst>(I)) // LLVM's list of them would lose it
        continue;
      Instruction *Copy = I.clone();
      Copy->insertBefore(&I);
      takeOperands(*Copy, I, Placeholder);
      takeUsers(*Copy, I);
      Copy->takeName(&I);
      I.removeFromParent();
      Moved.push_back(&I);
    }
  for (Instruction *I : Moved)
    I->deleteValue();
  return true;
}

char InstructionsInOrder::ID = 0;
static PassEntry<InstructionsInOrder> Entry("instructions-in-order",
                                            "Instructions stand in memory as in the shader");

FunctionPass *createInstructionsInOrderPass() { return new InstructionsInOrder; }

} // namespace zgpu
