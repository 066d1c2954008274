//===- BoundResources.cpp - Loads that the preamble mustn't run -----------===//
//
// The preamble runs for every draw, whatever branches the shader takes. A resource that only
// a branch reads may not be bound, and to read it would stop the GPU:
//
//   if (count > 0) x = lights[i].colour;
//
// A resource is known to be bound when code reads it that always runs.
//
//===----------------------------------------------------------------------===//

#include "Backend/Preparation/Preload/PreloadState.h"
#include "Backend/Preparation/Preload/Steps.h"
#include "Backend/Target/CompileOptions.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ModuleQueries.h"
#include "llvm/ADT/DenseSet.h"
#include "llvm/Analysis/PostDominators.h"

using namespace llvm;

namespace zgpu {

namespace {

// Sorts the accesses of one function by whether they may run ahead of the shader's branches, and
// leaves its verdicts in the shared state. A first walk gathers the identities of resources that
// are read on every path; a second holds each access against them. Accesses that fail are marked
// as potentially unbound, and constant loads can also land in NonPromotableLoads. Constant loads
// go through further checks, because their buffer may itself be computed.
class BoundResources {
public:
  explicit BoundResources(PreloadState &State) : State(State) {}

  void run() {
    const bool AllBound = State.Options.AllResourcesBound;
    // Even when all resources are bound, a preamble that loads needs the second walk, since
    // descriptors and ranges can still rule a constant load out.
    if (!State.usesPreambleLoads() && AllBound)
      return;
    // This has to be complete before the first check: the block that proves a resource bound may
    // come after the branch that reads it.
    if (!AllBound)
      collectKnown();
    for (BasicBlock &BB : *State.F)
      for (Instruction &I : BB)
        if (ConstantLoad::isa(I))
          checkConstantLoad(cast<CallInst>(I));
        else if (!AllBound && isAccess(I) && !isKnown(I))
          State.mark(I, ModuleName::PotentiallyUnboundResourceUsage);
  }

private:
  /// A heap, or one of these, and what tells its resources apart.
  using Identity = std::pair<int32_t, const Value *>;
  // These share a field with heap numbers, of which -1 is one in use, so they must differ from any
  // heap that a load can name.
  static constexpr int32_t Memory = -2, Unidentified = -3;

  static bool isReadOnlyGlobalLoad(const Instruction &I) {
    const unsigned ID = getIntrinsicID(&I);
    return ID == Intrinsic::zgpu_load_readonly_memory ||
           (I.getMetadata(ModuleName::ReadOnlyGlobalUniformLoad) &&
            (isa<LoadInst>(I) || ID == Intrinsic::zgpu_fload_component ||
             ID == Intrinsic::zgpu_iload_component));
  }
  static bool isAccess(const Instruction &I) {
    return isReadOnlyGlobalLoad(I) || getIntrinsicID(&I) == Intrinsic::zgpu_uav_resinfo;
  }

  /// The integer that the address of a load is made of.
  static const Value *findAddress(const Value *V, unsigned Depth = 0) {
    constexpr unsigned MostSteps = 16;
    // Depth also counts the steps of the callers in a recursion, so the limit holds for each path
    // from the load. Running out gives null, as if no address were found.
    for (; Depth != MostSteps; ++Depth) {
      if (auto *Cast = dyn_cast<IntToPtrInst>(V)) {
        const Value *Number = Cast->getOperand(0);
        return Number->getType()->isIntegerTy(64) && !isa<Constant>(Number) ? Number : nullptr;
      }
      auto *I = dyn_cast<Instruction>(V);
      if (getIntrinsicID(V) == Intrinsic::zgpu_calc_addr) {
        // Either operand can hold the base, so the first is searched to its end before the walk
        // goes on with the second.
        if (const Value *Base = findAddress(I->getOperand(0), Depth + 1))
          return Base;
        V = I->getOperand(1);
      } else if (isa<GetElementPtrInst>(V) || (I && isReadOnlyGlobalLoad(*I))) {
        // The walk starts at the load itself, and this step takes it to the pointer.
        V = I->getOperand(0);
      } else {
        return nullptr;
      }
    }
    return nullptr;
  }

  // Two accesses match when heap and value are the same. Constants are unique in LLVM, so equal
  // slot numbers match, but computed slots match only if they are the same instruction.
  static Identity identify(const Instruction &I) {
    switch (getIntrinsicID(&I)) {
    case Intrinsic::zgpu_ldc:
    case Intrinsic::zgpu_scalar_ldc:
    case Intrinsic::zgpu_uav_resinfo:
      if (auto *Heap = dyn_cast<ConstantInt>(I.getOperand(1)))
        return {Heap->getSExtValue(), I.getOperand(2)};
      return {Unidentified, nullptr};
    case Intrinsic::zgpu_load_readonly_memory:
      return {Memory, I.getOperand(0)};
    }
    if (isa<LoadInst>(I) && I.getMetadata(ModuleName::ReadOnlyGlobalUniformLoad))
      return {Memory, findAddress(&I)};
    return {Unidentified, nullptr};
  }

