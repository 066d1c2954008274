//===- Fences.cpp - Fences ------------------------------------------------===//
//
// A fence names kinds of memory, an ordering, and a scope: who must see the accesses
// in that order. Local memory and images are ordered anyway; for global memory there
// is an instruction, or an operation on the caches, for each pair of ordering and scope.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Handlers.h"
#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/Memory.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Backend/Target/CompileOptions.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"
#include "Foundation/Intrinsics.h"
#include "Foundation/ModuleNames.h"

using namespace llvm;

namespace zgpu {

// Turns memory fences and the synchronization around atomics into fence, cache and NOP
// instructions. An ordering is a small number tested against bit sets of acquires and releases,
// and that test decides whether anything stronger than a NOP is needed. Fences with a set of
// memory types go through emitMemoryFence, which sends acquires that reach beyond group memory to
// emitWorkItemFence on chips with CCINV and leaves the rest to emitFence. Buffer atomics bring a
// packed word, which is decoded first and then handled for one side of the atomic at a time.
static constexpr unsigned bit(MemoryOrdering O) { return 1u << unsigned(O); }

// These orderings count on both sides, so they pass the acquire test as well as the release test.
// Number 11 has no name here but lies within the range of 2 to 12 that emitWorkItemFence accepts.
static constexpr unsigned AcquireAndRelease =
    bit(MemoryOrdering::AcquireRelease) | bit(MemoryOrdering::SequentiallyConsistent) |
    bit(MemoryOrdering::AcquireReleaseMakeVisible) | 1u << 11;
static constexpr unsigned Acquires = AcquireAndRelease | bit(MemoryOrdering::Acquire);
static constexpr unsigned Releases = AcquireAndRelease | bit(MemoryOrdering::Release);

// The bound comes first because shifting a 32-bit value by 32 or more is undefined. Ordering 12,
// for example, moves bit 12 of the set down to bit 0, where the mask reads it.
static bool isIn(unsigned Ordering, unsigned Set) { return Ordering < 32 && Set >> Ordering & 1; }

// The presence of the metadata is the whole answer; its contents are not looked at.
bool needsSyncForGlobalFence(const Instruction &I) {
  return I.getMetadata(ModuleName::NeedSyncForGlobalFence);
}

//===----------------------------------------------------------------------===//
// Fences with an ordering and a scope
//===----------------------------------------------------------------------===//

/// 0: nothing has to happen.
static unsigned getGlobalFence(unsigned Ordering, MemoryScope Scope) {
  // These compare for equality instead of using the sets: an ordering that does both must not pick
  // the weaker one-sided instruction. An acquire for all SVM devices invalidates, a release
  // cleans, and an ordering that does both flushes.
  const bool OnlyAcquires = Ordering == unsigned(MemoryOrdering::Acquire);
  const bool OnlyReleases = Ordering == unsigned(MemoryOrdering::Release);
  if (!isIn(Ordering, Acquires | Releases))
    return 0;
  switch (Scope) {
  case MemoryScope::Device:
    return OnlyAcquires ? ZGPU::FENCEgrgpu : ZGPU::FENCEggpu;
  case MemoryScope::WorkGroup:
    return ZGPU::FENCEg;
  case MemoryScope::AllSVMDevices:
    return OnlyAcquires ? ZGPU::DCINVshr : OnlyReleases ? ZGPU::DCCLNshr : ZGPU::DCFLUshr;
  // CrossSubgroup and CrossInvocation end up here. The caller still gives CrossSubgroup a NOP.
  default:
    return 0;
  }
}

// This NOP carries neither LongSync nor ShortSync, unlike the ones in emitSemanticsFence and
// ZGPUHandleSubgroupSync.
void emitOrder(ZGPUFastISel &S) { S.emit(ZGPU::NOP).addImm(0).addImm(Mod::ComponentX); }

// Handles the global part of a fence by ordering and scope. WithCache asks for the longer sequence
// that cleans the caches before invalidating them, and it matters just where an invalidation is
// due. The result is true on each path, even if nothing was emitted.
bool emitWorkItemFence(ZGPUFastISel &S, unsigned Flags, unsigned Scope, unsigned AtmOrdering,
                       bool WithCache) {
  constexpr unsigned FIRST_MEM_ORDER = 2, AcquireReleaseMakeVisible = 12;
  constexpr int FIRST_MEM_SCOPE = 0, NUM_MEM_SCOPE = 7;
  // The signed copy gives the lower bound below a meaning: a scope of 0xFFFFFFFF becomes -1 and
  // fails it, while an unsigned value could never be less than 0.
  const int SyncScope = Scope;
  // This comes before the early returns, so it also holds for a fence that ends up as a NOP or as
  // nothing.
  S.ZTM.getCompileOptions().SingleBlockShader = false;
  assert(!(Flags & ~(LocalFence | GlobalFence | ImageFence)) &&
         "Unknown fence val in atomic_work_item_fence");
  // Without the global flag the ordering and the scope are not even checked, so callers may pass
  // numbers outside the ranges asserted below.
  if (!(Flags & GlobalFence)) {
    emitOrder(S);
    return true;
  }
  assert(AtmOrdering >= FIRST_MEM_ORDER && AtmOrdering <= AcquireReleaseMakeVisible);
  assert(SyncScope >= FIRST_MEM_SCOPE && SyncScope < NUM_MEM_SCOPE);

  const unsigned Opcode = getGlobalFence(AtmOrdering, MemoryScope(Scope));
  if (!Opcode) {
    // No instruction exists for this pair of ordering and scope. Across subgroups a NOP still
    // marks the place; other scopes get nothing.
    if (MemoryScope(Scope) == MemoryScope::CrossSubgroup)
      emitOrder(S);
    return true;
  }
  // Scopes without an opcode have already returned, so this leaves acquires for a device or for
  // all SVM devices. A fence within a work group does not invalidate.
  const bool InvalidatesCache = getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_CCINV) &&
                                isIn(AtmOrdering, Acquires) &&
                                MemoryScope(Scope) != MemoryScope::WorkGroup;
  // The order differs from the short path: clean, invalidate, and the fence last, with
  // LongSyncBehind and GlobalScope on it. Below, the fence precedes the CCINV.
  if (InvalidatesCache && WithCache) {
    S.emit(ZGPU::DCCLNall).addImm(Mod::ComponentX);
    S.emit(ZGPU::CCINV).addImm(Mod::ComponentX);
    S.emit(Opcode).addImm(Mod::ComponentX | Mod::LongSyncBehind | Mod::GlobalScope);
    return true;
  }
  S.emit(Opcode).addImm(Mod::ComponentX);
  if (InvalidatesCache)
    S.emit(ZGPU::CCINV).addImm(Mod::ComponentX);
  return true;
}

