//===- Descriptors.cpp - Where the driver puts a stage's resources --------===//

#include "Program/Link/Descriptors.h"
#include "Foundation/Chips.h"
#include "Foundation/MetaWords.h"
#include "Foundation/ModuleNames.h"
#include "Request/CompilerContext.h"
#include "Symbols/LocationRewrites.h"
#include "Symbols/NamedConstants.h"
#include "Symbols/ShaderMetaInfo.h"
#include "Symbols/Updater/LinkSteps.h"
#include "llvm/IR/Module.h"

using namespace llvm;
using namespace zgpu;

namespace zcc {

/// Codes of BindGroupElement::elementType that are placed in ways of their own.
namespace ElementType {
enum : int32_t {
  Texture = 0,
  Sampler = 1,
  UniformBuffer = 2,
  StorageBuffer = 4,
  StorageImage = 5,
  CombinedSampler = 7,
  InputAttachment = 8,
  AccelerationStructure = 17
};
}

constexpr unsigned NumAuxDescriptorTypes = 5;
constexpr uint32_t MaxDynamicOffsets = 4096; ///< a quarter of the buffer of named constants
constexpr uint32_t OwnBinding = 92121;       ///< of resources that the compiler adds

/// Appends a node that holds one vector.
static void appendWords(Module &M, StringRef List, ArrayRef<uint32_t> Words) {
  LLVMContext &C = M.getContext();
  M.getOrInsertNamedMetadata(List)->addOperand(
      MDNode::get(C, ConstantAsMetadata::get(ConstantDataVector::get(C, Words))));
}

static Metadata *getNumber(LLVMContext &C, uint32_t Number) {
  return ConstantAsMetadata::get(ConstantInt::get(Type::getInt32Ty(C), Number));
}

/// Word I of the first node in a list, or Default.
static uint32_t getFirstNodeWord(const Module &M, StringRef List, unsigned I, uint32_t Default) {
  const NamedMDNode *Nodes = M.getNamedMetadata(List);
  if (!Nodes || !Nodes->getNumOperands())
    return Default;
  return getIntOperand(Nodes->getOperand(0), I).value_or(Default);
}

void reportResource(CompileData &Data, const GL_SYMBOL &Symbol, const Twine &Problem,
                    const Twine &Rest) {
  Data.infoLog += ("Error: " + Problem + Symbol.getName() + " (set=" + Twine(Symbol.bindingSet) +
                   ",binding=" + Twine(Symbol.binding) + ")" + Rest + "\n")
                      .str();
  if (Data.compilerContext)
    Data.compilerContext->dumpString(Data.infoLog.c_str());
}

namespace {

class DescriptorAssignment {
public:
  explicit DescriptorAssignment(BindlessLinkContext &Context);
  uint32_t run();

private:
  /// One record and the layout's entries for it.
  struct Resource {
    GL_SYMBOL &Symbol;
    uint32_t Kind;
    SmallVector<BindGroupElement, 3> Entries;
    int32_t ElementType;
    uint32_t SlotType;
  };

  uint32_t assignKind(uint32_t Kind);
  bool findEntries(Resource &R);
  void resolveMutableType(Resource &R);
  bool reportMissing(const GL_SYMBOL &Symbol);
  bool reportOtherKind(const Resource &R);
  bool reportMissingSlots(const Resource &R);
  bool reportReservedSlot(const Resource &R);
  bool reportMissingSet(const Resource &R);
  bool reportFarOffset(const Resource &R);
  bool hasRow(const GL_SYMBOL &Symbol, uint32_t SlotType) const;
  bool reportMissingHalf();
  bool reportUnfitPlaces();
  void placeCombinedSampler(Resource &R);
  void placeResource(Resource &R);
  void placeSpecialImage(Resource &R);
  void recordSampler(Resource &R, const BindGroupElement &Entry);
  void writeLocation(Resource &R, MDNode *Node);
  void listAuxDescriptors();
  void addNamedConstants();
  void writeMetaFlags();

  bool isBindless(uint32_t SlotType) const {
    return SlotType == HwSlotType::UAV ? IsBindlessUAV : isBindlessSlot(Data, SlotType);
  }

