//===- DerivativeMerging.cpp - Equal texture samples are taken once -------===//
//
// LLVM must not move calls that compare neighbouring fragments, so it doesn't merge them either.
// Yet the answer to an equal call that has run on every way to this one is still right, and even
// better: at least as many neighbours took part in it. That isn't so behind a loop, which
// neighbours may leave in different rounds: there a call keeps what it compares.
//
//===----------------------------------------------------------------------===//

#include "Analysis/GpuPredicates.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Pipeline/Passes.h"
#include "llvm/ADT/Hashing.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/Analysis/LoopInfo.h"
#include "llvm/IR/Dominators.h"
#include "llvm/IR/Instructions.h"
#include "llvm/IR/Module.h"
#include <optional>

using namespace llvm;

namespace zgpu {

/// Equal calls that are remembered. More stand on ways that never meet.
static constexpr unsigned MostCandidates = 4;

namespace {

class DerivativeMerging : public FunctionPass {
public:
  static char ID;
  DerivativeMerging() : FunctionPass(ID) {}
  StringRef getPassName() const override { return "Merge equal derivatives and samples"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    preserveCFG(AU);
    AU.addRequired<DominatorTreeWrapperPass>();
  }
  bool runOnFunction(Function &F) override;
};

} // namespace

/// Do some calls of F compare neighbours?
static bool mayCompare(const Function &F) {
  const unsigned ID = getIntrinsicID(F);
  return !F.use_empty() &&
         (ID == Intrinsic::zgpu_fsample || ID == Intrinsic::zgpu_fsample16_packed ||
          Intrinsic::hasTrait(ID, Intrinsic::Derivative));
}

bool DerivativeMerging::runOnFunction(Function &F) {
  if (none_of(*F.getParent(), mayCompare))
    return false;
  const DominatorTree &Tree = getAnalysis<DominatorTreeWrapperPass>().getDomTree();
  std::optional<LoopInfo> Loops; // made when somebody asks
  auto IsBehindLoop = [&](const CallInst *Other, const CallInst *Call) {
    if (Other->getParent() == Call->getParent())
      return false;
    if (!Loops)
      Loops.emplace(Tree);
    const Loop *L = Loops->getLoopFor(Other->getParent());
    return L && !L->contains(Call);
  };
  DenseMap<hash_code, SmallVector<CallInst *, MostCandidates>> Known;
  bool Changed = false;
  for (BasicBlock *Block : ReversePostOrderTraversal<Function *>(&F))
    for (Instruction &I : make_early_inc_range(*Block)) {
      auto *Call = dyn_cast<CallInst>(&I);
      if (!Call || !isDerivativeIntrinsicCall(Call))
        continue;
      auto &Equals = Known[hash_combine_range(Call->value_op_begin(), Call->value_op_end())];
      auto *Earlier = find_if(Equals, [&](const CallInst *Other) {
        return Other->isIdenticalToWhenDefined(Call) && Tree.dominates(Other, Call) &&
               !IsBehindLoop(Other, Call);
      });
      if (Earlier != Equals.end()) {
        (*Earlier)->andIRFlags(Call);
        Call->replaceAllUsesWith(*Earlier);
        Call->eraseFromParent();
        Changed = true;
      } else if (Equals.size() < MostCandidates)
        Equals.push_back(Call);
    }
  return Changed;
}

char DerivativeMerging::ID = 0;
static PassEntry<DerivativeMerging> Entry("merge-derivatives",
                                          "Merge equal derivatives and samples");

FunctionPass *createDerivativeMergingPass() { return new DerivativeMerging(); }

} // namespace zgpu