bool ZGPUHandleAtomicWorkItemFence(ZGPUFastISel &S, const CallInst &Call) {
  auto *Flags = dyn_cast<ConstantInt>(Call.getArgOperand(0));
  auto *Ordering = dyn_cast<ConstantInt>(Call.getArgOperand(1));
  auto *Scope = dyn_cast<ConstantInt>(Call.getArgOperand(2));
  assert(Flags && Ordering && Scope &&
         "Fence type / mem order / mem scope not const in atomic_work_item_fence");
  // The intrinsic has the ordering before the scope, but the helper takes the scope first. Both
  // are plain unsigned numbers, so the compiler would not notice if they were swapped.
  return emitWorkItemFence(S, Flags->getZExtValue(), Scope->getZExtValue(),
                           Ordering->getZExtValue(), /*WithCache=*/false);
}

//===----------------------------------------------------------------------===//
// Plain fences
//===----------------------------------------------------------------------===//

/// One fence for global and one for local memory. An image needs the global one last.
static void emitSplitFence(ZGPUFastISel &S, unsigned ID, bool HasImage, bool Syncs) {
  unsigned First = ZGPU::FENCEg, Second = ZGPU::FENCEl;
  if (ID == Intrinsic::tessaly_read_mem_fence) {
    First = ZGPU::FENCEgr;
    Second = ZGPU::FENCElr;
  } else if (ID == Intrinsic::tessaly_write_mem_fence) {
    First = ZGPU::FENCEgw;
    Second = ZGPU::FENCElw;
  } else if (HasImage) {
    // After the swap the local fence goes first and the global one second, so the LongSyncBehind
    // added below lands on the global fence.
    std::swap(First, Second);
  }
  S.emit(First).addImm(Mod::ComponentX);
  S.emit(Second).addImm(Mod::ComponentX | (Syncs && HasImage ? Mod::LongSyncBehind : 0));
}