  BindlessLinkContext &Context;
  Module &M;
  CompileData &Data;
  const StageOptions &Options;
  ResourceLayout Layout;
  const bool IsBindlessUAV;
  uint32_t BufferDescriptorSize, StorageDescriptorSize;
  uint32_t UsedSlotTypes = 0; ///< a bit for each type
  bool ReadsImages = false, WritesImages = false;
  uint32_t NumDynamicOffsets = 0; ///< of the layout; storage buffers are counted with uniform ones
  bool HasDynamicBuffer = false;
};

} // namespace

/// Behind the last of an entry's numbers in $DynamicDescriptorOffsets.
static uint64_t getEndOfOffsets(const BindGroupElement &Entry) {
  return uint64_t(Entry.dynamicOffsetArrayIndex) + Entry.elementCount;
}

DescriptorAssignment::DescriptorAssignment(BindlessLinkContext &Context)
    : Context(Context), M(*Context.updater.getModule()), Data(Context.data),
      Options(Data.stages[Context.updater.getStageKind()]),
      Layout(Data.lists.bindGroupElements, Context.kind),
      IsBindlessUAV(Data.EnableBindlessRWBuffer || Data.EnableBindlessUAV) {
  if (Data.EnableBindlessCBuffer)
    M.getOrInsertNamedMetadata(ModuleName::BindlessCb);
  if (IsBindlessUAV)
    M.getOrInsertNamedMetadata(ModuleName::BindlessUav);
  BufferDescriptorSize = getFirstNodeWord(M, ModuleName::BindlessDescriptorSize, 2, 64);
  StorageDescriptorSize = getFirstNodeWord(M, ModuleName::BindlessDescriptorSize, 3, 64);
  uint64_t Sum = 0, End = 0; // the driver can leave numbers out
  for (const BindGroupElement &Entry : Data.lists.bindGroupElements)
    if (Entry.isDynamic) {
      Sum += Entry.elementCount;
      End = std::max(End, getEndOfOffsets(Entry));
    }
  NumDynamicOffsets = std::min<uint64_t>(std::max(Sum, End), MaxDynamicOffsets);
}

//===----------------------------------------------------------------------===//
// The layout's entries for a resource
//===----------------------------------------------------------------------===//

bool DescriptorAssignment::findEntries(Resource &R) {
  if (R.Symbol.binding == GL_SYMBOL::NoBinding)
    R.Symbol.binding = 0;
  for (const BindGroupElement *Entry :
       Layout.Bindings.find(R.Symbol.bindingSet, R.Symbol.binding)) {
    appendWords(M, ModuleName::ResourceBindlessInfo,
                {0, uint32_t(Entry->elementType), Entry->bindlessIndex, Entry->elementOffset,
                 Entry->slotType, Entry->bindlessIndex, Entry->descriptorSetOffset,
                 Entry->elementCount});
    R.Entries.push_back(*Entry);
    // Texture and sampler can have types of their own.
    const bool IsPart =
        R.Kind == SymbolKind::Sampler && DriverType::isSampler(R.Symbol.dataType) &&
        (Entry->elementType == ElementType::Texture || Entry->elementType == ElementType::Sampler);
    if (R.Entries.size() == 3 || (Entry->elementType != ElementType::CombinedSampler && !IsPart))
      break;
  }
  if (R.Entries.empty())
    return false;
  // The texture comes first.
  if (R.Entries.size() == 2 && R.Entries[0].slotType != HwSlotType::Texture)
    std::swap(R.Entries[0], R.Entries[1]);
  R.ElementType =
      R.Entries.size() > 1 ? int32_t(ElementType::CombinedSampler) : R.Entries[0].elementType;
  R.SlotType = R.Entries[0].slotType;
  return true;
}

/// The shader says what it takes the descriptor for.
void DescriptorAssignment::resolveMutableType(Resource &R) {
  auto [Element, Slot] = [&]() -> std::pair<int32_t, uint32_t> {
    switch (R.Kind) {
    case SymbolKind::UniformBlock:
      return {ElementType::UniformBuffer, HwSlotType::ConstantBuffer};
    case SymbolKind::Sampler:
      if (R.Symbol.has(RecordFlag::SamplerInMutableSet))
        return {0, HwSlotType::Texture};
      if (DriverType::isSampler(R.Symbol.dataType))
        return {ElementType::CombinedSampler, HwSlotType::Combined};
      return {ElementType::Sampler, HwSlotType::Sampler};
    case SymbolKind::Image:
      return {ElementType::StorageImage, HwSlotType::UAV};
    case SymbolKind::BufferBlock:
      return {ElementType::StorageBuffer, HwSlotType::UAV};
    case SymbolKind::Unknown:
      return {ElementType::AccelerationStructure, HwSlotType::AccelerationStructure};
    }
    llvm_unreachable("Shouldn't be hitting this case");
  }();
  R.ElementType = Element;
  R.SlotType = Slot;
  if (GlobalVariable *Global = M.getNamedGlobal(R.Symbol.getName())) {
    LLVMContext &C = M.getContext();
    M.getOrInsertNamedMetadata(ModuleName::MutableResources)
        ->addOperand(MDNode::get(
            C, {ConstantAsMetadata::get(Global), getNumber(C, R.Symbol.bindingSet),
                getNumber(C, R.Symbol.binding), getNumber(C, Slot), getNumber(C, Element)}));
  }
}

/// Returns whether the shader needs the resource.
bool DescriptorAssignment::reportMissing(const GL_SYMBOL &Symbol) {
  if (!Symbol.has(RecordFlag::Used) || Symbol.binding == OwnBinding)
    return false;
  reportResource(Data, Symbol, "Bind group info mismatches the shader source for symbol ");
  return true;
}

/// Returns whether the layout has a resource of another kind there. The shader would go on with a
/// slot that nobody has chosen.
bool DescriptorAssignment::reportOtherKind(const Resource &R) {
  constexpr uint32_t Textures = 1 << HwSlotType::Texture, Accesses = 1 << HwSlotType::UAV,
                     Samplers = Textures | 1 << HwSlotType::Sampler | 1 << HwSlotType::Combined,
                     Blocks = 1 << HwSlotType::ConstantBuffer |
                              1 << HwSlotType::InlineUniformBlock |
                              1 << HwSlotType::SharedConstants |
                              1 << HwSlotType::SharedConstantsAlternate;
  static constexpr struct {
    uint32_t Kind;
    const char *Name;
    uint32_t SlotTypes;
  } Rows[] = {{SymbolKind::UniformBlock, "uniform block", Blocks},
              {SymbolKind::BufferBlock, "storage buffer", Accesses | Textures},
              {SymbolKind::Image, "image", Accesses | Textures},
              {SymbolKind::Sampler, "texture or sampler", Samplers}};
  const auto *Row = find_if(Rows, [&](const auto &Row) { return Row.Kind == R.Kind; });
  const bool IsFetched = R.ElementType == ElementType::InputAttachment && isBindless(R.SlotType);
  if (Row == std::end(Rows) || Row->SlotTypes >> R.SlotType & 1 || IsFetched ||
      !R.Symbol.has(RecordFlag::Used))
    return false;
  reportResource(Data, R.Symbol, "The pipeline layout has another kind of resource for ",
                 Twine(": its slot type is ") + Twine(R.SlotType) + ", but the shader has a " +
                     Row->Name);
  return true;
}

/// Returns whether the layout puts the resource into slots that the hardware doesn't have.
bool DescriptorAssignment::reportMissingSlots(const Resource &R) {
  constexpr uint32_t NumBlocks = 32, NumBuffers = 64;
  const GpuCapabilities &Chip = getTargetFeatures();
  for (const BindGroupElement &Entry : R.Entries) {
    const uint32_t SlotType = R.Entries.size() > 1 ? Entry.slotType : R.SlotType;
    uint32_t Limit = 0;
    if (SlotType == HwSlotType::Texture)
      Limit = Chip.getUnsignedValue(ChipValue::ZV_MAX_TEXTURE_SLOTS);
    else if (SlotType == HwSlotType::Sampler)
      Limit = Chip.getUnsignedValue(ChipValue::ZV_MAX_SAMPLER_SLOTS);
    else if (SlotType == HwSlotType::ConstantBuffer)
      Limit = NumBlocks;
    else if (SlotType == HwSlotType::UAV)
      Limit = NumBuffers;
    const uint64_t End = uint64_t(Entry.hwSlot) + std::max(Entry.elementCount, 1u);
    if (!Limit || isBindless(SlotType) || End <= Limit || !R.Symbol.has(RecordFlag::Used))
      continue;
    reportResource(Data, R.Symbol, "The pipeline layout has no slots for ",
                   ": it gives " + Twine(Entry.hwSlot) + " to " + Twine(End - 1) +
                       ", but there are " + Twine(Limit));
    return true;
  }
  return false;
}

/// The index of an array's element that has a record of its own, "lights[2]"; 0 for all others.
static uint32_t getElementIndex(StringRef Name) {
  uint32_t Index = 0;
  StringRef Digits = Name.rsplit('[').second;
  return Digits.consume_back("]") && !Digits.getAsInteger(10, Index) ? Index : 0;
}

/// Returns whether the layout puts a uniform block where driver and compiler have their own.
bool DescriptorAssignment::reportReservedSlot(const Resource &R) {
  constexpr uint32_t First = UniformBlockSlot::NamedConstants,
                     Last = UniformBlockSlot::PushConstants;
  if (R.Kind != SymbolKind::UniformBlock || R.SlotType != HwSlotType::ConstantBuffer ||
      isBindless(R.SlotType) || !R.Symbol.has(RecordFlag::Used))
    return false;
  const uint32_t Slot = R.Entries[0].hwSlot + getElementIndex(R.Symbol.getName());
  if (Slot < First || Slot > Last)
    return false;
  reportResource(Data, R.Symbol, "The pipeline layout has no free slot for ",
                 ": it gives " + Twine(Slot) + ", but " + Twine(First) + " to " + Twine(Last) +
                     " are the driver's own");
  return true;
}

/// Returns whether the descriptor lies in a set that the hardware has no base address for. How many
/// it has differs between samples, accesses to buffers and images, and loads of constants.
bool DescriptorAssignment::reportMissingSet(const Resource &R) {
  const GpuCapabilities &Chip = getTargetFeatures();
  uint32_t Last = Chip.getUnsignedValue(ChipValue::ZV_MAX_BINDLESS_BASE);
  if (R.Kind == SymbolKind::Sampler && !getTargetFeatureFlag(ChipFlag::ZF_HAS_LOON_FORMS))
    Last = 4;
  else if (R.SlotType == HwSlotType::UAV)
    Last = Chip.getUnsignedValue(ChipValue::ZV_BINDLESS_BASE_COUNT) - 1;
  if (R.Symbol.bindingSet <= Last || !isBindless(R.SlotType) || !R.Symbol.has(RecordFlag::Used))
    return false;
  reportResource(Data, R.Symbol, "The hardware can't reach ",
                 ": descriptors can be in the sets 0 to " + Twine(Last));
  return true;
}

/// Returns whether the offset that each draw gives has a number that no driver needs.
bool DescriptorAssignment::reportFarOffset(const Resource &R) {
  if (R.Kind != SymbolKind::UniformBlock || !Options.EnableUBODynamicOffsetPatching ||
      !R.Entries[0].isDynamic || !R.Symbol.has(RecordFlag::Used) ||
      getEndOfOffsets(R.Entries[0]) <= MaxDynamicOffsets)
    return false;
  reportResource(Data, R.Symbol, "The pipeline layout has no dynamic offset for ",
                 ": it gives " + Twine(R.Entries[0].dynamicOffsetArrayIndex) + ", but there are " +
                     Twine(MaxDynamicOffsets));
  return true;
}

/// Has the layout such a row for the texture or sampler? Some rows stand for both.
bool DescriptorAssignment::hasRow(const GL_SYMBOL &Symbol, uint32_t SlotType) const {
  return any_of(
      Layout.Bindings.find(Symbol.bindingSet, Symbol.binding), [&](const BindGroupElement *Row) {
        return Row->slotType == SlotType || Row->slotType == HwSlotType::Combined ||
               Row->slotType == HwSlotType::Mutable ||
               Row->elementType == ElementType::InputAttachment ||
               (Row->elementType == ElementType::CombinedSampler && Data.EnableDeterministicBGE);
      });
}

/// Returns whether the layout lacks the texture or the sampler of a pair. The shader would take
/// whatever another slot holds. Only samples need a sampler: texel fetches and sizes don't.
bool DescriptorAssignment::reportMissingHalf() {
  StringMap<const GL_SYMBOL *> WithoutSampler;
  for (const GL_SYMBOL &Symbol : Context.symbols[SymbolKind::Sampler]) {
    if (!Symbol.has(RecordFlag::Used) ||
        Layout.Bindings.find(Symbol.bindingSet, Symbol.binding).empty())
      continue;
    if (Symbol.dataType != DriverType::ZGL_SAMPLER && !hasRow(Symbol, HwSlotType::Texture)) {
      reportResource(Data, Symbol, "The pipeline layout has no texture for ",
                     ": it has only a row for the sampler");
      return true;
    }
    if (!hasRow(Symbol, HwSlotType::Sampler))
      WithoutSampler[Symbol.getName()] = &Symbol;
  }
  if (WithoutSampler.empty())
    return false;
  for (const SampledTexture &Sampled : collectSampledTextures(M))
    if (const GL_SYMBOL *Symbol = WithoutSampler.lookup(Sampled.Sampler->getName())) {
      reportResource(Data, *Symbol, "The pipeline layout has no sampler for ",
                     ": it has only a row for the texture");
      return true;
    }
  return false;
}

/// Returns whether the shader samples with a slot and a descriptor at once, or processes an image
/// in a descriptor. The hardware takes texture and sampler from the same kind of place, and older
/// chips process only what has a slot.
bool DescriptorAssignment::reportUnfitPlaces() {
  if (!Data.EnableBindlessTexture && !Data.EnableBindlessSampler && !Data.EnableDeterministicBGE)
    return false;
  StringMap<const GL_SYMBOL *> ByName;
  for (const GL_SYMBOL &Symbol : Context.symbols[SymbolKind::Sampler])
    ByName[Symbol.getName()] = &Symbol;
  for (const SampledTexture &Sampled : collectSampledTextures(M)) {
    const GL_SYMBOL *Texture = ByName.lookup(Sampled.Texture->getName()),
                    *Sampler = ByName.lookup(Sampled.Sampler->getName());
    if (!Texture || !Sampler)
      continue;
    if (Sampled.IsProcessed && Texture->textureSlot < 0 &&
        !getTargetFeatureFlag(ChipFlag::ZF_SUPPORTS_IMG_BINDLESS)) {
      reportResource(
          Data, *Texture, "The hardware can't process the image ",
          ": on this chip it needs a slot, but the pipeline layout has it in a descriptor");
      return true;
    }
    if ((Texture->textureSlot < 0) == (Sampler->samplerSlot < 0))
      continue;
    const bool HasSlot = Sampler->samplerSlot >= 0;
    reportResource(Data, *Sampler, "The hardware can't sample with ",
                   Twine(": the pipeline layout has the sampler in a ") +
                       (HasSlot ? "slot" : "descriptor") + ", but the texture in a " +
                       (HasSlot ? "descriptor" : "slot"));
    return true;
  }
  return false;
}

//===----------------------------------------------------------------------===//
// Places
//===----------------------------------------------------------------------===//

void DescriptorAssignment::recordSampler(Resource &R, const BindGroupElement &Entry) {
  SamplerLayout &Sampler = Layout.Samplers[&R.Symbol];
  Sampler.DescriptorSet = R.Symbol.bindingSet;
  if (Entry.colorSpaceTransform && Sampler.ColorSpaces.empty()) {
    static_assert(sizeof(ColorSpaceTransform) == sizeof(uint32_t[3]));
    Sampler.ColorSpaces = {reinterpret_cast<const ColorSpaceTransform *>(Entry.colorSpaceTransform),
                           Entry.elementCount};
    R.Symbol.flags |= RecordFlag::HasSamplerList;
  }
}

void DescriptorAssignment::placeCombinedSampler(Resource &R) {
  GL_SYMBOL &Symbol = R.Symbol;
  const BindGroupElement &Texture = R.Entries[0];
  const BindGroupElement &Sampler = R.Entries[R.Entries.size() > 1 ? 1 : 0];
  const BindGroupElement &Buffer = R.Entries.back();
  // A lone entry holds all parts behind each other, or the texture of texel fetches.
  const bool IsWhole = R.Entries.size() == 1 &&
                       (R.SlotType != HwSlotType::Texture || Data.EnableDeterministicBGE),
             IsTexture = R.Entries.size() == 1 && !IsWhole;
  auto GetPart = [&](unsigned Part) {
    return IsWhole ? getFirstNodeWord(M, ModuleName::BindlessDescriptorOffsets, 5 + Part, Part) : 0;
  };
  assert((IsWhole || !Data.EnableDeterministicBGE) &&
         "combined sampler only needs one bindless group entry");
  Symbol.textureSlot = IsWhole || Data.EnableBindlessTexture ? -1 : int8_t(Texture.hwSlot);
  Symbol.samplerSlot = IsWhole || Data.EnableBindlessSampler ? -1 : int8_t(Sampler.hwSlot);
  if (IsTexture)
    Symbol.samplerSlot = Data.EnableBindlessTexture ? -1 : 0;
  Symbol.bindlessOffset = Texture.descriptorSetOffset + GetPart(0);
  Symbol.bindlessSamplerOffset = Sampler.descriptorSetOffset + GetPart(1);
  Symbol.descriptorCount = Texture.strideInBytes;
  UsedSlotTypes |= 1u << HwSlotType::Texture | 1u << HwSlotType::Sampler;

  recordSampler(R, Sampler);
  SamplerLayout &Details = Layout.Samplers[&Symbol];
  Details.IsSubsampled = any_of(R.Entries, [](const auto &Entry) { return Entry.subsampled; });
  if (any_of(R.Entries, [](const auto &Entry) { return Entry.subsampledCB; })) {
    assert((IsWhole || R.Entries.size() == 3) &&
           "combined sampler using bindless cb needs 3 bindless group entries");
    Symbol.uboSlot = Data.EnableBindlessCBuffer ? ~0u : Buffer.hwSlot;
    Details.ConstantBuffer =
        Data.EnableBindlessCBuffer ? Buffer.descriptorSetOffset + GetPart(2) : Buffer.hwSlot;
  }
}

void DescriptorAssignment::placeResource(Resource &R) {
  GL_SYMBOL &Symbol = R.Symbol;
  const BindGroupElement &Entry = R.Entries[0];
  bool IsBlock = R.Kind == SymbolKind::BufferBlock || R.Kind == SymbolKind::UniformBlock;
  uint32_t Element = IsBlock ? getElementIndex(Symbol.getName()) : 0;
  UsedSlotTypes |= 1u << R.SlotType;
  Symbol.descriptorCount = Entry.strideInBytes;
  if (isBindless(R.SlotType)) {
    uint32_t Size =
        R.Kind == SymbolKind::UniformBlock ? BufferDescriptorSize : StorageDescriptorSize;
    bool HasSize = Entry.strideInBytes != NotGiven && Entry.strideInBytes >= Size;
    uint32_t Offset =
        Entry.descriptorSetOffset + Element * (HasSize ? Entry.strideInBytes / Size : 1);
    setHwSlot(Symbol, R.SlotType, ~0u);
    Symbol.bindlessOffset = Symbol.bindlessSamplerOffset = Offset;
  } else {
    setHwSlot(Symbol, R.SlotType, Entry.hwSlot + Element);
  }
  if (R.SlotType == HwSlotType::Sampler)
    recordSampler(R, Entry);
  placeSpecialImage(R);
}

void DescriptorAssignment::placeSpecialImage(Resource &R) {
  GL_SYMBOL &Symbol = R.Symbol;
  const BindGroupElement &Entry = R.Entries[0];
  if (R.Kind == SymbolKind::Image) {
    ReadsImages |= !Symbol.has(RecordFlag::WriteOnly);
    WritesImages |= !Symbol.has(RecordFlag::ReadOnly);
    if (Entry.packedImage)
      setImageStoreAttributeFlag(M, Symbol);
  }
  bool IsTexelBuffer = Symbol.dataType >= DriverType::GL_SAMPLER_BUFFER &&
                       Symbol.dataType <= DriverType::GL_UNSIGNED_INT_SAMPLER_BUFFER;
  bool IsAttachment = R.ElementType == ElementType::InputAttachment;
  if (IsTexelBuffer || IsAttachment) {
    Symbol.samplerSlot = Data.EnableBindlessTexture ? -1 : 0;
    Symbol.bindlessSamplerOffset = 0;
  }
  if (IsAttachment && Context.inputAttachments)
    Context.inputAttachments->push_back({Symbol.inputAttachmentIndex, Symbol.bindingSet,
                                         Symbol.binding, Entry.hwSlot,
                                         Symbol.has(RecordFlag::InputAttachment)});
  if (R.ElementType == ElementType::StorageImage && Symbol.imageAttachmentIndex != ~0u)
    appendWords(M, ModuleName::ImageAttachment,
                {Symbol.imageAttachmentIndex, Symbol.bindingSet, Symbol.binding, Entry.hwSlot});
}

void DescriptorAssignment::writeLocation(Resource &R, MDNode *Node) {
  const GL_SYMBOL &Symbol = R.Symbol;
  const BindGroupElement &Entry = R.Entries[0];
  bool InDescriptors = isBindless(R.SlotType);
  if (R.Kind == SymbolKind::UniformBlock) {
    CBLocationUpdate Place;
    Place.Slot = InDescriptors ? -1 : int32_t(Symbol.uboSlot);
    Place.BindlessIndex = Symbol.bindlessOffset;
    Place.InlineForm = Symbol.hwSlotType;
    Place.DescriptorStride = Symbol.descriptorCount;
    Place.HasDynamicOffset = Options.EnableUBODynamicOffsetPatching && Entry.isDynamic;
    Place.DynamicOffset = Entry.dynamicOffsetArrayIndex;
    Place.LastDynamicOffset = Entry.dynamicOffsetArrayIndex + Entry.elementCount - 1;
    updateCBLocationNode(M, Node, Symbol.getName(), Place);
    if (Place.HasDynamicOffset) {
      M.getOrInsertNamedMetadata(ModuleName::HasDynamicOffsetUbo);
      HasDynamicBuffer = true;
    }
    return;
  }
  SymbolMove Move;
  Move.Kind = R.Kind;
  Move.Node = Node;
  Move.Location = InDescriptors ? Symbol.bindlessOffset : Entry.hwSlot;
  if (R.Kind == SymbolKind::BufferBlock && !InDescriptors)
    Move.Location += getElementIndex(Symbol.getName());
  if (R.Kind == SymbolKind::BufferBlock && InDescriptors && Symbol.descriptorCount != NotGiven)
    Move.Stride = std::max(Symbol.descriptorCount / StorageDescriptorSize, 1u);
  updateSymbolGetRegLocations(M, Symbol.getName(), Move, &Context.updater);
}

//===----------------------------------------------------------------------===//
// The resources of one kind
//===----------------------------------------------------------------------===//

/// Buffers that the compiler has made for itself are placed by their makers.
static bool isOwnBuffer(const MDNode *Node) {
  ZGPUSymbolInfo Info;
  if (Node)
    ZGPUSymbolInfo::readFromMDNode(Node, Info);
  return Info.Category == LGT_RAY_PAYLOAD || Info.Category == LGT_INCOMING_RAY_PAYLOAD ||
         Info.Category == LGT_CALLABLE_DATA || Info.Category == LGT_INCOMING_CALLABLE_DATA;
}

uint32_t DescriptorAssignment::assignKind(uint32_t Kind) {
  StringRef List = Kind == SymbolKind::BufferBlock    ? ModuleName::SymbolsBuffer
                   : Kind == SymbolKind::UniformBlock ? ModuleName::CbLocations
                                                      : ModuleName::SymbolsConst;
  GlobalNodeMap Nodes;
  buildGlobalToMetadataMap(Nodes, M.getNamedMetadata(List));
  for (GL_SYMBOL &Symbol : Context.symbols[Kind]) {
    MDNode *Node = Nodes.lookup(M.getNamedGlobal(Symbol.getName()));
    if (Kind == SymbolKind::UniformBlock ? isReservedUboSlot(Symbol.uboSlot)
                                         : Kind == SymbolKind::BufferBlock && isOwnBuffer(Node))
      continue;
    Resource R{Symbol, Kind, {}, 0, 0};
    if (!findEntries(R)) {
      if (reportMissing(Symbol))
        return LinkResult::Failure;
      continue;
    }
    if (R.SlotType == HwSlotType::Mutable)
      resolveMutableType(R);
    if (reportOtherKind(R) || reportMissingSlots(R) || reportReservedSlot(R) ||
        reportMissingSet(R) || reportFarOffset(R))
      return LinkResult::Failure;
    Symbol.fromBindGroup = R.Entries[0].isPartiallyBound;
    if (R.ElementType == ElementType::CombinedSampler)
      placeCombinedSampler(R);
    else
      placeResource(R);
    writeLocation(R, Node);
  }
  return 0;
}

uint32_t DescriptorAssignment::run() {
  for (uint32_t Kind : {SymbolKind::Image, SymbolKind::Sampler, SymbolKind::BufferBlock,
                        SymbolKind::UniformBlock, SymbolKind::Unknown}) {
    if (uint32_t Failure = assignKind(Kind))
      return Failure;
    if (Kind == SymbolKind::Sampler && (reportMissingHalf() || reportUnfitPlaces()))
      return LinkResult::Failure;
    MutableArrayRef<GL_SYMBOL> Symbols = Context.symbols[Kind];
    if (Kind == SymbolKind::Image) {
      if (Context.isVulkan)
        setImageDescriptorSets(M, Symbols);
      unrollImageArrays(Context.updater, Symbols);
    } else if (Kind != SymbolKind::UniformBlock) {
      Context.updater.resolveSymbolLocations(Symbols, Kind, &Layout);
    }
  }
  if (Context.isVulkan) {
    if (IsBindlessUAV)
      listAuxDescriptors();
    removeDummyResourceAccesses(M);
    attachImageAccessResourceUsage(Context.updater, Layout.Bindings);
    addNamedConstants();
  }
  remapSubsampledTextureCoordinates(Context.updater, Context.symbols, Layout);
  collectDXResourceUsage(M, Context.symbols, &Layout.Bindings);
  if (Context.isVulkan)
    writeMetaFlags();
  return 0;
}

//===----------------------------------------------------------------------===//
// Further descriptors of storage buffers
//===----------------------------------------------------------------------===//

/// Loads of small types go through descriptors of their own, which see the same memory as another
/// format.
void DescriptorAssignment::listAuxDescriptors() {
  LLVMContext &C = M.getContext();
  std::map<std::tuple<uint32_t, uint32_t, uint32_t>, const AuxBindGroupElement *> AuxEntries;
  for (const AuxBindGroupElement &Entry : Data.lists.auxBindGroupElements)
    AuxEntries.try_emplace({Entry.auxDescType, Entry.bindlessIndex, Entry.elementOffset}, &Entry);

  for (const GL_SYMBOL &Symbol : Context.symbols[SymbolKind::BufferBlock]) {
    GlobalVariable *Global = M.getNamedGlobal(Symbol.getName());
    auto Entries = Layout.Bindings.find(Symbol.bindingSet, Symbol.binding);
    if (!Global || Entries.empty())
      continue;
    const BindGroupElement &Entry = *Entries[0];
    SmallVector<Metadata *, 6> Operands = {ConstantAsMetadata::get(Global)};
    auto Add = [&](uint32_t Type, uint32_t Set, uint32_t Distance, uint32_t Stride) {
      Operands.push_back(
          MDNode::get(C, {getNumber(C, Type), getNumber(C, Set),
                          getNumber(C, Symbol.bindlessOffset + Distance), getNumber(C, Stride)}));
    };
    for (uint32_t Type = 0; Type != NumAuxDescriptorTypes; ++Type) {
      if (Data.EnableDeterministicBGE) {
        if (uint32_t Distance = getFirstNodeWord(M, ModuleName::BindlessDescriptorOffsets, Type, 0))
          Add(Type, Entry.bindlessIndex, Distance, Entry.strideInBytes);
      } else if (auto Aux = AuxEntries.find({Type, Symbol.bindingSet, Symbol.binding});
                 Aux != AuxEntries.end()) {
        Add(Type, Aux->second->auxBindlessIndex,
            Aux->second->auxDescSetOffset - Entry.descriptorSetOffset,
            Aux->second->auxDescStrideInBytes);
      }
    }
    if (Operands.size() > 1)
      M.getOrInsertNamedMetadata(ModuleName::AuxDescriptorList)
          ->addOperand(MDNode::get(C, Operands));
  }
}

//===----------------------------------------------------------------------===//
// What the driver gives beside the descriptors
//===----------------------------------------------------------------------===//

void DescriptorAssignment::addNamedConstants() {
  auto Add = [&](uint32_t Number, uint32_t Type, uint32_t Count) {
    Context.updater.getOrCreateNamedConstantGlobal(Number, Context.symbols, Type, Count);
  };
  bool HasSharedConstants = UsedSlotTypes >> HwSlotType::SharedConstants & 1;
  if ((IsBindlessUAV && Options.EnableDirectSSBOViaPhyAddr) || HasSharedConstants)
    Add(NamedConstant::BindlessBasesPtrs, DriverType::GL_INT_VEC2,
        getTargetFeatures().getValue(ChipValue::ZV_BINDLESS_BASE_COUNT));
  if (!HasDynamicBuffer)
    return;
  Add(NamedConstant::DynamicDescriptorOffsets, DriverType::GL_UNSIGNED_INT, NumDynamicOffsets);
  if (Options.EnableRobustBufferAccess || Options.EnableRobustBufferAccess2)
    Add(NamedConstant::DynamicDescriptorUpperBound, DriverType::GL_UNSIGNED_INT, NumDynamicOffsets);
}

/// Named constants that the shader reads.
static uint32_t countUsedNamedConstantSymbols(const Module &M) {
  const NamedMDNode *List = M.getNamedMetadata(ModuleName::SymbolsConst);
  return List
             ? count_if(List->operands(),
                        [](const MDNode *Node) {
                          ZGPUSymbolInfo Info;
                          ZGPUSymbolInfo::readFromMDNode(Node, Info);
                          return Info.Var && !Info.Var->use_empty() && Info.Category == LGT_SAMPLER;
                        })
             : 0;
}

void DescriptorAssignment::writeMetaFlags() {
  GlobalVariable *metaGV = findDXMetaInfo(M);
  assert(metaGV && "metaGV bogus Null check");
  StageSummary Info = readDXMetaInfoGlobal(metaGV);
  auto AddIfUsed = [&](bool IsOn, uint32_t SlotType, uint32_t Flag) {
    if (IsOn && (UsedSlotTypes >> SlotType & 1))
      Info.flags |= Flag;
  };
  AddIfUsed(Data.EnableBindlessCBuffer, HwSlotType::ConstantBuffer,
            StageFlag::HasBindlessConstantBuffers);
  AddIfUsed(IsBindlessUAV, HwSlotType::UAV,
            StageFlag::HasBindlessBuffers | (ReadsImages ? StageFlag::ReadsBindlessImages : 0) |
                (WritesImages ? StageFlag::WritesBindlessImages : 0));
  AddIfUsed(Data.EnableBindlessTexture, HwSlotType::Texture, StageFlag::HasBindlessTextures);
  AddIfUsed(Data.EnableBindlessSampler, HwSlotType::Sampler, StageFlag::HasBindlessSamplers);
  Info.numUsedSamplers = countUsedNamedConstantSymbols(M) & 0xFFFF;
  writeDXMetaInfoGlobal(*metaGV, Info);
}

/// Returns whether a resource should be in a descriptor that nobody has chosen. Slots need no
/// layout: a driver can count the shader's resources.
static bool reportMissingLayout(const BindlessLinkContext &Context) {
  static constexpr std::pair<uint32_t, uint32_t> Kinds[] = {
      {SymbolKind::Image, HwSlotType::UAV},
      {SymbolKind::Sampler, HwSlotType::Texture},
      {SymbolKind::BufferBlock, HwSlotType::UAV},
      {SymbolKind::UniformBlock, HwSlotType::ConstantBuffer}};
  for (auto [Kind, SlotType] : Kinds)
    for (const GL_SYMBOL &Symbol : Context.symbols[Kind])
      if (isBindlessSlot(Context.data, SlotType) && Symbol.has(RecordFlag::Used) &&
          Symbol.binding != OwnBinding &&
          (Kind != SymbolKind::UniformBlock || !isReservedUboSlot(Symbol.uboSlot))) {
        reportResource(Context.data, Symbol, "There is no pipeline layout with a descriptor for ");
        return true;
      }
  return false;
}

uint32_t assignBindlessDescriptors(BindlessLinkContext &Context) {
  if (!Context.data.lists.bindGroupElements.empty()) {
    limitDescriptorIndices(Context);
    return DescriptorAssignment(Context).run();
  }
  if (Context.isVulkan && reportMissingLayout(Context))
    return LinkResult::Failure;
  return assignPlainSlots(Context);
}

} // namespace zcc