  bool isKnown(const Instruction &I) const {
    const Identity Resource = identify(I);
    // Unidentified accesses do get into Known, but they must not vouch for one another.
    return Resource.first != Unidentified && Known.count(Resource);
  }

  bool isAlwaysReached(const BasicBlock &BB) const {
    return State.PostDominators->dominates(&BB, &State.F->getEntryBlock());
  }

  void collectKnown() {
    for (const BasicBlock &BB : *State.F) {
      // One predecessor whose branch is assumed to execute is enough, even if the block isn't on
      // every path.
      if (!isAlwaysReached(BB) && none_of(predecessors(&BB), [](const BasicBlock *Before) {
            return Before->getTerminator()->getMetadata("assume.branch.executes");
          }))
        continue;
      for (const Instruction &I : BB)
        if (ConstantLoad::isa(I) || isAccess(I))
          Known.insert(identify(I));
    }
  }

  void checkConstantLoad(CallInst &Load) {
    const ConstantLoad L(Load);
    auto *Descriptor = dyn_cast<Instruction>(L.getBuffer());
    // A slot of heap -1 that no instruction computes stays promotable, also in a branch.
    if (!Descriptor && L.getHeap() == -1)
      return;
    if (!isAlwaysReached(*Load.getParent())) {
      // The driver doesn't know which buffers these stages will choose.
      constexpr unsigned OtherTessellation = 4;
      const bool IsTessellation = State.Stage == OtherTessellation ||
                                  State.Stage == ShaderType::TessellationControl ||
                                  State.Stage == ShaderType::TessellationEvaluation;
      const bool MayBeUnbound = !State.Options.AllResourcesBound && !isKnown(Load);
      if (MayBeUnbound && !(Descriptor && IsTessellation))
        State.mark(Load, ModuleName::PotentiallyUnboundResourceUsage);
      // In tessellation a computed buffer within a branch is held back even if it is known, but it
      // gets no mark.
      if (MayBeUnbound || (Descriptor && IsTessellation)) {
        State.NonPromotableLoads.insert(&Load);
        return;
      }
    }
    // A computed buffer must be the same for the whole shader. With a static index its origin
    // decides, otherwise the size of its range.
    if (Descriptor && !(State.Uniformity->isPerShaderUniform(Descriptor) &&
                        (L.getStaticIndex() ? isMadeOfKnown(*Descriptor) : hasUsableRange(L))))
      State.NonPromotableLoads.insert(&Load);
  }

  /// A range that the constant registers can hold.
  bool hasUsableRange(const ConstantLoad &Load) const {
    const ConstantInt *LowerOp = Load.getRangeStart(), *UpperOp = Load.getRangeEnd();
    assert(LowerOp && UpperOp && "operands null");
    const uint64_t Lower = LowerOp->getZExtValue(), Upper = UpperOp->getZExtValue();
    // Two zeros count as no range. With a ConstLimit of 256, a range from 0 to 1024 fits and one
    // from 0 to 1040 doesn't. If Upper is below Lower, the unsigned difference wraps to a huge
    // number and fails.
    return (Lower || Upper) && Upper - Lower <= uint64_t(State.ConstLimit) * 4;
  }

  /// Does the number of a descriptor come from known resources only?
  bool isMadeOfKnown(const Instruction &Descriptor) const {
    SmallVector<const Instruction *, 8> Worklist{&Descriptor};
    SmallPtrSet<const Instruction *, 8> Visited{&Descriptor};
    while (!Worklist.empty()) {
      const Instruction *I = Worklist.pop_back_val();
      // Reads of the shared constants end their path here, without an entry in Known.
      if (State.HasSharedConstants && getTargetFeatureFlag(ChipFlag::ZF_NEEDS_STSC) &&
          ConstantLoad::isa(*I)) {
        const Identity Resource = identify(*I);
        auto *Slot = dyn_cast<ConstantInt>(Resource.second);
        if (Resource.first == -1 && Slot && Slot->equalsInt(SharedConstantsSlot))
          continue;
      }
      // The value of a phi depends on the path taken. Unless all resources are bound, arithmetic
      // fails as well, because it has no identity: each instruction on the way must be a known
      // access.
      if (isa<PHINode>(I) || (!State.Options.AllResourcesBound && !isKnown(*I)))
        return false;
      for (const Value *Operand : I->operands())
        if (auto *Def = dyn_cast<Instruction>(Operand); Def && Visited.insert(Def).second)
          Worklist.push_back(Def);
    }
    return true;
  }

  PreloadState &State;
  DenseSet<Identity> Known;
};

} // namespace

// Without post-dominators nobody can tell which blocks always run, so nothing is marked or held
// back here.
void checkBoundResources(PreloadState &State) {
  if (State.PostDominators)
    BoundResources(State).run();
}

} // namespace zgpu