// Opcode is used when one instruction is enough; a split picks its own pair from ID. An ID of 0,
// as emitMemoryFence passes it, is neither the read nor the write intrinsic and gives the full
// fences.
void emitFence(ZGPUFastISel &S, bool NeedSync, unsigned ID, unsigned Opcode, bool Split,
               unsigned Flags) {
  constexpr unsigned Pair = LocalFence | GlobalFence;
  // On chips whose fences don't take the modifier, the request for a sync is dropped here.
  const bool Syncs = NeedSync && getTargetFeatureFlag(ChipFlag::ZF_FENCES_TAKE_SYNC_MODIFIER);
  // Asking for a split is not sufficient: with local or global memory alone there is nothing to
  // split, and the single opcode is emitted.
  if (Split && (Flags & Pair) == Pair)
    emitSplitFence(S, ID, Flags & ImageFence, Syncs);
  else
    S.emit(Opcode).addImm(Mod::ComponentX | (Syncs ? Mod::LongSyncBehind : 0));
}

/// Writes back what the caches hold.
bool ZGPUHandleDataCacheClean(ZGPUFastISel &S, const CallInst &Call) {
  auto *MemType = dyn_cast<ConstantInt>(Call.getArgOperand(0));
  assert(MemType != nullptr);
  const uint64_t Types = MemType->getZExtValue();
  // This compares whole values, not bits. CrossWorkGroup combined with another type is therefore
  // not shared and takes DCCLNall.
  const bool IsShared = Types == MemoryType::CrossWorkGroup || Types == MemoryType::AtomicCounter;
  S.emit(IsShared ? ZGPU::DCCLNshr : ZGPU::DCCLNall).addImm(Mod::ComponentX);
  return true;
}

//===----------------------------------------------------------------------===//
// Fences around atomics
//===----------------------------------------------------------------------===//

bool ZGPUHandlePreAtomicRMWSync(ZGPUFastISel &S, const CallInst &Call) {
  auto *Ordering = dyn_cast<ConstantInt>(Call.getArgOperand(0));
  auto *Scope = dyn_cast<ConstantInt>(Call.getArgOperand(1));
  assert(Ordering && Scope &&
         "Constant memory order and scope expected in pre.atomic.rmw intrinsic");
  // The address space is fixed to global, as the handler reads nothing but ordering and scope from
  // the call.
  emitPreAtomicFence(S, AddressSpace::Global, Ordering->getZExtValue(), Scope->getZExtValue());
  return true;
}

bool ZGPUHandlePostAtomicRMWSync(ZGPUFastISel &S, const CallInst &Call) {
  auto *Ordering = dyn_cast<ConstantInt>(Call.getArgOperand(0));
  auto *Scope = dyn_cast<ConstantInt>(Call.getArgOperand(1));
  assert(Ordering && Scope &&
         "Constant memory order and scope expected in post.atomic.rmw intrinsic");
  emitPostAtomicFence(S, AddressSpace::Global, Ordering->getZExtValue(), Scope->getZExtValue());
  return true;
}

