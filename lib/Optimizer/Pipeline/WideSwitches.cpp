//===- WideSwitches.cpp - Switches ask whole registers --------------------===//
//
// LLVM gives a switch the narrowest type that holds its value. But nothing compares bytes: each
// compare of the tree that the switch becomes would extend the byte again.
//
//   switch (trunc %x to i8) { 1: ... 200: ... }  =>  switch (%x & 255) { 1: ... 200: ... }
//
//===----------------------------------------------------------------------===//

#include "Foundation/PassEntry.h"
#include "Optimizer/Pipeline/Passes.h"
#include "llvm/IR/Function.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/PatternMatch.h"
#include "llvm/Pass.h"

using namespace llvm;
using namespace llvm::PatternMatch;

namespace zgpu {

namespace {

class WideSwitches : public FunctionPass {
public:
  static char ID;
  WideSwitches() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Wide switches"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }
  bool runOnFunction(Function &F) override;
};

} // namespace

bool WideSwitches::runOnFunction(Function &F) {
  constexpr unsigned NarrowestCompare = 16;
  bool Changed = false;
  for (BasicBlock &BB : F) {
    auto *Switch = dyn_cast<SwitchInst>(BB.getTerminator());
    if (!Switch || Switch->getCondition()->getType()->getIntegerBitWidth() >= NarrowestCompare)
      continue;
    IRBuilder<> Builder(Switch);
    Type *Wide = Builder.getInt32Ty();
    Value *Byte = Switch->getCondition(), *Whole;
    const uint64_t Mask = maskTrailingOnes<uint64_t>(Byte->getType()->getIntegerBitWidth());
    Switch->setCondition(match(Byte, m_Trunc(m_Value(Whole))) && Whole->getType() == Wide
                             ? Builder.CreateAnd(Whole, Mask)
                             : Builder.CreateZExt(Byte, Wide));
    for (auto Case : Switch->cases())
      Case.setValue(Builder.getInt32(Case.getCaseValue()->getZExtValue()));
    Changed = true;
  }
  return Changed;
}

char WideSwitches::ID = 0;

static PassEntry<WideSwitches> Entry("zgpu-wide-switches", "Wide switches");

FunctionPass *createWideSwitchesPass() { return new WideSwitches; }

} // namespace zgpu
