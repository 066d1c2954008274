//===- MemoryFenceOptimization.cpp - Fences that order nothing ------------===//
//
// GLSL's barrier() also waits for buffers and images, though most shaders use it for shared memory:
//
//   tile[i] = texelFetch(...);  barrier();  imageStore(..., blur(tile));
//
// All invocations run the same code. So what a fence keeps apart is an access of global memory
// before it and one behind it, of which at least one writes. Without such a pair it lets go of
// global memory, and goes altogether when nothing else is left to it.
//
//===----------------------------------------------------------------------===//

#include "Analysis/GpuPredicates.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/PassEntry.h"
#include "Optimizer/Pipeline/Passes.h"
#include "llvm/ADT/PostOrderIterator.h"
#include "llvm/IR/CFG.h"
#include "llvm/IR/Constants.h"
#include "llvm/IR/Module.h"

using namespace llvm;

namespace zgpu {

/// What happens to global memory: a set.
enum Access : unsigned { None = 0, Reads = 1, Writes = 2 };

static constexpr unsigned GlobalTypes =
    MemoryType::Uniform | MemoryType::CrossWorkGroup | MemoryType::Image;

static unsigned getAccess(const Instruction &I) {
  auto IsGlobal = [](unsigned Space) {
    return Space == AddressSpace::Global || Space == AddressSpace::Generic;
  };
  if (auto *Load = dyn_cast<LoadInst>(&I))
    return IsGlobal(Load->getPointerAddressSpace()) ? Reads : None;
  if (auto *Store = dyn_cast<StoreInst>(&I))
    return IsGlobal(Store->getPointerAddressSpace()) ? Writes : None;
  if (auto *Atomic = dyn_cast<AtomicRMWInst>(&I))
    return IsGlobal(Atomic->getPointerAddressSpace()) ? Reads | Writes : None;
  if (auto *Exchange = dyn_cast<AtomicCmpXchgInst>(&I))
    return IsGlobal(Exchange->getPointerAddressSpace()) ? Reads | Writes : None;
  auto *Call = dyn_cast<CallBase>(&I);
  if (!Call)
    return None;
  const unsigned ID = getIntrinsicID(Call);
  if (!ID || isAtomicIntrinsicCall(Call))
    return Reads | Writes;
  switch (ID) {
  case Intrinsic::memcpy:
  case Intrinsic::memmove:
    return Reads | Writes;
  case Intrinsic::memset:
  case Intrinsic::zgpu_image_store:
  case Intrinsic::zgpu_store_uav:
  case Intrinsic::zgpu_stga:
  case Intrinsic::zgpu_fstga:
  case Intrinsic::zgpu_malu_layout_store:
    return Writes;
  case Intrinsic::zgpu_isample:
    return readsImageAsTexture(&I) ? Reads : None;
  case Intrinsic::zgpu_image_load:
  case Intrinsic::zgpu_load_uav:
  case Intrinsic::zgpu_fldga:
  case Intrinsic::zgpu_ildga:
  case Intrinsic::zgpu_uldga:
  case Intrinsic::zgpu_malu_layout_load:
    return Reads;
  default:
    return None;
  }
}

static bool isFence(const Instruction &I) {
  return isa<FenceInst>(I) || getIntrinsicID(&I) == Intrinsic::tessaly_barrier;
}

static bool needsOrder(unsigned Before, unsigned Behind) {
  return (Before & Writes && Behind) || (Behind & Writes && Before);
}

//===----------------------------------------------------------------------===//
// Accesses on the ways to a block, and from it on
//===----------------------------------------------------------------------===//

using AccessMap = DenseMap<const BasicBlock *, unsigned>;

/// What all neighbours do together. Outside counts where there are none.
template <typename RangeT>
static unsigned join(const AccessMap &Accesses, RangeT Neighbours, unsigned Outside) {
  unsigned Sum = Neighbours.begin() == Neighbours.end() ? Outside : None;
  for (const BasicBlock *Neighbour : Neighbours)
    Sum |= Accesses.lookup(Neighbour);
  return Sum;
}

/// Adds to what each block does all that its neighbours do, and what lies behind those.
template <typename NeighboursT>
static AccessMap spread(ArrayRef<BasicBlock *> Order, AccessMap Accesses, unsigned Outside,
                        NeighboursT GetNeighbours) {
  for (bool Changed = true; Changed;) { // two bits grow at most twice
    Changed = false;
    for (BasicBlock *Block : Order) {
      unsigned &Known = Accesses[Block];
      if (Known == (Reads | Writes))
        continue;
      const unsigned Sum = Known | join(Accesses, GetNeighbours(Block), Outside);
      Changed |= Known != Sum;
      Known = Sum;
    }
  }
  return Accesses;
}

//===----------------------------------------------------------------------===//
// The pass
//===----------------------------------------------------------------------===//

/// Returns whether anything is left for the fence to do.
static bool releaseGlobalMemory(FenceInst &Fence) {
  Sync S = getSync(Fence);
  S.MemoryTypes &= ~GlobalTypes;
  Fence.setSyncScopeID(encodeSync(Fence.getContext(), S));
  Fence.setMetadata(ModuleName::NeedSyncForGlobalFence, nullptr);
  return S.MemoryTypes;
}

static bool releaseGlobalMemory(CallInst &Barrier) {
  constexpr uint64_t WaitsForGlobal = 2;
  auto *Flags = dyn_cast<ConstantInt>(Barrier.getArgOperand(0));
  if (!Flags || !(Flags->getZExtValue() & WaitsForGlobal))
    return false;
  Barrier.setArgOperand(
      0, ConstantInt::get(Flags->getType(), Flags->getZExtValue() & ~WaitsForGlobal));
  return true;
}

static bool relaxFences(Function &F) {
  AccessMap Own;
  SmallVector<BasicBlock *, 8> WithFences;
  for (BasicBlock &Block : F) {
    unsigned Accesses = None;
    bool HasFence = false;
    for (const Instruction &I : Block) {
      Accesses |= getAccess(I);
      HasFence |= isFence(I);
    }
    if (Accesses)
      Own[&Block] = Accesses;
    if (HasFence)
      WithFences.push_back(&Block);
  }
  if (WithFences.empty())
    return false;
  const unsigned Outside = F.use_empty() ? None : Reads | Writes; // what callers do
  ReversePostOrderTraversal<Function *> Traversal(&F);
  SmallVector<BasicBlock *, 32> Order(Traversal.begin(), Traversal.end());
  AccessMap Before = spread(Order, Own, Outside, [](BasicBlock *B) { return predecessors(B); });
  std::reverse(Order.begin(), Order.end());
  AccessMap Behind = spread(Order, Own, Outside, [](BasicBlock *B) { return successors(B); });

  bool Changed = false;
  for (BasicBlock *Block : WithFences) {
    // Backwards, with what the block still does behind each place.
    SmallVector<std::pair<Instruction *, unsigned>, 4> Fences;
    unsigned Rest = join(Behind, successors(Block), Outside);
    for (Instruction &I : reverse(*Block)) {
      if (isFence(I))
        Fences.push_back({&I, Rest});
      Rest |= getAccess(I);
    }
    unsigned Done = join(Before, predecessors(Block), Outside);
    for (Instruction &I : make_early_inc_range(*Block)) {
      if (Fences.empty())
        break;
      Done |= getAccess(I);
      if (&I != Fences.back().first)
        continue;
      const bool IsNeeded = needsOrder(Done, Fences.pop_back_val().second);
      if (IsNeeded)
        continue;
      if (auto *Call = dyn_cast<CallInst>(&I)) {
        Changed |= releaseGlobalMemory(*Call);
      } else if (getSync(I).MemoryTypes & GlobalTypes) {
        Changed = true;
        if (!releaseGlobalMemory(cast<FenceInst>(I)))
          I.eraseFromParent();
      }
    }
  }
  return Changed;
}

namespace {

class MemoryFenceOptimization : public ModulePass {
public:
  static char ID;
  MemoryFenceOptimization() : ModulePass(ID) {}
  StringRef getPassName() const override { return "RODeza remove global fence"; }
  bool runOnModule(Module &M) override {
    bool Changed = false;
    for (Function &F : M)
      if (!F.isDeclaration())
        Changed |= relaxFences(F);
    return Changed;
  }
};

} // namespace

char MemoryFenceOptimization::ID = 0;
static PassEntry<MemoryFenceOptimization> Entry("MemoryFenceOptimization",
                                                "Optimize memory fence instructions");

ModulePass *createMemoryFenceOptimizationPass() { return new MemoryFenceOptimization(); }

} // namespace zgpu