// Common end of the release and acquire variants, which have already tested the ordering.
static void emitSemanticsFence(ZGPUFastISel &S, unsigned Ordering, unsigned MemoryTypes,
                               unsigned Scope, bool NeedSync) {
  // A mask without any of these types, such as one with just Output, emits neither the fence nor
  // the NOP.
  constexpr unsigned Synchronizing =
      MemoryType::Uniform | MemoryType::WorkGroup | MemoryType::CrossWorkGroup | MemoryType::Image;
  if (!(MemoryTypes & Synchronizing))
    return;
  emitMemoryFence(S, Ordering, Scope, MemoryTypes, NeedSync, /*ReadOnlyImage=*/false);
  S.emit(ZGPU::NOP).addImm(1).addImm(Mod::ComponentX | Mod::ShortSync);
}

void emitReleaseSemanticsSync(ZGPUFastISel &S, unsigned Ordering, unsigned MemoryTypes,
                              unsigned Scope, bool NeedSync) {
  if (isIn(Ordering, Releases))
    emitSemanticsFence(S, Ordering, MemoryTypes, Scope, NeedSync);
}

// An ordering that does both passes this test and the release test, so an AcquireRelease atomic
// can be fenced on both sides. The acquire side never asks for the extra sync.
void emitAcquireSemanticsSync(ZGPUFastISel &S, unsigned Ordering, unsigned MemoryTypes,
                              unsigned Scope) {
  if (isIn(Ordering, Acquires))
    emitSemanticsFence(S, Ordering, MemoryTypes, Scope, /*NeedSync=*/false);
}

namespace {

/// The semantics word of an atomic on a buffer.
struct AtomicSemantics {
  MemoryScope Scope;
  MemoryOrdering Ordering;
  // Used directly as a MemoryType mask, so the seven bits of the word have to be laid out like the
  // MemoryType flags.
  unsigned MemoryTypes;
  bool SyncsBefore, SyncsAfter;

  // From the lowest bit: 4 bits of scope, 7 of ordering, 7 of memory types, then the flags for
  // after and before. 0x80822 gives scope code 2 (WorkGroup), ordering bits 2 (Release), memory
  // types 1, and a sync before the atomic but none after it.
  explicit AtomicSemantics(uint32_t Word)
      : Scope(getScope(Word & 15)), Ordering(getOrdering(Word >> 4 & 0x7F)),
        MemoryTypes(Word >> 11 & 0x7F), SyncsBefore(Word >> 19 & 1), SyncsAfter(Word >> 18 & 1) {}

private:
  static MemoryScope getScope(unsigned Code) {
    switch (Code) {
    case 2:
      return MemoryScope::WorkGroup;
    case 4:
      return MemoryScope::CrossSubgroup;
    case 8:
      return MemoryScope::CrossInvocation;
    // Scope 0 and combined codes such as 6 widen to Device.
    default:
      return MemoryScope::Device;
    }
  }

  /// Making writes available is a release and making them visible an acquire.
  static MemoryOrdering getOrdering(unsigned Bits) {
    enum { Acquire = 1, Release = 2, Both = 4, Sequential = 8, Available = 16, Visible = 32 };
    // Sequential wins over whatever other bits are set.
    if (Bits & Sequential)
      return MemoryOrdering::SequentiallyConsistent;
    // Available with Visible, 16 + 32 = 48, sets both and becomes AcquireRelease; Release with
    // Available, 18, stays a Release. If just the seventh bit is set, both are false and the
    // result is None.
    const bool IsAcquire = Bits & (Acquire | Both | Visible);
    const bool IsRelease = Bits & (Release | Both | Available);
    return IsAcquire && IsRelease ? MemoryOrdering::AcquireRelease
           : IsAcquire            ? MemoryOrdering::Acquire
           : IsRelease            ? MemoryOrdering::Release
                                  : MemoryOrdering::None;
  }
};

} // namespace

