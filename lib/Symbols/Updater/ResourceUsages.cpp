//===- ResourceUsages.cpp - What the driver must bind for an access -------===//

#include "Foundation/Intrinsics.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Foundation/ResourceUsage.h"
#include "Request/CompileData.h"
#include "Symbols/Updater/LinkSteps.h"
#include "llvm/IR/InstIterator.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {
namespace Intrinsic = zgpu::Intrinsic;

/// Codes of a layout entry's slot type that mean something here.
namespace SlotType {
enum : uint32_t { Texture = 0, Sampler = 1, Combined = 15, Mutable = 16 };
}

DescriptorBindings::DescriptorBindings(ArrayRef<BindGroupElement> Layout, uint32_t Stage) {
  for (const BindGroupElement &Entry : Layout)
    if (Entry.shaderStageMask >> Stage & 1)
      Entries[{Entry.bindlessIndex, Entry.elementOffset}].push_back(&Entry);
}

ArrayRef<const BindGroupElement *> DescriptorBindings::find(uint32_t Set, uint32_t Binding) const {
  auto Found = Entries.find({Set, Binding});
  return Found == Entries.end() ? ArrayRef<const BindGroupElement *>() : Found->second;
}

/// The entry that an access reads its data through, or null.
static const BindGroupElement *findDataBinding(const DescriptorBindings &Bindings, uint32_t Set,
                                               uint32_t Binding) {
  for (const BindGroupElement *Entry : Bindings.find(Set, Binding))
    if (Entry->slotType != SlotType::Sampler)
      return Entry;
  return nullptr;
}

uint32_t DescriptorBindings::countSlots(const GL_SYMBOL &Buffer, uint32_t Slot) const {
  const BindGroupElement *Entry = findDataBinding(*this, Buffer.bindingSet, Buffer.binding);
  const uint32_t Before = Entry ? Slot - Entry->hwSlot : 0;
  return Entry && Before < Entry->elementCount ? Entry->elementCount - Before : 1;
}

uint32_t getMutableResourceSlotType(const GlobalVariable &Global) {
  const NamedMDNode *List = Global.getParent()->getNamedMetadata(ModuleName::MutableResources);
  assert(List && "Need this metadata to continue");
  StringRef Name = Global.getName();
  for (const MDNode *Node : List->operands()) {
    auto *Resource = getListedVariable(Node);
    // An element of an array has the type of the array.
    if (Resource && (Resource->getName() == Name || Resource->getName() == Name.split('[').first))
      if (std::optional<uint32_t> Type = getIntOperand(Node, 3); Type && *Type != ~0u)
        return *Type;
  }
  llvm_unreachable("Didn't find correct slot type");
}

/// Descriptors from one element of an array to the next. Textures count in descriptors of textures.
static uint32_t getDescriptorStride(const ModuleUpdaterHelper &Updater,
                                    const BindGroupElement &Entry, uint32_t Type) {
  const bool IsTexture = Type == SlotType::Texture || Type == SlotType::Combined;
  return Entry.strideInBytes && Entry.strideInBytes != NotGiven
             ? Entry.strideInBytes / (IsTexture ? Updater.mTextureDescSize : Updater.mUAVDescSize)
             : 1;
}

void setDescriptorResourceUsage(const ModuleUpdaterHelper &Updater, CallInst &Access,
                                const BindGroupElement &Entry, std::optional<uint32_t> Distance,
                                ResourceAccess Kind, const GlobalVariable &Global) {
  ResourceUsage Usage;
  Usage.slotType =
      Entry.slotType == SlotType::Mutable ? getMutableResourceSlotType(Global) : Entry.slotType;
  Usage.descriptorSetOffset = Entry.descriptorSetOffset + Distance.value_or(0);
  if (Usage.slotType == SlotType::Combined && Updater.getCompileData()->EnableDeterministicBGE) {
    const NamedMDNode *Offsets =
        Updater.getModule()->getNamedMetadata(ModuleName::BindlessDescriptorOffsets);
    assert(Offsets && Offsets->getNumOperands() && "There should have been offsets here");
    Usage.descriptorSetOffset += getIntOperand(Offsets->getOperand(0), 5).value_or(0);
    Usage.slotType = SlotType::Texture;
  }
  Usage.bindlessIndex = Entry.bindlessIndex;
  Usage.descriptorStride = getDescriptorStride(Updater, Entry, Usage.slotType);
  Usage.descriptorCount = Distance ? 1 : Entry.elementCount;
  Usage.readwriteMask = uint32_t(Kind);
  Usage.bindingAttribute = Entry.isPartiallyBound;
  setResourceUsageMetadata(Access, Usage);
}

