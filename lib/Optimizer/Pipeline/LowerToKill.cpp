//===- LowerToKill.cpp - Invocations end in one way only ------------------===//
//
// The GPU has one instruction for pixels that are dropped: `kill` makes them helpers, which
// go on for their neighbours' sake. A `terminate` goes no further than that:
//
//   demote.to.helper.invocation()  =>  kill(true)
//   terminate.invocation()         =>  kill(true)
//                                      ret void
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Pipeline/Passes.h"
#include "Optimizer/Support/CallBuilder.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/Transforms/Utils/Local.h"

using namespace llvm;

namespace zgpu {

namespace {

class LowerToKill : public FunctionPass {
public:
  static char ID;
  LowerToKill() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Lower To Kill Pass"; }
  bool runOnFunction(Function &F) override;
};

} // namespace

/// Nothing behind the call runs any more.
static void returnAt(CallInst &Call) {
  BasicBlock *Head = Call.getParent();
  Head->splitBasicBlock(&Call);
  Head->getTerminator()->eraseFromParent();
  ReturnInst::Create(Call.getContext(), Head);
  Call.eraseFromParent();
}

bool LowerToKill::runOnFunction(Function &F) {
  SmallVector<CallInst *, 4> Demotes, Terminates;
  for (Instruction &I : instructions(F)) {
    const unsigned ID = getIntrinsicID(&I);
    if (ID == Intrinsic::zgpu_demote_to_helper_invocation)
      Demotes.push_back(cast<CallInst>(&I));
    else if (ID == Intrinsic::zgpu_terminate_invocation)
      Terminates.push_back(cast<CallInst>(&I));
  }
  auto CreateKill = [](CallInst &Call) {
    IRBuilder<> Builder(&Call);
    createCall(Builder, Intrinsic::zgpu_kill, {}, {Builder.getTrue()});
  };
  for (CallInst *Call : Demotes) {
    CreateKill(*Call);
    Call->eraseFromParent();
  }
  for (CallInst *Call : Terminates) {
    CreateKill(*Call);
    returnAt(*Call);
  }
  if (!Terminates.empty())
    removeUnreachableBlocks(F);
  return !Terminates.empty() || !Demotes.empty();
}

char LowerToKill::ID = 0;
static PassEntry<LowerToKill>
    Entry("LowerToKillpass",
          "Lower demote_to_helper and terminate_invocation to zgpu_kill intrinsic");

FunctionPass *createLowerToKillPass() { return new LowerToKill(); }

} // namespace zgpu
