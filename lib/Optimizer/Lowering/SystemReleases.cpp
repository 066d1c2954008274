//===- SystemReleases.cpp - Releases that other devices must see ----------===//
//
// Some chips hold writes back although a release says that all devices may see them. Two reads of
// the scratch memory, in lines that share a place in the cache, bring them out:
//
//   store atomic release       =>    fence for all devices
//                                    read the scratch memory, and again 256 bytes behind
//                                    fence for this device
//                                    store atomic monotonic
//
//===----------------------------------------------------------------------===//

#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Optimizer/Lowering/ImageLowering.h"
#include "llvm/IR/IRBuilder.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;

namespace zgpu {

static bool isRelease(uint64_t Ordering) {
  return Ordering >= uint64_t(MemoryOrdering::Release) &&
         Ordering <= uint64_t(MemoryOrdering::SequentiallyConsistent);
}

static CallInst *createFence(IRBuilder<> &B, MemoryOrdering Ordering, MemoryScope Scope) {
  constexpr uint32_t GlobalMemory = 2;
  Function *Fence = Intrinsic::getDeclaration(B.GetInsertBlock()->getModule(),
                                              Intrinsic::zgpu_atomic_work_item_fence);
  return B.CreateCall(Fence, {B.getInt32(GlobalMemory), B.getInt32(uint32_t(Ordering)),
                              B.getInt32(uint32_t(Scope))});
}

/// The fence that a release stands behind, or null when I isn't one for all devices.
static Instruction *findRelease(Instruction &I) {
  if (auto *Store = dyn_cast<StoreInst>(&I)) {
    if (!Store->isAtomic() || getSync(I).Scope != MemoryScope::AllSVMDevices ||
        !isReleaseOrStronger(Store->getOrdering()))
      return nullptr;
    if (Store->getOrdering() != AtomicOrdering::SequentiallyConsistent)
      Store->setOrdering(AtomicOrdering::Monotonic);
    IRBuilder<> B(Store);
    return createFence(B, MemoryOrdering::Release, MemoryScope::AllSVMDevices);
  }
  if (getIntrinsicID(&I) != Intrinsic::zgpu_atomic_work_item_fence)
    return nullptr;
  auto *MemOrder = dyn_cast<ConstantInt>(I.getOperand(1)),
       *MemScope = dyn_cast<ConstantInt>(I.getOperand(2));
  assert(MemOrder && MemScope && "mem order / mem scope not const in atomic_work_item_fence");
  return MemScope->equalsInt(uint64_t(MemoryScope::AllSVMDevices)) &&
                 isRelease(MemOrder->getZExtValue())
             ? &I
             : nullptr;
}

bool readScratchBehindReleases(Function &F) {
  constexpr uint64_t BlockSize = 512, LineDistance = 256;
  SmallVector<Instruction *, 8> Candidates;
  for (Instruction &I : instructions(F))
    if (isa<StoreInst>(I) || isa<CallInst>(I))
      Candidates.push_back(&I);
  bool IsChanged = false;
  for (Instruction *I : Candidates) {
    Instruction *Release = findRelease(*I);
    if (!Release)
      continue;
    IRBuilder<> B(Release->getNextNode());
    constexpr unsigned GlobalSpace = 1;
    Type *Pointer = B.getInt32Ty()->getPointerTo(GlobalSpace);
    Value *Scratch = B.CreateCall(
        Intrinsic::getDeclaration(F.getParent(), Intrinsic::zgpu_get_scratch_ptr, {Pointer}));
    Value *Line = B.CreateAnd(B.CreatePtrToInt(Scratch, B.getInt64Ty()), ~(BlockSize - 1));
    Sync Device;
    Device.Scope = MemoryScope::Device;
    for (Value *Address : {Line, B.CreateAdd(Line, B.getInt64(LineDistance))}) {
      LoadInst *Read = B.CreateAlignedLoad(B.getInt32Ty(), B.CreateIntToPtr(Address, Pointer),
                                           Align(4), /*isVolatile=*/true);
      Read->setAtomic(AtomicOrdering::Monotonic, encodeSync(F.getContext(), Device));
    }
    createFence(B, MemoryOrdering::AcquireRelease, MemoryScope::Device);
    IsChanged = true;
  }
  return IsChanged;
}

} // namespace zgpu
