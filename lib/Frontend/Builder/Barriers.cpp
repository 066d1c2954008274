//===- Barriers.cpp - Barriers and fences ------------------------------------===//
//
// Both front ends say what is ordered in one packed word:
//
//   bits 0 to 3     scope: 1 device, 2 work group, 4 subgroup, 8 invocation
//   bits 4 to 10    orderings
//   bits 11 to 17   kinds of memory
//   bits 18 and 19  an atomic reads, writes
//
//===----------------------------------------------------------------------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"
#include "Frontend/Builder/Atomics.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

/// What the packed word says. Making memory visible or available never weakens an ordering.
static MemoryOrdering decodeOrdering(uint32_t Semantics) {
  enum {
    Acquire = 1,
    Release = 2,
    AcquireRelease = 4,
    Sequential = 8,
    Available = 16,
    Visible = 32
  };
  uint32_t Flags = Semantics >> 4 & 0x7F;
  bool Acquires = Flags & (Acquire | AcquireRelease | Visible);
  bool Releases = Flags & (Release | AcquireRelease | Available);
  if (Flags & Sequential)
    return MemoryOrdering::SequentiallyConsistent;
  if (Acquires && Releases)
    return (Flags & Available) && (Flags & Visible) ? MemoryOrdering::AcquireReleaseMakeVisible
                                                    : MemoryOrdering::AcquireRelease;
  return Acquires   ? MemoryOrdering::Acquire
         : Releases ? MemoryOrdering::Release
                    : MemoryOrdering::None;
}

Sync decodeSemantics(uint32_t Semantics, MemoryOrdering &Ordering) {
  constexpr unsigned KeptTypes =
      MemoryType::Uniform | MemoryType::WorkGroup | MemoryType::CrossWorkGroup | MemoryType::Image;
  Sync S;
  switch (Semantics & 0xF) {
  case 2:
    S.Scope = MemoryScope::WorkGroup;
    break;
  case 4:
    S.Scope = MemoryScope::CrossSubgroup;
    break;
  case 8:
    S.Scope = MemoryScope::CrossInvocation;
    break;
  default:
    S.Scope = MemoryScope::Device;
  }
  S.MemoryTypes = Semantics >> 11 & KeptTypes;
  Ordering = decodeOrdering(Semantics);
  return S;
}

Instruction *generateBarrier(CodeGenHelper &Builder, unsigned Operator, uint32_t Semantics,
                             bool NeedSync, bool CrossWorkgroup) {
  Instruction *Barrier;
  if (Operator == EOpBarrier) {
    constexpr unsigned WorkGroup = 3;
    Barrier =
        Builder.mCSData
            ? Builder.callIntrinsic(zgpu::Intrinsic::tessaly_barrier, {},
                                    ConstantInt::get(Builder.mInt32Ty, WorkGroup))
            : Builder.callIntrinsic(zgpu::Intrinsic::zgpu_nop_with_sync, {},
                                    {Builder.mConstI16One, ConstantInt::get(Builder.mInt16Ty, 2)});
  } else {
    MemoryOrdering Ordering;
    Sync S = decodeSemantics(Semantics, Ordering);
    if (Operator == EOpMemoryBarrierImage) {
      S.MemoryTypes = MemoryType::Image;
    } else if (Operator == EOpMemoryBarrierShared) {
      S.MemoryTypes = MemoryType::WorkGroup;
    } else if (Operator == EOpGroupMemoryBarrier) {
      S.MemoryTypes = MemoryType::WorkGroup | MemoryType::CrossWorkGroup;
      S.Scope = MemoryScope::WorkGroup;
    } else if (!S.MemoryTypes) {
      S.MemoryTypes = MemoryType::Uniform;
    } else if (CrossWorkgroup) {
      S.MemoryTypes = MemoryType::CrossWorkGroup;
    }
    AtomicOrdering InIR = getIROrdering(Ordering, S, true);
    Barrier = Builder.insertInstruction(
        new FenceInst(Builder.getContext(), InIR, encodeSync(Builder.getContext(), S)));
  }
  if (NeedSync)
    Barrier->setMetadata(
        ModuleName::NeedSyncForGlobalFence,
        MDNode::get(Builder.getContext(), ConstantAsMetadata::get(Builder.mConstI32Zero)));
  // Other invocations may have written.
  Builder.invalidateValueCaches();
  return Barrier;
}

} // namespace zcc
