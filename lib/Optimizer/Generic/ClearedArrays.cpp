//===- ClearedArrays.cpp - Arrays begin without what others left there ----===//
//
// A variable in memory has what the last shader had at its place. A shader that nobody trusts could
// read it, so the memory is cleared first. In registers nothing is left to do: what has no value
// there becomes zero.
//
//===----------------------------------------------------------------------===//

#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace zgpu {

namespace {

class ClearedArrays : public FunctionPass {
public:
  static char ID;
  ClearedArrays() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override { AU.setPreservesCFG(); }
  bool runOnFunction(Function &F) override;
};

} // namespace

bool ClearedArrays::runOnFunction(Function &F) {
  const DataLayout &DL = F.getParent()->getDataLayout();
  SmallVector<AllocaInst *, 8> Variables;
  for (Instruction &I : F.getEntryBlock())
    if (auto *Variable = dyn_cast<AllocaInst>(&I); Variable && Variable->isStaticAlloca())
      Variables.push_back(Variable);
  for (AllocaInst *Variable : Variables) {
    IRBuilder<> Builder(Variable->getNextNode()); // its first values may come in front of others
    Builder.CreateMemSet(Variable, Builder.getInt8(0),
                         Variable->getAllocationSizeInBits(DL)->getFixedSize() / 8,
                         Variable->getAlign());
  }
  return !Variables.empty();
}

char ClearedArrays::ID = 0;

static PassEntry<ClearedArrays> Entry("ClearedArrays", "Arrays in memory begin with zeros");

FunctionPass *createClearedArraysPass() { return new ClearedArrays; }

} // namespace zgpu
