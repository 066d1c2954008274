#include "Foundation/IRExtensions.h"
#include "Foundation/Recovery.h"
#include "llvm/ADT/StringExtras.h"
#include "llvm/IR/Function.h"
#include "llvm/IR/Instructions.h"
#include <cassert>
#include <tuple>

using namespace llvm;

namespace zgpu {

//===----------------------------------------------------------------------===//
// Atomics and fences
//===----------------------------------------------------------------------===//

static constexpr StringLiteral ScopePrefix = "zgpu.";
static constexpr size_t MaxSyncScopes = 256;

bool Sync::operator==(const Sync &Other) const {
  auto Members = [](const Sync &S) {
    return std::make_tuple(S.Scope, S.MemoryTypes, S.HasRead, S.HasWrite, S.MakeVisible,
                           S.NoOrdering);
  };
  return Members(*this) == Members(Other);
}

AtomicOrdering getIROrdering(MemoryOrdering Ordering, Sync &S, bool IsFence) {
  S.MakeVisible = Ordering == MemoryOrdering::AcquireReleaseMakeVisible;
  S.NoOrdering = Ordering == MemoryOrdering::None;
  if (S.MakeVisible)
    return AtomicOrdering::AcquireRelease;
  if (S.NoOrdering)
    return IsFence ? AtomicOrdering::AcquireRelease : AtomicOrdering::Monotonic;
  assert(isValidAtomicOrdering(unsigned(Ordering)) && "the IR has no such ordering");
  return AtomicOrdering(Ordering);
}

SyncScope::ID encodeSync(LLVMContext &Context, const Sync &S) {
  const bool IsPlain = S == Sync{S.Scope};
  if (IsPlain && S.Scope == MemoryScope::SingleThread)
    return SyncScope::SingleThread;
  if (IsPlain && S.Scope == MemoryScope::CrossThread)
    return SyncScope::System;

  std::string Name = (ScopePrefix + utostr(unsigned(S.Scope)) + "." + utostr(S.MemoryTypes)).str();
  for (auto [IsSet, Letter] : {std::pair(S.HasRead, 'r'), std::pair(S.HasWrite, 'w'),
                               std::pair(S.MakeVisible, 'v'), std::pair(S.NoOrdering, 'n')})
    if (IsSet)
      Name += Letter;

  SmallVector<StringRef, 16> Known;
  Context.getSyncScopeNames(Known);
  if (Known.size() >= MaxSyncScopes && !is_contained(Known, Name))
    jumpToRecoveryPoint("The module has too many different memory scopes");
  return Context.getOrInsertSyncScopeID(Name);
}

Sync decodeSync(LLVMContext &Context, SyncScope::ID Scope) {
  if (Scope == SyncScope::SingleThread)
    return {MemoryScope::SingleThread};
  if (Scope == SyncScope::System)
    return {};

  SmallVector<StringRef, 16> Known;
  Context.getSyncScopeNames(Known);
  StringRef Name = Known[Scope];
  unsigned Number;
  Sync S;
  if (!Name.consume_front(ScopePrefix) || Name.consumeInteger(10, Number) ||
      !Name.consume_front(".") || Name.consumeInteger(10, S.MemoryTypes))
    return {}; // a scope of somebody else's
  S.Scope = MemoryScope(Number);
  S.HasRead = Name.contains('r');
  S.HasWrite = Name.contains('w');
  S.MakeVisible = Name.contains('v');
  S.NoOrdering = Name.contains('n');
  return S;
}

namespace {
/// What an instruction says in LLVM's terms.
struct LLVMSync {
  AtomicOrdering Ordering;
  SyncScope::ID Scope;
};
} // namespace

static LLVMSync getLLVMSync(const Instruction &I) {
  if (auto *Load = dyn_cast<LoadInst>(&I))
    return {Load->getOrdering(), Load->getSyncScopeID()};
  if (auto *Store = dyn_cast<StoreInst>(&I))
    return {Store->getOrdering(), Store->getSyncScopeID()};
  if (auto *Fence = dyn_cast<FenceInst>(&I))
    return {Fence->getOrdering(), Fence->getSyncScopeID()};
  if (auto *RMW = dyn_cast<AtomicRMWInst>(&I))
    return {RMW->getOrdering(), RMW->getSyncScopeID()};
  if (auto *Exchange = dyn_cast<AtomicCmpXchgInst>(&I))
    return {Exchange->getSuccessOrdering(), Exchange->getSyncScopeID()};
  return {AtomicOrdering::NotAtomic, SyncScope::System};
}

Sync getSync(const Instruction &I) { return decodeSync(I.getContext(), getLLVMSync(I).Scope); }

MemoryOrdering getMemoryOrdering(const Instruction &I) {
  auto [Ordering, Scope] = getLLVMSync(I);
  if (Ordering == AtomicOrdering::NotAtomic)
    return MemoryOrdering::NotAtomic;
  Sync S = decodeSync(I.getContext(), Scope);
  if (S.NoOrdering)
    return MemoryOrdering::None;
  return S.MakeVisible ? MemoryOrdering::AcquireReleaseMakeVisible : MemoryOrdering(Ordering);
}

//===----------------------------------------------------------------------===//
// Attributes
//===----------------------------------------------------------------------===//

namespace {
struct AttributeRow {
  unsigned Bit, Width;
  const char *Name;
};
} // namespace

static constexpr AttributeRow Rows[] = {
#define LLVM_ATTRIBUTE(Bit, Width, Name) {Bit, Width, #Name},
#define GPU_ATTRIBUTE(Bit, Width, Name) {Bit, Width, #Name},
#include "Foundation/Attributes.def"
};
static constexpr unsigned FirstGPUBit = 33;

/// The name that the attribute has in the IR: the first one of its bit.
static StringRef getAttributeName(IRAttribute A) {
  const AttributeRow *Row =
      find_if(Rows, [&](const AttributeRow &Row) { return Row.Bit == unsigned(A); });
  return Row->Name;
}

unsigned getIRAttribute(AttributeSet Attributes, IRAttribute A) {
  Attribute Found = Attributes.getAttribute(getAttributeName(A));
  unsigned Value;
  if (!Found.isValid())
    return 0;
  return Found.getValueAsString().getAsInteger(10, Value) ? 1 : Value;
}

unsigned getIRAttribute(const Function &F, IRAttribute A) {
  return getIRAttribute(F.getAttributes().getFnAttrs(), A);
}

unsigned getIRAttribute(const Argument &A, IRAttribute Attribute) {
  return getIRAttribute(A.getParent()->getAttributes().getParamAttrs(A.getArgNo()), Attribute);
}

static Attribute makeAttribute(LLVMContext &Context, IRAttribute A, unsigned Value) {
  return Attribute::get(Context, getAttributeName(A), Value == 1 ? "" : utostr(Value));
}

void setIRAttribute(Function &F, IRAttribute A, unsigned Value) {
  F.removeFnAttr(getAttributeName(A));
  if (Value)
    F.addFnAttr(makeAttribute(F.getContext(), A, Value));
}

/// The value of one of LLVM's own attributes in the mask.
static uint64_t getLLVMAttribute(AttributeSet Attributes, StringRef Name) {
  // The one that LLVM has renamed since.
  Attribute::AttrKind Kind =
      Name == "address_safety" ? Attribute::SanitizeAddress : Attribute::getAttrKindFromName(Name);
  if (!Attributes.hasAttribute(Kind))
    return 0;
  if (Kind == Attribute::Alignment)
    return Log2(*Attributes.getAlignment()) + 1;
  if (Kind == Attribute::StackAlignment)
    return Log2(*Attributes.getStackAlignment()) + 1;
  return 1;
}

uint64_t attributeMask(AttributeSet Attributes) {
  uint64_t Mask = 0;
  for (const AttributeRow &Row : Rows) {
    uint64_t Value = Row.Bit < FirstGPUBit ? getLLVMAttribute(Attributes, Row.Name)
                                           : getIRAttribute(Attributes, IRAttribute(Row.Bit));
    Mask |= (Value & ((1u << Row.Width) - 1)) << Row.Bit;
  }
  return Mask;
}

std::string attributeText(uint64_t Mask) {
  std::string Text;
  for (const AttributeRow &Row : Rows) {
    const unsigned Value = Mask >> Row.Bit & ((1u << Row.Width) - 1);
    if (!Value)
      continue;
    if (!Text.empty())
      Text += ' ';
    Text += Row.Name;
    if (Row.Width == 1)
      continue;
    const StringRef Name = Row.Name;
    if (Name == "alignstack")
      Text += "(" + utostr(1u << (Value - 1)) + ")";
    else if (Name == "align")
      Text += " " + utostr(1u << (Value - 1));
    else
      Text += " " + utostr(Value);
  }
  return Text;
}

} // namespace zgpu
