//===- KnownBranches.cpp - Branches that always go the same way -----------===//
//
// Without optimisation, unrolled loops keep their tests, whose results are constants. Behind a
// branch that is never taken lies no code, but the fibers would wait for each other there. So such
// a branch becomes a jump, and what nobody reaches any more goes.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/Passes.h"
#include "Foundation/PassEntry.h"
#include "llvm/IR/Function.h"
#include "llvm/Pass.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;

namespace zgpu {

namespace {

class KnownBranches : public FunctionPass {
public:
  static char ID;
  KnownBranches() : FunctionPass(ID) {}

  bool runOnFunction(Function &F) override {
    bool Changed = false;
    for (BasicBlock &BB : F)
      Changed |= ConstantFoldTerminator(&BB, /*DeleteDeadConditions=*/true);
    if (Changed)
      removeUnreachableBlocks(F);
    return Changed;
  }
};

} // namespace

char KnownBranches::ID = 0;

static PassEntry<KnownBranches> Entry("KnownBranches", "Branches that always go the same way");

FunctionPass *createKnownBranches() { return new KnownBranches; }

} // namespace zgpu