// Handles one side of the atomic, chosen by Before. The flag in the word and the ordering must
// agree: a pure release with SyncsAfter set emits nothing behind the atomic.
void emitAtomicSemanticsSync(ZGPUFastISel &S, uint32_t Word, const CallInst &Call, bool Before) {
  const AtomicSemantics Semantics(Word);
  const unsigned Types = Semantics.MemoryTypes;
  assert(!(Types & MemoryType::Subgroup) && "Not support yet: ATOMIC_MEM_TYPE_SUBGROUP");
  assert(!(Types & MemoryType::AtomicCounter) && "Not support yet: ATOMIC_MEM_TYPE_ATOMICCOUNTER");
  assert(!(Types & MemoryType::Output) && "Not support yet: ATOMIC_MEM_TYPE_OUTPUT");
  const unsigned Ordering = unsigned(Semantics.Ordering), Scope = unsigned(Semantics.Scope);
  if (Before && Semantics.SyncsBefore)
    emitReleaseSemanticsSync(S, Ordering, Types, Scope, needsSyncForGlobalFence(Call));
  if (!Before && Semantics.SyncsAfter)
    emitAcquireSemanticsSync(S, Ordering, Types, Scope);
}

//===----------------------------------------------------------------------===//
// Fences that name their kinds of memory
//===----------------------------------------------------------------------===//

bool selectFence(ZGPUFastISel &S, const Instruction &I) {
  Sync Fence = getSync(I);
  if (Fence.Scope == MemoryScope::SingleThread) // it was for the optimiser
    return true;
  if (!Fence.MemoryTypes) // one of LLVM's own is about all memory
    Fence.MemoryTypes = MemoryType::WorkGroup | MemoryType::CrossWorkGroup;
  unsigned Ordering = unsigned(getMemoryOrdering(I));
  // The module's metadata counts for this one ordering. The flag ends up as WithCache in
  // emitWorkItemFence and so selects the sequence that cleans first.
  bool ReadOnlyImage = Ordering == unsigned(MemoryOrdering::AcquireReleaseMakeVisible) &&
                       I.getModule()->getNamedMetadata(ModuleName::ReadOnlyImage);
  return emitMemoryFence(S, Ordering, unsigned(getVisibleScope(I)), Fence.MemoryTypes,
                         I.getMetadata(ModuleName::NeedSyncForGlobalFence), ReadOnlyImage);
}

// Kind is handed on as the fence flags, so its bits 1, 2 and 4 must match LocalFence, GlobalFence
// and ImageFence.
bool emitMemoryFence(ZGPUFastISel &S, unsigned Ordering, unsigned Scope, unsigned MemType,
                     bool NeedSync, bool ReadOnlyImage) {
  assert(MemType && "memory type is expected.");
  constexpr unsigned GroupMemory = MemoryType::Subgroup | MemoryType::WorkGroup;
  constexpr unsigned BufferMemory = MemoryType::Uniform | MemoryType::CrossWorkGroup;
  // What kinds of fences are needed: local, global, image.
  unsigned Kind = (MemType & MemoryType::Image ? 4 : 0) | (MemType & BufferMemory ? 2 : 0) |
                  (MemType & GroupMemory ? 1 : 0);
  // Adding 2 forces the global flag. An image alone has Kind 4, and without the added bit
  // emitWorkItemFence would stop at a NOP; with 6 it goes on to the fence and the invalidation.
  // NeedSync plays no part on this path.
  if (isIn(Ordering, Acquires) && (MemType & ~GroupMemory) &&
      getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_CCINV))
    return emitWorkItemFence(S, Kind | 2, Scope, Ordering, ReadOnlyImage);

  // If local memory lives in global memory, a fence for group memory, Kind 1, has to be a global
  // one too. Mixed kinds such as 6, global and image, take the general FENCE. For Kind 3 or 7 the
  // choice is unused, because emitFence splits.
  unsigned Opcode = Kind == 2 || S.ZTM.Functions.isLocalMemoryInGlobal(*S.FuncInfo.Fn)
                        ? ZGPU::FENCEg
                    : Kind == 1 ? ZGPU::FENCEl
                                : ZGPU::FENCE;
  emitFence(S, NeedSync, 0, Opcode, /*Split=*/(Kind & 3) == 3, Kind);
  return true;
}

} // namespace zgpu
