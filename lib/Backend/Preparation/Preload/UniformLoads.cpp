//===- UniformLoads.cpp - Loads into uniform registers --------------------===//
//
// Marks loads from memory whose value all fibers of a wave share, so that selection loads it
// once, into uniform registers. There are few of these. So outside of loops only some of the
// loads are marked whose values differ between waves, and in a loop only few whose values must
// be kept while others are loaded. A value that its reader would only copy isn't marked.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/Preload/PreloadState.h"
#include "Backend/Preparation/Preload/Steps.h"
#include "Backend/Target/BackendSwitches.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "llvm/Analysis/LoopInfo.h"

using namespace llvm;

namespace zgpu {

namespace {

class UniformLoadMarking {
public:
  explicit UniformLoadMarking(PreloadState &State) : State(State) {
    unsigned Position = 0;
    for (const BasicBlock &BB : *State.F)
      for (const Instruction &I : BB) {
        Positions[&I] = Position;
        if (isCandidate(I))
          Candidates.push_back(Position);
        ++Position;
      }
  }

  void run() {
    if (Candidates.empty())
      return;
    if (State.Loops)
      for (const Loop *L : *State.Loops) {
        unsigned Budget = 8;
        markInLoop(*L, Budget);
      }
    unsigned NumVarying = 0;
    for (BasicBlock &BB : *State.F) {
      if (State.Loops && State.Loops->getLoopFor(&BB))
        continue;
      for (Instruction &I : BB) {
        if (!isCandidate(I))
          continue;
        const bool IsSame = State.Uniformity->isPerShaderUniform(&I);
        if (!IsSame && NumVarying >= State.UniformLoadBudget)
          continue;
        State.mark(I, ModuleName::UniformLoad);
        NumVarying += !IsSame;
      }
    }
  }

private:
  bool isCandidate(const Instruction &I) const {
    if (!State.Uniformity->isUniform(&I) || (!BackendSwitch::MarkCopiedLoads && isHandedOn(I)))
      return false;
    if (auto *Load = dyn_cast<LoadInst>(&I))
      return State.Options.EnableLDGU && Load->getPointerAddressSpace() == AddressSpace::Global;
    switch (getIntrinsicID(&I)) {
    case Intrinsic::zgpu_ldc:
    case Intrinsic::zgpu_scalar_ldc:
      return !I.getMetadata(ModuleName::PromoteLdc) && !I.getMetadata(ModuleName::PromoteLdcScs);
    case Intrinsic::zgpu_fldga:
    case Intrinsic::zgpu_ildga:
    case Intrinsic::zgpu_uldga:
      return State.Options.EnableLDGU;
    case Intrinsic::zgpu_load_uav:
      return State.Options.EnableLDIBU;
    }
    return false;
  }

  /// Does a component go where only general registers can, and would be copied there?
  static bool isHandedOn(const Instruction &I) {
    return any_of(I.users(), [](const User *U) {
      return isa<ExtractElementInst>(U)
                 ? isHandedOn(*cast<Instruction>(U))
                 : isa<StoreInst>(U) || isa<ReturnInst>(U) || isa<InsertElementInst>(U) ||
                       isa<PHINode>(U) || (isa<CallInst>(U) && U->getType()->isVoidTy());
    });
  }

  /// Is the register free again before the next load?
  bool isReadBeforeNextLoad(const Instruction &X, const Instruction &Y) const {
    const unsigned From = Positions.lookup(&X), To = Positions.lookup(&Y);
    if (X.getParent() != Y.getParent() || To < From)
      return false;
    auto Next = llvm::upper_bound(Candidates, From);
    return Next == Candidates.end() || *Next >= To;
  }

  void markInLoop(const Loop &L, unsigned &Budget) {
    for (const Loop *Inner : L)
      markInLoop(*Inner, Budget);
    for (BasicBlock *BB : L.blocks())
      for (Instruction &I : *BB) {
        if (!Budget)
          return;
        if (I.getMetadata(ModuleName::UniformLoad) || !isCandidate(I))
          continue;
        bool IsCostly = L.getLoopDepth() > 1, LeavesLoop = false;
        for (const User *X : I.users())
          if (isa<ExtractElementInst>(X))
            for (const User *U : X->users()) {
              auto &Y = *cast<Instruction>(U);
              LeavesLoop |= !L.contains(&Y);
              IsCostly |= !isReadBeforeNextLoad(*cast<Instruction>(X), Y);
            }
        if (LeavesLoop)
          continue;
        State.mark(I, ModuleName::UniformLoad);
        Budget -= IsCostly;
      }
  }

  PreloadState &State;
  DenseMap<const Instruction *, unsigned> Positions;
  std::vector<unsigned> Candidates; ///< their positions
};

} // namespace

void markUniformLoads(PreloadState &State) {
  if (State.MarksUniformLoads && State.Uniformity)
    UniformLoadMarking(State).run();
}

} // namespace zgpu
