//===- Descriptors.cpp - Where the driver has bound a resource --------------===//

#include "Program/NamedPointers/Descriptors.h"
#include "Foundation/Chips.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"

using namespace llvm;
using zgpu::ZGPUSymbolInfo;
namespace ModuleName = zgpu::ModuleName;

namespace zcc {

Descriptors::Descriptors(const LoweringState &State) : State(State) {
  if (const NamedMDNode *List = State.M.getNamedMetadata(ModuleName::AuxDescriptorList))
    for (const MDNode *Node : List->operands())
      if (auto *Global = dyn_cast_or_null<GlobalVariable>(zgpu::getConstantOperand(Node, 0));
          Global && Node->getNumOperands() > 1)
        AuxNodes[Global] = Node;
}

uint32_t Descriptors::getSlot(GlobalVariable *Global) const {
  const ZGPUSymbolInfo *Info = State.getSymbolInfo(Global);
  assert(Info && "the variable has no record");
  return Info->getLocation();
}

uint32_t Descriptors::getDescriptorSet(GlobalVariable *Global) const {
  const ZGPUSymbolInfo *Info = State.HasBindlessUAV ? State.getSymbolInfo(Global) : nullptr;
  return Info ? Info->DescriptorSet : ~0u;
}

uint32_t Descriptors::getDescriptorBinding(GlobalVariable *Global) const {
  if (State.HasBindlessUAV)
    if (const ZGPUSymbolInfo *Info = State.getSymbolInfo(Global))
      return Info->Binding;
  const zgpu::CBLocation *Location = State.getCBLocation(Global);
  return Location ? Location->Binding : ~0u;
}

const BindGroupElement *Descriptors::findDescriptorRecord(uint32_t Set, uint32_t Binding) const {
  constexpr int32_t CombinedSampler = 7;
  const BindGroupElement *Found[3] = {};
  unsigned Count = 0;
  for (const BindGroupElement &Element : State.Options.Bindings) {
    if (Element.bindlessIndex != Set || Element.elementOffset != Binding)
      continue;
    Found[Count++] = &Element;
    if (Element.elementType != CombinedSampler || Count == std::size(Found))
      break;
  }
  // A combined sampler has two records. The texture's is the one that counts.
  return Count == 2 && Found[0]->slotType ? Found[1] : Found[0];
}

Descriptor Descriptors::getDescriptorInfo(GlobalVariable *Global) const {
  Descriptor Result;
  Result.Set = getDescriptorSet(Global);
  Result.Binding = getSlot(Global);
  if (const BindGroupElement *Element =
          findDescriptorRecord(Result.Set, getDescriptorBinding(Global)))
    Result.StrideInBytes = Element->strideInBytes;
  return Result;
}

//===----------------------------------------------------------------------===//
// Other views
//===----------------------------------------------------------------------===//

std::optional<Descriptor> Descriptors::getAuxDescriptorInfo(GlobalVariable *Global,
                                                            uint32_t Type) const {
  auto It = AuxNodes.find(Global);
  if (It == AuxNodes.end())
    return std::nullopt;
  for (const MDOperand &Operand : drop_begin(It->second->operands())) {
    auto *auxEntry = cast<MDNode>(Operand);
    assert(auxEntry->getNumOperands() == 4);
    auto Word = [&](unsigned I) { return zgpu::getIntOperand(auxEntry, I).value_or(0); };
    if (Word(0) == Type)
      return Descriptor{Word(1), Word(2), Word(3)};
  }
  return std::nullopt;
}

std::optional<Descriptor> Descriptors::findAuxBindlessEntry(uint32_t Set, uint32_t Binding,
                                                            uint32_t descType) const {
  using namespace AuxDescriptor;
  for (const AuxBindGroupElement &Element : State.Options.AuxBindings)
    if (Element.bindlessIndex == Set && Element.elementOffset == Binding &&
        (descType == ZGLC_AUX_DESC_TYPE_INVALID || Element.auxDescType == descType))
      return Descriptor{Element.auxBindlessIndex, Element.auxDescSetOffset,
                        Element.auxDescStrideInBytes};
  if (!State.Options.DeterministicAuxBindings)
    return std::nullopt;

  assert((descType != ZGLC_AUX_DESC_TYPE_INVALID) &&
         "For deterministic BGE a valid aux desc type must be specified");
  assert((descType != ZGLC_AUX_DESC_TYPE_LAST) &&
         "For deterministic BGE a valid aux desc type must be specified");
  const NamedMDNode *descOffsetsMD =
      State.M.getNamedMetadata(ModuleName::BindlessDescriptorOffsets);
  assert((descOffsetsMD != nullptr) && descOffsetsMD->getNumOperands() &&
         "No offsets were provided!");
  uint32_t Offset = zgpu::getIntOperand(descOffsetsMD->getOperand(0), descType).value_or(0);
  if (!Offset)
    return std::nullopt;
  for (const BindGroupElement &Element : State.Options.Bindings)
    if (Element.bindlessIndex == Set && Element.elementOffset == Binding)
      return Descriptor{Set, Element.descriptorSetOffset + Offset, Element.strideInBytes};
  return std::nullopt;
}

void Descriptors::checkByteView(const std::optional<Descriptor> &View) {
  assert((View || zgpu::getTargetFeatureFlag(zgpu::ChipFlag::ZF_SUPPORTS_NATIVE_BYTE_BUFFERS)) &&
         "the chip has no buffers of bytes; the driver must give each a second descriptor");
  assert(View &&
         "Aux BGE not found for 8 bit SSBO (with the option EnableNative8bSSBO it needs none)");
}

ChosenView Descriptors::selectDescriptorInfo(GlobalVariable *Global, unsigned Bits, bool IsPair,
                                             bool UsePlainAux) const {
  using namespace AuxDescriptor;
  // The module's list is the first source, the pipeline's layout the second.
  auto Find = [&](uint32_t Type) {
    std::optional<Descriptor> Aux = getAuxDescriptorInfo(Global, Type);
    return Aux ? Aux
               : findAuxBindlessEntry(getDescriptorSet(Global), getDescriptorBinding(Global), Type);
  };
  if (Bits == 16) {
    std::optional<Descriptor> Typed = Find(ZGLC_AUX_DESC_TYPE_16BIT_TYPED);
    return {Typed ? *Typed : getDescriptorInfo(Global), Typed.has_value()};
  }
  if (Bits == 8 && !State.HasByteBuffers) {
    std::optional<Descriptor> Bytes = Find(ZGLC_AUX_DESC_TYPE_8BIT_SSBO);
    checkByteView(Bytes);
    return {*Bytes, true};
  }
  if (IsPair) {
    std::optional<Descriptor> Pairs = Find(ZGLC_AUX_DESC_TYPE_RAW_VEC2_ACCESS_TO_TYPED);
    assert(Pairs && "Aux BGE not found for raw vec2 acces to typed");
    return {*Pairs, true};
  }
  std::optional<Descriptor> Aux;
  if (Bits != 8 && hasAuxDescriptors(Global)) {
    if (!State.HasBindlessUAV) {
      Aux = getAuxDescriptorInfo(Global, ZGLC_AUX_DESC_TYPE_LAST);
      assert(Aux && "the buffer has no view for words");
    } else if (UsePlainAux) {
      Aux = getAuxDescriptorInfo(Global, ZGLC_AUX_DESC_TYPE_PLAIN);
    }
  }
  return {Aux ? *Aux : getDescriptorInfo(Global), false};
}

//===----------------------------------------------------------------------===//
// What the driver hears
//===----------------------------------------------------------------------===//

/// What a resource turned out to be that can be of several kinds. The record of an array element is
/// that of the array.
static uint32_t getMutableResourceSlotType(const GlobalVariable *Global, const Module &M) {
  const NamedMDNode *nmd = M.getNamedMetadata(ModuleName::MutableResources);
  assert((nmd != nullptr) && "Need this metadata to continue");
  StringRef Name = Global->getName(), ArrayName = Name.take_until([](char C) { return C == '['; });
  for (const MDNode *Node : nmd->operands()) {
    auto *Resource = dyn_cast_or_null<GlobalVariable>(zgpu::getConstantOperand(Node, 0));
    if (!Resource || (Resource->getName() != Name && Resource->getName() != ArrayName))
      continue;
    if (std::optional<uint32_t> SlotType = zgpu::getIntOperand(Node, 3); SlotType && ~*SlotType)
      return *SlotType;
  }
  assert(false && "Didn't find correct slot type");
  return 0;
}

/// The constant part of a descriptor's number.
static uint32_t getConstantIndexValue(const Value *V) {
  if (auto *Number = dyn_cast<ConstantInt>(V))
    return Number->getZExtValue();
  auto *Sum = dyn_cast<BinaryOperator>(V);
  if (!Sum || Sum->getOpcode() != Instruction::Add)
    return 0;
  auto Part = [](const Value *Operand) -> uint32_t {
    auto *Number = dyn_cast<ConstantInt>(Operand);
    return Number ? Number->getZExtValue() : 0;
  };
  return Part(Sum->getOperand(0)) + Part(Sum->getOperand(1));
}

void Descriptors::recordResourceUsage(GlobalVariable *Global, uint32_t Set, bool IsDynamic,
                                      Instruction *Access, uint32_t ReadOrWrite,
                                      Value *Index) const {
  constexpr uint32_t ConstantBuffer = 2, Mutable = 16;
  if (!State.Options.IsVulkan)
    return;
  const BindGroupElement *Element = findDescriptorRecord(Set, getDescriptorBinding(Global));
  if (!Element)
    return;
  zgpu::ResourceUsage Usage;
  Usage.bindlessIndex = Set;
  Usage.descriptorSetOffset =
      IsDynamic ? Element->descriptorSetOffset : getConstantIndexValue(Index);
  Usage.slotType = Element->slotType;
  if (Usage.slotType == Mutable)
    Usage.slotType = getMutableResourceSlotType(Global, State.M);
  uint32_t Size = Usage.slotType == ConstantBuffer ? State.UBODescSize : State.UAVDescSize;
  Usage.descriptorStride = Element->strideInBytes / Size;
  Usage.descriptorCount = IsDynamic ? Element->elementCount : 1;
  Usage.readwriteMask = ReadOrWrite;
  Usage.bindingAttribute = Element->isPartiallyBound;
  zgpu::setResourceUsageMetadata(*Access, Usage);
}

} // namespace zcc
