//===- UnreachedBlocks.cpp - Blocks that nobody enters go -----------------===//
//
// Dominators and loops never knew them, so these stay as they are. LLVM's pass would have the loops
// computed anew.
//
//===----------------------------------------------------------------------===//

#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/Transforms/Utils/BasicBlockUtils.h"

using namespace llvm;

namespace zgpu {

namespace {

class UnreachedBlocks : public FunctionPass {
public:
  static char ID;
  UnreachedBlocks() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addPreserved<DominatorTreeWrapperPass>();
    AU.addPreserved<LoopInfoWrapperPass>();
  }
  bool runOnFunction(Function &F) override { return EliminateUnreachableBlocks(F); }
};

} // namespace

char UnreachedBlocks::ID = 0;
static PassEntry<UnreachedBlocks> Entry("unreached-blocks", "Blocks that nobody enters go");

FunctionPass *createUnreachedBlocksPass() { return new UnreachedBlocks; }

} // namespace zgpu
