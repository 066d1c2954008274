//===- InlineFromAbove.cpp - Takes calls in from the caller's side --------===//
//
// LLVM's inliner begins with the functions that call nobody. In a row of a thousand functions that
// each call the next, the last one is then copied a thousand times. Here `main` takes in what it
// calls, then what stood in there, and each call is copied once:
//
//   main: f2()      =>   main: ...; f1()      =>   main: ...; ...; f0()
//
// No function may call itself, also through others. Arrays of functions that are taken in one after
// the other don't share their memory, as they do with LLVM's inliner.
//
//===----------------------------------------------------------------------===//

#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/ADT/SetVector.h"
#include "llvm/IR/Attributes.h"
#include "llvm/IR/InstIterator.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include "llvm/Transforms/Utils/Cloning.h"

using namespace llvm;

namespace zgpu {

static bool isTakenIn(const Function &F) {
  return !F.isDeclaration() && F.hasFnAttribute(Attribute::AlwaysInline) && !F.use_empty();
}

/// Functions that only others here could call go when nobody does any more.
static bool eraseUnused(Module &M) {
  SmallVector<Function *, 16> Unused;
  auto Collect = [&](Function &F) {
    if (!F.isDeclaration() && F.hasLocalLinkage() && F.use_empty())
      Unused.push_back(&F);
  };
  for_each(M, Collect);
  const bool Changed = !Unused.empty();
  while (!Unused.empty()) {
    Function *F = Unused.pop_back_val();
    SmallSetVector<Function *, 4> Callees;
    for (Instruction &I : instructions(*F))
      if (auto *Call = dyn_cast<CallBase>(&I); Call && Call->getCalledFunction())
        Callees.insert(Call->getCalledFunction());
    F->eraseFromParent();
    for (Function *Callee : Callees)
      Collect(*Callee);
  }
  return Changed;
}

static bool takeInCalls(Function &Caller) {
  SmallVector<CallBase *, 16> Calls;
  for (Instruction &I : instructions(Caller))
    if (auto *Call = dyn_cast<CallBase>(&I))
      Calls.push_back(Call);
  bool Changed = false;
  while (!Calls.empty()) {
    CallBase *Call = Calls.pop_back_val();
    Function *Callee = Call->getCalledFunction();
    if (!Callee || !isTakenIn(*Callee))
      continue;
    InlineFunctionInfo Info;
    if (!InlineFunction(*Call, Info).isSuccess())
      continue;
    AttributeFuncs::mergeAttributesForInlining(Caller, *Callee);
    Calls.append(Info.InlinedCallSites.begin(), Info.InlinedCallSites.end());
    Changed = true;
  }
  return Changed;
}

namespace {

class InlineFromAbove : public ModulePass {
public:
  static char ID;
  InlineFromAbove() : ModulePass(ID) {}
  bool runOnModule(Module &M) override {
    bool Changed = eraseUnused(M); // nobody has counted what these would take in
    SmallVector<Function *, 4> Callers;
    for (Function &F : M)
      if (!F.isDeclaration() && !isTakenIn(F))
        Callers.push_back(&F);
    for (Function *F : Callers)
      Changed |= takeInCalls(*F);
    return eraseUnused(M) || Changed;
  }
};

} // namespace

char InlineFromAbove::ID = 0;
static PassEntry<InlineFromAbove> Entry("inline-from-above",
                                        "Takes calls in from the caller's side");

ModulePass *createInlineFromAbovePass() { return new InlineFromAbove; }

} // namespace zgpu
