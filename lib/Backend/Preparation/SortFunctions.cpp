//===- SortFunctions.cpp - Each kernel with the functions that it calls ---===//
//
// A driver can split a program by kernels when each has its code in one piece:
//
//   u  g  K0  h  K1      K0 calls h and g, K1 calls g   =>   K0  u  h  K1  g
//
// What several kernels call goes to the last of them, and what none calls to the first.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/Passes.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "Foundation/PassEntry.h"
#include "llvm/ADT/DenseMap.h"
#include "llvm/ADT/SCCIterator.h"
#include "llvm/Analysis/CallGraph.h"
#include "llvm/IR/Module.h"
#include "llvm/Pass.h"

using namespace llvm;

namespace zgpu {

namespace {

class SortFunctions : public ModulePass {
public:
  static char ID;
  SortFunctions() : ModulePass(ID) {}
  StringRef getPassName() const override { return "sort functions per-kernel call chain"; }
  void getAnalysisUsage(AnalysisUsage &AU) const override {
    AU.addRequired<CallGraphWrapperPass>();
  }
  bool runOnModule(Module &M) override;
};

} // namespace

static bool isDefinedKernel(const Function *F) { return F && !F->isDeclaration() && isKernel(*F); }

/// Callees come before their callers.
static std::vector<CallGraphNode *> findKernels(CallGraph &Calls) {
  std::vector<CallGraphNode *> Kernels;
  using Iterator = scc_iterator<CallGraphNode *>;
  CallGraphNode *Outside = Calls.getExternalCallingNode();
  for (Iterator I = Iterator::begin(Outside), End = Iterator::end(Outside); I != End; ++I) {
    const std::vector<CallGraphNode *> &nextSCC = *I;
    assert(nextSCC.size() == 1 && "wrong SCC");
    if (isDefinedKernel(nextSCC.front()->getFunction()))
      Kernels.push_back(nextSCC.front());
  }
  return Kernels;
}

/// The number of each function's kernel.
static DenseMap<const Function *, unsigned> assignToKernels(ArrayRef<CallGraphNode *> Kernels) {
  DenseMap<const Function *, unsigned> KernelOf;
  for (unsigned Index = Kernels.size(); Index--;) {
    SmallVector<CallGraphNode *, 16> Worklist = {Kernels[Index]};
    while (!Worklist.empty()) {
      CallGraphNode *Node = Worklist.pop_back_val();
      if (KernelOf.insert({Node->getFunction(), Index}).second)
        for (const CallGraphNode::CallRecord &Call : *Node)
          Worklist.push_back(Call.second);
    }
  }
  return KernelOf;
}

bool SortFunctions::runOnModule(Module &M) {
  if (!M.getNamedMetadata(ModuleName::SplitClProgram))
    return false;
  const std::vector<CallGraphNode *> Kernels =
      findKernels(getAnalysis<CallGraphWrapperPass>().getCallGraph());
  const auto KernelOf = assignToKernels(Kernels);
  if (Kernels.size() < 2 || Kernels.size() == KernelOf.size())
    return false;

  std::vector<Function *> Order;
  for (Function &F : M)
    Order.push_back(&F);
  stable_sort(Order, [&](const Function *A, const Function *B) {
    auto GetPlace = [&](const Function *F) {
      return std::pair(KernelOf.lookup(F), !isDefinedKernel(F));
    };
    return GetPlace(A) < GetPlace(B);
  });
  for (Function *F : Order) {
    F->removeFromParent();
    M.getFunctionList().push_back(F);
  }
  return true;
}

char SortFunctions::ID = 0;
static PassEntry<SortFunctions> Entry("ZGPUSortFunctionsPass",
                                      "sort functions per-kernel call chain");

ModulePass *createZGPUSortFunctionsPass() { return new SortFunctions; }

} // namespace zgpu
