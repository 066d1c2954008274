//===- EmptyStores.cpp - Stores of values that don't exist ----------------===//
//
//   %v = load poison   =>   store poison, null   =>   nothing
//
// LLVM's combiner marks code that it takes for unreachable by a store to address 0. Here the first
// variable of a memory lies there, and a shader with an index that has no value does run.
//
//===----------------------------------------------------------------------===//

#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/ADT/STLExtras.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"

using namespace llvm;

namespace zgpu {

namespace {

class EmptyStores : public FunctionPass {
public:
  static char ID;
  EmptyStores() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override { AU.setPreservesCFG(); }
  bool runOnFunction(Function &F) override {
    bool Changed = false;
    for (Instruction &I : make_early_inc_range(instructions(F)))
      if (auto *Store = dyn_cast<StoreInst>(&I);
          Store && Store->isSimple() && isa<UndefValue>(Store->getValueOperand())) {
        Store->eraseFromParent();
        Changed = true;
      }
    return Changed;
  }
};

} // namespace

char EmptyStores::ID = 0;
static PassEntry<EmptyStores> Entry("empty-stores", "Remove stores of values that don't exist");

FunctionPass *createEmptyStoresPass() { return new EmptyStores(); }

} // namespace zgpu
