//===- RemoveRedundantFences.cpp - One fence where there are several ------===//
//
// Shaders often wait for memory several times in a row, with nothing in between that
// touches it. Of two such fences the one that orders less goes:
//
//   fence acq_rel syncscope("zgpu.2.1")      ; device
//   %a = add i32 %b, 1
//   fence acq_rel syncscope("zgpu.3.1")      ; work group: nothing is left for it to do
//
//===----------------------------------------------------------------------===//

#include "Foundation/IRExtensions.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Support/InstructionKinds.h"
#include "Program/Passes/Passes.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

/// How many threads a scope reaches; 0 for those that compare with nothing else.
static unsigned getWidth(MemoryScope Scope) {
  switch (Scope) {
  case MemoryScope::CrossInvocation:
    return 1;
  case MemoryScope::CrossSubgroup:
    return 2;
  case MemoryScope::WorkGroup:
    return 3;
  case MemoryScope::Device:
    return 4;
  case MemoryScope::AllSVMDevices:
    return 5;
  default:
    return 0;
  }
}

/// The one of two neighbouring fences that the other makes needless, or null.
static FenceInst *mergeFences(FenceInst *A, FenceInst *B) {
  Sync SyncA = getSync(*A), SyncB = getSync(*B);
  if (getMemoryOrdering(*A) != getMemoryOrdering(*B) || SyncA.MemoryTypes != SyncB.MemoryTypes)
    return nullptr;
  if (SyncA.Scope == SyncB.Scope)
    return B;
  if (SyncA.Scope == MemoryScope::CrossThread && SyncB.Scope == MemoryScope::SingleThread)
    return B;
  if (SyncA.Scope == MemoryScope::SingleThread && SyncB.Scope == MemoryScope::CrossThread)
    return A;
  unsigned WidthA = getWidth(SyncA.Scope), WidthB = getWidth(SyncB.Scope);
  if (!WidthA || !WidthB)
    return nullptr;
  return WidthA < WidthB ? A : B;
}

namespace {

class RemoveRedundantFences : public ModulePass {
public:
  static char ID;
  RemoveRedundantFences() : ModulePass(ID) {}
  StringRef getPassName() const override { return "RODeza Remove Redundant Fences"; }

  bool runOnModule(Module &M) override {
    SmallVector<FenceInst *, 8> Needless;
    for (Function &F : M)
      for (BasicBlock &Block : F) {
        FenceInst *Last = nullptr;
        for (Instruction &I : Block) {
          auto *Fence = dyn_cast<FenceInst>(&I);
          if (!Fence) {
            if (!isALUInstruction(I))
              Last = nullptr;
            continue;
          }
          FenceInst *Loser = Last ? mergeFences(Last, Fence) : nullptr;
          if (Loser)
            Needless.push_back(Loser);
          if (Loser != Fence)
            Last = Fence;
        }
      }
    for (FenceInst *Fence : Needless)
      Fence->eraseFromParent();
    return !Needless.empty();
  }
};

} // namespace

char RemoveRedundantFences::ID = 0;
static PassEntry<RemoveRedundantFences> Entry("remove-redundant-fences",
                                              "RODeza Remove Redundant Fences");

ModulePass *createRemoveRedundantFencesPass() { return new RemoveRedundantFences(); }

} // namespace zcc
