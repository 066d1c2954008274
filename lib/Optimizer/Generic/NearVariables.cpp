//===- NearVariables.cpp - Variables of few blocks become values ----------===//
//
//   for (int i = 0; i < n; i++) ...      `i` is read and written in three blocks
//
// LLVM's `mem2reg` visits all blocks that a variable's first one dominates. In a shader of a
// thousand loops in a row those are all that follow, a thousand times. Here each read looks for the
// writes before it, which stand nearby when few blocks have to do with the variable. What is left
// is for `mem2reg`, as are shaders that it does at once.
//
//===----------------------------------------------------------------------===//

#include "Foundation/PassEntry.h"
#include "Optimizer/Generic/Passes.h"
#include "llvm/ADT/SmallPtrSet.h"
#include "llvm/IR/Instructions.h"
#include "llvm/Support/CommandLine.h"
#include "llvm/Transforms/Utils/PromoteMemToReg.h"
#include "llvm/Transforms/Utils/SSAUpdater.h"

using namespace llvm;

namespace zgpu {

static cl::opt<unsigned>
    FewestBlocks("near-variables-blocks", cl::init(300), cl::Hidden,
                 cl::desc("Blocks of a function from which on variables are looked at one by one"));
/// Blocks that may read or write such a variable.
static constexpr unsigned MostPlaces = 8;

/// The reads and writes of a variable that can become values; none for others.
static SmallVector<Instruction *, 16> findAccesses(AllocaInst &Variable) {
  SmallVector<Instruction *, 16> Accesses;
  SmallPtrSet<const BasicBlock *, MostPlaces> Places;
  if (Variable.isUsedByMetadata())
    return {};
  for (User *U : Variable.users()) {
    auto *Access = cast<Instruction>(U);
    Places.insert(Access->getParent());
    if ((!isa<LoadInst>(Access) && !isa<StoreInst>(Access)) || Places.size() > MostPlaces)
      return {};
    Accesses.push_back(Access);
  }
  return isAllocaPromotable(&Variable) ? Accesses : SmallVector<Instruction *, 16>();
}

namespace {

class NearVariables : public FunctionPass {
public:
  static char ID;
  NearVariables() : FunctionPass(ID) {}
  void getAnalysisUsage(AnalysisUsage &AU) const override { preserveCFG(AU); }

  bool runOnFunction(Function &F) override {
    if (F.size() < FewestBlocks)
      return false;
    // The instruction behind a variable may be an access, which goes with it.
    SmallVector<AllocaInst *, 64> Variables;
    for (Instruction &I : F.getEntryBlock())
      if (auto *Variable = dyn_cast<AllocaInst>(&I))
        Variables.push_back(Variable);
    bool Changed = false;
    for (AllocaInst *Variable : Variables) {
      const SmallVector<Instruction *, 16> Accesses = findAccesses(*Variable);
      if (Accesses.empty())
        continue;
      SSAUpdater Values;
      LoadAndStorePromoter(Accesses, Values, Variable->getName()).run(Accesses);
      Variable->eraseFromParent();
      Changed = true;
    }
    return Changed;
  }
};

} // namespace

char NearVariables::ID = 0;
static PassEntry<NearVariables> Entry("near-variables", "Variables of few blocks become values");

FunctionPass *createNearVariablesPass() { return new NearVariables(); }

} // namespace zgpu
