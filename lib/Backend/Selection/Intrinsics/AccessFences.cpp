//===- AccessFences.cpp - Fences around ordered accesses ------------------===//
//
// Only global memory needs them; other spaces are ordered anyway. Which fence it is
// depends on the ordering and on who else sees the access.
//
//===----------------------------------------------------------------------===//

#include "Backend/Selection/Intrinsics/Lowering.h"
#include "Backend/Selection/ZGPUFastISel.h"
#include "Foundation/Chips.h"
#include "Foundation/IRExtensions.h"

using namespace llvm;

namespace zgpu {

namespace {

/// Sets of orderings and scopes, a bit for each.
constexpr unsigned set(MemoryOrdering O) { return 1u << unsigned(O); }
constexpr unsigned set(MemoryScope S) { return 1u << unsigned(S); }

// The three sets don't overlap. An ordering in none of them matches no rule below, so such an
// access gets no fence.
constexpr unsigned Acquire = set(MemoryOrdering::Acquire), Release = set(MemoryOrdering::Release),
                   Both = set(MemoryOrdering::AcquireRelease) |
                          set(MemoryOrdering::SequentiallyConsistent) |
                          set(MemoryOrdering::AcquireReleaseMakeVisible);
constexpr unsigned Device = set(MemoryScope::Device), WorkGroup = set(MemoryScope::WorkGroup),
                   AllDevices = set(MemoryScope::AllSVMDevices);

// A rule applies when the ordering is in Orderings and the scope is in Scopes. One match alone
// isn't enough.
struct FenceRule {
  unsigned Orderings, Scopes, Opcode;
};

} // namespace

// CrossThread is in none of the scope sets above, so passed on as it is it would get no fence.
// Without memory types it counts as Device; with them it stays CrossThread.
MemoryScope getVisibleScope(const Instruction &I) {
  const Sync S = getSync(I);
  return S.Scope == MemoryScope::CrossThread && !S.MemoryTypes ? MemoryScope::Device : S.Scope;
}

/// Emits the first fence that the rules name.
static void emitAccessFence(ZGPUFastISel &S, ArrayRef<FenceRule> Rules, unsigned Space,
                            unsigned Ordering, unsigned Scope) {
  // A generic pointer may turn out to point to global memory at run time, so it is treated like
  // one.
  if (Space != AddressSpace::Global && Space != AddressSpace::Generic)
    return;
  // This has to come before the loop: shifting a 32-bit value by 32 or more is undefined in C++.
  if (Ordering > 31 || Scope > 31) // no rule names them
    return;
  // The order of a table matters where its rules overlap, since the search ends at the first
  // match. An access that needs two fences takes two tables and two calls.
  for (const FenceRule &Rule : Rules)
    if ((Rule.Orderings >> Ordering & 1) && (Rule.Scopes >> Scope & 1)) {
      S.emit(Rule.Opcode).addImm(Mod::ComponentX);
      return;
    }
}

void emitAtomicLoadLeadingFence(ZGPUFastISel &S, unsigned Space, unsigned Ordering,
                                unsigned Scope) {
  // Acquire alone is in neither rule, so a plain acquire load gets a fence only after it.
  static constexpr FenceRule Rules[] = {{Both, Device, ZGPU::FENCEggpu},
                                        {Both, AllDevices, ZGPU::DCFLUshr}};
  emitAccessFence(S, Rules, Space, Ordering, Scope);
}

void emitAtomicLoadAcquireFence(ZGPUFastISel &S, unsigned Space, unsigned Ordering, unsigned Scope,
                                bool InvalidatesCache) {
  static constexpr FenceRule Rules[] = {{Acquire, AllDevices, ZGPU::DCINVshr},
                                        {Both, AllDevices, ZGPU::DCFLUshr},
                                        {Acquire | Both, Device | WorkGroup, ZGPU::FENCEgrgpu}};
  // A table of its own, as a match in Rules would end the search before this one. It covers Device
  // only: a load in WorkGroup scope gets FENCEgrgpu but no CCINV.
  static constexpr FenceRule Cache[] = {{Acquire | Both, Device, ZGPU::CCINV}};
  emitAccessFence(S, Rules, Space, Ordering, Scope);
  if (InvalidatesCache)
    emitAccessFence(S, Cache, Space, Ordering, Scope);
}

void emitAtomicStoreLeadingFence(ZGPUFastISel &S, unsigned Space, unsigned Ordering,
                                 unsigned Scope) {
  static constexpr FenceRule Rules[] = {{Release | Both, Device | WorkGroup, ZGPU::FENCEggpu},
                                        {Release | Both, AllDevices, ZGPU::DCCLNshr}};
  emitAccessFence(S, Rules, Space, Ordering, Scope);
}

void emitAtomicStoreTrailingFence(ZGPUFastISel &S, unsigned Space, unsigned Ordering,
                                  unsigned Scope) {
  // A store with Release alone has its fence in front and gets none here.
  static constexpr FenceRule Rules[] = {{Both, Device, ZGPU::FENCEgwgpu},
                                        {Both, AllDevices, ZGPU::DCCLNshr}};
  emitAccessFence(S, Rules, Space, Ordering, Scope);
}

void emitPreAtomicFence(ZGPUFastISel &S, unsigned Space, unsigned Ordering, unsigned Scope) {
  // WorkGroup is in no rule here or in emitPostAtomicFence, unlike for loads and stores.
  static constexpr FenceRule Rules[] = {{Release, AllDevices, ZGPU::DCCLNshr},
                                        {Both, AllDevices, ZGPU::DCFLUshr},
                                        {Release | Both, Device, ZGPU::FENCEggpu}};
  emitAccessFence(S, Rules, Space, Ordering, Scope);
}

void emitPostAtomicFence(ZGPUFastISel &S, unsigned Space, unsigned Ordering, unsigned Scope) {
  static constexpr FenceRule Rules[] = {{Acquire, Device, ZGPU::FENCEgrgpu},
                                        {Both, Device, ZGPU::FENCEggpu},
                                        {Acquire | Both, AllDevices, ZGPU::DCINVshr}};
  // Wider than the table for loads: AllDevices gets CCINV too, after its DCINVshr.
  static constexpr FenceRule Cache[] = {{Acquire | Both, Device | AllDevices, ZGPU::CCINV}};
  emitAccessFence(S, Rules, Space, Ordering, Scope);
  // The chip is asked here, while emitAtomicLoadAcquireFence leaves that choice to its caller.
  if (getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_CCINV))
    emitAccessFence(S, Cache, Space, Ordering, Scope);
}

} // namespace zgpu