//===----------------------------------------------------------------------===//
// Textures
//===----------------------------------------------------------------------===//

static bool isSamplingCall(const User *U) {
  switch (getIntrinsicID(U)) {
  case Intrinsic::zgpu_fsample:
  case Intrinsic::zgpu_gather_4x:
  case Intrinsic::zgpu_isam_ext:
  case Intrinsic::zgpu_isample:
  case Intrinsic::zgpu_texture_getbuf:
  case Intrinsic::zgpu_texture_getinfo:
  case Intrinsic::zgpu_texture_getlod:
  case Intrinsic::zgpu_texture_getpos:
  case Intrinsic::zgpu_texture_getsize:
  case Intrinsic::zgpu_texture_img:
    return true;
  default:
    return false;
  }
}

/// A sample that compares two textures names both.
static void appendResourceUsage(const CallInst &Source, CallInst &Destination) {
  SmallVector<ResourceUsage, 1> Usage = getResourceUsageMetadata(Destination);
  Usage.append(getResourceUsageMetadata(Source));
  setResourceUsageMetadata(Destination, Usage);
}

void attachQueryResourceUsage(const ModuleUpdaterHelper &Updater,
                              const DescriptorBindings &Bindings, CallInst &Query,
                              const GL_SYMBOL &Symbol, bool IsImage, const GlobalVariable &Global) {
  if (!Updater.isVulkan())
    return;
  if (const BindGroupElement *Entry =
          findDataBinding(Bindings, Symbol.bindingSet, Symbol.binding)) {
    const uint32_t Type = IsImage ? Entry->slotType : uint32_t(SlotType::Texture);
    std::optional<uint32_t> Distance;
    if (auto *Index = dyn_cast<ConstantInt>(Query.getArgOperand(1)))
      Distance = Index->getZExtValue() * std::max(getDescriptorStride(Updater, *Entry, Type), 1u);
    setDescriptorResourceUsage(Updater, Query, *Entry, Distance, ResourceAccess::Read, Global);
  }

  for (User *U : Query.users()) {
    unsigned ID = getIntrinsicID(U);
    if (IsImage ? ID == Intrinsic::zgpu_get_resbase : isSamplingCall(U))
      copyResourceUsageMetadata(Query, *cast<CallInst>(U));
    else if (!IsImage && (ID == Intrinsic::zgpu_icreate_map2 || ID == Intrinsic::zgpu_icreate_map3))
      for (User *Sample : U->users())
        if (isSamplingCall(Sample)) {
          if (ID == Intrinsic::zgpu_icreate_map3)
            appendResourceUsage(Query, *cast<CallInst>(Sample));
          else
            copyResourceUsageMetadata(Query, *cast<CallInst>(Sample));
        }
  }
}

void removeDummyResourceAccesses(Module &M) {
  const NamedMDNode *Dummies = M.getNamedMetadata(ModuleName::DummyGlobals);
  if (!Dummies)
    return;
  SmallSetVector<CallInst *, 8> Accesses;
  SmallSetVector<Instruction *, 8> Places;
  for (const MDNode *Node : Dummies->operands()) {
    auto *Dummy = getListedVariable(Node);
    if (!Dummy)
      continue;
    for (User *Query : Dummy->users())
      if (getIntrinsicID(Query) == Intrinsic::zgpu_get_sym_loc_by_enum) {
        Places.insert(cast<Instruction>(Query));
        for (User *Map : Query->users()) {
          unsigned ID = getIntrinsicID(Map);
          if (ID != Intrinsic::zgpu_icreate_map2 && ID != Intrinsic::zgpu_icreate_map3)
            continue;
          Places.insert(cast<Instruction>(Map));
          for (User *Access : Map->users())
            if (auto *Call = dyn_cast<CallInst>(Access))
              Accesses.insert(Call);
        }
      }
  }
  for (CallInst *Access : Accesses) {
    if (!Access->getType()->isVoidTy())
      Access->replaceAllUsesWith(Constant::getNullValue(Access->getType()));
    Access->eraseFromParent();
  }
  // Nobody knows where an undefined resource is.
  for (bool Changed = true; Changed;) {
    Changed = false;
    Places.remove_if([&](Instruction *Place) {
      if (!Place->use_empty())
        return false;
      Place->eraseFromParent();
      return Changed = true;
    });
  }
}

} // namespace zcc
